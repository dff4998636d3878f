/** Balances of accounts: always the sum of all movements, so that a backdated one changes every balance since. */
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";

type Bound = [operator: "GT" | "GTE" | "LT" | "LTE", moment: Date | string];

/** Conditions on the time in this member. */
export const bounded = (fieldName: string, ...bounds: Bound[]): FilterConditionJson[] =>
  bounds.map(([operator, moment]) => ({
    fieldName,
    fieldType: "DATE_TIME",
    operator,
    value: new Date(moment).toISOString(),
  }));

/** Conditions on the time of movements. */
export const during = (...bounds: Bound[]): FilterConditionJson[] => bounded("createdAt", ...bounds);

const DAY = 86_400_000;

/**
 * Conditions for what is at most so many days before the first of these moments and after the last: for movements, or for what keeps its time in
 * another member.
 */
export function around(
  moments: readonly string[],
  before: number,
  after = before,
  fieldName = "createdAt",
): FilterConditionJson[] {
  const all = moments.map((moment) => Date.parse(moment));
  const [first, last] = [all.reduce((a, b) => Math.min(a, b)), all.reduce((a, b) => Math.max(a, b))];
  return bounded(fieldName, ["GTE", new Date(first - before * DAY)], ["LTE", new Date(last + after * DAY)]);
}

interface Part {
  /** Counts only movements of this user. */
  userId?: string;
  tipoPagamento?: string;
}

const sumOf = (context: Context, caixa: string, part: Part, ...bounds: Bound[]): Cents =>
  toCents(
    context.records(MovimentoCaixaSchema).sum("valor", { match: { caixa, ...part }, conditions: during(...bounds) }),
  );

/** The balance of an account, now or at the end of a moment. */
export const balanceOf = (context: Context, caixa: string, until?: Date | string, part: Part = {}): Cents =>
  until ? sumOf(context, caixa, part, ["LTE", until]) : sumOf(context, caixa, part);

/** The movements with the balance of their account after each of them. */
export function withBalances(context: Context, movements: readonly MovimentoCaixaJson[]): MovimentoCaixaJson[] {
  const records = context.records(MovimentoCaixaSchema);
  const balances = new Map<string, number>();
  for (const [caixa = "", own] of Map.groupBy(movements, (movement) => movement.caixa)) {
    const sorted = own.toSorted((a, b) => (a.createdAt! < b.createdAt! ? -1 : 1));
    const [first, last] = [sorted[0].createdAt!, sorted.at(-1)!.createdAt!];
    // If there are no other movements between them, their amounts can be added up directly.
    const isWhole =
      records.count({ match: { caixa }, conditions: during(["GTE", first], ["LTE", last]) }) === sorted.length;
    let saldo = sumOf(context, caixa, {}, ["LT", first]);
    let before = first;
    for (const { id, createdAt, valor } of sorted) {
      saldo += isWhole
        ? toCents(valor)
        : sumOf(
            context,
            caixa,
            {},
            [before === first && createdAt === first ? "GTE" : "GT", before],
            ["LTE", createdAt!],
          );
      before = createdAt!;
      balances.set(id!, fromCents(saldo));
    }
  }
  return movements.map((movement) => ({ ...movement, saldo: balances.get(movement.id!) }));
}
