/** Cash that was taken out of the till or the safe for a bill. Paid in cash once more, it would be missing twice, and no count could tell. */
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isForeign } from "../../../../src/core/money/currencies.ts";
import { dayOf, dayText, today } from "../../../../src/core/money/days.ts";
import { daysBetween } from "../../../../src/core/money/dueDates.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { MovementSource } from "../../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../../core/context.ts";
import { takeBackTold } from "../../../core/dayNotices.ts";
import { Refusal } from "../../../core/errors.ts";
import { pick } from "../../../core/pick.ts";
import { newId } from "../../../core/records.ts";
import { movementFacts } from "../../cash/shared/booking.ts";
import { isStanding, postMovement, reverseMovement, staysOutside } from "../../cash/shared/movements.ts";
import { usualPlaces } from "../../cash/shared/usualPlaces.ts";
import {
  ADVANCE_DAYS,
  type Advance,
  advancesOf,
  asAdvance,
  calledAdvance,
  type CameBack,
  comesOff,
  givenBefore,
  isCalledAdvance,
  isFor,
  isForCommissions,
  isOfDelivery,
  isWage,
  owedByWorker,
  paidOnArrival,
  paidWithHolidays,
  sentForCommissions,
  sentUnexplained,
  stillToTakeOff,
  takenOff,
  wordsIn,
} from "./advances.ts";
import { debtOn } from "./debt.ts";
import { owedBack, setOff } from "./owedBack.ts";
import { paymentOf } from "./paymentIds.ts";
import { bookPayment, lowerPayable, methodOf, titleLabel, titles, type Payment } from "./titles.ts";

/** Bills that a driver brings along are entered within days. */
const DAYS = 10;
/** Who takes a round sum to the market enters the paper note some evening soon. */
const MARKET_DAYS = 4;

/** Who buys from several there brings about so many notes at most. */
const MARKET_NOTES = 10;

const SOURCES = ["SANGRIA", "MANUAL"] as const;
const daysBefore = (moment: number, days: number) => new Date(moment - days * 86_400_000).toISOString();
const sinceDays = (days: number) => daysBefore(Date.now(), days);

/** Whether somebody has entered goods on the day on which this cash left: a buyer takes one sum along for all whom he buys from. */
const isOfMarket = ({ origem, createdAt }: ContasJson, movement: MovimentoCaixaJson): boolean =>
  origem === "ENTRADA" && dayOf(createdAt!) === dayOf(movement.createdAt!);

type Bill = readonly [title: ContasJson, payment: Payment];

const paidBy = (title: ContasJson, { valor }: Payment): Cents =>
  valor === undefined ? debtOn(title).total : toCents(valor);

const isCash = (context: Context, { formaPagamentoId }: Payment): boolean =>
  methodOf(context, formaPagamentoId)?.tipoPagamento === "DINHEIRO";

/** Typed without an account of the chart, a movement has the usual one. */
const isUnnamedIn = (context: Context) => {
  // Read for the first one that has an account: most bills that are paid together find no cash at all.
  let usual: string | undefined;
  return ({ planoContaId }: MovimentoCaixaJson) =>
    !planoContaId || planoContaId === (usual ??= usualPlaces(context, false).planoContaId ?? "");
};

/** Cash that has left the company of late, at least so much at once. */
const cashGone = (context: Context, cents: Cents, more: FilterJson = {}): MovimentoCaixaJson[] =>
  context.records(MovimentoCaixaSchema).list({
    ...more,
    match: { source: [...SOURCES], tipoPagamento: "DINHEIRO" },
    conditions: [
      { fieldName: "createdAt", operator: "GTE", value: sinceDays(ADVANCE_DAYS) },
      { fieldName: "valor", operator: "LTE", value: String(-fromCents(cents)) },
    ],
    orderBy: [{ fieldName: "code" }],
  });

/** Cash leaves for what the company owes, and not for what others owe it. */
const mayHaveTaken = ({ tipo, tipoMoeda }: ContasJson): boolean => tipo === "pag" && !isForeign(tipoMoeda);

