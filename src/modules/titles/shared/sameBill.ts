/** Which known bill a new one repeats. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { round, toCents } from "../../../core/money/money.ts";
import { isRecurring } from "./recurring.ts";

/** Light and water may cost so many times what was planned for them, or as many times less. */
const MOST_OTHERWISE = 2;

export const aboutAsMuch = (valor: ContasJson["valor"]): FilterConditionJson[] => [
  { fieldName: "valor", operator: "GTE", value: String(round(Number(valor) / MOST_OTHERWISE, 2)) },
  { fieldName: "valor", operator: "LTE", value: String(round(Number(valor) * MOST_OTHERWISE, 2)) },
];

const isPlanned = (bill: ContasJson): boolean =>
  bill.tipo === "pag" && bill.situacao === "PENDENTE" && isRecurring(bill);

/** The bill of the same amount, or else one that comes each month and was entered ahead with about what it costs. */
export const likeliest = (bills: readonly ContasJson[], valor: ContasJson["valor"]): ContasJson | undefined =>
  bills.find((bill) => toCents(bill.valor) === toCents(valor)) ?? bills.find(isPlanned);

/** Taxes have no name, and are typed once more by whoever gets the paper later: such bills are known by their very cents. */
export const hasTellingCents = (valor: ContasJson["valor"]): boolean => toCents(valor) % 100 !== 0;
