/**
 * How well a count and the books fit each other. By this one measure it is decided what a count has seen: which slips lay there,
 * and which later corrections concern the money that was counted.
 */
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { addCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { paymentTypeFacts } from "../../../../src/modules/titles/shared/paymentTypes.ts";

/** As what a payment is counted. */
export const kindOf = (type?: string): string => paymentTypeFacts(type || "DINHEIRO").countedAs || type!;

/** By kind, what a count has found beyond the books (+), or has lacked (-). */
export type Difference = ReadonlyMap<string, Cents>;

/** What a closing has found, without what was explained since. */
export function openDifference({ apuracoes = [], explicacoes = [] }: FechamentoCaixaJson): Difference {
  const open = new Map(apuracoes.map(({ modalidade = "", diferenca }) => [modalidade, toCents(diferenca)]));
  for (const { modalidade = "", valor } of explicacoes)
    open.set(modalidade, (open.get(modalidade) ?? 0) - toCents(valor));
  return open;
}

export const unexplained = (closing: FechamentoCaixaJson, modalidade: string): Cents =>
  openDifference(closing).get(modalidade) ?? 0;

type Change = Pick<MovimentoCaixaJson, "tipoPagamento" | "valor">;

/** What is left of a difference once the books have these movements as well. */
export function without(difference: Difference, changes: readonly Change[]): Difference {
  const left = new Map(difference);
  for (const { tipoPagamento, valor } of changes) {
    const kind = kindOf(tipoPagamento);
    left.set(kind, (left.get(kind) ?? 0) - toCents(valor));
  }
  return left;
}

/** Money that is missing or too much weighs more than money that was typed as another kind. */
export function misfit(difference: Difference): number {
  const amounts = [...difference.values()];
  return addCents(amounts.map(Math.abs)) + 2 * Math.abs(addCents(amounts));
}

/** What takes a movement back. */
export const opposite = ({ tipoPagamento, valor }: Change): Change => ({ tipoPagamento, valor: -Number(valor) });

/**
 * Which share of a difference these movements explain: 1 if all of some kinds, or all that is missing or too much, and less than 0 if the count would
 * fit worse with them, since it hasn't seen them.
 */
export function explainedShare(difference: Difference, changes: readonly Change[]): number {
  const changed = [...without(new Map(), changes)].filter(([, cents]) => cents);
  // A single movement explains nothing where its own kind was even.
  if (!changed.length || (changed.length === 1 && !difference.get(changed[0][0]))) return -1;
  const left = without(difference, changes);
  const share = 1 - misfit(left) / misfit(difference);
  const isWhole = addCents(difference.values()) !== 0 && addCents(left.values()) === 0;
  return changed.every(([kind]) => !left.get(kind)) || (isWhole && share > 0) ? 1 : share;
}

/** Of so many sums nobody can say any more which one is meant. */
const MOST_SUMS = 10_000;

/** Each sum that some of the movements have, and the first ones that have it. */
export function sumsOf(movements: readonly MovimentoCaixaJson[]): Map<Cents, readonly MovimentoCaixaJson[]> {
  const sums = new Map<Cents, readonly MovimentoCaixaJson[]>([[0, []]]);
  for (const movement of movements) {
    if (sums.size > MOST_SUMS) break;
    for (const [sum, some] of [...sums]) {
      const next = sum + toCents(movement.valor);
      if (!sums.has(next)) sums.set(next, [...some, movement]);
    }
  }
  return sums;
}

/** As which other kinds the till's count of the day has found just this much that it had lacked of a sale's kind. */
export function foundAs(
  counts: readonly FechamentoCaixaJson[],
  { type = "", amount, soldAt = "" }: { type?: string; amount: Cents; soldAt?: string },
): string[] {
  const sold = Date.parse(soldAt);
  const valid = counts.filter(({ situacao }) => situacao !== "REJEITADO");
  return valid.flatMap((closing) => {
    const after = Date.parse(closing.dataHoraFinal!) - sold;
    if (after < 0 || after > 86_400_000 || unexplained(closing, type) !== -amount) return [];
    const kinds = (closing.apuracoes ?? []).map(({ modalidade = "" }) => modalidade);
    return kinds.filter((kind) => unexplained(closing, kind) >= amount);
  });
}

/** Whether two of the amounts make this sum. */
const hasPair = (amounts: readonly Cents[], wanted: Cents): boolean =>
  amounts.some((one, place) => amounts.indexOf(wanted - one, place + 1) > place);

/** Whether this amount is one of the fewest that make just a sum. */
export function isPartOf(sum: Cents, amount: Cents, others: readonly Cents[]): boolean {
  if (amount === sum || others.includes(sum)) return amount === sum;
  if (others.includes(sum - amount) || hasPair(others, sum)) return others.includes(sum - amount);
  return hasPair(others, sum - amount);
}