/** What of it may have been for this bill. */
function withdrawalsFor(
  context: Context,
  title: ContasJson,
  cents: Cents,
  known?: readonly MovimentoCaixaJson[],
): MovimentoCaixaJson[] {
  if (!mayHaveTaken(title)) return [];
  const gone = known ?? cashGone(context, cents);
  const isUnnamed = isUnnamedIn(context);
  const since = isOfDelivery(title) ? daysBefore(Date.parse(title.createdAt!), DAYS) : sinceDays(DAYS);
  const isGone = (movement: MovimentoCaixaJson) =>
    movement.source === "SANGRIA"
      ? staysOutside(context, movement)
      : isStanding(movement) &&
        (isUnnamed(movement) || movement.planoContaId === title.planoContaId || isCalledAdvance(movement, title)) &&
        (!movement.pessoaId || movement.pessoaId === title.pessoaId);
  return gone.filter(
    (movement) =>
      toCents(movement.valor) <= -cents &&
      !isForeign(movement.tipoMoeda) &&
      (movement.createdAt! >= since || isFor(movement, title)) &&
      isGone(movement),
  );
}

/** What has left of late, read once for all bills that are paid together. */
interface Lately {
  cash: readonly MovimentoCaixaJson[];
  /** Of it, what is called an advance. */
  advances: readonly MovimentoCaixaJson[];
  given: readonly Advance[];
  back: CameBack;
  /** What suppliers owe the company. */
  owed: readonly Advance[];
  /** What was sent for commissions, by whose they are. */
  commissions: ReadonlyMap<string, readonly Advance[]>;
}
function readLately(context: Context, bills: readonly Bill[]): Lately | undefined {
  const [[title, payment] = []] = bills;
  if (title?.tipo !== "pag") return undefined;
  const at = payment!.dataHora ?? new Date().toISOString();
  const earners = new Map(bills.flatMap(([one]) => (one.origem === "COMISSAO" ? [[one.pessoaId ?? "", one]] : [])));
  return {
    cash: cashGone(context, 1),
    advances: cashGone(context, 1, calledAdvance),
    given: givenBefore(context, at),
    back: new Map(),
    commissions: new Map([...earners].map(([id, one]) => [id, sentForCommissions(context, one, at)])),
    owed: owedBack(context).map((one) => ({
      id: one.id!,
      pessoaId: one.pessoaId,
      amount: debtOn(one).open,
      at: one.createdAt!,
      what: one.descricao!,
      isOwed: true,
    })),
  };
}

const isJust =
  (cents: Cents) =>
  ({ valor }: MovimentoCaixaJson): boolean =>
    toCents(valor) === -cents;

/** Just so much cash that somebody has got as an advance. */
export const advanceOn = (context: Context, title: ContasJson, cents: Cents): MovimentoCaixaJson | undefined =>
  withdrawalsFor(context, title, cents).findLast((movement) => isJust(cents)(movement) && isFor(movement, title));

/** What has taken back a withdrawal when a bill was paid with it at that moment. */
const replacedAt = (context: Context, dataHora?: string): MovimentoCaixaJson | undefined =>
  context
    .records(MovimentoCaixaSchema)
    .list({ match: { source: [...SOURCES], createdAt: dataHora } })
    .find((one) => one.reversesId && Number(one.valor) > 0);

/** Whether it went to him, by any word of his name: that of a carrier or a workshop begins with what it does. */
function isNamed(movement: MovimentoCaixaJson, title: ContasJson): boolean {
  if (movement.pessoaId || isFor(movement, title)) return isFor(movement, title);
  const said = new Set(wordsIn(movement.descricao));
  return wordsIn(title.pessoaNome).some((word) => word.length > 3 && said.has(word));
}

/** When bills to him of just as much were paid on earlier days, in cash or otherwise. */
function paidAsMuch(context: Context, { tipo, pessoaId, valor }: ContasJson, inCash: boolean): string[] {
  if (!pessoaId) return [];
  return titles(context)
    .list({ match: { tipo, pessoaId, valor }, limit: 0 })
    .flatMap(({ pagamentos = [] }) => pagamentos)
    .filter(
      ({ situacao, tipoPagamento, dataHora = "" }) =>
        situacao !== "CANCELADO" &&
        (tipoPagamento === "DINHEIRO") === inCash &&
        dataHora >= sinceDays(DAYS) &&
        dayOf(dataHora) < today(),
    )
    .map(({ dataHora = "" }) => dataHora);
}

