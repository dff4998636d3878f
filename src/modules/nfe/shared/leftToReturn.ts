/** What of an item can still go back, in the unit in which people count it. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { round } from "../../../core/money/money.ts";

export interface LeftToReturn {
  un?: string;
  quantidade: number;
  /** Pieces of this unit in one of the note's. */
  factor: number;
}

/** Of opened boxes, what is left is counted in pieces: 149 pieces, and not 12.4167 boxes. `left` is in the note's unit. */
export function leftToReturn({ un, conversaoUn, conversaoFator }: NfeProdutoJson, left: number): LeftToReturn {
  const factor = conversaoUn && conversaoUn !== un ? Number(conversaoFator ?? 0) : 0;
  // Notes have four decimals, so whole pieces are only nearly so.
  const pieces = round(left * factor, 2);
  return factor > 1 && !Number.isInteger(left) && Number.isInteger(pieces)
    ? { un: conversaoUn, quantidade: pieces, factor }
    : { un, quantidade: left, factor: 1 };
}
