/** Cash that lay in a drawer before a turn: what an opening or a count finds of it, and where it was booked meanwhile. */
import type {
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { accountOf, cashAccounts, findAccount } from "./shared/accounts.ts";
import { balanceOf, bounded } from "./shared/balances.ts";
import { countedOf, recount } from "./shared/counted.ts";
import {
  carry,
  closings,
  countedBeside,
  inHand,
  lastCount,
  liesIn,
  looseCash,
  mustHold,
  takeFrom,
  takeOver,
  useCounted,
  waitingIn,
} from "./shared/drawer.ts";
import { explain } from "./shared/explained.ts";
import { openDifference, type Difference } from "./shared/fit.ts";
import { transferMoney } from "./shared/movements.ts";
import { withoutOffice } from "./shared/office.ts";
import { foundIn, slipsOf } from "./shared/slips.ts";
import { linesOf } from "./shared/statementLines.ts";
import { cashIn, drawerOf, drawerOfTurn, SHARED_DRAWER, totalsOf, turnIds, turns } from "./shared/turns.ts";

/** The last closing whose cash may still lie in a turn's drawer: nobody has decided on it, nor said since what lies there. */
export const openQuestion = (context: Context, turn: TurnoCaixaJson): FechamentoCaixaJson | undefined =>
  waitingIn(context, drawerOf(turn)).find((closing) => !closing.separadoPor && inHand(closing) > 0);

/** Somebody has said what lies in a drawer: what is left of its closings that wait lies elsewhere. */
export function setApart(context: Context, drawer: string, separadoPor: string): void {
  for (const closing of waitingIn(context, drawer))
    if (!closing.separadoPor && closing.id !== separadoPor)
      closings(context).update(closing.id!, { ...closing, separadoPor });
}

/** What a count has found too much of other kinds: it may have been typed as cash. */
function typedAsCash(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): Cents {
  const others = [...foundIn(totalsOf(context, turn), counted)].filter(([kind]) => kind !== "DINHEIRO");
  return addCents(others.map(([, cents]) => Math.max(0, cents)));
}

/**
 * How much of a closing's cash a turn has not used yet, if so much is `said` to have stayed in the drawer. People may leave out what
 * they have paid with it since: the count tells.
 */
function unusedOf(
  context: Context,
  turn: TurnoCaixaJson,
  said: Cents,
  counted: FechamentoCaixaRapidoRequestJson,
): Cents {
  const most = addCents(waitingIn(context, drawerOf(turn)).map(inHand));
  const more = toCents(counted.dinheiro) - mustHold(context, drawerOf(turn));
  const found = [more, more + typedAsCash(context, turn, counted)];
  const [less, all] = [said - toCents(turn.usouDeAntes), said].map((one) => Math.max(0, Math.min(one, most)));
  const apart = (stayed: Cents) => Math.min(...found.map((one) => Math.abs(one - stayed)));
  return apart(all!) < apart(less!) ? all! : less!;
}

/** Takes what lies in the drawer beside a turn into it, so that the turn counts all; answers how much of it waits in other closings. */
export function gatherCash(
  context: Context,
  turn: TurnoCaixaJson,
  deAntes: number | undefined,
  counted: FechamentoCaixaRapidoRequestJson,
): Cents {
  const waiting = openQuestion(context, turn);
  if (waiting && deAntes === undefined)
    throw invalid(
      `O fechamento nº ${waiting.numero} ainda espera a conferência. Quanto desse dinheiro ficou na gaveta?`,
      "deAntes",
    );
  const drawer = drawerOf(turn);
  const used = waiting ? useCounted(context, drawer, unusedOf(context, turn, toCents(deAntes), counted)) : 0;
  carry(
    context,
    mustHold(context, drawer) - cashIn(context, turn),
    { gaveta: drawer, turnoId: "" },
    { gaveta: drawer, turnoId: turn.id! },
    { sourceId: turn.id!, descricao: "Dinheiro de antes, que estava no caixa" },
  );
  return used;
}

/**
 * Whoever accepts a closing takes all its cash out of the drawer's books, though change stays there overnight. It comes back from
 * where it was booked to, unless the bank has it. If a part of the usual `change` was spent, it was filled up from there.
 */
export function bringBack(
  context: Context,
  turno: TurnoCaixaJson,
  amount: Cents,
  { change = 0, last = lastCount(context, drawerOf(turno)) }: { change?: Cents; last?: FechamentoCaixaJson } = {},
): Cents {
  const gaveta = drawerOf(turno);
  const { id, numero, sangria, caixaDestinoId, turnoId } = last ?? {};
  const from = findAccount(context, caixaDestinoId);
  if (!from) return 0;
  const movements = context.records(MovimentoCaixaSchema);
  const put = movements.list({ match: { source: "FECHAMENTO", sourceId: id, caixa: from.id } });
  const isFilled =
    from.tipo !== "TIPO_CAIXA_BANCO" &&
    movements.exists({ match: { turnoId, source: "ABERTURA", tipoPagamento: "DINHEIRO", valor: fromCents(change) } });
  const part = Math.min(amount, isFilled ? amount : toCents(sangria), balanceOf(context, from.id!));
  if (part <= 0 || put.some((movement) => linesOf(context, movement).length)) return 0;
  transferMoney(context, {
    from: from.id!,
    to: accountOf(context).id!,
    items: [{ tipoPagamento: "DINHEIRO", amount: part }],
    source: "ABERTURA",
    sourceId: turno.id!,
    // One opening may find the change of several closings.
    key: `${turno.id}:${id}`,
    turnoId: "",
    gaveta,
    descricao: `Troco que tinha ficado no caixa (fechamento nº ${numero})`,
  });
  return part;
}

/** Nobody has less change in a drawer, and nobody counts it so much wrongly. */
export const [LEAST_CHANGE, MISCOUNTED] = [20_00, 5_00];

/**
 * An opening balance lies in no drawer until a count finds it: where everybody has a drawer of his own, and that of another account in which
 * the till's cash stands, such as "Caixinha". The latter may lie elsewhere, so it is found as a whole.
 */
function findOpening(context: Context, turn: TurnoCaixaJson, more: Cents): void {
  const gaveta = drawerOf(turn);
  const about = { sourceId: turn.id!, descricao: "Saldo inicial, que estava no caixa" };
  const put = (amount: Cents, from: string) =>
    carry(context, amount, { gaveta: from, turnoId: "" }, { gaveta, turnoId: turn.id! }, about);
  const isWhole = (known: Cents) => known >= LEAST_CHANGE && Math.abs(more - known) <= MISCOUNTED;
  const left = gaveta === SHARED_DRAWER ? 0 : mustHold(context, SHARED_DRAWER);
  const shared = isWhole(left) ? left : Math.min(more, left);
  if (shared > 0) return put(shared, SHARED_DRAWER);
  const whole = cashAccounts(context)
    .map((id) => toCents(findAccount(context, id)?.saldoInicial))
    .find(isWhole);
  if (whole) put(Math.min(whole, looseCash(context)), "");
}

/**
 * How much cash a count may have found that was there before: cash lacks what was typed as such and paid by Pix or card, and has too much what was
 * typed the other way round, unless nobody counts those. None if that explains all.
 */
function broughtIn(found: Difference): Cents[] {
  const others = [...found].flatMap(([kind, cents]) => (kind === "DINHEIRO" ? [] : cents));
  const more = (found.get("DINHEIRO") ?? 0) + addCents(others.map((cents) => Math.max(0, cents)));
  const typedAsOther = addCents(others.map((cents) => Math.max(0, -cents)));
  return Math.abs(more - typedAsOther) <= MISCOUNTED ? [] : [more, more - typedAsOther];
}

/** All closings of the day on which the newest of these was counted: a later shift of it has found other cash than the first. */
function countedWith(context: Context, some: readonly FechamentoCaixaJson[]): FechamentoCaixaJson[] {
  const newest = some
    .map(({ dataHoraFinal = "" }) => dataHoraFinal)
    .toSorted()
    .at(-1);
  const conditions = newest ? bounded("dataHoraFinal", ["GTE", startOf(dayOf(newest))]) : [];
  return newest ? closings(context).list({ match: { situacao: ["PENDENTE", "ACEITO"] }, conditions }) : [];
}

/** The change with which a turn began. */
const changeOf = (context: Context, turnoId = ""): Cents[] =>
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { turnoId, source: "ABERTURA", tipoPagamento: "DINHEIRO" } })
    .map(({ valor }) => toCents(valor));

