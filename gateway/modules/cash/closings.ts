/** Till closings: the counted money of a turn, until a manager accepts or rejects it. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type {
  FechamentoCaixaJson,
  FechamentoCaixaRapidoRequestJson,
  TurnoCaixaJson,
} from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf } from "../../../src/core/money/days.ts";
import { addCents, fromCents, sum, toCents, type Cents } from "../../../src/core/money/money.ts";
import { cashInOtherKinds } from "../../../src/modules/cash/shared/closings.ts";
import { differencesInMoney, typeOfModality } from "../../../src/modules/cash/shared/counting.ts";
import { paymentTypeFacts } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { between } from "../../core/filter.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { changeNotices, defineEvent, mayHear, members, notify } from "../../core/notifications.ts";
import { pick } from "../../core/pick.ts";
import { newId } from "../../core/records.ts";
import { accountOf, cashAccounts, demandActive, findAccount, SALES_ACCOUNT } from "./shared/accounts.ts";
import { balanceOf, bounded } from "./shared/balances.ts";
import { compare, forgetCount, recount } from "./shared/counted.ts";
import {
  carry,
  cashLine,
  closings,
  countedBeside,
  inHand,
  lastCount,
  liesIn,
  looseCash,
  mustHold,
  standing,
  takeOver,
  useCounted,
  waitingIn,
} from "./shared/drawer.ts";
import { cashRest, correctionsOf, OTHER_KIND, UNBOOKED } from "./shared/explained.ts";
import { openDifference, type Difference } from "./shared/fit.ts";
import {
  findMovement,
  isStanding,
  postMovement,
  reverseMovement,
  staysOutside,
  transferMoney,
} from "./shared/movements.ts";
import { pixShown, trustBank } from "./shared/shownByBank.ts";
import { foundIn, slipsOf } from "./shared/slips.ts";
import { linesOf } from "./shared/statementLines.ts";
import { TILL_SURPLUS } from "./shared/standardChart.ts";
import {
  cashIn,
  currentTurn,
  drawerOf,
  leftTurns,
  resumeTurn,
  SHARED_DRAWER,
  totalsOf,
  turnIds,
  turns,
} from "./shared/turns.ts";
import { accountCalled, placesOf, usualPlaces } from "./shared/usualPlaces.ts";

/** A turn that was not closed by its operator; only users who may accept closings can count it. */
function leftTurn(context: Context, id: string): TurnoCaixaJson {
  context.demand("financeiro.fechamento_caixa.aceita");
  if (!leftTurns(context).some((one) => one.id === id))
    throw invalid("Este caixa já foi fechado, ou quem o abriu pode fechá-lo.", "turnoId");
  return turns(context).get(id);
}

/** The last closing whose cash may still lie in a turn's drawer: nobody has decided on it, nor said since what lies there. */
export const openQuestion = (context: Context, turn: TurnoCaixaJson): FechamentoCaixaJson | undefined =>
  waitingIn(context, drawerOf(turn)).find((closing) => !closing.separadoPor && inHand(closing) > 0);

/** Somebody has said what lies in a drawer: what is left of its closings that wait lies elsewhere. */
export function setApart(context: Context, drawer: string, separadoPor: string): void {
  for (const closing of waitingIn(context, drawer))
    if (!closing.separadoPor && closing.id !== separadoPor)
      closings(context).update(closing.id!, { ...closing, separadoPor });
}

