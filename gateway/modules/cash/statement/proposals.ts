/** What is proposed for the open lines of a statement. */
import { setImmediate as breath } from "node:timers/promises";
import type { ExtratoLancamentoJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Context } from "../../../core/context.ts";
import { inPortions } from "../../../core/pieces.ts";
import { GROUP_DAYS } from "../shared/statementLines.ts";
import { counterparts, dueFirst } from "./counterparts.ts";
import { correctedFor } from "./enteredInstead.ts";
import { choose } from "./groups.ts";
import { isNextInstalment } from "./invoices.ts";
import { isNamedIn, namesNobody } from "./names.ts";
import { payersOf } from "./people.ts";
import { isOtherWay, propose, type Counterpart, type OpenLine } from "./singles.ts";
import { groupsAround, openLine } from "./groupsAround.ts";

const idsOf = (proposals: readonly SugestaoJson[]) => new Set(proposals.map(({ lancamentoId }) => lancamentoId));

/** Whether the line names somebody else than who has paid this, and another one names him: it may have several of his payments. */
const isToldElsewhere = (line: OpenLine, { person }: Counterpart, open: readonly OpenLine[]): boolean =>
  Boolean(person) &&
  !namesNobody(line.text) &&
  !isNamedIn(line.text, person) &&
  open.some(
    ({ amount, day, text }) =>
      Math.sign(amount) === Math.sign(line.amount) &&
      Math.abs(amount) > Math.abs(line.amount) &&
      Math.abs(day - line.day) <= GROUP_DAYS &&
      isNamedIn(text, person),
  );

/** One counterpart for each line. Those are `doubtful` whose money came otherwise than the bank says, or in another line. */
async function singlesFor(
  context: Context,
  caixaId: string,
  open: readonly ExtratoLancamentoJson[],
): Promise<{ sure: SugestaoJson[]; doubtful: SugestaoJson[] }> {
  const byLine = new Map(open.map((line) => [line.id, line]));
  const told = open.map(openLine);
  // A month of a large company takes long: others have their turn.
  const booked: Counterpart[] = [];
  await inPortions(counterparts(context, caixaId, open), (one) => void booked.push(one));
  const byId = new Map(booked.map((counterpart) => [counterpart.id, counterpart]));
  const proposed = propose(told, booked, payersOf(context, open));
  const taken = new Set(proposed.flatMap(({ contaId }) => contaId || []));
  const pairs = proposed.flatMap((pair) => {
    const line = byLine.get(pair.lancamentoId)!;
    const first = dueFirst(context, pair, line, taken);
    // "Lançar" asks about the one before it, of which goods went back.
    if (isNextInstalment(context, line, first.contaId)) return [];
    if (first.contaId) taken.add(first.contaId);
    return first;
  });
  const isDoubtful = ({ lancamentoId, movimentoCaixaId = "" }: SugestaoJson) => {
    const movement = byId.get(movimentoCaixaId);
    const line = openLine(byLine.get(lancamentoId)!);
    return movement !== undefined && (isOtherWay(line, movement) || isToldElsewhere(line, movement, told));
  };
  return { sure: pairs.filter((pair) => !isDoubtful(pair)), doubtful: pairs.filter(isDoubtful) };
}

/**
 * One counterpart for each line, and then sums for the lines that have none. Money that came and went back is in the books with
 * both of its movements: it pays no title of the same amount.
 */
export async function proposalsFor(
  context: Context,
  caixaId: string,
  all: readonly ExtratoLancamentoJson[],
): Promise<SugestaoJson[]> {
  const corrected = correctedFor(context, caixaId, all);
  const isCorrected = idsOf(corrected);
  const open = all.filter(({ id }) => !isCorrected.has(id));
  if (!open.length) return corrected;
  const { sure, doubtful } = await singlesFor(context, caixaId, open);
  await breath();
  const byMovement = idsOf(sure.filter(({ movimentoCaixaId }) => movimentoCaixaId));
  const groups = groupsAround(
    context,
    caixaId,
    open.filter(({ id }) => !byMovement.has(id)),
    new Set(sure.map(({ movimentoCaixaId }) => movimentoCaixaId)),
  );
  // The bank pays the boletos of a day in one line: a Pix of the same amount is another payment.
  const isInSum = ({ lancamentoId, movimentoCaixaId = "" }: SugestaoJson) =>
    groups.flat().some((one) => one.lancamentoId !== lancamentoId && one.movimentoCaixaIds?.includes(movimentoCaixaId));
  const wentBack = choose(
    groups.filter((group) => new Set(group.map(({ valor }) => Math.sign(Number(valor)))).size > 1),
  );
  const gone = idsOf(wentBack);
  const single = [...sure, ...doubtful.filter((pair) => !isInSum(pair))].filter(
    ({ lancamentoId }) => !gone.has(lancamentoId),
  );
  const known = idsOf([...single, ...wentBack]);
  const others = groups.filter((group) => !group.some(({ lancamentoId }) => known.has(lancamentoId)));
  return [...corrected, ...single, ...wentBack, ...choose(others)];
}