/** How much cash of before a turn's count may have found. */
function broughtTo(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): Cents[] {
  const { totals, ofOffice } = slipsOf(context, turn, counted);
  const found = foundIn(totals, counted);
  // What the office has entered is no cash that was typed as another kind, unless it was counted as well.
  return broughtIn(found).length ? broughtIn(withoutOffice(found, ofOffice)) : [];
}

/**
 * How much cash may have stayed in a drawer that nobody has opened, if a count of it has `brought` in so much. None if just as much was typed as
 * paid from there: that was hardly paid.
 */
function unopened(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): Cents[] {
  // A count that was rejected may have found it already.
  if (turn.comAbertura || changeOf(context, turn.id).length) return [];
  const brought = broughtTo(context, turn, counted);
  const paid = {
    turnoId: turn.id!,
    tipoPagamento: "DINHEIRO",
    source: ["TITULO", "MANUAL"],
    valor: brought.map((more) => fromCents(-more)),
  };
  return brought.length && context.records(MovimentoCaixaSchema).exists({ match: paid }) ? [] : brought;
}

/** The change that some drawers have had before, as each of their closings may tell it. */
const formerChange = (context: Context, before: readonly FechamentoCaixaJson[]): Cents[] => [
  ...countedWith(context, before).flatMap(({ turnoId, apuracoes, sangria }) => [
    ...changeOf(context, turnoId),
    ...broughtIn(openDifference({ apuracoes })),
    toCents(sangria),
  ]),
  toCents(accountOf(context).saldoInicial),
];

