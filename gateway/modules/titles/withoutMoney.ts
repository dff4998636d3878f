import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { inReais } from "./shared/debt.ts";
import { methodOf } from "./shared/titles.ts";

/** A debt that was settled without money, such as by an exchange of goods: no count of the till misses what was cash in truth. */
export function tellWithoutMoney(context: Context, title: ContasJson, payment: PagamentoJson): void {
  const { id, tipo, numero, pessoaNome } = title;
  const method = methodOf(context, payment.formaPagamentoId);
  if (tipo !== "rec" || !method?.naoMovimentaCaixa || payment.cartaCreditoId) return;
  tellTakenBack(context, {
    what: `Conta nº ${numero}${pessoaNome ? ` de ${pessoaNome}` : ""}: paga com ${method.nome}, sem dinheiro`,
    amount: toCents(inReais(title, Number(payment.valor))),
    actionUrl: `/contas-receber?id=${id}`,
    isUsual: true,
  });
}
