/** Campaigns by mail, for steps and sentences. */
import { perTown, type Customer } from "./town.ts";

/** Who wants no campaigns any more. */
export const gone = perTown(() => new Set<Customer>());
/** To whom each campaign had to go, by its subject. */
export const campaigns = perTown(() => new Map<string, Customer[]>());
export const mailOf = (name: Customer): string => `${name.toLowerCase()}@abre.example`;
