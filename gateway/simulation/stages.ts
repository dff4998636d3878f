/** Works that are noted stage by stage. */
import type { Deal } from "./paper.ts";
import { perTown } from "./town.ts";

export interface StagedWork extends Deal {
  /** What its next stage costs, which has no note yet. In cents. */
  next: number;
  /** What the sale itself asks for, without what is on credit. In cents. */
  rest?: number;
}
export const stagedWorks = perTown((): StagedWork[] => []);
