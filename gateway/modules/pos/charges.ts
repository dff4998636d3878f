/** Charges through a payment gateway, and their states. */
import { TransactionSchema, type TransactionJson, type TransactionStatusJson } from "#schema/checkout/checkout_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../core/notifications.ts";
import { sendMail, shortGreeting } from "../../core/outbox.ts";
import type { Store } from "../../core/store.ts";

import { discountsOfForms, methodIn } from "../../../src/modules/orders/shared/payments.ts";
import { isEffective, openCents, owedCents } from "../../../src/modules/orders/shared/totals.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { orderFromCart } from "../orders/shared/carts.ts";
import { changeOrder, orders, successorOf } from "../orders/shared/orders.ts";
import { isOtherCustomer } from "../people/shared/otherCustomer.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { methodOf } from "./policies.ts";
import { demandRefundOf, giveBackPayment, receivePayments } from "../orders/shared/receiving.ts";

export const charges = (context: Context) => context.records(TransactionSchema);
export const isOpen = ({ status }: TransactionJson) => status === "TRANSACTION_STATUS_PENDING";

const HANGING = "gateway.HangingCharge";

/** Open charges that may have been paid already: a card's answer is awaited, or the payment is under review. */
export const hangingCharges = (store: Store): { id: string; orgId: string; originId: string }[] =>
  store.list(HANGING, "").map(({ id, data }) => ({ id, orgId: String(data.orgId), originId: String(data.originId) }));

export function changeCharge(
  context: Context,
  charge: TransactionJson,
  changes: TransactionJson,
  description: string,
): TransactionJson {
  const entry = { dateTime: new Date().toISOString(), status: changes.status ?? charge.status, description };
  return context.transaction(() => {
    const next = charges(context).update(charge.id!, {
      ...charge,
      ...changes,
      history: [...(charge.history ?? []), entry],
    });
    const { id = "", originId = "" } = next;
    if (isOpen(next) && (next.timeout || next.paid))
      context.store.put(HANGING, "", { id, data: { orgId: context.orgId, originId } });
    else if (context.store.get(HANGING, "", id)) context.store.remove(HANGING, "", id);
    return next;
  });
}

/** Context for events from the bank, which run as the user who made the charge. */
export function contextOf(store: Store, orgId: string, { userId = "" }: TransactionJson): Context {
  const user = store.get(UserSchema.typeName, "", userId)?.data as UserJson | undefined;
  return new Context(store, { orgId, user });
}

const MOST_LINKS = 200;
/** Stores a payment page's link in the document, or updates its state. */
export function withLink(
  order: PedidoJson,
  { id, url, value, expiration, createdAt }: TransactionJson,
  status: string,
): PedidoJson {
  if (!url) return order;
  const links = (order.transactionsOnline?.links ?? []).filter((link) => link.id !== id).slice(-MOST_LINKS);
  return {
    ...order,
    transactionsOnline: {
      ...order.transactionsOnline,
      links: [...links, { id, url, value, expirationDate: expiration, createdAt, status }],
    },
  };
}
const closeLink = (context: Context, charge: TransactionJson, status: string) =>
  charge.url && orders(context).find(charge.originId!)
    ? changeOrder(context, charge.originId!, (order) => withLink(order, charge, status), { right: null })
    : undefined;

/** Whether the charge has expired; one that may have been paid has not. */
export const isOverdue = (charge: TransactionJson): boolean =>
  isOpen(charge) &&
  !charge.paid &&
  !charge.timeout &&
  Boolean(charge.expiration) &&
  charge.expiration! < new Date().toISOString();

/** Ends a charge that was not paid in time. */
export const withExpiry = (context: Context, charge: TransactionJson): TransactionJson =>
  isOverdue(charge)
    ? changeCharge(context, charge, { status: "TRANSACTION_STATUS_EXPIRED" }, "Não foi paga a tempo")
    : charge;

