/** What steps and sentences know of notes, beside those of sales. */
import { perTown } from "./town.ts";

/** Consumer notes in whose place a full one stands. */
export const replaced = perTown(() => new Set<string>());
/** Notes without a sale. */
export const copies = perTown(() => new Set<string>());

/** Where customers live who have moved. */
export const streets = perTown(() => new Map<string, string>());
/** The street that a note has to name. */
export const streetOn = perTown(() => new Map<string, string>());
