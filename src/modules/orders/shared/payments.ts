/** How an amount is spread over payment methods. The payment dialog and the gateway agree by it. */
import type { ConfigJson } from "#schema/config/config_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import { formataDinheiro } from "../../../core/format/numbers.ts";
import { isForeign } from "../../../core/money/currencies.ts";
import { dayOf, dayText, today } from "../../../core/money/days.ts";
import { MOST_INSTALMENTS } from "../../../core/money/dueDates.ts";
import { fromCents, percentOf, proportion, toCents, type Cents, type Decimal } from "../../../core/money/money.ts";
import { givesChange, isCard, isOnCredit, isPassedOn } from "../../titles/shared/paymentTypes.ts";
import { documentLabel, isFromStore } from "./documentTypes.ts";
import { broughtPayments, mergedParts } from "./merge.ts";
import { sentNotesOn, waitingText } from "./notes.ts";
import { isEffective, keptCents } from "./totals.ts";

export interface PaidForm {
  valor?: Decimal;
  /** The discount that the method grants on what it pays, in percent. */
  descontoPercentual?: Decimal;
  tipoPagamento?: string;
}

export interface FormShare {
  discount: Cents;
  percent: number;
  /** The amount handed over; with cash it may be more than is due. */
  paid: Cents;
}

/** What each form takes off by its own discount; `open` is what was to be paid before the first of them. */
export function discountsOfForms(open: Cents, forms: readonly PaidForm[]): FormShare[] {
  let rest = open;
  return forms.map(({ valor, descontoPercentual, tipoPagamento }) => {
    const given = toCents(valor);
    const percent = Number(descontoPercentual ?? 0);
    if (given <= 0) return { discount: 0, percent, paid: 0 };
    if (percent <= 0 || rest <= 0) {
      rest -= given;
      return { discount: 0, percent, paid: given };
    }
    const whole = percentOf(rest, percent);
    // The form covers the whole rest, or as much of it as its amount is worth without the discount.
    const isWhole = percent >= 100 || given >= rest - whole;
    const gross = isWhole ? rest : proportion(given, 100, 100 - percent);
    const discount = isWhole ? whole : gross - given;
    rest -= gross;
    return { discount, percent, paid: givesChange(tipoPagamento) ? given : Math.min(given, gross - discount) };
  });
}

/** The method as it counts in this document: once a note has said the total, it takes nothing off. */
export const methodIn = <Method extends Pick<PaidForm, "descontoPercentual">>(
  order: PedidoJson,
  method: Method,
): Method => (sentNotesOn(order).length ? { ...method, descontoPercentual: 0 } : method);

/** Whether the customer owes what he buys by this method. His debt is in reais, whatever a dollar is worth when he pays. */
export const isOwedInReais = ({ lancarContasReceber, tipoPagamento }: PaymentMethodJson): boolean =>
  Boolean(lancarContasReceber) && !isPassedOn(tipoPagamento);

/** The currency in which a method receives, where that is not the local one. What nobody sees any more in its form rests. */
export const receivedIn = (method: PaymentMethodJson, general: ConfigJson["geral"] = {}): string =>
  general.usaMultiMoeda && isForeign(method.tipoMoedaBaixa) && !isOwedInReais(method) ? method.tipoMoedaBaixa! : "";

/** In how many parts a payment method lets its customers pay. */
export const mostInstalments = ({ parcelas }: Pick<PaymentMethodJson, "parcelas">): number =>
  parcelas?.length || MOST_INSTALMENTS;

/** Forms as they are counted: cash that is more than the others leave comes last, since it alone gives change. */
export function inOrderOfCounting<T extends PaidForm>(forms: readonly T[], open: Cents): T[] {
  const sum = (some: readonly PaidForm[]) => some.reduce((total, { valor }) => total + toCents(valor), 0);
  const [cash, others] = [
    forms.filter(({ tipoPagamento }) => givesChange(tipoPagamento)),
    forms.filter(({ tipoPagamento }) => !givesChange(tipoPagamento)),
  ];
  return sum(cash) > open - sum(others) ? [...others, ...cash] : [...forms];
}

