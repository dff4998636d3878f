/** Which known bill a new one repeats. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MONTHS } from "../../../core/format/calendar.ts";
import { fold } from "../../../core/format/text.ts";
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

const wordsIn = (text = ""): string[] =>
  (fold(text).match(/[a-z]{3,}/g) ?? []).filter((word) => !MONTHS.some((month) => fold(month).startsWith(word)));

/** Whether one of two texts says no more than the other: "DAS abril" is "DAS Simples Nacional". */
function isCalledAlike(...texts: [string | undefined, string | undefined]): boolean {
  const [short = [], long = []] = texts.map(wordsIn).toSorted((one, other) => one.length - other.length);
  return short.length > 0 && short.every((word) => long.includes(word));
}

/**
 * Taxes have no name, and are typed once more by whoever gets the paper later: such a bill is known by its very cents, or comes each month. Several
 * that cost as much are no mistake, such as everybody's bus fares.
 */
export function likeliestUnnamed(
  bills: readonly ContasJson[],
  { pessoaId, valor, descricao }: ContasJson,
): ContasJson | undefined {
  const alike = bills.filter(
    (bill) => (!bill.pessoaId || !pessoaId) && toCents(bill.valor) === toCents(valor) && toCents(valor) % 100 !== 0,
  );
  if (alike.length) return alike.length > 1 ? undefined : alike[0];
  return bills.find(
    (bill) => !bill.pessoaId && !pessoaId && isPlanned(bill) && isCalledAlike(bill.descricao, descricao),
  );
}