/**
 * Where nobody has opened the till, only the count tells that change had stayed there, in this drawer or in that of the shift before. It is as
 * much as these drawers have had before: anything else is rather a sale that nobody has entered.
 */
export function findStayed(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): void {
  const brought = unopened(context, turn, counted);
  if (!brought.length) return;
  const isFound = (change: Cents) =>
    change >= LEAST_CHANGE &&
    change <= toCents(counted.dinheiro) + MISCOUNTED &&
    brought.some((more) => Math.abs(more - change) <= MISCOUNTED);
  const gaveta = drawerOf(turn);
  const last = lastCount(context, gaveta);
  const beside = countedBeside(context, turn);
  const before = [...(last ? [last] : []), ...beside];
  const known = formerChange(context, before).filter(isFound);
  const handed = beside
    .map(({ turnoId }) => liesIn(context, drawerOfTurn(context, turnoId)))
    .flatMap((there) => [there, ...known.filter((one) => one <= there)])
    .find(isFound);
  const booked = before
    .map((from) => ({ from, change: known.find((one) => one <= toCents(from.sangria)) }))
    .find(({ change }) => change);
  const stayed = handed
    ? takeOver(context, turn, handed)
    : bringBack(context, turn, booked?.change ?? 0, { last: booked?.from });
  const about = { sourceId: turn.id!, descricao: "Dinheiro de antes, que estava no caixa" };
  carry(context, stayed, { gaveta, turnoId: "" }, { gaveta, turnoId: turn.id! }, about);
  if (!last && !stayed) findOpening(context, turn, brought[0]);
}

/**
 * Who has closed her till hands the cash to a colleague, with or without her change, and he counts it with his own: he finds just so much too much.
 * There may be several such tills, and their closings may be accepted: then the cash was booked to the safe. Answers how much he has found.
 * `accepted`: his own closing, if somebody has decided on it already.
 */
function findHanded(
  context: Context,
  turn: TurnoCaixaJson,
  counted: FechamentoCaixaRapidoRequestJson,
  accepted?: FechamentoCaixaJson,
): Cents {
  const drawers = new Map(
    countedBeside(context, turn, true).map((closing) => [drawerOfTurn(context, closing.turnoId), closing]),
  );
  const closed = [...drawers].map(([other, closing]) => {
    const there = liesIn(context, other);
    const booked = there ? undefined : closing;
    const change = addCents(changeOf(context, closing.turnoId));
    return { other, booked, there: there || toCents(closing.sangria), change };
  });
  if (!closed.length) return 0;
  const brought = accepted ? broughtIn(openDifference(accepted)) : broughtTo(context, turn, counted);
  const isFound = (some: { part: Cents }[]) => {
    const all = addCents(some.map(({ part }) => part));
    return all >= LEAST_CHANGE && brought.some((more) => Math.abs(more - all) <= MISCOUNTED);
  };
  const whole = closed.map((one) => ({ ...one, part: one.there }));
  const withoutChange = closed.map((one) => ({ ...one, part: Math.max(0, one.there - one.change) }));
  const handed = [whole, withoutChange].flatMap((all) => [...all.map((one) => [one]), all]).find(isFound) ?? [];
  const about = { reason: `contado no caixa de ${turn.operadorNome}`, descricao: "Dinheiro de outra gaveta" };
  const parts = handed.map(({ other, part, booked }) => {
    if (booked) return bringBack(context, turn, part, { last: booked });
    takeFrom(context, turn, other, part, about);
    return part;
  });
  return addCents(parts);
}

