/** Works that are noted stage by stage. */
import type { Deal } from "./paper.ts";
import { perTown } from "./town.ts";

export interface StagedWork extends Deal {
  /** What its next stage costs, which has no note yet. In cents. */
  next: number;
}
export const stagedWorks = perTown((): StagedWork[] => []);
