/** Creates charges of a sales document, for the till, the staff, or the payer himself. The caller must have checked that he may charge it. */
import { randomBytes } from "node:crypto";
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { freeFieldOf, makeBoleto } from "../../../../src/core/brazil/boleto.ts";
import { isBusinessDay } from "../../../../src/core/brazil/holidays.ts";
import { pixCode } from "../../../../src/core/brazil/pix.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { addDays, toBusinessDay, type Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { openCents, owedCents } from "../../../../src/modules/orders/shared/totals.ts";
import { paymentTypeText } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { publicAddress } from "../../../core/pages.ts";
import { newId } from "../../../core/records.ts";
import { changeOrder, orders } from "../../orders/shared/orders.ts";
import { agreeByCharge, receivePayments } from "../../orders/shared/receiving.ts";
import { charges, endCharge, isOpen, takenOff, wholeOf, withExpiry, withLink } from "../charges.ts";
import { reviewFor } from "../policies.ts";
import { demandConnection } from "./connection.ts";
import { takesOnline } from "./openCharges.ts";

export { authorize, beforeCards, catchUp, type CardFacts } from "../cardGateway.ts";
export { hangingCharges, wholeOf } from "../charges.ts";

/** The gateway's page on which a charge is paid, and the keys in its addresses. */
export const CHARGE_PAGE = "/cobranca";
export const CHARGE_KEYS = "gateway.ChargeKey";
const USUAL_DAYS = 3;
const LINK_DAYS = 7;
const PIX_SECONDS = 600;

export function methodFor(
  context: Context,
  order: PedidoJson,
  id: string,
  type: "BOLETO" | "CARTAO CREDITO" | "PIX",
): PaymentMethodJson {
  const method = context.records(PaymentMethodSchema).find(id);
  if (!takesOnline(order, id))
    throw invalid("Este documento não aceita esta forma de pagamento on-line.", "paymentMethodId");
  if (method?.tipoPagamento === type) return demandConnection(context, method);
  throw invalid(`Escolha uma forma de pagamento do tipo "${paymentTypeText(type)}".`, "paymentMethodId");
}

/** The amount to charge: the whole open amount less the method's discount, or a part. Refuses if the payment would be refused. */
export function amountFor(context: Context, order: PedidoJson, method: PaymentMethodJson, part?: number): Cents {
  const open = owedCents(order, { withEntered: true });
  if (open <= 0) throw new Refusal(409, "NADA_A_PAGAR", `${documentLabel(order)} não tem valor a receber.`);
  const whole = wholeOf(order, open, method);
  const amount = part ? toCents(part) : whole;
  if (amount <= 0 || amount > whole) throw invalid("O valor da cobrança não confere com o que falta pagar.", "value");
  if (amount < whole && amount >= openCents(order, { withEntered: true }))
    throw invalid(`Com multa e juros, faltam ${formataDinheiro(fromCents(whole))}.`, "value");
  receivePayments(context, order, [{ formaPagamentoId: method.id, valorPago: fromCents(amount) }]);
  return amount;
}

interface Making {
  order: PedidoJson;
  method: PaymentMethodJson;
  amount: Cents;
  /** End of the last day on which the charge can be paid. */
  until: string;
  more?: TransactionJson;
  /** Ends other open charges of the document, for a payer who has chosen another method. */
  isOnly?: boolean;
}

export interface Made {
  charge: TransactionJson;
  order: PedidoJson;
}

const unanswered = ({ number }: TransactionJson, isOnly: boolean) =>
  new Refusal(
    409,
    "COBRANCA_SEM_RESPOSTA",
    isOnly
      ? "Um pagamento ainda está sendo confirmado. Não pague de novo: o resultado chega sozinho."
      : `A cobrança Nº ${number} ainda espera a resposta do gateway. Sincronize antes de cobrar de novo.`,
  );

