/** Baskets that are being made, for steps and sentences. */
import type { BatchJson } from "#schema/batch/batch_pb.js";
import type { Deal } from "./paper.ts";
import { toDeliver } from "./sales.ts";
import { perTown, type Sale, type Town } from "./town.ts";

export interface Work extends Deal {
  planned: number;
  good: number;
  spoilt: number;
  /** For whom they are made, and how many of them. */
  sale?: Sale;
  wanted: number;
  isOver?: boolean;
  /** The number on its baskets. */
  batch?: string;
  /** The last day of its baskets, as it was typed last. */
  expires?: string;
  /** Since when nobody may sell them. */
  blockedAt?: string;
}
export const works = perTown((): Work[] => []);

/** Whether every basket can be sold. Nobody knows how many lie in a batch that is blocked or over. */
export const areAllForSale = (town: Town): boolean =>
  !works(town).some(({ blockedAt, expires }) => blockedAt || (expires && Date.parse(expires) < Date.now()));

/** The batches of all baskets that were made here. */
export const batchesOf = (town: Town): Promise<BatchJson[]> => town.list("/batch-control/list", { productId: "cesta" });
export const batchOf = async (town: Town, { batch }: Work): Promise<BatchJson[]> =>
  (await batchesOf(town)).filter(({ batchNumber }) => batchNumber === batch);

/** How many pieces of a sale can go on a truck. As soon as some were made for it, the others wait to be made too. */
export function toLoad(town: Town, sale: Sale): number {
  const left = toDeliver(town, sale);
  const made = works(town).reduce((sum, one) => sum + (one.sale === sale ? Math.min(one.good, one.wanted) : 0), 0);
  const delivered = sale.lines[0]!.quantity - left;
  return made ? Math.max(0, Math.min(left, made - delivered)) : left;
}
