/** Freight that the company carries for others, for steps and sentences. */
import { perTown } from "./town.ts";

export interface Freight {
  id: string;
  key: string;
  /** Agreed price and tolls, in cents. */
  price: number;
  toll: number;
  /** The one to whose price this one adds. */
  adds?: Freight;
  /** The one in whose place this one stands. */
  replaces?: Freight;
  isReplaced?: boolean;
  isCancelled?: boolean;
}
export const freights = perTown((): Freight[] => []);

/** Kinds of bills of lading. */
export const [NORMAL, COMPLEMENT, SUBSTITUTE] = [1, 2, 4];