/** Takes what lies in the drawer beside a turn into it, so that the turn counts all; answers how much of it waits in other closings. */
function gatherCash(context: Context, turn: TurnoCaixaJson, deAntes: number | undefined): Cents {
  const waiting = openQuestion(context, turn);
  if (waiting && deAntes === undefined)
    throw invalid(
      `O fechamento nº ${waiting.numero} ainda espera a conferência. Quanto desse dinheiro ficou na gaveta?`,
      "deAntes",
    );
  const drawer = drawerOf(turn);
  const used = waiting ? useCounted(context, drawer, toCents(deAntes) - toCents(turn.usouDeAntes)) : 0;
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

/**
 * Where nobody has opened the till, only the count tells that change had stayed there, in this drawer or in that of the shift before. It is as
 * much as these drawers have had before: anything else is rather a sale that nobody has entered.
 */
function findStayed(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): void {
  const [gaveta, tipoPagamento] = [drawerOf(turn), "DINHEIRO"];
  const movements = context.records(MovimentoCaixaSchema);
  const changeIn = (turnoId = "") =>
    movements.list({ match: { turnoId, source: "ABERTURA", tipoPagamento } }).map(({ valor }) => toCents(valor));
  // A count that was rejected may have found it already.
  if (turn.comAbertura || changeIn(turn.id).length) return;
  const brought = broughtIn(foundIn(slipsOf(context, turn, counted).totals, counted));
  if (!brought.length) return;
  // Just as much was typed as paid from there: that was hardly paid.
  const paid = {
    turnoId: turn.id!,
    tipoPagamento,
    source: ["TITULO", "MANUAL"],
    valor: brought.map((more) => fromCents(-more)),
  };
  if (movements.exists({ match: paid })) return;
  const isFound = (change: Cents) =>
    change >= LEAST_CHANGE &&
    change <= toCents(counted.dinheiro) + MISCOUNTED &&
    brought.some((more) => Math.abs(more - change) <= MISCOUNTED);
  const last = lastCount(context, gaveta);
  const beside = countedBeside(context, turn);
  const before = [...(last ? [last] : []), ...beside];
  const known = countedWith(context, before)
    .flatMap(({ turnoId, apuracoes, sangria }) => [
      ...changeIn(turnoId),
      ...broughtIn(openDifference({ apuracoes })),
      toCents(sangria),
    ])
    .concat(toCents(accountOf(context).saldoInicial))
    .filter(isFound);
  const booked = before
    .map((from) => ({ from, change: known.find((one) => one <= toCents(from.sangria)) }))
    .find(({ change }) => change);
  const handed = beside
    .map(({ turnoId }) => liesIn(context, drawerOf(turns(context).get(turnoId!))))
    .flatMap((there) => [there, ...known.filter((one) => one <= there)])
    .find(isFound);
  const about = { sourceId: turn.id!, descricao: "Dinheiro de antes, que estava no caixa" };
  const stayed = handed
    ? takeOver(context, turn, handed)
    : bringBack(context, turn, booked?.change ?? 0, { last: booked?.from });
  carry(context, stayed, { gaveta, turnoId: "" }, { gaveta, turnoId: turn.id! }, about);
  if (!last && !stayed) findOpening(context, turn, brought[0]);
}

/**
 * Whoever types the usual change at the opening may leave the rest of a closing that waits where it lay: the count finds just so much
 * too much. Answers how much of that lies there.
 */
function findLeft(context: Context, turn: TurnoCaixaJson, counted: FechamentoCaixaRapidoRequestJson): Cents {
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

const DAY = 86_400_000;

/** Each day some coins are missing or too much, and a busy till gives wrong change: up to a hundredth of what it took. */
const COINS = 200;
const OF_TAKINGS = 0.01;
/** So much calls in any case. */
const WRONG_CHANGE = 20_00;
/** Smaller amounts call whenever those of some weeks have come to so much again: coins alone may. */
const IN_WEEKS = 50_00;
const WEEKS = 28 * DAY;

const uneven = defineEvent({
  key: "financeiro.fechamento.diferenca",
  name: "Diferenças no fechamento de caixa",
  description: "Um caixa foi fechado com falta ou sobra, e alguém precisa aceitar ou rejeitar o fechamento",
  group: "financeiro",
  permission: "financeiro.fechamento_caixa.aceita",
});
const addressOf = (id = ""): string => `/fechamentos-caixa?id=${id}`;

/**
 * What others have paid from some drawer, and what the count of another one has taken for its own: whoever counts first may lack so
 * much for other reasons.
 */
function paidElsewhere(context: Context, { id, dataHoraInicial = "", diferenca }: FechamentoCaixaJson): string[] {
  const since = { fieldName: "dataHoraFinal", operator: "GTE", value: dataHoraInicial } as const;
  const others = closings(context).list({ match: { situacao: ["PENDENTE", "ACEITO"] }, conditions: [since] });
  return others
    .filter((other) => other.id !== id)
    .flatMap(({ saidasDeOutros = [], operadorNome }) =>
      saidasDeOutros
        .filter(({ achada, valor }) => achada && toCents(valor) <= -toCents(diferenca))
        .map(
          ({ userName, valor }) =>
            `${userName} pagou ${formataDinheiro(valor)} de alguma gaveta, e contaram na de ${operadorNome}: confirme de qual foi. `,
        ),
    );
}

/** Who else has had the drawer in his hands: what is missing need not be missing of the operator's own. */
function whoElse(
  context: Context,
  { id, turnoId = "", operadorNome, entradasDeOutros = [] }: FechamentoCaixaJson,
): string {
  const last = lastCount(context, drawerOf(turns(context).get(turnoId)), { except: id });
  const counter = last && (last.contadoPorNome || last.operadorNome);
  const took = entradasDeOutros.map(
    ({ userName, valor }) => `${userName} recebeu ${formataDinheiro(valor)} em dinheiro`,
  );
  return [
    ...(took.length ? [`${took.join(", ")}. `] : []),
    ...(counter && counter !== operadorNome ? [`Quem contou a gaveta antes foi ${counter}. `] : []),
  ].join("");
}

/** Bills and purchases that came to just what is too much: they were hardly paid from this drawer, though whoever entered them left it so. */
function paidWithOther(context: Context, closing: FechamentoCaixaJson): string {
  const { turnoId = "", dataHoraFinal = "" } = closing;
  const found = cashFound(closing);
  if (found <= 0) return "";
  const since = new Date(Date.parse(dataHoraFinal) - DAY).toISOString();
  const gaveta = drawerOf(turns(context).get(turnoId));
  const match = { gaveta, tipoPagamento: "DINHEIRO", source: ["TITULO", "MANUAL"], valor: fromCents(-found) };
  const conditions = between("createdAt", since, dataHoraFinal);
  const paid = context.records(MovimentoCaixaSchema).list({ match, conditions }).find(isStanding);
  return paid
    ? `É o valor de "${paid.descricao}": se isso foi pago com outro dinheiro, cancele o pagamento e lance-o na conta de onde o dinheiro saiu. `
    : "";
}

/** What those who decide on closings have sold on credit while somebody else had the till: its papers are theirs. */
function soldByOffice(context: Context, { turnoId = "", operadorId }: FechamentoCaixaJson): Cents {
  const deciders = members(context).filter((user) => mayHear(context, "financeiro.fechamento_caixa.aceita", user));
  const match = { turnoId: turnIds(turns(context).get(turnoId)), userId: deciders.map(({ id }) => id!) };
  const sold = context.records(MovimentoCaixaSchema).list({ match });
  return sold
    .filter(
      ({ userId, tipoPagamento = "" }) =>
        userId !== operadorId && paymentTypeFacts(tipoPagamento).countedAs === "DUPLICATA",
    )
    .reduce((total, { valor }) => total + toCents(valor), 0);
}

/** What small amounts that this operator has lacked, or had too much, come to, if they have come to so much again with this one. */
function addedUp(
  context: Context,
  { id, operadorId, dataHoraFinal = "" }: FechamentoCaixaJson,
  cents: Cents,
): Cents | undefined {
  const since = new Date(Date.parse(dataHoraFinal) - WEEKS).toISOString();
  const former = closings(context)
    .list({
      match: { operadorId, situacao: ["PENDENTE", "ACEITO"] },
      conditions: between("dataHoraFinal", since, dataHoraFinal),
    })
    .filter((closing) => closing.id !== id)
    .map(({ diferenca }) => toCents(diferenca))
    .filter((one) => one < 0 === cents < 0 && Math.abs(one) < WRONG_CHANGE)
    .reduce((total, one) => total + Math.abs(one), 0);
  const all = former + Math.abs(cents);
  return Math.floor(all / IN_WEEKS) > Math.floor(former / IN_WEEKS) ? all : undefined;
}

/** Tells those who decide on it that cash is missing, whatever else was counted in its place, or that there is too much. */
function tellDifference(context: Context, closing: FechamentoCaixaJson): void {
  const { id, numero, operadorNome, diferenca, faltouNaAbertura, apuracoes } = closing;
  const slips = toCents(apuracoes?.find(({ modalidade }) => modalidade === "DUPLICATA")?.diferenca);
  const atOffice = slips < 0 ? Math.min(-slips, soldByOffice(context, closing)) : 0;
  const cents = toCents(diferenca) + atOffice + pixShown(context, closing);
  const amounts: [amount: number, what: (text: string) => string][] = [
    [fromCents(Math.abs(cents)), (text) => `${cents < 0 ? "faltam" : "sobram"} ${text}`],
    [
      cashInOtherKinds({ ...closing, diferenca: fromCents(cents) }),
      (text) => `faltam ${text} em dinheiro, informados em outra forma`,
    ],
    [Number(faltouNaAbertura ?? 0), (text) => `faltavam ${text} na abertura`],
  ];
  const said = amounts.flatMap(([amount, what]) => (amount > 0 ? what(formataDinheiro(amount)) : []));
  if (!said.length) return;
  const title = `Fechamento de caixa nº ${numero}: ${said.join(", ")}`;
  const isOwed = !toCents(faltouNaAbertura) && differencesInMoney(apuracoes).every(({ amount }) => !amount);
  const calm = isOwed ? "O dinheiro confere: a diferença está no que ainda vai ser recebido. " : "";
  const others =
    cents < 0
      ? [whoElse(context, closing), ...paidElsewhere(context, closing)].join("")
      : paidWithOther(context, closing);
  const small = Math.max(COINS, Math.min(OF_TAKINGS * toCents(closing.apurado), WRONG_CHANGE - 1));
  const isSmall = amounts.every(([amount]) => toCents(amount) <= small);
  const all = isSmall ? addedUp(context, closing, cents) : undefined;
  const together = all
    ? `Em quatro semanas ${cents < 0 ? "faltaram" : "sobraram"} ${formataDinheiro(fromCents(all))}, aos poucos. `
    : "";
  const body = `${calm}${together}O caixa de ${operadorNome} espera a conferência. ${others}Aceite ou rejeite o fechamento.`;
  notify(context, { event: uneven, title, body, actionUrl: addressOf(id), isQuiet: isSmall && !all });
}

/** A bill that somebody else has entered as paid from the drawer may have been paid from his purse, and whoever counts knew of it. */
function tellPaidByOthers(context: Context, { id, numero, saidasDeOutros = [] }: FechamentoCaixaJson): void {
  const movements = context.records(MovimentoCaixaSchema);
  for (const { descricao, movimentoCaixaId = "", userName, valor } of saidasDeOutros) {
    const { source = "", userId } = movements.get(movimentoCaixaId);
    if (userId !== context.caller.user?.id && ["TITULO", "MANUAL"].includes(source))
      tellOfDay(context, uneven, "em contas que outros pagaram, e que saíram da gaveta contada", {
        what: `Fechamento nº ${numero}: ${descricao}, por ${userName}`,
        amount: toCents(valor),
        actionUrl: addressOf(id),
        isUsual: true,
        callsNobody: true,
      });
  }
}

/** Who has decided on a closing needs its notice no more. */
const forgetDifference = (context: Context, id: string): void =>
  changeNotices(context, [context.user.id!], ({ read, actionUrl }) => !read && actionUrl === addressOf(id), {
    read: true,
  });

/** Closes the caller's turn with the counted amounts, or one that was left open by another operator. */
export function closeTurn(
  context: Context,
  { turnoId, deAntes, ...counted }: FechamentoCaixaRapidoRequestJson,
  obs = "",
): FechamentoCaixaJson {
  return context.transaction(() => {
    const turn = turnoId ? leftTurn(context, turnoId) : currentTurn(context);
    if (!turn) throw invalid("Não há caixa aberto para fechar. Abra o caixa primeiro.");
    const left = findLeft(context, turn, counted);
    const used = gatherCash(context, turn, left ? fromCents(left) : deAntes);
    findStayed(context, turn, counted);
    // Movements of one moment stand some milliseconds ahead, one after the other: all of the turn come before its end.
    const last = context.records(MovimentoCaixaSchema).first({
      match: { turnoId: turnIds(turn) },
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    });
    const now = [new Date().toISOString(), last?.createdAt ?? ""].toSorted().at(-1)!;
    turns(context).update(turn.id!, { ...turns(context).get(turn.id!), aberto: false, fim: now });
    const { user } = context.caller;
    const closing: FechamentoCaixaJson = {
      numero: closings(context).nextNumber("numero"),
      situacao: "PENDENTE",
      dataHoraInicial: turn.inicio,
      dataHoraFinal: now,
      operadorId: turnoId ? turn.operadorId : user?.id,
      operadorNome: (turnoId ? turn.operadorNome : user?.name) ?? "Sistema",
      ...(turnoId && { contadoPorNome: user?.name }),
      turnoId: turn.id,
      obs: obs.trim(),
      faltouNaAbertura: turn.faltouNaAbertura,
      veioDeAntes: fromCents(used),
    };
    const stored = closings(context).create(compare(context, closing, counted));
    setApart(context, drawerOf(turn), stored.id!);
    tellDifference(context, stored);
    tellPaidByOthers(context, stored);
    return stored;
  });
}

/** A closing that waits for a decision; others are refused, so that two managers cannot withdraw the money twice. */
export function pendingClosing(context: Context, id: string): FechamentoCaixaJson {
  const closing = closings(context).get(id);
  if (closing.situacao === "PENDENTE") return closing;
  const done = closing.situacao === "ACEITO" ? "aceito" : "rejeitado";
  throw invalid(`O fechamento nº ${closing.numero} já foi ${done} por ${closing.decididoPorNome}.`);
}

const decided = (context: Context, situacao: "ACEITO" | "REJEITADO"): FechamentoCaixaJson => ({
  situacao,
  decididoPorNome: context.caller.user?.name ?? "Sistema",
  decididoEm: new Date().toISOString(),
});

interface Acceptance {
  /** Account to which the counted cash is moved; missing: it stays in the till. */
  destination?: string;
  postShortage?: boolean;
}

/** What a count has found too much or too little of cash, without what was typed as another kind. */
const cashFound = ({ apuracoes }: FechamentoCaixaJson): Cents => cashRest(openDifference({ apuracoes }));

/**
 * The accepted closing in which just the opposite was found: of the same drawer the last one, which had counted wrongly, else of another drawer about
 * then, to which that cash was handed over.
 */
function counterpartOf(context: Context, closing: FechamentoCaixaJson): FechamentoCaixaJson | undefined {
  const found = cashFound(closing);
  if (!found) return undefined;
  const [at, drawer] = [Date.parse(closing.dataHoraFinal!), drawerOf(turns(context).get(closing.turnoId!))];
  const isOpposite = (other: FechamentoCaixaJson) => cashFound(other) === -found && !other.explicacoes?.length;
  const last = lastCount(context, drawer, { except: closing.id });
  if (last?.situacao === "ACEITO" && isOpposite(last)) return last;
  const near = [
    { fieldName: "dataHoraFinal", operator: "GTE", value: new Date(at - DAY).toISOString() },
    { fieldName: "dataHoraFinal", operator: "LTE", value: new Date(at + DAY).toISOString() },
  ] as const;
  return closings(context)
    .list({ match: { situacao: "ACEITO" }, conditions: [...near] })
    .find((other) => isOpposite(other) && drawerOf(turns(context).get(other.turnoId!)) !== drawer);
}

/** Turns of other drawers that were opened meanwhile with just the cash that this count lacks, one of them or all of a day: it was their change. */
function openedWith(context: Context, closing: FechamentoCaixaJson): TurnoCaixaJson[] {
  const [missing, drawer] = [-cashFound(closing), drawerOf(turns(context).get(closing.turnoId!))];
  if (missing <= 0) return [];
  const opened = turns(context)
    .list({
      conditions: [
        { fieldName: "trocoNovo", operator: "NOT_NULL" },
        { fieldName: "inicio", operator: "GTE", value: closing.dataHoraInicial },
        { fieldName: "inicio", operator: "LTE", value: closing.dataHoraFinal },
      ],
    })
    .filter((turn) => drawerOf(turn) !== drawer);
  const days = new Set(opened.map(({ inicio }) => dayOf(inicio!)));
  const together = [...days].map((day) => opened.filter(({ inicio }) => dayOf(inicio!) === day));
  const isMissing = (some: TurnoCaixaJson[]) => toCents(sum(some.map(({ trocoNovo }) => trocoNovo))) === missing;
  return [...opened.map((turn) => [turn]), ...together].find(isMissing) ?? [];
}

/** The account at which most of the turn's money of a kind has arrived, such as the bank's for Pix: there it is missing. */
function arrivedAt(context: Context, turn: TurnoCaixaJson, tipoPagamento: string): string | undefined {
  const own = context.records(MovimentoCaixaSchema).list({ match: { turnoId: turnIds(turn), tipoPagamento } });
  const sums = [...Map.groupBy(own, ({ caixa }) => caixa)].map(([caixa, some]) => ({
    caixa,
    valor: sum(some.map(({ valor }) => valor)),
  }));
  return sums.toSorted((one, other) => other.valor - one.valor)[0]?.caixa;
}

/** Where the drawers' money is kept, if this one has paid out more cash than it ever held: then that came from there, and is no surplus. */
function safeBehind(context: Context, closing: FechamentoCaixaJson, destination?: string): CaixaJson | undefined {
  const found = cashFound(closing);
  const safe = found > 0 && toCents(cashLine(closing)?.apurado) < 0 ? findAccount(context, destination) : undefined;
  const isSafe = safe && safe.tipo !== "TIPO_CAIXA_BANCO" && safe.nome !== SALES_ACCOUNT;
  return isSafe && balanceOf(context, safe.id!) >= found ? safe : undefined;
}

/**
 * The cashier has withdrawn the money for a bill, and somebody else has entered that as paid from her drawer: the count has found just
 * as much too much, since it left once. The withdrawal is taken back.
 */
function forgetToldTwice(context: Context, closing: FechamentoCaixaJson): void {
  const found = cashFound(closing);
  if (found <= 0) return;
  const movements = context.records(MovimentoCaixaSchema);
  const turnoId = turnIds(turns(context).get(closing.turnoId!));
  const match = { turnoId, tipoPagamento: "DINHEIRO", valor: fromCents(-found) };
  const isPaid = movements.list({ match: { ...match, source: ["TITULO", "MANUAL"] } }).some(isStanding);
  const withdrawn = movements
    .list({ match: { ...match, source: "SANGRIA" } })
    // If somebody has said what it was for, it is an expense of its own.
    .find((one) => !one.planoContaId && staysOutside(context, one));
  if (!isPaid || !withdrawn) return;
  const { id = "", competence } = withdrawn;
  reverseMovement(context, id, "O mesmo dinheiro está em um pagamento", { turnoId: closing.turnoId, competence });
  recount(context, closing.turnoId!);
}

/** Accepts a closing. Its corrections belong to no turn, or the next one would miss the money. */
export function acceptClosing(
  context: Context,
  id: string,
  { destination, postShortage }: Acceptance,
): FechamentoCaixaJson {
  return context.transaction(() => {
    forgetToldTwice(context, pendingClosing(context, id));
    const closing = pendingClosing(context, id);
    const { numero, operadorNome, apuracoes = [] } = closing;
    const corrections = correctionsOf(openDifference({ apuracoes }));
    const other = counterpartOf(context, closing);
    const opened = other ? [] : openedWith(context, closing);
    const safe = other ? undefined : safeBehind(context, closing, destination);
    const isHanded = (modalidade: string) => modalidade === "DINHEIRO" && Boolean(other || opened.length);
    const missing = corrections
      .filter(({ modalidade }) => !isHanded(modalidade))
      .reduce((total, { rest }) => total - Math.min(0, rest), 0);
    const isShort = missing > 0 && Boolean(postShortage);
    const turn = turns(context).get(closing.turnoId!);
    const drawer = drawerOf(turn);
    const cash = inHand(closing);
    const isWithdrawn = destination !== undefined && cash > 0;
    const surplusPlaces = placesOf(accountCalled(context, TILL_SURPLUS), usualPlaces(context, true));
    const correct = (kind: string, amount: Cents, what: string, key = "", competence?: string) =>
      amount &&
      postMovement(context, {
        amount,
        ...(kind === "DINHEIRO" && { account: standing(context, drawer, Math.abs(amount))[0].account, gaveta: drawer }),
        // What never came is missing where it was entered, such as at the bank.
        ...(amount < 0 && kind !== "DINHEIRO" && { account: arrivedAt(context, turn, typeOfModality(kind)) }),
        source: "ACERTO",
        sourceId: id,
        key: [id, kind, key].filter(Boolean).join(":"),
        turnoId: "",
        tipoPagamento: typeOfModality(kind),
        competence,
        // Book both sides of a changed type at the same account of the chart, so that they cancel out.
        ...((key || amount > 0) && surplusPlaces),
        descricao: `${what} no fechamento de caixa nº ${numero} (${operadorNome})`,
      });
    for (const { modalidade, changed, rest } of corrections) {
      const isCash = modalidade === "DINHEIRO";
      correct(modalidade, changed, "Outra forma de pagamento", OTHER_KIND);
      // Surplus cash enters the books also if it stays in the till, or each later closing would find it again.
      if (isCash && safe)
        transferMoney(context, {
          from: safe.id!,
          to: accountOf(context).id!,
          items: [{ tipoPagamento: "DINHEIRO", amount: rest }],
          source: "TRANSFERENCIA",
          sourceId: id,
          turnoId: "",
          gaveta: drawer,
          descricao: `Dinheiro que ${operadorNome} pagou, e que não estava na gaveta (fechamento nº ${numero})`,
        });
      else if ((isShort && !isHanded(modalidade)) || (isCash && rest > 0))
        correct(modalidade, rest, rest < 0 ? "Falta" : "Sobra");
      else if (isCash && rest < 0) {
        // Book missing cash as unexplained, whoever answers for it: it is not in the drawer, where the next turn would miss it.
        correct(modalidade, rest, "Falta a esclarecer", `${OTHER_KIND}:falta`);
        correct(UNBOOKED, -rest, "Falta a esclarecer", `${OTHER_KIND}:falta`);
      }
    }
    const explained = (one: FechamentoCaixaJson, descricao: string): FechamentoCaixaJson["explicacoes"] => [
      ...(one.explicacoes ?? []),
      { modalidade: "DINHEIRO", valor: fromCents(cashFound(one)), descricao },
    ];
    const isSame = other && drawerOf(turns(context).get(other.turnoId!)) === drawer;
    const passed = (by: FechamentoCaixaJson) =>
      `${isSame ? "contados a mais num fechamento e a menos no outro" : "passados de um caixa a outro"} (fechamento nº ${by.numero}, ${by.operadorNome})`;
    for (const turn of opened) turns(context).update(turn.id!, { ...turn, trocoNovo: 0 });
    if (opened.length)
      postMovement(context, {
        amount: cashFound(closing),
        source: "ABERTURA",
        sourceId: id,
        key: `${id}:troco`,
        turnoId: "",
        tipoPagamento: UNBOOKED,
        descricao: `Troco de outros caixas, que saiu do caixa de ${operadorNome}`,
      });
    if (other) {
      const booked = findMovement(context, "ACERTO", `${other.id}:DINHEIRO`);
      const since = booked?.competence || booked?.createdAt;
      const wasLost = toCents(booked?.valor) < 0;
      // The surplus is no income, not even in the month before, and the missing cash needs no explanation any more.
      correct(
        UNBOOKED,
        -Math.abs(cashFound(closing)),
        isSame ? "Dinheiro contado errado" : "Dinheiro de outro caixa",
        `${OTHER_KIND}:passado`,
        wasLost ? undefined : since,
      );
      // Nor is it a loss, if somebody has booked it as one.
      if (wasLost)
        postMovement(context, {
          ...pick(booked!, ["planoContaId", "planoContaNome", "centroCustoId", "centroCustoNome"]),
          amount: -toCents(booked!.valor),
          source: "ACERTO",
          sourceId: other.id!,
          key: `${other.id}:${OTHER_KIND}:passado`,
          turnoId: "",
          tipoPagamento: UNBOOKED,
          competence: since,
          descricao: `Dinheiro que ${isSame ? "foi contado errado" : "estava em outro caixa"}, e não faltou no fechamento nº ${other.numero}`,
        });
      closings(context).update(other.id!, {
        ...other,
        explicacoes: explained(other, passed(closing)),
        ...(wasLost && { faltaLancada: fromCents(toCents(other.faltaLancada) + toCents(booked!.valor)) }),
      });
    }
    const target = isWithdrawn ? accountOf(context, destination) : undefined;
    if (target) {
      if (!destination || target.nome === SALES_ACCOUNT)
        throw invalid("Escolha a conta que recebe o dinheiro do caixa.", "caixaDestinoId");
      demandActive(target, "caixaDestinoId");
      for (const { account, amount } of standing(context, drawer, cash))
        transferMoney(context, {
          from: account,
          to: target.id!,
          items: [{ tipoPagamento: "DINHEIRO", amount }],
          source: "FECHAMENTO",
          sourceId: id,
          key: `${id}:${account}`,
          turnoId: "",
          gaveta: drawer,
          descricao: `Sangria do fechamento de caixa nº ${numero} (${operadorNome})`,
        });
    } else if (closing.separadoPor && cash > 0) {
      carry(
        context,
        cash,
        { gaveta: drawer, turnoId: "" },
        { gaveta: "", turnoId: "" },
        { sourceId: closing.turnoId!, descricao: `Dinheiro do fechamento nº ${numero}, que não está na gaveta` },
      );
    }
    forgetDifference(context, id);
    const why =
      (other && passed(other)) ||
      (safe && `pagos com dinheiro da conta ${safe.nome}`) ||
      (opened.length &&
        `levados como troco para outros caixas (${opened.map((turn) => turn.operadorNome).join(", ")})`);
    closings(context).update(id, {
      ...closing,
      ...decided(context, "ACEITO"),
      ...(why && { explicacoes: explained(closing, why) }),
      ...(target && { caixaDestinoId: target.id, caixaDestinoNome: target.nome, sangria: fromCents(cash) }),
      ...(isShort && { faltaLancada: fromCents(missing) }),
    });
    trustBank(context, closing.turnoId!);
    return closings(context).get(id);
  });
}

export function rejectClosing(context: Context, id: string, reason: string): FechamentoCaixaJson {
  const motivo = reason.trim();
  if (!motivo) throw invalid("Informe o motivo da rejeição.", "motivo");
  return context.transaction(() => {
    const closing = pendingClosing(context, id);
    // Leave out the change that the next turn has taken over already.
    const kept = toCents(closing.trocoMantido);
    const posting = {
      source: "ABERTURA" as const,
      sourceId: id,
      tipoPagamento: "DINHEIRO",
      descricao: `Troco que o fechamento nº ${closing.numero} deixou no caixa`,
    };
    if (kept) {
      postMovement(context, { ...posting, key: newId(), amount: -kept, turnoId: closing.turnoId });
      const gaveta = drawerOf(turns(context).get(closing.turnoId!));
      postMovement(context, { ...posting, key: newId(), amount: kept, turnoId: "", gaveta });
    }
    // Whoever counts again says again how much of the other closings' cash lies there.
    let back = toCents(closing.veioDeAntes);
    for (const other of closings(context).list({ match: { separadoPor: id, situacao: "PENDENTE" } })) {
      const part = Math.min(back, toCents(other.trocoMantido));
      back -= part;
      const trocoMantido = fromCents(toCents(other.trocoMantido) - part);
      closings(context).update(other.id!, { ...other, separadoPor: "", trocoMantido });
    }
    forgetCount(context, closing);
    resumeTurn(context, closing.turnoId!);
    forgetDifference(context, id);
    return closings(context).update(id, { ...closing, ...decided(context, "REJEITADO"), motivo });
  });
}
