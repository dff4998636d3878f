/** What cars have taken at the pump, for steps and sentences. */
import type { Day } from "../../src/core/money/dueDates.ts";
import type { Deal } from "./paper.ts";
import { perTown } from "./town.ts";

export interface FillUp extends Deal {
  litres: number;
  at: number;
  /** The pump's totaliser before it. */
  from: number;
  isPaid?: boolean;
  /** It was sold by hand, and the pump has not told of it yet. */
  isUntold?: boolean;
}
export const fillUps = perTown((): FillUp[] => []);
/** How much of each closed day stands in the fuel book. */
export const book = perTown(() => new Map<Day, number>());
