/** Public links to documents, valid for as many days as the document says. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

import { formatDatetime } from "../../../src/core/format/dates.ts";
import { endSameLink, linkEnded, makeLink, openLink, type OpenLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { publicAddress } from "../../core/pages.ts";
import type { Store } from "../../core/store.ts";
import { isOtherCustomer } from "../people/shared/otherCustomer.ts";
import { joinSales } from "./shared/joining.ts";
import { orders, successorOf } from "./shared/orders.ts";

const PURPOSE = "document";
const RECEIPT = "receipt";

/**
 * The token of the public link. It stays the same for each print and message, so that printed ones keep working. A new customer gets another one,
 * so that the former one cannot read his data.
 */
export function documentToken(
  context: Context,
  { id = "", pessoa, qrCodeDocumento }: PedidoJson,
  purpose = PURPOSE,
): string {
  const days = Number(qrCodeDocumento?.diasValidade ?? 0);
  const customer = { id: pessoa?.id ?? "", nome: pessoa?.nome ?? "" };
  const same = [id, customer.id || customer.nome].filter(Boolean).join(" ");
  return makeLink(context, purpose, { id, customer }, { days: days > 0 ? days : Infinity, same });
}

/** The page on which whoever received the goods says so; it shows nothing else of the document. */
export const receiptLink = (context: Context, order: PedidoJson): string =>
  publicAddress(`/recebimento/${context.orgId}/${order.id}/${documentToken(context, order, RECEIPT)}`);

export const openReceipt = (store: Store, token?: string) => openDocument(store, token, RECEIPT);

export function openDocument(store: Store, token?: string, purpose = PURPOSE): OpenLink<{ id: string }> {
  const link = openLink<{ id: string; customer?: PedidoJson["pessoa"] }>(store, purpose, token);
  const known = orders(link.context).find(link.data.id);
  const order = known && successorOf(link.context, known);
  if (order && isOtherCustomer(link.data.customer, order.pessoa)) throw linkEnded();
  return order ? { ...link, data: { id: order.id! } } : link;
}

// A change of the customer ends the old link.
joinSales("documentLinks", {
  stored: ({ store, orgId }, { id = "", pessoa }, before) => {
    if (before && isOtherCustomer(before.pessoa, pessoa)) endSameLink(store, orgId, PURPOSE, id);
  },
});

const OPENED = "gateway.ReceiptLink";
/** Notes who of the staff has read a sale's link for its customer: he could answer it himself. */
export const noteOpened = ({ store, orgId, user }: Context, id: string): void =>
  store.put(OPENED, orgId, { id, data: { by: user.name ?? "", at: new Date().toISOString() } });
/** ", que Bruno abriu em 12/02/2027 13:01"; "" if nobody has. */
export function openedBy({ store, orgId }: Context, id: string): string {
  const { by, at } = (store.get(OPENED, orgId, id)?.data ?? {}) as { by?: string; at?: string };
  return by ? `, que ${by} abriu em ${formatDatetime(at, "DD/MM/YYYY HH:mm")}` : "";
}