const belongTo = (context: Context, charge: TransactionJson, { id, numero, tipo }: PedidoJson): TransactionJson =>
  charges(context).update(charge.id!, {
    ...charge,
    originId: id,
    originNumber: String(numero ?? ""),
    originType: tipo,
    originDescription: documentLabel({ numero, tipo }),
  });

/** Converts a paid cart into an order, to which the charge then belongs. */
function ofSale(context: Context, charge: TransactionJson): TransactionJson {
  if (orders(context).find(charge.originId!)?.tipo !== "cart") return charge;
  let own = charge;
  orderFromCart(context, charge.originId!, (order) => void (own = belongTo(context, charge, order)));
  return own;
}

const givenBack = defineEvent({
  key: "vendas.cobranca.devolvida",
  name: "Pagamento on-line devolvido",
  description: "Um cliente pagou uma cobrança que não valia mais, e o dinheiro voltou para ele",
  group: "vendas",
  permission: "vendas.pedido.consulta",
});

/** He has left the page on which he paid, and waits for his order. */
function tellPayer(context: Context, { originId = "", value }: TransactionJson): void {
  const { email, nome } = orders(context).find(originId)?.pessoa ?? {};
  if (!email) return;
  sendMail(context, {
    to: email,
    subject: `${companyName(context.orgs.get(context.orgId))}: o seu pagamento não foi aceito`,
    text: `${shortGreeting(nome)}. O seu pagamento de ${formataDinheiro(value)} não foi aceito, e o valor é devolvido pelo mesmo meio.`,
  });
}

/** Gives money back that no sale can take, and tells the payer and whoever had made the charge. */
export function giveBack(
  context: Context,
  charge: TransactionJson,
  changes: TransactionJson,
  reason: string,
): TransactionJson {
  const { value, originDescription = "", originId = "", userId } = charge;
  const notice = {
    event: givenBack,
    title: `${formataDinheiro(value)} voltaram para o cliente: ${originDescription}`,
    body: reason,
    actionUrl: `/pedidos?id=${originId}`,
  };
  notifyKeeper(context, notice, userId);
  tellPayer(context, charge);
  return changeCharge(context, charge, { ...changes, status: "TRANSACTION_STATUS_REFUNDED" }, `Devolvido: ${reason}`);
}

/** States in which money may come. A charge that was cancelled takes none, since the gateway knows it. */
const payable = new Set<string | undefined>(["TRANSACTION_STATUS_PENDING", "TRANSACTION_STATUS_EXPIRED"]);

/**
 * Books a paid charge in its sale, once, with the charge's id as that of the payment. The money is here, so it is booked or given back also after
 * the last day.
 */
export function settleCharge(context: Context, id: string): TransactionJson {
  return context.transaction(() => {
    const charge = charges(context).get(id);
    if (!payable.has(charge.status)) return charge;
    const review = charge.manualReview;
    const isHeld = methodOf(context, charge)?.manualReviewPolicy?.holdPaymentWhilePending !== false;
    if (isHeld && review?.required && review.status === "MANUAL_REVIEW_STATUS_PENDING") {
      return charge.paid ? charge : changeCharge(context, charge, { paid: true }, "Pago; aguarda a revisão manual");
    }
    const payment = {
      id,
      formaPagamentoId: charge.paymentMethodId,
      formaPagamentoNome: charge.paymentMethodName,
      tipoPagamento: charge.paymentType,
      valorPago: charge.value,
      descontoValor: charge.descontoValor ?? 0,
      pagamentoOnlineId: id,
      transactionId: charge.transactionId,
      transactionNumber: String(charge.number ?? ""),
      numeroParcelas: charge.installments || 1,
      cartaoCodigoAutorizacao: charge.autorizationCode,
    };
    try {
      return context.transaction(() => {
        const own = ofSale(context, charge);
        // No permission is needed, because the money was received.
        changeOrder(
          context,
          own.originId!,
          (order) => withLink(receivePayments(context, order, [payment]), own, "PAGO"),
          { right: null },
        );
        return changeCharge(context, own, { status: "TRANSACTION_STATUS_AUTHORIZED", paid: true }, "Pago");
      });
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      // The sale was paid in another way, or deleted: refund the payer.
      closeLink(context, charge, "DEVOLVIDO");
      return giveBack(context, charge, { transactionReturn: failure.message }, failure.message);
    }
  });
}

