/**
 * What a payment of a sale moves, in the transaction that stores it: the credit letter or the cashback that it spends,
 * the titles that it leaves to be received, or the money in the account. A cancelled payment takes exactly that back.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PagamentoParcelaJson, PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { changeCents, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isCard } from "../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { findMovement, postMovement, reverseMovement } from "../cash/shared/movements.ts";
import { returnCashback, spendCashback } from "../titles/shared/cashback.ts";
import { findLetter, returnToLetter, spendLetter } from "../titles/shared/creditLetters.ts";
import { demandCredit, makeTitles, methodOf, takeBackTitles } from "../titles/shared/titles.ts";
import { followPayments } from "./shared/orders.ts";

const SOURCE = "PEDIDO";
const isCash = ({ tipoPagamento }: PedidoPagamentoJson) => tipoPagamento === "DINHEIRO";
/** What the customer himself owes afterwards; cards and vouchers are owed by who issued them. */
const OWN_DEBT = ["BOLETO", "CREDIARIO", "CHEQUE"];

/** What stays in the till: the change goes back to the customer, out of what he handed over last. */
export function keptCents(order: PedidoJson, payment: PedidoPagamentoJson): Cents {
  let change = changeCents(order);
  for (const other of (order.pagamentos ?? []).filter((one) => isEffective(one) && isCash(one)).reverse()) {
    const back = Math.min(change, toCents(other.valorPago));
    if (other.id === payment.id) return toCents(payment.valorPago) - back;
    change -= back;
  }
  return toCents(payment.valorPago);
}

const holderOf = ({ pessoa = {} }: PedidoJson) => ({ personId: pessoa.id ?? "", personName: pessoa.nome, personCpfCnpj: pessoa.cpfCnpj });

/** Of a card, the acquirer owes what is left after its fees: that is what the bank will show. The customer is named beside it. */
function debtorOf(order: PedidoJson, payment: PedidoPagamentoJson, part: PagamentoParcelaJson, method: PaymentMethodJson): ContasJson {
  const { personId, personName, personCpfCnpj } = holderOf(order);
  if (!isCard(payment.tipoPagamento)) return { valor: part.valor, pessoaId: personId, pessoaNome: personName, pessoaCpfCnpj: personCpfCnpj };
  return {
    valor: fromCents(toCents(part.valor) - toCents(part.taxaAdmValor) - toCents(part.taxaValorFixo)),
    pessoaId: method.adquirenteId,
    pessoaNome: method.adquirenteNome || method.nome,
    pessoaCpfCnpj: method.adquirenteCnpj,
    pessoaReferenciaId: personId,
    pessoaReferenciaNome: personName,
    pessoaReferenciaCpfCnpj: personCpfCnpj,
  };
}

function book(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): void {
  const id = payment.id!;
  const method = methodOf(context, payment.formaPagamentoId);
  const { personId, ...holder } = holderOf(order);
  const label = documentLabel(order);
  const amount = keptCents(order, payment);
  if (amount <= 0) return;
  if (payment.tipoPagamento === "CARTA CREDITO") {
    if (!payment.cartaCreditoId) throw invalid("Informe a carta de crédito.", "payments.cartaCreditoId");
    spendLetter(context, { reference: payment.cartaCreditoId, amount, personId, key: id });
  } else if (method?.usarCarteiraCashback) {
    if (!personId) throw invalid("Informe o cliente para usar o cashback dele.", "payments.formaPagamentoId");
    spendCashback(context, { personId, ...holder }, { originId: id, amount, description: label });
  } else if (method?.lancarContasReceber) {
    if (OWN_DEBT.includes(payment.tipoPagamento ?? "")) {
      if (!personId) throw invalid(`Informe o cliente: ${method.nome} fica a receber dele.`, "payments.formaPagamentoId");
      demandCredit(context, personId, amount, method);
    }
    const parts = payment.parcelas ?? [];
    for (const part of parts) {
      makeTitles(context, { tipo: "rec", origem: SOURCE, origemId: part.id! }, [
        {
          key: id,
          descricao: `${label}, ${method.nome}`,
          vencimento: part.vencimento,
          ...debtorOf(order, payment, part, method),
          numDocumento: `${order.numero}/${part.numero}`,
          parcela: `${part.numero}/${parts.length}`,
          tipoPagamento: payment.tipoPagamento,
          taxaAdm: method.taxaAdm,
          taxaValorFixo: method.taxaValorFixo,
          formaPagamentoPadrao: { formaPagamentoId: method.id, formaPagamentoNome: method.nome, caixaId: payment.caixaId, caixaNome: payment.caixaNome },
        },
      ]);
    }
  } else if (!method?.naoMovimentaCaixa) {
    postMovement(context, {
      account: payment.caixaId,
      amount,
      source: SOURCE,
      sourceId: order.id!,
      key: id,
      descricao: `${label}, ${payment.formaPagamentoNome}`,
      pessoaId: personId,
      pessoaNome: holder.personName,
      tipoPagamento: payment.tipoPagamento,
      formaPagamentoId: payment.formaPagamentoId,
      formaPagamentoNome: payment.formaPagamentoNome,
      docNumber: String(order.numero),
    });
  }
}

function takeBack(context: Context, order: PedidoJson, payment: PedidoPagamentoJson): void {
  const id = payment.id!;
  const reason = payment.motivoCancelamento || `${documentLabel(order)} cancelado`;
  const letter = findLetter(context, payment.cartaCreditoId ?? "");
  if (letter) returnToLetter(context, letter.id!, id);
  if (payment.usarCarteiraCashback && order.pessoa?.id) returnCashback(context, holderOf(order), id);
  for (const part of payment.parcelas ?? []) takeBackTitles(context, { origem: SOURCE, origemId: part.id! }, reason);
  const movement = findMovement(context, SOURCE, id);
  if (movement && !movement.reversedById) reverseMovement(context, movement.id!, reason);
}

followPayments((context, order, payment) => (isEffective(payment) ? book : takeBack)(context, order, payment));
