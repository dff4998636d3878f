/** Orders know how their notes stand. */
import { xmlAddress } from "../links.ts";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { orders, storeOrder, tellPages, withEvent } from "../../orders/shared/orders.ts";

const ORDER = "pedido:";
export const orderOrigin = (id: string): string => `${ORDER}${id}`;
export const ordersOf = ({ origens = [] }: { origens?: string[] }): string[] =>
  origens.filter((origin) => origin.startsWith(ORDER)).map((origin) => origin.slice(ORDER.length));

/** An authorised note keeps its key in the order after it was cancelled, so that people find it. */
const hasKey = ({ situacao }: NfeJson) => situacao === "AUTORIZADA" || situacao === "CANCELADA";

function membersOf(note: NfeJson): PedidoJson {
  const chave = hasKey(note) ? note.chave : "";
  const { id, situacao, numero, serie, urlDanfe, formaEmissao } = note;
  return noteKind(note.tipo).isConsumerNote
    ? {
        nfceId: id,
        nfceSituacao: situacao,
        nfceNumero: numero,
        nfceSerie: serie,
        nfceChave: chave,
        nfceUrlDanfe: urlDanfe,
        nfceUrlXml: chave && xmlAddress(urlDanfe),
        nfceFormaEmissao: formaEmissao,
      }
    : {
        nfeId: id,
        nfeSituacao: situacao,
        nfeNumero: numero,
        nfeSerie: serie,
        nfeChave: chave,
        nfeUrlDanfe: urlDanfe,
        nfeFormaEmissao: formaEmissao,
      };
}

const ends: Record<string, string> = { CANCELADO: "foi cancelado", "USADO EM MESCLAGEM": "foi usado em uma mesclagem" };

/** What stands in the way of a note whose sale was cancelled or merged before it was sent. */
export const cancelledSales = (context: Context, note: { origens?: string[] }): string[] =>
  ordersOf(note).flatMap((id) => {
    const order = orders(context).find(id);
    const end = ends[order?.situacao ?? ""];
    return order && end ? [`${documentLabel(order)} ${end}.`] : [];
  });

/** What the authority has decided stands, even where the sale as it is today could not be stored anew, such as with goods that are not there. */
function storeTold(context: Context, changed: PedidoJson, before: PedidoJson): PedidoJson {
  try {
    return storeOrder(context, changed, before);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return orders(context).update(before.id!, { ...changed, revisao: (before.revisao ?? 0) + 1 }, { version: false });
  }
}

/**
 * Writes how a fiscal document stands into the sales that it was made from: `change` says what of them, `news` what their
 * history should tell, if anything.
 */
export function storeInOrders(
  context: Context,
  ids: readonly string[],
  change: (order: PedidoJson) => PedidoJson,
  news: (order: PedidoJson) => string | undefined,
): void {
  for (const id of ids) {
    const before = orders(context).find(id);
    if (!before) continue;
    const text = news(before);
    const changed = change(before);
    const stored = storeTold(
      context,
      text ? withEvent(context, changed, "PEDIDO_EVENT_TYPE_FISCAL_NOTE", text) : changed,
      before,
    );
    context.afterwards(() => tellPages(context, stored));
  }
}

type Follower = (context: Context, note: NfeJson) => void;
const followers: Follower[] = [];
/** Others that make notes hear how theirs stand; one without a situation was deleted. */
export const followNotes = (follower: Follower): void => void followers.push(follower);
export const tellFollowers: Follower = (context, note) => followers.forEach((follow) => follow(context, note));

const hasNumber = new Set(["PENDENTE", "AUTORIZADA"]);

/** Writes the note's state into the orders that it was made from. */
export function tellOrders(context: Context, note: NfeJson): void {
  if (note.id) tellFollowers(context, note);
  const members = membersOf(note);
  const { isConsumerNote, nome } = noteKind(note.tipo);
  const kind = isConsumerNote ? "nfce" : "nfe";
  const { id, situacao, numero, serie, urlDanfe } = note;
  const own = { id, situacao, numero, serie, chave: hasKey(note) ? note.chave : "", urlDanfe };
  // A draft beside the note that the authority has says nothing of the sale.
  const isBeside = (order: PedidoJson) =>
    hasNumber.has(order[`${kind}Situacao`] ?? "") && order[`${kind}Id`] !== id && !hasNumber.has(situacao ?? "");
  const told = ordersOf(note).filter((orderId) => {
    const order = orders(context).find(orderId);
    return order && !isBeside(order);
  });
  storeInOrders(
    context,
    told,
    (order) => ({ ...order, ...members, dfe: { ...order.dfe, [kind]: own } }),
    (order) =>
      situacao === "AUTORIZADA" && order[`${kind}Situacao`] !== situacao ? `${nome} ${numero} autorizada` : undefined,
  );
}