/**
 * Whoever counts again after a rejection may type all that she had counted, though colleagues have taken a part of it since, as change or to count it
 * with theirs. It is lent to her turn for the count; answers how they get it back, once that is stored.
 */
export function lendTaken(
  context: Context,
  turn: TurnoCaixaJson,
  counted: FechamentoCaixaRapidoRequestJson,
): (() => void) | undefined {
  const gaveta = drawerOf(turn);
  const rejected = closings(context).first({
    match: { turnoId: turnIds(turn), situacao: "REJEITADO" },
    orderBy: [{ fieldName: "numero", direction: "DESC" }],
  });
  if (!rejected) return undefined;
  const taken = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { gaveta, turnoId: "", source: "ABERTURA", tipoPagamento: "DINHEIRO" },
      conditions: bounded("createdAt", ["GTE", rejected.dataHoraFinal!]),
    })
    .flatMap(({ valor, sourceId = "" }) => {
      const his = toCents(valor) < 0 ? turns(context).find(sourceId) : undefined;
      return his && drawerOf(his) !== gaveta ? { his, part: -toCents(valor) } : [];
    });
  const all = addCents(taken.map(({ part }) => part));
  if (all < LEAST_CHANGE || broughtTo(context, turn, counted).every((more) => Math.abs(more - all) > MISCOUNTED))
    return undefined;
  const about = { sourceId: turn.id!, descricao: "Dinheiro que um colega já levou, contado de novo" };
  for (const { his, part } of taken)
    carry(context, part, { gaveta: drawerOf(his), turnoId: "" }, { gaveta, turnoId: turn.id! }, about);
  return () => {
    for (const { his, part } of taken) takeFrom(context, his, gaveta, part, { counted: part });
  };
}

/** Cash that colleagues have handed over is no surplus of a count that finds it. */
export function takeHanded(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): boolean {
  const [gaveta, handed] = [drawerOf(turn), findHanded(context, turn, counted)];
  const about = { sourceId: turn.id!, descricao: "Dinheiro que um colega entregou" };
  carry(context, handed, { gaveta, turnoId: "" }, { gaveta, turnoId: turn.id! }, about);
  return handed > 0;
}

/** Who closes last may have handed over her cash before: colleagues have counted it, and their closings may be accepted. */
export function findCountedBefore(context: Context, { id, dataHoraInicial = "" }: FechamentoCaixaJson): void {
  const others = closings(context).list({
    match: { situacao: ["PENDENTE", "ACEITO"] },
    conditions: bounded("dataHoraFinal", ["GT", dataHoraInicial]),
  });
  for (const other of others.filter((one) => one.id !== id)) {
    const turn = turns(context).get(other.turnoId!);
    if (other.situacao === "PENDENTE") {
      if (takeHanded(context, turn, countedOf(other))) recount(context, turn.id!);
      continue;
    }
    const handed = findHanded(context, turn, {}, other);
    const movement = { id: newId(), valor: fromCents(handed), tipoPagamento: "DINHEIRO", competence: other.decididoEm };
    if (handed) explain(context, other, { ...movement, descricao: "Dinheiro que um colega entregou" });
  }
}

/**
 * Whoever types the usual change at the opening may leave the rest of a closing that waits where it lay: the count finds just so much
 * too much. Answers how much of that lies there.
 */
export function findLeft(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): Cents {
  const apart = waitingIn(context, drawerOf(turn)).filter(({ separadoPor = "" }) =>
    turnIds(turn).includes(separadoPor),
  );
  const rest = addCents(apart.map(inHand));
  const more = toCents(counted.dinheiro) - mustHold(context, drawerOf(turn));
  const others = [...foundIn(totalsOf(context, turn), counted)].filter(([kind]) => kind !== "DINHEIRO");
  const typedAsOther = addCents(others.map(([, cents]) => Math.max(0, -cents)));
  if (Math.abs(more - typedAsOther) < Math.abs(more - rest)) return 0;
  if (rest < LEAST_CHANGE || Math.abs(more - rest) > MISCOUNTED || openQuestion(context, turn)) return 0;
  for (const closing of apart) closings(context).update(closing.id!, { ...closing, separadoPor: "" });
  return rest + toCents(turn.usouDeAntes);
}