/** Why a document is not paid together with others; empty when it may be. */
export function enteredProblem(order: PedidoJson): string {
  const entered = (order.pagamentos ?? []).filter(({ situacao }) => situacao === "LANCADO");
  const cents = entered.reduce((sum, { valorPago }) => sum + toCents(valorPago), 0);
  return cents
    ? `${documentLabel(order)} tem ${formataDinheiro(fromCents(cents))} a efetivar. Efetive ou exclua antes esse pagamento.`
    : "";
}

function wayBack({ pagamentoOnlineId, cartaoComprovante, tipoPagamento = "" }: PedidoPagamentoJson): string {
  if (tipoPagamento === "CARTA CREDITO") return "volta para a carta de crédito";
  if (isOnCredit(tipoPagamento) && !pagamentoOnlineId) return "a conta a receber é cancelada";
  if (pagamentoOnlineId || cartaoComprovante) return "é devolvido ao cliente";
  return isCard(tipoPagamento) ? "cancele também na maquininha" : "devolva ao cliente";
}

/**
 * Cancelled goods are sold once more, and may not be there: they are with the carrier or the customer, also where a marketplace has cancelled the
 * sale, or they were missing on the shelf.
 */
function notOnShelf(order: PedidoJson): string[] {
  const { produtos, acompanhamento, dataHoraEntrega, situacao } = order;
  if (!produtos?.length) return [];
  const isSoldInStore = isFromStore(order) && situacao === "FECHADO";
  if (acompanhamento?.code === "EM_ROTA" || (dataHoraEntrega && dayOf(dataHoraEntrega) < today())) {
    const broken = isSoldInStore ? ' Se voltar com defeito, use "Gerar devolução".' : "";
    return [`A mercadoria já saiu: cancele só quando ela voltar.${broken}`];
  }
  return isSoldInStore
    ? ['Faltou algum item, ou está danificado? Volte e use "Gerar devolução", para a loja não o vender de novo.']
    : [];
}

/** Whoever cancels a month because its customer has left would charge him again with the next one. */
function chargedAgain({ contract = {} }: PedidoJson): string[] {
  const { status, autoRenewDisabled, recurrenceDueDate } = contract;
  if (status !== "CONTRACT_STATUS_ACTIVE" || autoRenewDisabled || !recurrenceDueDate) return [];
  const next = dayText(dayOf(recurrenceDueDate));
  return [
    `O contrato continua, e o próximo ciclo é cobrado a partir de ${next}. Se o cliente saiu, use também "Cancelar contrato".`,
  ];
}

/** What a user reads before he cancels a document: why he has to wait, else what is paid back. */
export function onCancelling(order: PedidoJson): string[] {
  const waiting = waitingText(order);
  if (waiting) return [waiting];
  const parts = mergedParts(order);
  if (!parts.length) return [...givenBack(order), ...notOnShelf(order), ...chargedAgain(order)];
  const brought = broughtPayments(order);
  const labels = new Intl.ListFormat("pt-BR").format(parts.map((part) => documentLabel(part)));
  return [
    `Voltam a ficar em aberto, com o que já foi pago em cada um: ${labels}.`,
    ...givenBack(
      order,
      order.pagamentos?.filter(({ id }) => !brought.has(id)),
    ),
  ];
}

/** Whoever cancels a document, or one payment of it, reads what was paid and what becomes of it. */
export const givenBack = (order: PedidoJson, payments = order.pagamentos ?? []): string[] =>
  payments.filter(isEffective).flatMap((payment) => {
    const kept = keptCents(order, payment);
    return kept > 0
      ? [`${formataDinheiro(fromCents(kept))} em ${payment.formaPagamentoNome}: ${wayBack(payment)}`]
      : [];
  });
