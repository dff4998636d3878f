import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { isInterstate } from "../../../../src/modules/nfe/shared/redoneItems.ts";

/** Of full notes that stand for consumer notes: goods and money have moved with those already. */
export const replacementCfop = (note: NfeJson, ownUf: string): string => (isInterstate(note, ownUf) ? "6929" : "5929");