/** Whoever takes out the same sum for the same thing each day, and has paid such a bill beside it on an earlier day, isn't asked each time. */
function withoutHabits(context: Context, title: ContasJson, taken: MovimentoCaixaJson[]): MovimentoCaixaJson[] {
  if (!taken.length) return taken;
  const paid = paidAsMuch(context, title, true).filter((at) => !replacedAt(context, at));
  const kindOf = (movement: MovimentoCaixaJson) => `${movement.valor} ${movement.descricao}`;
  const habits = new Set(taken.filter(({ createdAt = "" }) => paid.some((at) => at > createdAt)).map(kindOf));
  return taken.filter((movement) => isFor(movement, title) || !habits.has(kindOf(movement)));
}

/** What wasn't for another of his open bills of just as much, which was due nearer to that day: a helper gets the same each week. */
function withoutOthers(context: Context, title: ContasJson, taken: MovimentoCaixaJson[]): MovimentoCaixaJson[] {
  const { id, tipo, pessoaId, valor, vencimento } = title;
  if (!taken.length || !pessoaId) return taken;
  const others = titles(context)
    .list({ match: { tipo, pessoaId, valor, situacao: "PENDENTE" } })
    .filter((one) => one.id !== id);
  return taken.filter((movement) => {
    const daysFrom = (due = "") => Math.abs(daysBetween(dayOf(movement.createdAt!), dayOf(due)));
    return !others.some((one) => daysFrom(one.vencimento) < daysFrom(vencimento));
  });
}

/**
 * The last withdrawal of this amount; rather one of which nobody has said what it was. Of a larger one, change may have come back: the
 * bill is most of it then, or one of several for goods of the same day.
 */
function withdrawalFor(
  context: Context,
  title: ContasJson,
  payment: Payment,
  gone?: readonly MovimentoCaixaJson[],
): MovimentoCaixaJson | undefined {
  if (!mayHaveTaken(title)) return undefined;
  if (!methodOf(context, payment.formaPagamentoId) || paymentOf(title, payment.id)) return undefined;
  const cents = paidBy(title, payment);
  const isUnnamed = isUnnamedIn(context);
  const taken = withoutHabits(context, title, withdrawalsFor(context, title, cents, gone));
  const equal = withoutOthers(context, title, taken.filter(isJust(cents)));
  // A cashier has given back what a colleague had spent, and the office sends him as much the same evening; a carrier was paid on arrival, and his
  // bill comes a week later. A cleaner gets as much each time.
  if (!isCash(context, payment)) {
    const isHis = (movement: MovimentoCaixaJson) => isNamed(movement, title) && !isCalledAdvance(movement, title);
    // Whoever hands a driver his money writes what he has brought, and not the name on the note. Round sums leave for other things, too.
    const isForDriver = isOfDelivery(title) && (cents % 10_00 !== 0 || taken.length === 1);
    const his = equal.findLast(
      (movement) => isForDriver || (movement.createdAt! >= sinceDays(DAYS) && isHis(movement)),
    );
    return his && !paidAsMuch(context, title, false).length ? his : undefined;
  }
  // What owners take home from the till each evening is no such sum.
  const isLarger = (movement: MovimentoCaixaJson) =>
    movement.source === "MANUAL" &&
    isUnnamed(movement) &&
    movement.createdAt! >= sinceDays(MARKET_DAYS) &&
    cents * (isOfMarket(title, movement) ? MARKET_NOTES : 2) >= -toCents(movement.valor);
  return equal.findLast(isUnnamed) ?? equal.at(-1) ?? taken.findLast(isLarger);
}

/** What somebody has got in advance, and how much of it comes off a bill. */
type Off = Advance & { off: Cents };

