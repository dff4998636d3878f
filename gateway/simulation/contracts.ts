/** Contracts for monthly care: what each month costs, as people have agreed on it. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addMonths } from "../../src/core/money/dueDates.ts";
import { perTown, type Customer, type Town } from "./town.ts";

/** Days as "2027-02-01". */
type Day = string;

export interface Contract {
  /** Of its first month. */
  id: string;
  customer: Customer;
  start: Day;
  /** Cents for a month, each from a day on, and how much of them is for food. */
  prices: { since: Day; price: number; food: number }[];
  /** What was paid for each month, in order. */
  paid: number[];
  /** Days on which nobody serves; the last ones may go on. */
  stops: { from: Day; until?: Day }[];
  /** Months that have begun on another day than the usual one, since nobody was served for the whole month before. */
  anew: { month: number; day: Day }[];
  /** Cents of each month's price that are for a rented jar. */
  rent: number;
  isOver?: boolean;
  /** Whether its year is over, and its price has not risen yet. */
  isOld?: boolean;
}
export const isStopped = ({ stops, isOver }: Contract): boolean =>
  Boolean(isOver || (stops.length && !stops.at(-1)!.until));
const isServed = ({ stops }: Contract, day: Day) => !stops.some(({ from, until = "9" }) => from <= day && day < until);
export const contracts = perTown((): Contract[] => []);

const DAY = 24 * 60 * 60_000;
const noon = (day: Day) => new Date(`${day}T12:00:00Z`);
export const dayAfter = (day: Day, days: number): Day =>
  new Date(noon(day).getTime() + days * DAY).toISOString().slice(0, 10);
const dayIn = ({ start, anew }: Contract, month: number, more: number): Day => {
  const since = anew.findLast((one) => one.month <= month) ?? { month: 0, day: start };
  return addMonths(since.day, month - since.month + more);
};
/** The day on which a month of the contract begins; the first one is 0. */
export const beginOf = (contract: Contract, month: number): Day => dayIn(contract, month, 0);
/** The day after its last one. */
export const endOf = (contract: Contract, month: number): Day => dayIn(contract, month, 1);

/** Each day costs its share of the price that counts on it. Food is handed over at once, however many days are served. */
function worthOf(contract: Contract, month: number): number {
  const [begin, end] = [beginOf(contract, month), endOf(contract, month)];
  const days = Math.round((noon(end).getTime() - noon(begin).getTime()) / DAY);
  const priceOn = (day: Day) => contract.prices.findLast(({ since }) => since <= day)!;
  let [sum, food] = [0, 0];
  for (let day = begin; day < end; day = dayAfter(day, 1)) {
    if (!isServed(contract, day)) continue;
    sum += priceOn(day).price - priceOn(day).food;
    food = priceOn(begin).food;
  }
  return Math.round(sum / days) + food;
}

/** What is to be paid for the first months, less what was paid. Days that were paid and not served wait for the next month. */
export const owedFor = (contract: Contract, months: number): number => {
  const left = Array.from({ length: months }, (_, month) => worthOf(contract, month) - (contract.paid[month] ?? 0));
  return Math.max(
    0,
    left.reduce((sum, cents) => sum + cents, 0),
  );
};

/** The sales of a contract's months, in order. */
export const monthsOf = async (town: Town, { id }: Contract): Promise<PedidoJson[]> =>
  (await town.list<PedidoJson>("/pedidos/list", { tipo: "TIPO_CONTRACT" }))
    .filter(({ contract, situacao }) => contract?.firstId === id && situacao !== "CANCELADO")
    .toSorted((a, b) => a.contract!.recurrenceDueDate!.localeCompare(b.contract!.recurrenceDueDate!));
