/** What the tenant of the flat upstairs owes: a fine of 2 % and 0.1 % a day once he is late. For steps and sentences. */
import type { PersonJson } from "#schema/person/person_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { dayAfter } from "./contracts.ts";
import { perTown, type Town } from "./town.ts";
import type { Deal } from "./paper.ts";

export const TENANT = "Inquilino";
/** Of which a day of interest has whole cents. */
export const RENT = 50000;

export interface Rent extends Deal {
  due: string;
  paidOn?: string;
}
export const rents = perTown((): Rent[] => []);

/** Carnival, Good Friday, Tiradentes: banks are closed. */
const holidays = ["2027-02-08", "2027-02-09", "2027-03-26", "2027-04-21"];
const isOpen = (day: string) => !holidays.includes(day) && ![0, 6].includes(new Date(`${day}T12:00:00Z`).getUTCDay());

/** What is to be paid for it today. A day without banks makes nobody late. */
export function rentToday({ due }: Rent): number {
  const today = dayOf(new Date());
  let lastDay = due;
  while (!isOpen(lastDay)) lastDay = dayAfter(lastDay, 1);
  if (today <= lastDay) return RENT;
  const days = (Date.parse(today) - Date.parse(due)) / 86_400_000;
  return RENT + RENT * 0.02 + days * RENT * 0.001;
}
export const openRents = (town: Town): Rent[] => rents(town).filter(({ paidOn }) => !paidOn);

export const MAIL = "inquilino@cliente.example";
/** The tenant's record. Each morning the system reminds him of what was due the day before. */
export const tenant = perTown(async (town) => {
  const { person } = await town.call<{ person: PersonJson }>("Ana", "POST", "/pessoas", {
    person: { name: TENANT, contacts: [{ email: MAIL }] },
  });
  await town.call("Ana", "POST", "/billing-plans", {
    billingPlan: { name: "Aluguel", tipoDocumento: "contareceber", pessoaId: person.id, diasDeEnvio: [1], hora: 7 },
  });
  return person;
});
