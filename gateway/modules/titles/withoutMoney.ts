import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { isChargedAtCounter } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { inReais } from "./shared/debt.ts";
import { methodOf } from "./shared/titles.ts";

/**
 * A debt that was settled without money, such as by an exchange of goods: no count of the till misses what was cash in truth. Nor
 * does anybody look for a Pix of which he thinks, by the name of its method, that the bank has confirmed it, or for a boleto that
 * somebody calls paid: the bank tells that itself.
 */
export function tellWithoutMoney(context: Context, title: ContasJson, payment: PagamentoJson): void {
  const { id, tipo, numero, pessoaNome } = title;
  const method = methodOf(context, payment.formaPagamentoId);
  if (tipo !== "rec" || !method || payment.cartaCreditoId) return;
  const isPaidAtBank = method.tipoPagamento === "BOLETO";
  const isTypedCharge = isChargedAtCounter(method);
  if (!method.naoMovimentaCaixa && !isTypedCharge && !isPaidAtBank) return;
  const how = isTypedCharge
    ? "sem cobrança, confira no extrato"
    : isPaidAtBank
      ? "sem aviso do banco, confira no extrato"
      : "sem dinheiro";
  tellTakenBack(context, {
    what: `Conta nº ${numero}${pessoaNome ? ` de ${pessoaNome}` : ""}: paga com ${method.nome}, ${how}`,
    amount: toCents(inReais(title, Number(payment.valor))),
    actionUrl: `/contas-receber?id=${id}`,
    isUsual: true,
  });
}
