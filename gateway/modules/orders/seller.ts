/** Finds the user or person responsible for a document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, type Notice, notify, notifyKeeper } from "../../core/notifications.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { sellersOf, staffIdsOf, usersOf } from "../people/shared/sellers.ts";
import { joinSales } from "./shared/joining.ts";
import { orders } from "./shared/orders.ts";

/** Tells the document's seller; while he is away whoever wrote it, else all who may see documents of its type. */
export function tellSeller(
  context: Context,
  order: PedidoJson,
  notice: Pick<Notice, "event" | "title" | "body">,
): void {
  const permission = `${documentType(order.tipo).permission}.consulta`;
  const sellers = usersOf(context, order.vendedor?.id);
  notifyKeeper(context, { ...notice, actionUrl: documentPath(order), permission }, sellers, order.userId);
}

const lost = defineEvent({
  key: "vendas.vendedor.perdida",
  name: "Vendas que deixaram de ser suas",
  description: "Um colega pôs outro vendedor na sua venda, ou a cancelou depois de fechada",
  group: "vendas",
});

/** A commission goes with the sale: whoever loses one to a colleague's change hears who has made it. */
joinSales("sellers", {
  stored: (context, order, before) => {
    const { user } = context.caller;
    if (!user || !before?.vendedor?.id) return;
    const seller = before.vendedor;
    const wasClosed = before.situacao === "FECHADO" || Boolean(before.primeiroFechamento);
    const isTaken = order.vendedor?.id !== seller.id;
    const isCancelled = wasClosed && order.situacao === "CANCELADO" && before.situacao !== "CANCELADO";
    const userIds = isTaken || isCancelled ? usersOf(context, seller.id).filter((id) => id !== user.id) : [];
    if (!userIds.length) return;
    const what = isTaken
      ? `agora é de ${order.vendedor?.nome || "nenhum vendedor"}`
      : `foi cancelad${documentType(order.tipo).artigo}`;
    const notice = { event: lost, title: `${documentLabel(order)} ${what}`, body: `Por ${user.name}` };
    notify(context, { ...notice, actionUrl: documentPath(order) }, userIds);
  },
});

leavesBehind((context, userId) => {
  const ids = staffIdsOf(context, context.users.get(userId));
  const match = { situacao: "PENDENTE", "vendedor.id": ids } as const;
  const count = ids.length ? orders(context).count({ match }) : 0;
  return count ? countText(count, "documento de venda em aberto", "documentos de venda em aberto") : "";
});

/** The user as the seller, if he is one. */
export function ownSeller(context: Context): PedidoJson["vendedor"] {
  const [person, other] = sellersOf(context, context.user);
  return person && !other ? { id: person.id, nome: person.name } : undefined;
}
