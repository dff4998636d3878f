/** Which closing's count has seen money that is entered, corrected or taken back only now: then none has moved since. */
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { FechamentoCaixaJson, TurnoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { isInMoney, isLeftToBank } from "../../../../src/modules/cash/shared/counting.ts";
import { owedCents } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { accountOf, SALES_ACCOUNT } from "./accounts.ts";
import { during } from "./balances.ts";
import { isCash, type Place, type Posting } from "./booking.ts";
import { closingOf, recount } from "./counted.ts";
import { closings, firstCounts, lastCount, uncoverDrawer } from "./drawer.ts";
import { explain } from "./explained.ts";
import { explainedShare, isPartOf, kindOf, misfit, openDifference, opposite, without, type Difference } from "./fit.ts";
import { cashIn, drawerOfTurn, stillOpen, turnIds, turns } from "./turns.ts";

/** How much of a difference a payment has to explain that is taken back, since a customer may as well get his money back now. */
const MOST = 2 / 3;

/** How much of it a payment has to explain that is entered late. Less may be by chance. */
const HALF = 1 / 2;

/** Whether the count has found just this payment, or a few with it, as money of another kind. */
function isTypedAsOther(context: Context, closing: FechamentoCaixaJson, movement: MovimentoCaixaJson): boolean {
  const amount = toCents(movement.valor);
  const kind = kindOf(movement.tipoPagamento);
  const open = openDifference(closing);
  const lacked = -(open.get(kind) ?? 0) * Math.sign(amount);
  const inOthers = [...open].flatMap(([one, cents]) => (one === kind ? [] : cents * Math.sign(amount)));
  if (lacked <= 0 || inOthers.every((cents) => cents <= 0)) return false;
  const turnoId = turnIds(turns(context).get(closing.turnoId!));
  const others = context
    .records(MovimentoCaixaSchema)
    .list({ match: { turnoId, tipoPagamento: movement.tipoPagamento } })
    .filter(({ id, reversedById, reversesId }) => id !== movement.id && !reversedById && !reversesId)
    .map(({ valor }) => toCents(valor) * Math.sign(amount));
  return [lacked, ...inOthers].some((sum) => sum > 0 && isPartOf(sum, Math.abs(amount), others));
}

/** The closing whose count had lacked a payment that is taken back. */
export function neverThere(
  context: Context,
  movement: MovimentoCaixaJson,
  isCalledOff = false,
): FechamentoCaixaJson | undefined {
  const closing = movement.turnoId ? closingOf(context, movement.turnoId) : undefined;
  if (!closing) return undefined;
  const isSeen =
    explainedShare(openDifference(closing), [opposite(movement)]) >= MOST ||
    (!isCalledOff && isTypedAsOther(context, closing, movement));
  return isSeen ? closing : undefined;
}

const paidOf = ({ amount, tipoPagamento }: Posting) => ({ tipoPagamento, valor: fromCents(amount) });

/** Whether nobody has counted the drawer since cash came there or left it. */
export function isUncounted(
  context: Context,
  { turnoId = "", gaveta = "", createdAt = "" }: MovimentoCaixaJson,
): boolean {
  if (turnoId) return Boolean(stillOpen(context, turnoId));
  return !gaveta || !((lastCount(context, gaveta)?.dataHoraFinal ?? "") > createdAt);
}

export interface Seen {
  closing: FechamentoCaixaJson;
  /** What was corrected of the same document before, and taken for money that moves now. */
  earlier: MovimentoCaixaJson[];
}

/**
 * A payment of a counted turn was taken back, and is entered again: the closing whose count fits better with all that was corrected of
 * this document since.
 */
export function seenAsCorrected(context: Context, posting: Posting): Seen | undefined {
  const { source, sourceId } = posting;
  const own = context.records(MovimentoCaixaSchema).list({ match: { source, sourceId } });
  const undone = own.filter(({ reversedById, turnoId }) => reversedById && turnoId);
  for (const closing of new Set(undone.flatMap(({ turnoId }) => closingOf(context, turnoId!) ?? []))) {
    const turnoId = turnIds(turns(context).get(closing.turnoId!));
    const wasCounted = (one?: MovimentoCaixaJson) =>
      turnoId.includes(one?.turnoId ?? "") && one!.createdAt! <= closing.dataHoraFinal!;
    const since = own.filter(
      (one) =>
        !wasCounted(one) &&
        (one.reversesId ? wasCounted(own.find(({ id }) => id === one.reversesId)) : !one.reversedById),
    );
    const isSettled = ({ id, turnoId: in_ = "" }: MovimentoCaixaJson) =>
      turnoId.includes(in_) || Boolean(closing.explicacoes?.some(({ movimentoCaixaId }) => movimentoCaixaId === id));
    const settled = since.filter(isSettled);
    const earlier = since.filter((one) => !isSettled(one) && isUncounted(context, one));
    const found = without(openDifference(closing), settled.map(opposite));
    if (explainedShare(found, [...settled, ...earlier, paidOf(posting)]) >= 0) return { closing, earlier };
  }
  return undefined;
}

/** Whether somebody gets a customer's cheque out of the till. */
export const passesCheque = ({ amount, source, tipoPagamento }: Posting): boolean =>
  amount < 0 && tipoPagamento === "CHEQUE" && (source === "TITULO" || source === "MANUAL");

/**
 * What a count has found, as far as it tells something about cash. Most people count the drawer alone: Pix, cards and slips that are missing as
 * well explain no missing cash, and Pix that nobody has counted is not what the drawer had been opened with.
 */
function aboutCash(closing: FechamentoCaixaJson, posting: Posting): Difference {
  const { amount, source } = posting;
  if (passesCheque(posting)) return new Map([...openDifference(closing)].filter(([kind]) => kind === "CHEQUE"));
  const uncounted = source === "ABERTURA" && closing.apuracoes?.find(isLeftToBank)?.modalidade;
  return new Map(
    [...openDifference(closing)].filter(
      ([kind, found]) => kind === "DINHEIRO" || (amount < 0 ? found > 0 : kind !== uncounted && isInMoney(kind, found)),
    ),
  );
}

/** The count that a payment in cash, or with a customer's cheque, explains best, if it does. */
function thatLacked(counts: readonly FechamentoCaixaJson[], posting: Posting): FechamentoCaixaJson | undefined {
  const paid = [paidOf(posting)];
  const fits = counts.map((closing) => {
    const found = aboutCash(closing, posting);
    // Cash that was only typed as another kind is explained already: with a payment of just as much, the count fits worse.
    return { closing, share: explainedShare(found, paid), better: 1 - misfit(without(found, paid)) / misfit(found) };
  });
  return fits
    .filter(({ share, better }) => share > 0 && better >= HALF)
    .toSorted((one, other) => other.better - one.better)[0]?.closing;
}

/** The open turn that still has a customer's cheque of this amount, which is passed on now. Others were counted before, and lie elsewhere. */
export function turnWithCheque(context: Context, amount: Cents): string {
  const valor = [fromCents(amount), fromCents(-amount)];
  const movements = context.records(MovimentoCaixaSchema);
  const isThere = (turn: TurnoCaixaJson) =>
    movements.sum("valor", { match: { tipoPagamento: "CHEQUE", valor, turnoId: turnIds(turn) } }) > 0;
  return (
    turns(context)
      .list({ match: { aberto: true } })
      .find(isThere)?.id ?? ""
  );
}

/** Cash or a cheque of the till that is entered late: of an earlier day, or paid out before the drawers were counted. */
export function seenBefore(context: Context, posting: Posting): FechamentoCaixaJson | undefined {
  const { account, amount, createdAt } = posting;
  const place = accountOf(context, account);
  const isCheque = passesCheque(posting);
  if (place.nome !== SALES_ACCOUNT || !(isCheque || isCash(posting, place))) return undefined;
  const isLate = createdAt !== undefined && dayOf(createdAt) !== today();
  const open = turns(context).list({ match: { aberto: true } });
  const isThere = () =>
    isCheque ? turnWithCheque(context, -amount) : open.some((turn) => cashIn(context, turn) >= -amount);
  if (!isLate && (amount > 0 || isThere())) return undefined;
  // Of a day with several shifts it may have been any.
  const counts = isLate ? [] : firstCounts(context);
  return thatLacked([...firstCounts(context, isLate ? createdAt : counts[0]?.dataHoraFinal), ...counts], posting);
}

/** Cash for goods that came back before the drawers were counted, if the return is only finished now: customers don't wait for a manager. */
export function givenBefore(context: Context, posting: Posting): FechamentoCaixaJson | undefined {
  const { createdAt } = context.records(DevolucaoSchema).find(posting.sourceId) ?? {};
  if (!createdAt || !isCash(posting, accountOf(context, posting.account))) return undefined;
  const since = firstCounts(context, createdAt).filter(({ dataHoraFinal = "" }) => dataHoraFinal > createdAt);
  return thatLacked(since, posting);
}

const AT_TILL = "APP_TYPE_PDV";

/**
 * The customer of a sale that was left unfinished at the till had paid before the count, which found just his money too much, or that of
 * two or three such sales. Whoever reads that finishes them.
 */
export function seenUnfinished(context: Context, posting: Posting): FechamentoCaixaJson | undefined {
  const { sourceId, amount } = posting;
  const sales = context.records(PedidoSchema);
  const { createdAt: begun, deviceInfo } = sales.find(sourceId ?? "") ?? {};
  // Whoever has ordered elsewhere pays when he fetches it.
  if (!begun || deviceInfo?.appType !== AT_TILL || amount <= 0) return undefined;
  const kind = kindOf(posting.tipoPagamento);
  return firstCounts(context).find((closing) => {
    const { inicio = "" } = turns(context).find(closing.turnoId ?? "") ?? {};
    const end = closing.dataHoraFinal!;
    const found = openDifference(closing).get(kind) ?? 0;
    if (!inicio || found < amount) return false;
    // A till that nobody has opened begins with the day's first payment, after its sale.
    const start = startOf(dayOf(inicio));
    if (begun < start || begun > end) return false;
    const others = sales
      .list({
        match: { tipo: "ped", situacao: "PENDENTE", "deviceInfo.appType": AT_TILL },
        conditions: during(["GTE", start], ["LTE", end]),
      })
      .flatMap((one) => (one.id === sourceId ? [] : owedCents(one)));
    return isPartOf(found, amount, others);
  });
}

/** Where money counts that a closing has seen. */
export const placeIn = (
  context: Context,
  { situacao, turnoId = "" }: FechamentoCaixaJson,
  isOfDrawer: boolean,
): Place => ({
  turnoId: situacao === "PENDENTE" ? turnoId : "",
  gaveta: isOfDrawer ? drawerOfTurn(context, turnoId) : "",
});

/** The movement stands in the books at the place that the closing has counted: it is compared anew, or its difference explained. */
export function settle(
  context: Context,
  { id = "", situacao, turnoId = "" }: FechamentoCaixaJson,
  movement: MovimentoCaixaJson,
): void {
  if (situacao === "PENDENTE") recount(context, turnoId);
  else explain(context, closings(context).get(id), movement);
}

/** What was taken for money that moves now goes where it was counted. */
export function moveToCount(context: Context, closing: FechamentoCaixaJson, movement: MovimentoCaixaJson): void {
  const { turnoId = "", gaveta = "", valor, descricao = "" } = movement;
  if (gaveta && toCents(valor) < 0)
    uncoverDrawer(context, { turnoId: stillOpen(context, turnoId)?.id ?? "", gaveta }, descricao, -toCents(valor));
  const place = placeIn(context, closing, Boolean(gaveta) || kindOf(movement.tipoPagamento) === "DINHEIRO");
  settle(context, closing, context.records(MovimentoCaixaSchema).update(movement.id!, { ...movement, ...place }));
}
