import { fold } from "../../../core/filter.ts";

type Customer = { id?: string; nome?: string } | undefined;

/** A document that had no customer yet gets its first one, and one whose name is entered into the register stays the same. */
export function isOtherCustomer(known: Customer, now: Customer): boolean {
  if (known?.id && now?.id) return known.id !== now.id;
  const [was, is] = [known, now].map((one) => fold(one?.nome?.trim() ?? ""));
  return was !== "" && was !== is;
}
