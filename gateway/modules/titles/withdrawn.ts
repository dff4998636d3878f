/** Cash that was taken out of the till for a bill. Paid in cash once more, it would be missing twice, and no count could tell. */
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema, type MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isForeign } from "../../../src/core/money/currencies.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { pick } from "../../core/pick.ts";
import { movementFacts } from "../cash/shared/booking.ts";
import { postMovement, reverseMovement, staysOutside } from "../cash/shared/movements.ts";
import { debtOn } from "./shared/debt.ts";
import { paymentOf } from "./shared/paymentIds.ts";
import { methodOf, titleLabel, type Payment } from "./shared/titles.ts";

/** Bills that a driver brings along are entered within days. */
const DAYS = 10;

/** The last withdrawal of this amount; rather one of which nobody has said what it was. */
function withdrawalFor(context: Context, title: ContasJson, payment: Payment): MovimentoCaixaJson | undefined {
  const isCash = methodOf(context, payment.formaPagamentoId)?.tipoPagamento === "DINHEIRO";
  if (title.tipo !== "pag" || !isCash || isForeign(title.tipoMoeda) || paymentOf(title, payment.id)) return undefined;
  const valor = -(payment.valor ?? fromCents(debtOn(title).total));
  const since = new Date(Date.now() - DAYS * 86_400_000).toISOString();
  const taken = context
    .records(MovimentoCaixaSchema)
    .list({
      match: { source: "SANGRIA", valor },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: since }],
      orderBy: [{ fieldName: "code" }],
    })
    .filter((movement) => staysOutside(context, movement));
  return taken.findLast(({ planoContaId }) => !planoContaId) ?? taken.at(-1);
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
    return `${amount} saíram do caixa em ${dayText(dayOf(taken.createdAt!))} ("${taken.descricao}"). Foi para pagar ${titleLabel(title)}?`;
  });
  if (questions.length) throw new Refusal(409, "MESMO_DINHEIRO", questions.join("\n"));
}

/** The payment of a bill; if the till gave its cash before, then and there, in place of the withdrawal. */
export function paidThen(context: Context, title: ContasJson, payment: Payment, withdrawnBefore?: boolean): Payment {
  const taken = withdrawnBefore ? withdrawalFor(context, title, payment) : undefined;
  if (!taken) return payment;
  const { id = "", turnoId = "", gaveta, competence, createdAt, caixa, userId, userName } = taken;
  reverseMovement(context, id, `Pagamento da conta nº ${title.numero}`, turnoId, competence, createdAt);
  return { ...payment, dataHora: createdAt, caixaId: caixa, place: { turnoId, gaveta, userId, userName } };
}

/** Whoever cancels such a payment has not got its cash back: it has left the till all the same, for something else. */
export function withdrawAgain(context: Context, { movimentoCaixaId = "", dataHora }: PagamentoJson): void {
  const movements = context.records(MovimentoCaixaSchema);
  const { valor, reversedById = "" } = movements.find(movimentoCaixaId) ?? {};
  const taken = movements
    .list({ match: { source: "SANGRIA", valor } })
    .find((one) => one.createdAt === dataHora && one.reversedById && !one.reversesId);
  const back = taken && movements.find(reversedById);
  if (!back) return;
  const { id = "", turnoId = "", gaveta } = back;
  postMovement(context, {
    ...pick(taken, [...movementFacts, "descricao", "userId", "userName"]),
    account: taken.caixa,
    amount: toCents(valor),
    source: "SANGRIA",
    sourceId: id,
    key: id,
    turnoId,
    gaveta,
  });
}
