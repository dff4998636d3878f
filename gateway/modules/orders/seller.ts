/** Finds the user or person responsible for a document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { type Cents, lineTotal, toCents } from "../../../src/core/money/money.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { tellOfDay } from "../../core/dayNotices.ts";
import { defineEvent, type Notice, notify, notifyKeeper } from "../../core/notifications.ts";
import { leavesBehind } from "../identity/shared/leaving.ts";
import { sellersOf, staffIdsOf, usersOf } from "../people/shared/sellers.ts";
import { goalsNow } from "../people/shared/goalSellers.ts";
import { gains, linesOf, NOBODY, replacedIn } from "./replacedLines.ts";
import { joinSales } from "./shared/joining.ts";
import { earnerOf, orders, withCommissions } from "./shared/orders.ts";
import { isOfOthers } from "./shared/seenTotals.ts";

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

/**
 * Who earned with lines that earn for somebody else by now. A service gets its technician as a matter of course, unless somebody
 * names himself.
 */
function losersOf(context: Context, order: PedidoJson, before: PedidoJson): string[] {
  const now = new Map(linesOf(order).map((line) => [line.id, earnerOf(order, line)]));
  const isGain = gains(context);
  return linesOf(before).flatMap((line) => {
    const [earner, next] = [earnerOf(before, line), now.get(line.id)];
    if (next === undefined || next === earner || !isGain(line, earner)) return [];
    const isAssigned = "servicoNome" in line && !line.comissionadoId;
    return !isAssigned || usersOf(context, next).includes(context.user.id!) ? [earner] : [];
  });
}

/** Whether nobody would hear that this seller loses a commission: there is none, or he does not use the system. */
const isUnheard = (context: Context, earner: string): boolean => !earner || !usersOf(context, earner).length;

interface Claim {
  commission: Cents;
  sold: Cents;
}

/** What the user earns by now with lines of colleagues or the store that nobody misses, and what they are sold for. */
function claimedBy(context: Context, order: PedidoJson, before: PedidoJson): Claim[] {
  if (!isOfOthers(context, before)) return [];
  const former = new Map(linesOf(before).map((line) => [line.id, earnerOf(before, line)]));
  const passed = linesOf(order).filter((line) => former.has(line.id) && former.get(line.id) !== earnerOf(order, line));
  if (!passed.length) return [];
  const isOwn = (line: (typeof passed)[number]) => usersOf(context, earnerOf(order, line)).includes(context.user.id!);
  return passed
    .filter((line) => isOwn(line) && isUnheard(context, former.get(line.id)!))
    .map((line) => ({
      commission: toCents(line.comissaoValor),
      sold: lineTotal(line.valorUnitario, line.quantidade),
    }));
}

const claimed = defineEvent({
  key: "vendas.vendedor.assumida",
  name: "Vendas sem vendedor que alguém assumiu",
  description: "Quem pôs a si mesmo como vendedor em vendas de colegas ou da loja, e de quanto elas eram",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

const counted = defineEvent({
  key: "vendas.vendedor.meta",
  name: "Vendas sem vendedor que entraram em uma meta",
  description:
    "Quem, sem ganhar comissão, pôs a si mesmo como vendedor em vendas de colegas ou da loja que contam para sua meta",
  group: "vendas",
  permission: COMMISSION_RIGHT,
});

function tellClaimed(context: Context, order: PedidoJson, claims: readonly Claim[]): void {
  const [what, actionUrl] = [documentLabel(order), documentPath(order)];
  const total = (member: keyof Claim) => claims.reduce((sum, claim) => sum + claim[member], 0);
  const [commission, sold] = [total("commission"), total("sold")];
  if (commission) {
    const entry = { what, amount: commission, actionUrl };
    tellOfDay(context, claimed, "de comissão em vendas que não tinham vendedor", entry);
  } else if (sold && staffIdsOf(context, context.user).some(goalsNow(context)))
    tellOfDay(context, counted, "para a própria meta em vendas que não tinham vendedor", {
      what,
      amount: sold,
      actionUrl,
    });
}

function tellLosers(context: Context, order: PedidoJson, personIds: readonly string[], title: string): void {
  const { user } = context;
  const userIds = [...new Set(personIds)].flatMap((id) => usersOf(context, id)).filter((id) => id !== user.id);
  const notice = { event: lost, title, body: `Por ${user.name}` };
  if (userIds.length) notify(context, { ...notice, actionUrl: documentPath(order) }, userIds);
}

const goneItems = (order: PedidoJson): string => `Itens seus em ${documentLabel(order)} agora são de outro vendedor`;

/** A commission goes with the sale: whoever loses one to a colleague's change hears who has made it. */
joinSales("sellers", {
  complete: (context, order, before) => {
    const replaced = context.caller.user && before && replacedIn(context, order, before);
    if (!replaced) return order;
    const { off: tirado, taken } = replaced;
    const [unheard, heard] = [true, false].map((is) =>
      taken.filter(({ earner }) => is === isUnheard(context, earner === NOBODY ? "" : earner)),
    );
    tellClaimed(context, order, unheard!);
    tellLosers(
      context,
      order,
      heard!.map(({ earner }) => earner),
      goneItems(order),
    );
    return { ...order, totalVisto: { ...order.totalVisto, tirado } };
  },
  stored: (context, order, before) => {
    if (!context.caller.user || !before) return;
    const seller = before.vendedor?.id ?? "";
    const isTaken = Boolean(seller) && order.vendedor?.id !== seller;
    const isCancelled = order.situacao === "CANCELADO" && before.situacao !== "CANCELADO";
    const label = documentLabel(order);
    if (isTaken)
      tellLosers(context, order, [seller], `${label} agora é de ${order.vendedor?.nome || "nenhum vendedor"}`);
    else if (isCancelled)
      tellLosers(context, order, [seller], `${label} foi cancelad${documentType(order.tipo).artigo}`);
    tellClaimed(context, order, claimedBy(context, order, before));
    const losers = losersOf(context, order, before).filter((id) => !isTaken || id !== seller);
    if (losers.length) tellLosers(context, order, losers, goneItems(order));
  },
  merged: (context, parts, whole, lines) => {
    if (!context.caller.user) return;
    for (const part of parts) {
      const before = lines.renamed(part);
      // A table gets the lines of others later.
      const order = withCommissions(context, { ...before, vendedor: whole.vendedor });
      tellClaimed(context, part, claimedBy(context, order, before));
    }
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
