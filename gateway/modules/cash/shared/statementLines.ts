/** Lines of bank statements, and the movements for which they stand. */
import { ExtratoLancamentoSchema, type ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { isBusinessDay } from "../../../../src/core/brazil/holidays.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { fold, type Query } from "../../../core/filter.ts";
import type { Records } from "../../../core/records.ts";
import { around } from "./balances.ts";

export const lines = (context: Context): Records<typeof ExtratoLancamentoSchema> =>
  context.records(ExtratoLancamentoSchema);

/** Most days between a line and movements of which it is the sum. */
export const GROUP_DAYS = 5;

/** How much has come or gone by the line. */
export const amountOf = ({ valor }: ExtratoLancamentoJson): Cents => Math.abs(toCents(valor));

/** Whether the bank's words tell of boletos. */
export const isBoleto = (text = ""): boolean => /\b(boletos?|tit(ulos?)?|cob(r|ranca)?)\b/.test(fold(text));

/** When the money of a line was paid, which decides on fine and interest: banks credit a boleto on the next business day. */
export function paidOn(line: ExtratoLancamentoJson): Day {
  let day = dayOf(line.data!);
  if (!isBoleto(line.descricao) || line.valor! < 0) return day;
  do day = addDays(day, -1);
  while (!isBusinessDay(day));
  return day;
}

/** The movements of a line, or of what it is matched with. */
export const movementsOfLine = ({
  movimentoCaixaId,
  movimentoCaixaIds = [],
}: Pick<ExtratoLancamentoJson, "movimentoCaixaId" | "movimentoCaixaIds">): string[] =>
  movimentoCaixaIds.length ? movimentoCaixaIds : movimentoCaixaId ? [movimentoCaixaId] : [];

const situacao = "CONCILIADO";

/** Matched lines of the account that may stand for several movements, of which these are some. */
const matchedNear = (movements: readonly MovimentoCaixaJson[]): Query<ExtratoLancamentoJson> => ({
  match: { caixaId: movements[0]!.caixa, situacao },
  conditions: around(
    movements.map(({ createdAt }) => createdAt!),
    GROUP_DAYS + 1,
    GROUP_DAYS + 1,
    "data",
  ),
});

/** The matched lines that stand for a movement, alone or together with others. */
export function linesOf(context: Context, movement: MovimentoCaixaJson): ExtratoLancamentoJson[] {
  const { id = "" } = movement;
  const own = lines(context).list({ match: { movimentoCaixaId: id, situacao } });
  if (own.length) return own;
  return lines(context)
    .list(matchedNear([movement]))
    .filter(({ movimentoCaixaIds = [] }) => movimentoCaixaIds.includes(id));
}

/** Those of some movements of one account for which no line stands yet. */
export function withoutLines(context: Context, movements: readonly MovimentoCaixaJson[]): MovimentoCaixaJson[] {
  if (!movements.length) return [];
  const alone = { match: { situacao, movimentoCaixaId: movements.map(({ id }) => id!) } };
  const told = new Set([
    ...[...lines(context).parts(["movimentoCaixaId"], alone)].flatMap(movementsOfLine),
    ...[...lines(context).parts(["movimentoCaixaIds"], matchedNear(movements))].flatMap(movementsOfLine),
  ]);
  return movements.filter(({ id }) => !told.has(id!));
}

/** A matched line with all that were matched together with it, such as both ways of money that went back, perhaps in several steps. */
export function matchedTogether(context: Context, line: ExtratoLancamentoJson): ExtratoLancamentoJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  const all = new Map([[line.id, line]]);
  // Those that are found on the way are gone through as well.
  for (const one of all.values()) {
    const own = movementsOfLine(one).flatMap((id) => movements.find(id) ?? []);
    const counters = own.flatMap(
      ({ reversedById, reversesId }) => movements.find(reversedById || reversesId || "") ?? [],
    );
    // Lines that share movements share them all, so the first one finds them: a payout of cards may have hundreds.
    for (const other of [...own.slice(0, 1), ...counters].flatMap((movement) => linesOf(context, movement)))
      if (!all.has(other.id)) all.set(other.id, other);
  }
  return [...all.values()];
}

/** Opens the lines again that were matched with a movement, and what was matched together with them. */
export function reopenLines(context: Context, movement: MovimentoCaixaJson): void {
  const [own] = linesOf(context, movement);
  for (const line of own ? matchedTogether(context, own) : [])
    lines(context).update(line.id!, { ...line, situacao: "PENDENTE" });
}
