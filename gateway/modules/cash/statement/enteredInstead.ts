/** Payments that were put right weeks later, such as one on the wrong debt, and the bank line that had brought their money. */
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { fromCents, sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { drawnAt } from "../../../core/records.ts";
import { around } from "../shared/balances.ts";
import { isStanding } from "../shared/movements.ts";
import { lines, movementsOfLine, withoutLines } from "../shared/statementLines.ts";
import { type Asked, listed, onDay, type Recogniser, type SameMoney } from "./asked.ts";
import { bookedIn } from "./booked.ts";
import { match } from "./matching.ts";
import { isNamedIn, namesNobody } from "./names.ts";
import { amountsOf } from "./people.ts";
import { dayNumber, NEAR } from "./reach.ts";
import { OTHER_LINE } from "./takingBack.ts";

const SOURCES = ["TITULO", "PEDIDO"];

/** Days between both steps of a correction, whichever comes first. */
const APART = 1;

/** Nobody looks for a mistake of longer ago. */
const LATEST = 90;

interface Correction {
  undone: MovimentoCaixaJson;
  /** What the same user has entered in the account around that, and has no line yet. */
  instead: MovimentoCaixaJson[];
}

/** Payments of these amounts and about these days that were taken back later, and those with which the lines were matched. */
function undoneFor(context: Context, open: readonly ExtratoLancamentoJson[]): MovimentoCaixaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  const conditions = around(
    open.map(({ data = "" }) => data),
    NEAR.movement,
  );
  const alike = [...amountsOf(open)].flatMap((amounts) =>
    movements.list({ match: { source: SOURCES, valor: amounts.map(fromCents) }, conditions }),
  );
  return [...alike, ...open.flatMap(movementsOfLine).flatMap((id) => movements.find(id) ?? [])];
}

/** Payments of a line's day with another amount, or in another account, whose document has got the line's money since. */
function undoneOfSame(context: Context, { caixaId, valor, data = "" }: ExtratoLancamentoJson): MovimentoCaixaJson[] {
  const movements = context.records(MovimentoCaixaSchema);
  const later = movements
    .list({ match: { caixa: caixaId, valor, source: SOURCES }, conditions: around([data], 0, LATEST) })
    .filter(isStanding);
  const sourceId = [...new Set(later.flatMap((one) => one.sourceId ?? []))];
  return sourceId.length
    ? movements.list({ match: { sourceId, source: SOURCES }, conditions: around([data], NEAR.movement) })
    : [];
}

function correctionsOf(context: Context, caixaId: string, payments: readonly MovimentoCaixaJson[]): Correction[] {
  const movements = context.records(MovimentoCaixaSchema);
  const isCorrected = ({ reversedById, reverseReason }: MovimentoCaixaJson) =>
    reversedById && reverseReason !== OTHER_LINE;
  const undone = new Map(payments.filter(isCorrected).map((one) => [one.id, one]));
  return [...undone.values()].flatMap((one) => {
    const counter = movements.get(one.reversedById!);
    const entered = movements
      .list({
        match: { caixa: caixaId, source: SOURCES, userId: counter.userId },
        conditions: around([new Date(drawnAt(counter.id!)).toISOString()], APART),
        orderBy: [{ fieldName: "createdAt" }],
      })
      .filter(isStanding);
    return { undone: one, instead: withoutLines(context, entered) };
  });
}

/**
 * What was entered where the line's money belongs, when its first payment was taken back. Whoever does so weeks later enters it with that day's date,
 * and the debt that is open again, or another one, must not get the same money a second time.
 */
function insteadOf(line: ExtratoLancamentoJson, corrections: readonly Correction[]) {
  const { valor = 0, data = "", descricao = "" } = line;
  const former = movementsOfLine(line);
  const isAll = (some: readonly MovimentoCaixaJson[]) => toCents(sum(some.map((one) => one.valor))) === toCents(valor);
  for (const { undone, instead } of corrections) {
    const isReopened = former.includes(undone.id!);
    if (!isReopened && Math.abs(dayNumber(undone.createdAt) - dayNumber(data)) > NEAR.movement) continue;
    // With another amount, only the same document's payment was meant.
    const likely = instead.filter(
      (one) =>
        one.valor! > 0 === valor > 0 &&
        dayNumber(one.createdAt) > dayNumber(undone.createdAt) &&
        (isAll([undone]) || one.sourceId === undone.sourceId),
    );
    const whole = likely.find((one) => isAll([one]));
    const found = whole ? [whole] : isAll(likely) ? likely : [];
    if (!found.length) continue;
    const isHis = ({ sourceId, pessoaNome }: MovimentoCaixaJson) =>
      sourceId === undone.sourceId || !pessoaNome || isNamedIn(descricao, pessoaNome);
    if (isReopened || namesNobody(descricao) || found.every(isHis)) return { found, isReopened };
  }
  return undefined;
}

