/** Customers pay a link when nobody looks: whoever waits for the money before the goods leave hears that it is there. */
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent } from "../../core/notifications.ts";
import { tellSeller } from "./seller.ts";
import { joinSales } from "./shared/joining.ts";
import { isJustNow } from "./shared/orders.ts";

const paid = defineEvent({
  key: "vendas.pagamento.online",
  name: "Cliente pagou on-line",
  description: "Um cliente pagou por link, Pix ou boleto um documento que esperava o pagamento",
  group: "vendas",
});

/** Whether somebody of the staff has just shown the code, and waits for the answer beside the customer. */
function isAwaited(context: Context, chargeId: string): boolean {
  const { userId, createdAt } = context.records(TransactionSchema).find(chargeId) ?? {};
  return Boolean(userId) && isJustNow(createdAt);
}

/**
 * What was a cart until it was paid, and what customers take out in their portal, tells of itself. Further cycles of a contract go on by
 * themselves.
 */
const isToldOf = ({ tipo, convertidoDeId, createdAt, origem, contract }: PedidoJson): boolean =>
  (Boolean(convertidoDeId) && isJustNow(createdAt)) ||
  (origem === "portal" && tipo !== "os") ||
  Boolean(contract?.renewalNumber);

joinSales("paidOnline", {
  changed: (context, order, before) => {
    if (before?.situacao !== "PENDENTE" || order.situacao !== "FECHADO" || isToldOf(order)) return;
    const chargeId = order.pagamentos?.findLast(isEffective)?.pagamentoOnlineId;
    if (!chargeId || isAwaited(context, chargeId)) return;
    const title = `${documentLabel(order)} foi pag${documentType(order.tipo).artigo}`;
    const body = [order.pessoa?.nome, formataDinheiro(order.valorTotal)].filter(Boolean).join(" · ");
    tellSeller(context, order, { event: paid, title, body });
  },
});