/** Ends a charge. A payment under review is refunded, with the approval that refunds need. */
function ended(context: Context, charge: TransactionJson, status: TransactionStatusJson): TransactionStatusJson {
  if (!charge.paid) return status;
  const { id, originId = "", value: valorPago, paymentMethodName: formaPagamentoNome } = charge;
  const order = orders(context).find(originId);
  if (order) demandRefundOf(context, order, [{ id, valorPago, formaPagamentoNome }]);
  tellPayer(context, charge);
  return "TRANSACTION_STATUS_REFUNDED";
}

export function endCharge(
  context: Context,
  charge: TransactionJson,
  status: TransactionStatusJson,
  description: string,
): TransactionJson {
  if (!isOpen(charge)) return charge;
  return context.transaction(() => {
    closeLink(context, charge, charge.paid ? "DEVOLVIDO" : "ENCERRADO");
    return changeCharge(context, charge, { status: ended(context, charge, status) }, description);
  });
}

const cancelledBy = ({ caller: { user } }: Context, reason: string) => ({
  code: "USER",
  userId: user?.id,
  userName: user?.name,
  reason,
  dateTime: new Date().toISOString(),
});

/** Refunds the payer, once. */
function refund(context: Context, id: string, reason: string): TransactionJson | undefined {
  const charge = charges(context).find(id);
  if (charge?.status !== "TRANSACTION_STATUS_AUTHORIZED") return charge;
  return changeCharge(
    context,
    charge,
    { status: "TRANSACTION_STATUS_REFUNDED", cancelDetails: cancelledBy(context, reason) },
    `Devolvida: ${reason}`,
  );
}

/** The whole open amount, less the payment method's discount. */
export const wholeOf = (order: PedidoJson, open: Cents, method: PaymentMethodJson): Cents =>
  open - discountsOfForms(open, [{ ...methodIn(order, method), valor: fromCents(open) }])[0].discount;

/** The payment method's discount for a payment of this amount. */
export const takenOff = (order: PedidoJson, method: PaymentMethodJson, amount: Cents): number =>
  fromCents(
    discountsOfForms(owedCents(order, { withEntered: true }), [
      { ...methodIn(order, method), valor: fromCents(amount) },
    ])[0].discount,
  );

/** Whether a charge still matches the debt: one for the whole amount must equal it, one for a part must not exceed it. */
function isStillOwed(context: Context, charge: TransactionJson, was: PedidoJson, is: PedidoJson): boolean {
  const value = toCents(charge.value);
  const method = methodOf(context, charge) ?? {};
  const [before, now] = [was, is].map((order) =>
    [openCents(order, { withEntered: true }), owedCents(order, { withEntered: true })].flatMap((open) => [
      open,
      wholeOf(order, open, method),
    ]),
  );
  return now.includes(value) || (!before.includes(value) && value < Math.min(...now));
}

