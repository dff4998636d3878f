/** Cash that was taken out of the till or the safe for a bill. Paid in cash once more, it would be missing twice, and no count could tell. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isForeign } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { MovementSource } from "../../../src/modules/cash/shared/movementSources.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { pick } from "../../core/pick.ts";
import { movementFacts, type Place } from "../cash/shared/booking.ts";
import { isStanding, postMovement, reverseMovement, staysOutside } from "../cash/shared/movements.ts";
import { usualPlaces } from "../cash/shared/usualPlaces.ts";
import { debtOn } from "./shared/debt.ts";
import { paymentOf } from "./shared/paymentIds.ts";
import { methodOf, titleLabel, type Payment } from "./shared/titles.ts";

/** Bills that a driver brings along are entered within days. */
const DAYS = 10;
/** Who takes a round sum to the market enters the paper note some evening soon. */
const MARKET_DAYS = 4;

const SOURCES = ["SANGRIA", "MANUAL"] as const;
const sinceDays = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();

const paidBy = (title: ContasJson, { valor }: Payment): Cents =>
  valor === undefined ? debtOn(title).total : toCents(valor);

/**
 * The last withdrawal of this amount; rather one of which nobody has said what it was. Of a larger one, change may have come back: the
 * bill is most of it then.
 */
function withdrawalFor(context: Context, title: ContasJson, payment: Payment): MovimentoCaixaJson | undefined {
  const isCash = methodOf(context, payment.formaPagamentoId)?.tipoPagamento === "DINHEIRO";
  if (title.tipo !== "pag" || !isCash || isForeign(title.tipoMoeda) || paymentOf(title, payment.id)) return undefined;
  const cents = paidBy(title, payment);
  // Typed without an account of the chart, a movement has the usual one.
  const usual = usualPlaces(context, false).planoContaId;
  const isUnnamed = ({ planoContaId }: MovimentoCaixaJson) => !planoContaId || planoContaId === usual;
  const isGone = (movement: MovimentoCaixaJson) =>
    movement.source === "SANGRIA"
      ? staysOutside(context, movement)
      : isStanding(movement) &&
        (isUnnamed(movement) || movement.planoContaId === title.planoContaId) &&
        (!movement.pessoaId || movement.pessoaId === title.pessoaId);
  const taken = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: [...SOURCES], tipoPagamento: "DINHEIRO" },
      conditions: [
        { fieldName: "createdAt", operator: "GTE", value: sinceDays(DAYS) },
        { fieldName: "valor", operator: "LTE", value: String(-fromCents(cents)) },
      ],
      orderBy: [{ fieldName: "code" }],
    })
    .filter((movement) => !isForeign(movement.tipoMoeda) && isGone(movement));
  const equal = taken.filter(({ valor }) => toCents(valor) === -cents);
  const isLarger = (movement: MovimentoCaixaJson) =>
    isUnnamed(movement) && movement.createdAt! >= sinceDays(MARKET_DAYS) && cents * 2 >= -toCents(movement.valor);
  return equal.findLast(isUnnamed) ?? equal.at(-1) ?? taken.findLast(isLarger);
}

/** Asks about withdrawals that may have paid these bills, unless somebody has answered. */
export function askForWithdrawals(
  context: Context,
  bills: readonly ContasJson[],
  payment: Payment,
  withdrawnBefore?: boolean,
): void {
  if (withdrawnBefore !== undefined) return;
  const questions = bills.flatMap((title) => {
    const taken = withdrawalFor(context, title, payment);
    if (!taken) return [];
    const amount = formataDinheiro(fromCents(-toCents(taken.valor)));
    return `${amount} saíram ${taken.source === "SANGRIA" ? "do caixa" : `da conta ${taken.caixaNome}`} em ${dayText(dayOf(taken.createdAt!))} ("${taken.descricao}"). Foi para pagar ${titleLabel(title)}?`;
  });
  if (questions.length) throw new Refusal(409, "MESMO_DINHEIRO", questions.join("\n"));
}

/** The change, if somebody has entered that it came back. */
const changeOf = (context: Context, { caixa, createdAt }: MovimentoCaixaJson, change: Cents) =>
  context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: "MANUAL", tipoPagamento: "DINHEIRO", caixa, valor: fromCents(change) },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: createdAt }],
    })
    .find(isStanding);

/** So much of a withdrawal has left for something else. `key`: the movement in whose place it stands. */
function withdraw(
  context: Context,
  taken: MovimentoCaixaJson,
  amount: Cents,
  key: string,
  place: Partial<Place>,
): void {
  postMovement(context, {
    ...pick(taken, [...movementFacts, "descricao", "userId", "userName", "competence", "createdAt"]),
    ...place,
    account: taken.caixa,
    amount: -amount,
    source: taken.source as MovementSource,
    sourceId: key,
    key,
  });
}

/** The payment of a bill; if the till or the safe gave its cash before, then and there, in place of the withdrawal. */
export function paidThen(context: Context, title: ContasJson, payment: Payment, withdrawnBefore?: boolean): Payment {
  const taken = withdrawnBefore ? withdrawalFor(context, title, payment) : undefined;
  if (!taken) return payment;
  const { id = "", turnoId = "", gaveta, competence, createdAt, caixa, userId, userName } = taken;
  reverseMovement(context, id, `Pagamento da conta nº ${title.numero}`, turnoId, competence, createdAt);
  const change = -toCents(taken.valor) - paidBy(title, payment);
  const back = change ? changeOf(context, taken, change) : undefined;
  if (back) reverseMovement(context, back.id!, "Troco do que saiu antes", "", back.competence, back.createdAt);
  else if (change) withdraw(context, taken, change, id, { turnoId, gaveta });
  return { ...payment, dataHora: createdAt, caixaId: caixa, place: { turnoId, gaveta, userId, userName } };
}

/** Whoever cancels such a payment has not got its cash back: it has left the till all the same, for something else. */
export function withdrawAgain(context: Context, { movimentoCaixaId = "", dataHora }: PagamentoJson): void {
  const movements = context.records(MovimentoCaixaSchema);
  const { valor, reversedById = "" } = movements.find(movimentoCaixaId) ?? {};
  const taken = movements
    .list({ match: { source: [...SOURCES], createdAt: dataHora } })
    .find((one) => one.reversedById && !one.reversesId);
  const back = taken && movements.find(reversedById);
  if (back) withdraw(context, taken, -toCents(valor), back.id!, pick(back, ["turnoId", "gaveta"]));
}