/** A worker's bill, and the same by his nickname: whoever takes his advance out of the till writes what everybody calls him. */
function asCalled(context: Context, title: ContasJson): ContasJson[] {
  const isWorkers = title.pessoaId && (isWage(title) || title.origem === "COMISSAO");
  const pessoaNome = isWorkers && context.records(PersonSchema).find(title.pessoaId!)?.name2;
  return [title, ...(pessoaNome ? [{ ...title, pessoaNome }] : [])];
}

const cashFor = (
  context: Context,
  title: ContasJson,
  gone: readonly MovimentoCaixaJson[] = cashGone(context, 1, title.origem === "COMISSAO" ? {} : calledAdvance),
): MovimentoCaixaJson[] => {
  const called = asCalled(context, title).map((one) => ({
    one,
    taken: new Set(withdrawalsFor(context, one, 1, gone)),
  }));
  return gone.filter((cash) =>
    called.some(({ one, taken }) => taken.has(cash) && (comesOff(asAdvance(cash), one) || isForCommissions(cash, one))),
  );
};

/** How much of it comes off so large a bill, and what is left to pay. `gone`: what came off others before it. */
function lessGiven(total: Cents, given: readonly Advance[], gone: readonly Off[]): { parts: Off[]; rest: Cents } {
  let rest = total;
  const parts: Off[] = [];
  for (const one of given.toSorted((a, b) => a.at.localeCompare(b.at))) {
    const before = addCents(gone.filter(({ id }) => id === one.id).map(({ off }) => off));
    const off = Math.min(one.amount - before, rest);
    if (off > 0) parts.push({ ...one, off });
    rest -= off;
  }
  return { parts, rest };
}

/** What comes off a bill that is paid now, whole or less just that, of what somebody has got in advance. `gone`: what came off others before it. */
function advanceOff(
  context: Context,
  [title, payment]: Bill,
  gone: readonly Off[] = [],
  lately = readLately(context, [[title, payment]]),
) {
  const isKnown =
    title.tipo !== "pag" || !title.pessoaId || isForeign(title.tipoMoeda) || isCalledAdvance(title, title);
  if (isKnown || !lately || paymentOf(title, payment.id)) return undefined;
  const cash = cashFor(context, title, title.origem === "COMISSAO" ? lately.cash : lately.advances);
  const at = payment.dataHora ?? new Date().toISOString();
  // The bank's own lines find what was sent for goods by themselves.
  const isTyped = isWage(title) || methodOf(context, payment.formaPagamentoId);
  const sent =
    title.origem === "COMISSAO" ? lately.commissions.get(title.pessoaId!) : isTyped && sentUnexplained(context, title);
  const advances = [...cash.map(asAdvance), ...advancesOf(title, lately.given), ...(sent || [])];
  const isBefore = (one: Advance) => dayOf(one.at) <= dayOf(at);
  const given = [
    ...stillToTakeOff(context, title, advances.filter(isBefore), lately.back),
    ...paidWithHolidays(context, title),
    ...paidOnArrival(context, title).filter(isBefore),
    ...lately.owed.filter((one) => one.pessoaId === title.pessoaId && isBefore(one)),
  ];
  const known = new Set(given.map(({ id }) => id));
  const debts = methodOf(context, payment.formaPagamentoId) ? owedByWorker(context, title, at) : [];
  const { total } = debtOn(title);
  // What a worker owes may stay for another wage.
  return [[...given, ...debts.filter((one) => isBefore(one) && !known.has(one.id))], given]
    .map((list) => ({ cash, ...lessGiven(total, list, gone) }))
    .find(({ parts, rest }) => parts.length && [total, rest].includes(paidBy(title, payment)));
}

/** What people have got in advance of these bills, which are paid at once: it comes off one after another. `now`: what is left to pay. */
export function advancesOff(context: Context, bills: readonly Bill[], lately = readLately(context, bills)) {
  const gone: Off[] = [];
  return bills.map(([title, payment]) => {
    const advance = withdrawalFor(context, title, payment, lately?.cash)
      ? undefined
      : advanceOff(context, [title, payment], gone, lately);
    gone.push(...(advance?.parts ?? []));
    return { title, parts: advance?.parts ?? [], now: advance?.rest ?? paidBy(title, payment) };
  });
}