joinSales("charges", {
  /** Ends open charges when the document is paid or cancelled. Those with an unknown result are settled once it is known. */
  changed: (context, order) => {
    if (order.situacao === "PENDENTE") return;
    // The buyer's open charge for a cart is valid for its order too.
    const next =
      order.tipo === "cart" && order.convertidoParaId ? orders(context).find(order.convertidoParaId) : undefined;
    const isMerged = order.situacao === "USADO EM MESCLAGEM";
    for (const charge of charges(context).list({
      match: { originId: order.id, status: "TRANSACTION_STATUS_PENDING" },
    })) {
      // What may have been paid goes along.
      const isOwn = charge.timeout || (isMerged && charge.paid) || order.pagamentos?.some(({ id }) => id === charge.id);
      if (next) belongTo(context, charge, next);
      else if (!isOwn)
        changeCharge(
          context,
          charge,
          { status: ended(context, charge, "TRANSACTION_STATUS_CANCELED") },
          order.situacao === "FECHADO" ? "O documento foi pago de outra forma" : "O documento foi encerrado",
        );
    }
  },
  merged: (context, sources, merged) => {
    const match = { originId: sources.map(({ id }) => id!), status: "TRANSACTION_STATUS_PENDING" as const };
    for (const charge of charges(context).list({ match }))
      if (charge.originId !== merged.id) belongTo(context, charge, merged);
  },
  remove: (context, order) => {
    const match = { originId: order.id, status: "TRANSACTION_STATUS_PENDING" as const };
    for (const charge of charges(context).list({ match }))
      if (!charge.timeout) endCharge(context, charge, "TRANSACTION_STATUS_CANCELED", "O documento foi excluído");
  },
  /** Ends charges that no longer match the amount or the payer. Paid ones, and those that may have been paid, stay. */
  complete: (context, order, before) => {
    if (!before || order.situacao !== "PENDENTE") return order;
    const [was, is] = [before, order].map((one) => openCents(one, { withEntered: true }));
    // A boleto names its payer, so it ends when the customer changes.
    const isOther = isOtherCustomer(before.pessoa, order.pessoa);
    if (was === is && !isOther) return order;
    const [reason, text] = isOther
      ? ["O cliente mudou.", "O cliente do documento mudou"]
      : ["O valor a pagar mudou.", `O valor a pagar mudou para ${formataDinheiro(fromCents(is))}`];
    const isOwn = ({ id }: TransactionJson) =>
      order.pagamentos?.some((payment) => payment.id === id || payment.pagamentoOnlineId === id);
    return charges(context)
      .list({ match: { originId: order.id, status: "TRANSACTION_STATUS_PENDING" } })
      .filter(
        (charge) =>
          !charge.paid &&
          !charge.timeout &&
          !isOwn(charge) &&
          (isOther || !isStillOwed(context, charge, before, order)),
      )
      .reduce(
        (next, charge) =>
          withLink(
            next,
            changeCharge(context, charge, { status: "TRANSACTION_STATUS_CANCELED", transactionReturn: reason }, text),
            "ENCERRADO",
          ),
        order,
      );
  },
  /** Refunds the payer when the payment of a charge is cancelled in its sale. */
  paid: (context, _order, payment) => {
    if (payment.pagamentoOnlineId && !isEffective(payment))
      refund(context, payment.pagamentoOnlineId, payment.motivoCancelamento || "Pagamento cancelado");
  },
});

/** Id of the document with the charge's payment, which may be a merged one. */
function holderOf(context: Context, { originId = "" }: TransactionJson): string {
  const order = orders(context).find(originId);
  return order ? successorOf(context, order).id! : originId;
}

/** Cancels an open charge, or refunds a paid one by cancelling its payment, which the sale may refuse. */
export function cancelCharge(
  context: Context,
  charge: TransactionJson,
  reason: string,
): { charge: TransactionJson; order?: PedidoJson } {
  return context.transaction(() => {
    if (isOpen(charge)) {
      closeLink(context, charge, charge.paid ? "DEVOLVIDO" : "CANCELADO");
      return {
        charge: changeCharge(
          context,
          charge,
          {
            status: ended(context, charge, "TRANSACTION_STATUS_CANCELED"),
            cancelDetails: cancelledBy(context, reason),
          },
          `${charge.paid ? "Devolvida" : "Cancelada"}: ${reason}`,
        ),
      };
    }
    if (charge.status !== "TRANSACTION_STATUS_AUTHORIZED") return { charge };
    const holder = holderOf(context, charge);
    // A deleted document has no payment to cancel.
    const order = orders(context).find(holder)
      ? changeOrder(context, holder, (stored) => {
          const payment = stored.pagamentos?.find(({ id, situacao }) => id === charge.id && situacao === "EFETIVADO");
          return payment ? giveBackPayment(context, stored, payment, reason) : stored;
        })
      : undefined;
    return { charge: refund(context, charge.id!, reason)!, order };
  });
}

export const amountOf = (value: unknown): number => fromCents(toCents(value as number));
