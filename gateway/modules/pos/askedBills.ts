/** A bill that guests have asked for, and paid in cash, could serve the next ones, too: at another table, or with the same dishes once more. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Cents } from "../../../src/core/money/money.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";

/** `what` has become of it since: "foi para outra mesa". */
export function tellIfAsked(context: Context, order: PedidoJson, what: string, amount: Cents): void {
  const isPaid = order.situacao === "FECHADO";
  if (!isPaid && !order.totalVisto?.conta) return;
  tellTakenBack(context, {
    what: `${documentLabel(order)}: depois de ${isPaid ? "paga" : "pedida"}, a conta ${what}`,
    amount,
    actionUrl: documentPath(order),
    isUsual: true,
  });
}
