/** What the payment dialog needs to know of a sale. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "@/core/money/days";
import { fromCents, sum } from "@/core/money/money";
import { noteName, sentNotesOn } from "./notes";
import { besidesTotal, openCharges } from "./totals";

export const payingOf = (order: PedidoJson) => ({
  subtotal: sum([
    order.valorSubtotal,
    order.valorFrete,
    order.contract?.proporcional,
    // Fine and interest for late payment, and taxes of notes, come on top of the total.
    fromCents(besidesTotal(order)),
  ]),
  descontoValor: Number(order.descontoValor ?? 0),
  acrescimoValor: Number(order.acrescimoValor ?? 0),
  pedidoIds: order.id ? [order.id] : [],
  totalPago: Number(order.valorTotalPago ?? 0),
  pessoaId: order.pessoa?.id,
  tabelaPreco: order.tabelaPreco,
  tabelaDaForma: order.tabelaDaForma,
  venceEm: order.contract?.dueDate && dayOf(order.contract.dueDate),
  pagamentos: order.pagamentos,
  notaEmitida: sentNotesOn(order).map(noteName)[0],
  encargos: fromCents(openCharges(order)),
});
