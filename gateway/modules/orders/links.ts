/** Addresses under which customers open their documents without a session, for as many days as the document says. */
import { OrgSchema } from "#schema/org/org_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { adoptLinks, makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";

const PURPOSE = "document";

/** The same for each print and message, so that the one on paper keeps working. */
export function documentToken(context: Context, { id = "", qrCodeDocumento }: PedidoJson): string {
  const days = Number(qrCodeDocumento?.diasValidade ?? 0);
  return makeLink(context, PURPOSE, { id }, { days: days > 0 ? days : Infinity, same: id });
}

export const openDocument = (store: Store, token?: string) => openLink<{ id: string }>(store, PURPOSE, token);

atStart((store) => {
  adoptLinks(store, "gateway.DocumentToken", PURPOSE, ({ org, orderId, until }) => ({
    orgId: String(org),
    data: { id: orderId },
    until: Number(until),
  }));
  // The same tokens, by order.
  const old = "gateway.DocumentLink";
  for (const { id: org } of store.list(OrgSchema.typeName, "")) {
    const ids = store.list(old, org).map(({ id }) => id);
    if (ids.length) store.transaction(() => ids.forEach((id) => store.remove(old, org, id)));
  }
});