/** The open charge that still has the right amount; others are ended. Refuses while one of them may have been paid. */
function keptCharge(context: Context, { order, method, amount, more, isOnly = false }: Making) {
  const match = {
    originId: order.id,
    status: "TRANSACTION_STATUS_PENDING" as const,
    ...(!isOnly && { paymentMethodId: method.id }),
  };
  const known = charges(context)
    .list({ match })
    .map((charge) => withExpiry(context, charge))
    .filter(isOpen);
  if (isOnly && known.some((charge) => charge.paid))
    throw new Refusal(
      409,
      "PAGAMENTO_EM_ANALISE",
      "Já recebemos um pagamento, que está em análise. Não é preciso pagar de novo.",
    );
  const same = known.find(
    ({ value, installments, url, pixDetails, paymentMethodId }) =>
      (url || pixDetails) &&
      paymentMethodId === method.id &&
      toCents(value) === amount &&
      installments === (more?.installments ?? 1),
  );
  const unsure = known.find(({ timeout }) => timeout);
  if (unsure && (isOnly || !same)) throw unanswered(unsure, isOnly);
  for (const old of known)
    if (old !== same && (isOnly || !same))
      endCharge(context, old, "TRANSACTION_STATUS_CANCELED", "Substituída por outra cobrança");
  return same;
}

function newCharge(context: Context, { order, method, amount, until, more }: Making): TransactionJson {
  const { user } = context.caller;
  const key = randomBytes(18).toString("base64url");
  const facts = { value: fromCents(amount), installments: 1, paymentType: method.tipoPagamento, ...more };
  const charge = charges(context).create(
    {
      manualReview: reviewFor(method, facts),
      userId: user?.id,
      userName: user?.name,
      status: "TRANSACTION_STATUS_PENDING",
      number: charges(context).nextNumber("number"),
      paymentType: method.tipoPagamento,
      paymentMethodId: method.id,
      paymentMethodName: method.nome,
      paymentGateway: method.integration?.gateway,
      transactionId: key,
      originId: order.id,
      originNumber: String(order.numero ?? ""),
      originType: order.tipo,
      originDescription: documentLabel(order),
      currency: "BRL",
      currencyRate: 1,
      value: fromCents(amount),
      descontoValor: takenOff(order, method, amount),
      installments: 1,
      testEnvironment: method.integration?.gatewayAmbiente !== "PRODUCAO",
      expiration: until,
      // Without a page for Pix, which is paid in the payer's own bank.
      ...(!more?.pixDetails && { url: publicAddress(`${CHARGE_PAGE}?c=${key}`) }),
      history: [
        { dateTime: new Date().toISOString(), status: "TRANSACTION_STATUS_PENDING", description: "Cobrança criada" },
      ],
      ...more,
    },
    newId(),
  );
  if (charge.url) context.store.put(CHARGE_KEYS, "", { id: key, data: { orgId: context.orgId, id: charge.id! } });
  return charge;
}

/** Creates a charge, or reuses an open one with the same terms: two could both be paid. */
export function chargeFor(context: Context, making: Making): Made {
  return context.transaction(() => {
    const { order } = making;
    const kept = keptCharge(context, making);
    if (kept) return { charge: kept, order: orders(context).get(order.id!) };
    agreeByCharge(context, order);
    const charge = newCharge(context, making);
    if (!charge.url) return { charge, order: orders(context).get(order.id!) };
    const changed = changeOrder(context, order.id!, (stored) => withLink(stored, charge, "ABERTO"), { right: null });
    return { charge, order: changed };
  });
}

const endOf = (day: string) => new Date(Date.parse(startOf(addDays(day, 1))) - 1000).toISOString();

/** `part`: a part of the open amount. */
interface Options {
  part?: number;
  isOnly?: boolean;
}

/**
 * Due date of a boleto issued today. Without a chosen day it is that of the contract's cycle, if that is still to come: whoever pays early gets no
 * boleto that ends before his bill is due, and nobody gets days that were not agreed on.
 */
