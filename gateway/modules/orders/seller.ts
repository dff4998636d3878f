/** Finds the user or person responsible for a document. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { type Cents, toCents } from "../../../src/core/money/money.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent, type Notice, notify, notifyKeeper } from "../../core/notifications.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { sellersOf, staffIdsOf, usersOf } from "../people/shared/sellers.ts";
import { joinSales } from "./shared/joining.ts";
import { earnerOf, orders } from "./shared/orders.ts";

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
  description: "Um colega pôs outro vendedor na sua venda ou em itens dela, ou a cancelou",
  group: "vendas",
});

const linesOf = ({ produtos = [], servicos = [] }: PedidoJson) => [...produtos, ...servicos];

/**
 * Who earned with lines that earn for somebody else by now. A service gets its technician as a matter of course, unless somebody
 * names himself.
 */
function losersOf(context: Context, order: PedidoJson, before: PedidoJson): string[] {
  const now = new Map(linesOf(order).map((line) => [line.id, earnerOf(order, line)]));
  /** Whether the user earns here himself, and may have entered a removed item anew. */
  const earnsInPlaceOf = (earner: string): boolean => {
    const own = staffIdsOf(context, context.user);
    return !own.includes(earner) && linesOf(order).some((line) => own.includes(earnerOf(order, line)));
  };
  return linesOf(before).flatMap((line) => {
    const [earner, next] = [earnerOf(before, line), now.get(line.id)];
    if (!Number(line.comissaoValor ?? 0) || next === earner) return [];
    if (next === undefined) return earnsInPlaceOf(earner) ? [earner] : [];
    const isAssigned = "servicoNome" in line && !line.comissionadoId;
    return !isAssigned || usersOf(context, next).includes(context.user.id!) ? [earner] : [];
  });
}

const itemOf = (line: PedidoProdutoJson | PedidoServicoJson): string =>
  ("produtoId" in line && line.produtoId) || ("servicoId" in line && line.servicoId) || "";

/** What the user earns with lines of colleagues or the store with which nobody earned before. */
function claimedBy(context: Context, order: PedidoJson, before: PedidoJson): Cents {
  if (before.userId === context.user.id) return 0;
  const unclaimed = linesOf(before).filter((line) => !earnerOf(before, line));
  if (!unclaimed.length) return 0;
  const free = new Set(unclaimed.map(({ id }) => id));
  // The same item may have been entered anew, and the old one removed.
  const left = new Set(linesOf(order).map(({ id }) => id));
  const removed = new Set(unclaimed.flatMap((line) => (left.has(line.id) ? [] : itemOf(line))));
  const personIds = staffIdsOf(context, context.user);
  return linesOf(order)
    .filter((line) => free.has(line.id!) || removed.has(itemOf(line)))
    .filter((line) => personIds.includes(earnerOf(order, line)))
    .reduce((sum, { comissaoValor }) => sum + toCents(comissaoValor), 0);
}

const claimed = defineEvent({
  key: "vendas.vendedor.assumida",
  name: "Vendas sem vendedor que alguém assumiu",
  description: "Quem pôs a si mesmo como vendedor em vendas de colegas ou da loja, e de quanto elas eram",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

function tellClaimed(context: Context, order: PedidoJson, before: PedidoJson): void {
  const [what, amount, actionUrl] = [documentLabel(before), claimedBy(context, order, before), documentPath(order)];
  tellOfDay(context, claimed, "de comissão em vendas que não tinham vendedor", { what, amount, actionUrl });
}

/** A commission goes with the sale: whoever loses one to a colleague's change hears who has made it. */
joinSales("sellers", {
  stored: (context, order, before) => {
    const { user } = context.caller;
    if (!user || !before) return;
    const seller = before.vendedor?.id ?? "";
    const isTaken = Boolean(seller) && order.vendedor?.id !== seller;
    const isCancelled = order.situacao === "CANCELADO" && before.situacao !== "CANCELADO";
    const tell = (personIds: readonly string[], title: string) => {
      const userIds = [...new Set(personIds)].flatMap((id) => usersOf(context, id)).filter((id) => id !== user.id);
      const notice = { event: lost, title, body: `Por ${user.name}` };
      if (userIds.length) notify(context, { ...notice, actionUrl: documentPath(order) }, userIds);
    };
    const label = documentLabel(order);
    if (isTaken) tell([seller], `${label} agora é de ${order.vendedor?.nome || "nenhum vendedor"}`);
    else if (isCancelled) tell([seller], `${label} foi cancelad${documentType(order.tipo).artigo}`);
    tellClaimed(context, order, before);
    const losers = losersOf(context, order, before).filter((id) => !isTaken || id !== seller);
    if (losers.length) tell(losers, `Itens seus em ${label} agora são de outro vendedor`);
  },
  merged: (context, parts, whole) => {
    if (context.caller.user) for (const part of parts) tellClaimed(context, whole, part);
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