/** What somebody has got in advance, and what he owes, in words that follow his name. */
function givenText(list: readonly Advance[]): string {
  const told = (some: readonly Advance[], when: string) =>
    new Intl.ListFormat("pt-BR").format(
      some.map(
        ({ amount, at, what }) => `${formataDinheiro(fromCents(amount))} ${when} ${dayText(dayOf(at))} ("${what}")`,
      ),
    );
  const { owed, got } = Object.groupBy(list, ({ isOwed }) => (isOwed ? "owed" : "got"));
  return [got && `já recebeu ${told(got, "em")}`, owed && `deve à empresa ${told(owed, "desde")}`]
    .filter(Boolean)
    .join(" e ");
}

/** Asks about withdrawals and advances that may have paid these bills, unless somebody has answered. */
export function askForWithdrawals(context: Context, bills: readonly Bill[], withdrawnBefore?: boolean): void {
  if (withdrawnBefore !== undefined) return;
  const lately = readLately(context, bills);
  const withdrawals = bills.flatMap(([title, payment]) => {
    const taken = withdrawalFor(context, title, payment, lately?.cash);
    if (!taken) return [];
    const amount = formataDinheiro(fromCents(-toCents(taken.valor)));
    return `${amount} saíram ${taken.source === "SANGRIA" ? "do caixa" : `da conta ${taken.caixaNome}`} em ${dayText(dayOf(taken.createdAt!))} ("${taken.descricao}"). Foi para pagar ${titleLabel(title)}?`;
  });
  const advances = [
    ...Map.groupBy(advancesOff(context, bills, lately), ({ title }) => title.pessoaId).values(),
  ].flatMap((own) => {
    const given = new Map(own.flatMap(({ parts }) => parts).map((one) => [one.id, one]));
    if (!given.size) return [];
    const [{ title }] = own as [(typeof own)[0]];
    const told = givenText([...given.values()]);
    const which = own.length > 1 ? `as ${own.length} contas` : titleLabel(title);
    const now = addCents(own.map((one) => one.now));
    const rest = now ? `e pagar agora ${formataDinheiro(fromCents(now))}` : "sem pagar mais nada";
    return `${title.pessoaNome} ${told}. Descontar d${which}, ${rest}?`;
  });
  const questions = [...withdrawals, ...advances];
  if (questions.length) throw new Refusal(409, "MESMO_DINHEIRO", questions.join("\n"));
}

/** The change, if somebody has entered that it came back. */
const changeOf = (context: Context, { caixa, createdAt, competence = createdAt }: MovimentoCaixaJson, change: Cents) =>
  context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: "MANUAL", tipoPagamento: "DINHEIRO", caixa, valor: fromCents(change) },
      // What is left of a sum that has paid other bills bears its day still.
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: competence }],
    })
    .find(isStanding);

/** So much of a withdrawal has left for something else. `back`: what has taken it back. */
function withdraw(context: Context, taken: MovimentoCaixaJson, amount: Cents, back: MovimentoCaixaJson): void {
  const id = newId();
  postMovement(context, {
    ...pick(taken, [...movementFacts, "descricao", "userId", "userName"]),
    ...pick(back, ["competence", "createdAt", "turnoId", "gaveta"]),
    account: taken.caixa,
    amount: -amount,
    source: taken.source as MovementSource,
    sourceId: id,
    key: id,
  });
}