/**
 * Lines whose payments were taken back and entered anew as one sum, such as the instalments of a patient who gives up in the middle: they are matched
 * with it together.
 */
function enteredAsOne(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
): { one: MovimentoCaixaJson; group: SugestaoJson[] }[] {
  const movements = context.records(MovimentoCaixaSchema);
  const reopened = open.flatMap((line) => {
    const [id = "", ...others] = movementsOfLine(line);
    const undone = others.length ? undefined : movements.find(id);
    return undone?.reversedById ? { line, undone } : [];
  });
  if (reopened.length < 2) return [];
  const undoneOnes = reopened.map(({ undone }) => undone);
  const pairs = correctionsOf(context, caixaId, undoneOnes).flatMap(({ undone, instead }) =>
    instead.flatMap((one) => (one.pessoaNome === undone.pessoaNome ? { undone, one } : [])),
  );
  return [...Map.groupBy(pairs, ({ one }) => one.id).values()].flatMap((same) => {
    const { one } = same[0]!;
    const own = reopened.filter(({ undone }) => same.some((pair) => pair.undone.id === undone.id));
    if (own.length < 2 || toCents(sum(own.map(({ line }) => line.valor))) !== toCents(one.valor)) return [];
    const items = own.map(({ line }) => ({ lancamentoId: line.id!, movimentoCaixaIds: [one.id!] }));
    const group = items.map((item) => ({
      ...item,
      confianca: 0.9,
      movimentoCaixaId: one.id,
      descricao: one.descricao,
      data: one.createdAt,
      valor: one.valor,
      juntos: items.filter((other) => other !== item),
    }));
    return { one, group };
  });
}

/** Proposals for these lines of an account. */
export function correctedFor(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
): SugestaoJson[] {
  const corrections = correctionsOf(context, caixaId, undoneFor(context, open));
  if (!corrections.length) return [];
  const taken = new Set<string>();
  const single = open.flatMap((line) => {
    const { found = [], isReopened } = insteadOf(line, corrections) ?? {};
    const ids = found.map(({ id }) => id!);
    if (!ids.length || ids.some((id) => taken.has(id))) return [];
    for (const id of ids) taken.add(id);
    return {
      lancamentoId: line.id,
      confianca: isReopened ? 1 : 0.85,
      ...(ids.length > 1 ? { movimentoCaixaIds: ids } : { movimentoCaixaId: ids[0] }),
      descricao: listed(found.map(({ descricao = "" }) => descricao)),
      data: found[0]!.createdAt,
      valor: line.valor,
    };
  });
  const known = new Set(single.map(({ lancamentoId }) => lancamentoId));
  const rest = open.filter(({ id }) => !known.has(id));
  return [
    ...single,
    ...enteredAsOne(context, caixaId, rest).flatMap(({ one, group }) => (taken.has(one.id!) ? [] : group)),
  ];
}

/** The same for one of several lines whose money was entered anew as one sum. */
function putRightAsOne(asked: Asked): SameMoney | undefined {
  const { context, line, account } = asked;
  const open = lines(context).list({ match: { caixaId: account.id, situacao: "PENDENTE" } });
  const found = enteredAsOne(context, account.id!, open).find(({ group }) =>
    group.some(({ lancamentoId }) => lancamentoId === line.id),
  );
  if (!found) return undefined;
  const { one, group } = found;
  return {
    question: bookedIn(asked, account.nome, one.descricao, onDay(one.createdAt), toCents(one.valor)),
    about: [one.id],
    agree: () => match(context, ...group),
  };
}

export const putRight: Recogniser = (asked) => {
  const { context, line, account } = asked;
  const undone = [...undoneFor(context, [line]), ...undoneOfSame(context, line)];
  const { found = [] } = insteadOf(line, correctionsOf(context, account.id!, undone)) ?? {};
  if (!found.length) return putRightAsOne(asked);
  const movimentoCaixaIds = found.map(({ id }) => id!);
  const texts = listed(found.map(({ descricao = "" }) => descricao));
  return {
    question: bookedIn(asked, account.nome, texts, onDay(found[0]!.createdAt)),
    about: movimentoCaixaIds,
    agree: () => asked.match({ movimentoCaixaIds }),
  };
};
