import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { headerMembers } from "../../../src/modules/nfe/shared/headerMembers.ts";

/** What a user writes into a note. Everything else is the gateway's. */
export const typedMembers = [
  "pessoa",
  ...headerMembers,
  "localRetirada",
  "localEntrega",
] as const satisfies (keyof NfeJson)[];
