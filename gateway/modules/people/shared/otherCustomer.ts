import { fold } from "../../../core/filter.ts";

type Customer = { id?: string; nome?: string } | undefined;

/** Whether the customer was replaced. The first customer of a document is no replacement, nor is a typed name that was added to the register. */
export function isOtherCustomer(known: Customer, now: Customer): boolean {
  if (known?.id && now?.id) return known.id !== now.id;
  const [was, is] = [known, now].map((one) => fold(one?.nome?.trim() ?? ""));
  return was !== "" && was !== is;
}
