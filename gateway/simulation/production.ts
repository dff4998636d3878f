/** Baskets that are being made, for steps and sentences. */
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
}
export const works = perTown((): Work[] => []);

/** How many pieces of a sale can go on a truck. As soon as some were made for it, the others wait to be made too. */
export function toLoad(town: Town, sale: Sale): number {
  const left = toDeliver(town, sale);
  const made = works(town).reduce((sum, one) => sum + (one.sale === sale ? Math.min(one.good, one.wanted) : 0), 0);
  const delivered = sale.lines[0]!.quantity - left;
  return made ? Math.max(0, Math.min(left, made - delivered)) : left;
}
