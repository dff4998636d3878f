/** What steps and sentences know of notes, beside those of sales. */
import { perTown } from "./town.ts";

/** Consumer notes in whose place a full one stands. */
export const replaced = perTown(() => new Set<string>());
/** Notes without a sale. */
export const copies = perTown(() => new Set<string>());
