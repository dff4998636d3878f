/** Addresses for customers that need nothing but the ids of company and document. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

const address = (page: string, { orgId = "", id = "" }: PedidoJson) =>
  `${location.origin}/${page}/${encodeURIComponent(orgId)}/${encodeURIComponent(id)}`;

export const orderTrackingLink = (order: PedidoJson): string => address("acompanhamento", order);
export const paymentLink = (order: PedidoJson): string =>
  order.transactionsOnline?.checkoutUrl || address("checkout", order);
