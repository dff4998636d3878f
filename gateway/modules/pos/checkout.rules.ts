/** Charges at the counter, the list of charges, and the page that simulates the payer's bank. */
import { CheckoutService, TransactionService, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { owedCents } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { path, rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { readOrder } from "../orders/shared/orders.ts";
import { agreeByCharge, receivePayments } from "../orders/shared/receiving.ts";
import { catchUp } from "./cardGateway.ts";
import { reviewFor } from "./policies.ts";
import { pixFor } from "./shared/charging.ts";
import { demandConnection } from "./shared/connection.ts";
import {
  amountOf,
  cancelCharge,
  changeCharge,
  charges,
  contextOf,
  endCharge,
  isOpen,
  isOverdue,
  settleCharge,
  takenOff,
  withExpiry,
} from "./charges.ts";

// Makes a Pix charge for the whole debt of a document or a part of it. The charge is stored only
// after the amount, the Pix code and the dry run have passed. It starts pending and without
// `paid`, and settleCharge books it later.
rule(CheckoutService.method.pix, ({ paymentMethodId = "", originId = "", value = 0 }, context) => {
  const order = readOrder(context, originId, "altera");
  const known = context.records(PaymentMethodSchema).find(paymentMethodId);
  const method = known && demandConnection(context, known);
  const amount = toCents(value);
  // Both sides are in cents. With R$ 80,00 owed, 80.00 passes as 8000, 80.01 is refused as 8001,
  // and a missing value is refused as 0.
  if (amount <= 0 || amount > owedCents(order, { withEntered: true }))
    throw invalid("O valor da cobrança não confere com o que falta pagar.", "value");
  // The txid becomes the charge's transactionId, which the webhooks look for in a notice's text.
  // The expiration is the one isOverdue compares with the current time.
  const { code, txid, expiration } = pixFor(context, method, amount);
  // Dry run of the payment: whatever would refuse it must refuse the Pix code.
  receivePayments(context, order, [{ formaPagamentoId: paymentMethodId, valorPago: amountOf(value) }]);
  const { user } = context.caller;
  // The agreement and the charge share one transaction, so that neither is kept without the other.
  const charge = context.transaction(() => {
    agreeByCharge(context, order);
    // Amount, discount, method and instalments are fixed here, because settleCharge copies them
    // into the payment and doesn't work them out again. testEnvironment is true unless the
    // integration says exactly PRODUCAO, and it decides whether `simulate` accepts the charge.
    return charges(context).create({
      userId: user?.id,
      userName: user?.name,
      status: "TRANSACTION_STATUS_PENDING",
      number: charges(context).nextNumber("number"),
      paymentType: "PIX",
      paymentMethodId,
      paymentMethodName: method!.nome,
      paymentGateway: method!.integration?.gateway,
      transactionId: txid,
      originId,
      originNumber: String(order.numero ?? ""),
      originType: order.tipo,
      originDescription: documentLabel(order),
      currency: "BRL",
      currencyRate: 1,
      value: amountOf(value),
      descontoValor: takenOff(order, method!, amount),
      installments: 1,
      testEnvironment: method!.integration?.gatewayAmbiente !== "PRODUCAO",
      expiration,
      pixDetails: { id: txid, qrCodeString: code },
      history: [
        { dateTime: new Date().toISOString(), status: "TRANSACTION_STATUS_PENDING", description: "Cobrança criada" },
      ],
      manualReview: reviewFor(method!, { value, installments: 1, paymentType: "PIX" }),
    });
  });
  // The transactionId given out is the charge's own id, not the txid. pixStatus and cancelPix look
  // charges up by that id.
  return { status: charge.status, message: "", qrCodeString: code, expiration, transactionId: charge.id };
});

/**
 * Reads a charge for the counter. Reading can write: a pending charge past its expiration is
 * stored as expired first, so callers don't see an overdue one as open. readOrder is called for
 * its refusal alone; its result is dropped.
 */
const ownCharge = (context: Context, id = "") => {
  const charge = withExpiry(context, charges(context).get(id));
  readOrder(context, charge.originId!);
  return charge;
};

const IN_REVIEW = "Pago, em análise";

rule(CheckoutService.method.pixStatus, ({ id }, context) => {
  const charge = ownCharge(context, id);
  // A paid charge stays pending while settleCharge holds it for manual review, so the status alone
  // would look unpaid. Otherwise transactionReturn tells why a charge ended, for instance that the
  // amount to pay changed.
  return { status: charge.status, message: isOpen(charge) && charge.paid ? IN_REVIEW : charge.transactionReturn };
});

/** Cancels a Pix charge at the counter, unless it was paid meanwhile. */
rule(CheckoutService.method.cancelPix, ({ id }, context) => {
  const known = ownCharge(context, id);
  // Must come before endCharge, which would turn a paid charge under review into a refund. The
  // counter gets the pending status and the notice instead.
  if (isOpen(known) && known.paid) return { status: known.status, message: IN_REVIEW };
  // endCharge returns a charge that is no longer open unchanged. If it was booked or has expired
  // meanwhile, the answer therefore carries that status and not a cancelled one.
  const charge = endCharge(context, known, "TRANSACTION_STATUS_CANCELED", "Cancelada no caixa");
  return { status: charge.status, message: "" };
});

// --- The list of charges

const messages: Partial<Record<string, string>> = {
  TRANSACTION_STATUS_PENDING: "Ainda não foi paga.",
  TRANSACTION_STATUS_AUTHORIZED: "Está paga.",
  TRANSACTION_STATUS_CANCELED: "Foi cancelada.",
  TRANSACTION_STATUS_EXPIRED: "Não foi paga a tempo.",
  TRANSACTION_STATUS_REFUNDED: "Foi devolvida.",
  TRANSACTION_STATUS_REFUSED: "Foi recusada.",
};

/** The charge, updated by the gateway: it may have approved a payment whose answer was lost. */
async function known(context: Context, id: string): Promise<TransactionJson> {
  try {
    // The await is needed here: without it, a rejected promise would leave the function before the
    // catch could turn it into a refusal.
    return await catchUp(context, charges(context).get(id));
  } catch (failure) {
    if (!(failure instanceof NoAnswer)) throw failure;
    throw new Refusal(503, "GATEWAY_SEM_RESPOSTA", "O gateway não respondeu. Tente de novo em instantes.");
  }
}

rule(TransactionService.method.sync, async ({ id = "" }, context) => {
  const charge = await known(context, id);
  // The gateway may report a payment that the sale doesn't have yet, so it is booked now. If a
  // review still holds it, settleCharge returns the charge as it is.
  const { status } = charge.paid && isOpen(charge) ? settleCharge(context, id) : charge;
  return { status, message: messages[status ?? ""] ?? "" };
});

rule(TransactionService.method.simulate, ({ id = "" }, context) => {
  if (!charges(context).get(id).testEnvironment)
    throw invalid("Só cobranças do ambiente de teste podem ser simuladas.");
  // settleCharge also takes an expired charge, so a simulated payment can arrive late. In other
  // ended states the charge comes back unchanged.
  return { transaction: settleCharge(context, id) };
});

rule(TransactionService.method.cancel, async ({ id = "", reason = "" }, context) => {
  if (!reason.trim()) throw invalid("Informe o motivo do cancelamento.", "reason");
  // The gateway is asked first, so that a payment whose answer was lost is refunded and not merely
  // cancelled. The query ends before cancelCharge opens its transaction, whose callback is
  // synchronous.
  const { charge, order } = cancelCharge(context, await known(context, id), reason.trim());
  // An order is present only if a booked charge was refunded and its document still exists.
  return { status: charge.status, message: messages[charge.status ?? ""] ?? "", ...(order && { order }) };
});

/**
 * Decides a manual review, before or after the payment. What follows depends on the charge: a
 * booked payment stays or is cancelled in its sale, a held one is booked or refunded, and an
 * unpaid charge stays open or is refused.
 */
function review(context: Context, id: string, reason: string, isApproved: boolean): TransactionJson {
  const charge = charges(context).get(id);
  if (reason.trim().length < 5) throw invalid("Informe um motivo com pelo menos 5 caracteres.", "reason");
  // A review is decided once: after the first decision the status is no longer pending, and a
  // second call is refused here.
  if (charge.manualReview?.status !== "MANUAL_REVIEW_STATUS_PENDING")
    throw invalid("Esta cobrança não aguarda revisão.");
  if (!isOpen(charge) && charge.status !== "TRANSACTION_STATUS_AUTHORIZED")
    throw invalid(`Esta cobrança já foi encerrada. ${messages[charge.status ?? ""] ?? ""}`.trim());
  const { user } = context.caller;
  const manualReview = {
    required: true,
    status: isApproved ? "MANUAL_REVIEW_STATUS_APPROVED" : "MANUAL_REVIEW_STATUS_REJECTED",
    reviewedByUserId: user?.id,
    reviewedByUserName: user?.name,
    reviewedAt: new Date().toISOString(),
    reason,
  } as const;
  // The decision and its effect belong together: if the sale refuses to cancel the payment, the
  // review must not remain marked as rejected.
  return context.transaction(() => {
    // Store the decision before settling. settleCharge reads the charge again by id and would go
    // on holding the payment if it still found the review pending.
    const decided = changeCharge(
      context,
      charge,
      { manualReview },
      `${isApproved ? "Revisão aprovada" : "Revisão reprovada"}: ${reason}`,
    );
    // Payments without a review are booked already.
    if (decided.status === "TRANSACTION_STATUS_AUTHORIZED")
      return isApproved ? decided : cancelCharge(context, decided, `Reprovada na revisão: ${reason}`).charge;
    // Approval may come before the money. The charge then stays open, and settleCharge no longer
    // holds the payment when it arrives.
    if (isApproved) return decided.paid ? settleCharge(context, id) : decided;
    // REFUSED is the result only for an unpaid charge. If money is held, endCharge stores REFUNDED
    // instead and tells the payer.
    return endCharge(context, decided, "TRANSACTION_STATUS_REFUSED", "Reprovada na revisão");
  });
}
rule(TransactionService.method.approveReview, ({ id = "", reason = "" }, context) => ({
  transaction: review(context, id, reason, true),
}));
rule(TransactionService.method.rejectReview, ({ id = "", reason = "" }, context) => ({
  transaction: review(context, id, reason, false),
}));

// --- The simulated bank of the payer

const openCharges = (store: Store) =>
  store.list(OrgSchema.typeName, "").flatMap(({ id: org }) =>
    charges(new Context(store, { orgId: org }))
      .list({ match: { status: "TRANSACTION_STATUS_PENDING" } })
      // A bank takes no money for a code that has ended.
      .filter((charge) => !charge.paid && !isOverdue(charge) && !charge.paymentType?.startsWith("CARTAO"))
      .map((data) => ({ org, data })),
  );

path(
  "POST",
  "/public/banco-pix",
  (body, context) => {
    const { id, action } = body as { id?: string; action?: string };
    // The caller names no organisation, so the charge is sought among the open ones of all of
    // them. This also repeats the page's filter: a charge that was paid or expired after the page
    // loaded is not found.
    const found = openCharges(context.store).find(({ data }) => data.id === id);
    if (!found) throw notFound("A cobrança não está mais aberta.");
    // The request is public, so the change runs as the user who made the charge, in the
    // organisation where it was found.
    const own = contextOf(context.store, found.org, found.data);
    // Any action other than `pay` and `expire` counts as a refusal by the bank.
    if (action === "pay") settleCharge(own, id!);
    else
      endCharge(
        own,
        found.data,
        action === "expire" ? "TRANSACTION_STATUS_EXPIRED" : "TRANSACTION_STATUS_REFUSED",
        action === "expire" ? "Não foi paga a tempo" : "Recusada pelo banco",
      );
    return {};
  },
  { public: true },
);

definePage("/banco-pix", (store) => {
  // The button names are the actions that the script posts. Pix charges show their QR code text,
  // and those without one show gatewayCode, such as a boleto's line. Stored texts are escaped
  // because they are put straight into HTML.
  const rows = openCharges(store).map(
    ({
      data: { id = "", value, originDescription = "", pixDetails, gatewayCode = "" },
    }) => `<form data-id="${escapeHtml(id)}">
    <strong>${escapeHtml(Number(value).toLocaleString("pt-BR", { style: "currency", currency: "BRL" }))}</strong> ${escapeHtml(originDescription)}
    <p class="intro">${escapeHtml(pixDetails?.qrCodeString || gatewayCode)}</p>
    <button name="pay">Pagar</button> <button name="refuse">Recusar</button> <button name="expire">Expirar</button></form>`,
  );
  return demoPage({
    title: "Banco do cliente",
    intro: "Aqui o cliente paga as cobranças Pix e os boletos deste servidor. Nenhum dinheiro se move.",
    body: rows.join("") || "<p>Nenhuma cobrança aberta.</p>",
    style:
      "form { margin-top: 16px; padding: 16px 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); } p { overflow-wrap: anywhere; } button { padding: 6px 14px; font: inherit; }",
    script: `for (const form of document.querySelectorAll("form")) form.addEventListener("submit", async (event) => {
      event.preventDefault();
      const answer = await fetch("/api/public/banco-pix", { method: "POST", body: JSON.stringify({ id: form.dataset.id, action: event.submitter.name }) });
      if (answer.ok) location.reload(); else alert((await answer.json()).message);
    });`,
  });
});