export function boletoDay({ transactionsOnline, contract }: PedidoJson, { integration }: PaymentMethodJson): Day {
  const chosen = transactionsOnline?.preferredDueDate ? dayOf(transactionsOnline.preferredDueDate) : "";
  if (chosen >= today()) return chosen;
  const agreed = contract?.dueDate ? dayOf(contract.dueDate) : "";
  return agreed > today() ? agreed : addDays(today(), Number(integration?.gatewayDiasValidade) || USUAL_DAYS);
}

export function chargeBoleto(
  context: Context,
  order: PedidoJson,
  method: PaymentMethodJson,
  cpfCnpj = "",
  { part, isOnly }: Options = {},
): Made {
  if (!(cpfCnpj || order.pessoa?.cpfCnpj))
    throw invalid("Informe o CPF ou CNPJ do cliente para emitir o boleto.", "personData.cpfCnpj");
  const amount = amountFor(context, order, method, part);
  const { diasPagamentoAposVencimento, convenioCobranca = "", carteiraCobranca = "" } = method.integration ?? {};
  const due = boletoDay(order, method);
  const free = freeFieldOf(convenioCobranca, String(Date.now()), carteiraCobranca);
  // What falls due on a day without banks can be paid on the next one.
  const until = endOf(toBusinessDay(addDays(due, Number(diasPagamentoAposVencimento) || 0), isBusinessDay));
  return chargeFor(context, {
    order,
    method,
    amount,
    until,
    isOnly,
    more: { gatewayCode: makeBoleto("001", due, amount, free).line, dueDate: startOf(due) },
  });
}

/** Largest number of instalments by card for the document's payer. */
export const cardInstalments = ({ transactionsOnline }: PedidoJson, { parcelas }: PaymentMethodJson): number =>
  transactionsOnline?.maxInstallments || parcelas?.length || 1;

/** Creates a charge for a card, which is then charged by `authorize`, or on the page at its `url`. */
export function chargeCard(
  context: Context,
  order: PedidoJson,
  method: PaymentMethodJson,
  wanted: number,
  { part, isOnly }: Options = {},
): Made {
  const most = cardInstalments(order, method);
  const installments = wanted || 1;
  if (installments > most)
    throw invalid(`Esta cobrança aceita até ${most} ${most === 1 ? "parcela" : "parcelas"}.`, "cardData.installments");
  const until =
    order.transactionsOnline?.paymentLinkExpirationDate ||
    endOf(addDays(today(), Number(method.integration?.gatewayDiasValidade) || LINK_DAYS));
  return chargeFor(context, {
    order,
    method,
    amount: amountFor(context, order, method, part),
    until,
    isOnly,
    more: { installments },
  });
}

interface PixFacts {
  code: string;
  txid: string;
  expiration: string;
}

/** The Pix code of a payment method. */
export function pixFor(context: Context, method: PaymentMethodJson | undefined, amount: Cents): PixFacts {
  const { gatewayPix } = method?.integration ?? {};
  if (method?.tipoPagamento !== "PIX" || !gatewayPix?.chavePix)
    throw invalid("Esta forma de pagamento não tem uma chave Pix. Complete o cadastro.", "paymentMethodId");
  const org = context.orgs.find(context.orgId);
  const txid = newId()
    .replace(/[^a-z\d]/gi, "")
    .slice(0, 25);
  const code = pixCode({
    key: gatewayPix.chavePix,
    merchant: org?.name2 || org?.name || "Loja",
    city: org?.endCidade || "Brasil",
    amount,
    txid,
  });
  if (!code) throw invalid("A chave Pix do cadastro não é válida.", "paymentMethodId");
  return {
    code,
    txid,
    expiration: new Date(Date.now() + (gatewayPix.segundosValidos || PIX_SECONDS) * 1000).toISOString(),
  };
}

export function chargePix(
  context: Context,
  order: PedidoJson,
  method: PaymentMethodJson,
  { part, isOnly }: Options = {},
): Made {
  const amount = amountFor(context, order, method, part);
  const { code, txid, expiration } = pixFor(context, method, amount);
  return chargeFor(context, {
    order,
    method,
    amount,
    until: expiration,
    isOnly,
    more: { transactionId: txid, pixDetails: { id: txid, qrCodeString: code } },
  });
}
