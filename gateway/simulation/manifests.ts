/** Manifests of the company's trucks, for steps and sentences. */
import { perTown } from "./town.ts";

export interface Manifest {
  id: string;
  plate: string;
  isOver?: boolean;
}
export const manifests = perTown((): Manifest[] => []);
