import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { isInterstate } from "../../../../src/modules/nfe/shared/redoneItems.ts";

/** CFOP for full notes that replace consumer notes, which have moved goods and money already. */
export const replacementCfop = (note: NfeJson, ownUf: string): string => (isInterstate(note, ownUf) ? "6929" : "5929");