/** The payment of a bill by cash that had left before, then and there, in place of its withdrawal. A month that is over stays as it was. */
function asWithdrawn(context: Context, title: ContasJson, payment: Payment, taken: MovimentoCaixaJson): Payment {
  const { id = "", caixa, userId, userName } = taken;
  const isOver = dayOf(taken.createdAt!).slice(0, 7) < today().slice(0, 7);
  const then: MovimentoCaixaJson = isOver ? { createdAt: new Date().toISOString() } : taken;
  const reason = `Pagamento da conta nº ${title.numero}`;
  const undone = reverseMovement(context, id, reason, {
    ...pick(then, ["competence", "createdAt"]),
    turnoId: then.turnoId ?? "",
  });
  if (userId)
    takeBackTold(context, { what: taken.descricao!, amount: -toCents(taken.valor), userId, at: taken.createdAt! });
  const { turnoId = "", gaveta = "", competence, createdAt } = undone;
  const change = -toCents(taken.valor) - paidBy(title, payment);
  const back = change ? changeOf(context, taken, change) : undefined;
  // So much less has left the same drawer, wherever the change was put.
  if (back) reverseMovement(context, back.id!, "Troco do que saiu antes", { turnoId, competence, createdAt });
  else if (change) withdraw(context, taken, change, undone);
  return {
    ...payment,
    ...(!isCash(context, payment) && { formaPagamentoId: "", formaPagamentoNome: "", tipoPagamento: "DINHEIRO" }),
    dataHora: createdAt,
    caixaId: caixa,
    place: { turnoId, gaveta, userId, userName },
  };
}

function takeOff(context: Context, titleId: string, { cash, parts }: NonNullable<ReturnType<typeof advanceOff>>): void {
  for (const one of parts) {
    const taken = cash.find(({ id }) => id === one.id);
    if (taken) payWithAdvance(context, titleId, taken, one.off);
    else if (one.isOwed) setOff(context, titleId, one.id, one.off);
    // It has counted on its day: the bill costs so much less.
    else lowerPayable(context, titleId, { id: takenOff(one.id), amount: one.off, reason: "Pago adiantado" });
  }
}

/** Pays a bill with the cash that was given in advance of it, as far as it goes. */
export function payWithCash(context: Context, title: ContasJson, until: string): void {
  const cash = cashFor(context, title);
  for (const one of stillToTakeOff(context, title, cash.map(asAdvance))) {
    const off = Math.min(one.amount, debtOn(context.records(ContasSchema).get(title.id!)).total);
    const taken = cash.find(({ id }) => id === one.id)!;
    if (off && dayOf(one.at) <= dayOf(until)) payWithAdvance(context, title.id!, taken, off);
  }
}

/** Pays a bill, as it was if the till or the safe had given its cash before, or less what was given in advance. */
export function payBill(
  context: Context,
  title: ContasJson,
  payment: Payment,
  withdrawnBefore?: boolean,
): ReturnType<typeof bookPayment> {
  const id = title.id!;
  const taken = withdrawnBefore ? withdrawalFor(context, title, payment) : undefined;
  if (taken) return bookPayment(context, id, asWithdrawn(context, title, payment, taken));
  const advance = withdrawnBefore ? advanceOff(context, [title, payment]) : undefined;
  if (!advance) return bookPayment(context, id, payment);
  takeOff(context, id, advance);
  if (advance.rest) return bookPayment(context, id, { ...payment, valor: fromCents(advance.rest) });
  const paid = context.records(ContasSchema).get(id);
  return { title: paid, payment: paid.pagamentos!.at(-1)! };
}

/** Pays a part of somebody's bill with the advance that he has got, or with so much of it. */
export function payWithAdvance(
  context: Context,
  titleId: string,
  taken: MovimentoCaixaJson,
  amount: Cents = -toCents(taken.valor),
): void {
  const title = context.records(ContasSchema).get(titleId);
  const payment = {
    id: takenOff(taken.id!),
    situacao: "EFETIVADO",
    tipoPagamento: "DINHEIRO",
    valor: fromCents(amount),
  } as const;
  bookPayment(context, titleId, asWithdrawn(context, title, payment, taken));
}

/** Whoever cancels such a payment has not got its cash back: it leaves again for something else, from where it has come back to. */
export function withdrawAgain(context: Context, { movimentoCaixaId = "", dataHora }: PagamentoJson): void {
  const movements = context.records(MovimentoCaixaSchema);
  const { valor, reversedById = "" } = movements.find(movimentoCaixaId) ?? {};
  const replaced = replacedAt(context, dataHora);
  const back = movements.find(reversedById);
  if (replaced && back) withdraw(context, movements.get(replaced.reversesId!), -toCents(valor), back);
}
