import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { headerMembers } from "../../../src/modules/nfe/shared/headerMembers.ts";

/** Members of a note that users can edit. */
export const typedMembers = [
  "pessoa",
  ...headerMembers,
  "localRetirada",
  "localEntrega",
] as const satisfies (keyof NfeJson)[];
