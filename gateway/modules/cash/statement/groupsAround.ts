/** What the movements and lines around a bank line may be together. */
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { sum, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { daySpan } from "../../../core/zone.ts";
import { around, during } from "../shared/balances.ts";
import { FEE } from "../shared/movements.ts";
import { GROUP_DAYS, lines, linesOf, withoutLines } from "../shared/statementLines.ts";
import { isCorrection } from "./counterparts.ts";
import { groupsFor, receiptsIn, type Piece } from "./groups.ts";
import { knownPeople, mayPayForOthers } from "./people.ts";
import { fullyNamedIn, isPayerIn } from "./names.ts";
import type { OpenLine } from "./singles.ts";
import { dayNumber } from "./reach.ts";

export const openLine = ({
  id = "",
  valor,
  data,
  descricao = "",
  movimentoCaixaId,
}: ExtratoLancamentoJson): OpenLine => ({
  id,
  amount: toCents(valor),
  day: dayNumber(data),
  text: descricao,
  before: movimentoCaixaId,
});

/** The open lines of the account that may belong to this one. */
export const openAround = (context: Context, { caixaId, data = "" }: ExtratoLancamentoJson): ExtratoLancamentoJson[] =>
  lines(context).list({
    match: { caixaId, situacao: "PENDENTE" },
    conditions: around([data], GROUP_DAYS, GROUP_DAYS, "data"),
  });

/** The other open lines of its day on which money went the same way. */
export const openBeside = (context: Context, line: ExtratoLancamentoJson): ExtratoLancamentoJson[] =>
  openAround(context, line).filter(
    ({ id, valor, data }) =>
      id !== line.id && Math.sign(valor!) === Math.sign(line.valor!) && dayOf(data!) === dayOf(line.data!),
  );

/**
 * Takes out the sums of payments of others than whom the line names, unless he may have paid for several people; and those of his with somebody
 * whom another line names: where all pay the same, any two of them come to the amount.
 */
function ofSenders(
  context: Context,
  groups: readonly SugestaoJson[][],
  told: readonly OpenLine[],
  movements: readonly MovimentoCaixaJson[],
): SugestaoJson[][] {
  const ids = new Set(groups.flat().map(({ lancamentoId }) => lancamentoId));
  const asked = told.filter(({ id }) => ids.has(id));
  if (!asked.length) return [...groups];
  const payers = new Map(movements.map(({ id, pessoaNome }) => [id, pessoaNome]));
  const people = [...payers.values()].filter((name) => name !== undefined);
  const texts = asked.map(({ text }) => text);
  const named = fullyNamedIn(texts, [...people, ...knownPeople(context, texts)]);
  const senders = new Map(asked.map((line, place) => [line.id, { line, own: named[place]! }]));
  const isIn = (name: string, line: OpenLine) =>
    told.some((other) => other !== line && other.amount > 0 === line.amount > 0 && isPayerIn(other.text, name));
  const isOthers = ({ lancamentoId = "", movimentoCaixaIds = [] }: SugestaoJson) => {
    const { line, own } = senders.get(lancamentoId)!;
    const paid = movimentoCaixaIds.flatMap((id) => payers.get(id) || []);
    const strangers = paid.filter((name) => !isPayerIn(line.text, name));
    if (strangers.length && strangers.length < paid.length && strangers.some((name) => isIn(name, line))) return true;
    if (!own.length || !paid.length || paid.some((name) => own.includes(name))) return false;
    return new Set(paid).size < 2 || !mayPayForOthers(context, own);
  };
  return groups.filter((group) => !group.some(isOthers));
}

/** The movements of the account around these lines, and those among them that no other line stands for. */
function movementsAround(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
): { near: MovimentoCaixaJson[]; unmatched: MovimentoCaixaJson[] } {
  const days = open.map(({ data = "" }) => data);
  const near = context
    .records(MovimentoCaixaSchema)
    .list({ match: { caixa: caixaId }, conditions: around(days, GROUP_DAYS + 1) });
  return { near, unmatched: withoutLines(context, near).filter((one) => !isCorrection(context, one)) };
}

/** What some lines may stand for together with others, or several movements together. `used` are proposed already. */
export function groupsAround(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
  used: ReadonlySet<string | undefined> = new Set(),
  sought?: string,
): SugestaoJson[][] {
  if (!open.length) return [];
  const { near, unmatched } = movementsAround(context, caixaId, open);
  const free = unmatched.filter(({ id }) => !used.has(id));
  const far = farCounters(context, free);
  const all = new Map([...open, ...far.lines].map((line) => [line.id, line]));
  const told = [...all.values()].map(openLine);
  const pieces = piecesOf([...free, ...far.movements]);
  const movements = [...near, ...far.movements];
  const groups = ofSenders(context, groupsFor(told, pieces), told, movements);
  const line = told.find(({ id }) => id === sought);
  if (!line || groups.flat().some(({ lancamentoId }) => lancamentoId === sought)) return groups;
  const others = told.filter((one) => one !== line);
  const mistaken = mistakenBy(line.id, free);
  const come = pieces.filter(({ ids }) => !mistaken.has(ids[0]));
  const receipts = ofSenders(context, [receiptsIn(line, others, come)], told, movements);
  return [...groups, ...receipts].filter((group) => group.length);
}

/** What a line had paid by mistake, and was cancelled since: it has not come with it. */
const mistakenBy = (lineId: string, movements: readonly MovimentoCaixaJson[]): ReadonlySet<string | undefined> =>
  new Set(
    movements.flatMap(({ id, reversedById, sourceKey }) =>
      reversedById && sourceKey?.includes(`extrato-${lineId}`) ? id : [],
    ),
  );

/** What this line may stand for together with others, or several movements for it. */
export const groupsWith = (context: Context, line: ExtratoLancamentoJson): SugestaoJson[][] =>
  groupsAround(context, line.caixaId!, openAround(context, line), undefined, line.id);

/** What was taken back long after it came, or the other way round, with the open lines that may stand for it. */
function farCounters(
  context: Context,
  near: readonly MovimentoCaixaJson[],
): { movements: MovimentoCaixaJson[]; lines: ExtratoLancamentoJson[] } {
  const known = new Map(near.map((one) => [one.id, one]));
  const counters = near.flatMap(({ reversedById, reversesId }) => {
    const counter = reversedById || reversesId;
    const found = counter && (known.get(counter) ?? context.records(MovimentoCaixaSchema).find(counter));
    return found && !linesOf(context, found).length ? [found] : [];
  });
  const movements = counters.filter(({ id }) => !known.has(id));
  const days = new Map(counters.map((one) => [dayOf(one.createdAt!), one]));
  // What came with it may stand in the same line.
  const beside = movements.flatMap(({ caixa, pessoaId, createdAt = "" }) => {
    const { start, end } = daySpan(dayOf(createdAt))!;
    const conditions = during(["GTE", new Date(start)], ["LTE", new Date(end)]);
    const own = pessoaId ? context.records(MovimentoCaixaSchema).list({ match: { caixa, pessoaId }, conditions }) : [];
    return own.filter((one) => !known.has(one.id) && !linesOf(context, one).length);
  });
  return {
    movements: [...new Map([...movements, ...beside].map((one) => [one.id, one])).values()],
    lines: [...days.values()].flatMap(({ caixa: caixaId, createdAt: data }) => openAround(context, { caixaId, data })),
  };
}

/** Movements as parts of sums: a receipt stands with the fee that was taken from it, and so does what took both back. */
function piecesOf(movements: readonly MovimentoCaixaJson[]): Piece[] {
  const byId = new Map(movements.map((movement) => [movement.id, movement]));
  const fees = new Map(
    movements.flatMap((one) => (one.source === FEE && !one.reversesId ? [[one.sourceKey, one]] : [])),
  );
  const feeOf = ({ sourceKey, reversesId }: MovimentoCaixaJson) => {
    if (!reversesId) return fees.get(`${FEE}:${sourceKey}`);
    const back = byId.get(fees.get(`${FEE}:${byId.get(reversesId)?.sourceKey}`)?.reversedById);
    return back?.reversedById ? undefined : back;
  };
  // A fee whose receipt has a line already stands by itself: banks often take those of a day at once.
  const withReceipt = new Set(movements.map(feeOf));
  const own = movements.filter((movement) => !withReceipt.has(movement));
  return own.map((movement) => {
    const { createdAt = "", tipoPagamento = "", pessoaId, pessoaNome = "", descricao = "", sourceId = "" } = movement;
    const fee = feeOf(movement);
    const parts = fee ? [movement, fee] : [movement];
    return {
      ids: parts.map(({ id }) => id!),
      amount: toCents(sum(parts.map(({ valor }) => valor))),
      day: dayNumber(createdAt),
      data: createdAt,
      type: tipoPagamento,
      person: pessoaId || pessoaNome,
      name: pessoaNome,
      origin: sourceId,
      text: descricao,
      counter: movement.reversedById || movement.reversesId,
      isBack: Boolean(movement.reversesId),
      fee: toCents(fee?.valor),
    };
  });
}
