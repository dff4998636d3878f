/** What cars have taken at the pump, for steps and sentences. */
import type { Deal } from "./paper.ts";
import { perTown } from "./town.ts";

export interface FillUp extends Deal {
  litres: number;
  isPaid?: boolean;
}
export const fillUps = perTown((): FillUp[] => []);
