/** Addresses that customers open without a session. A document's token is random, and ends when its days are over. */
import { randomBytes } from "node:crypto";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const TOKENS = "gateway.DocumentToken";
const DOCUMENTS = "gateway.DocumentLink";
const DAY = 86_400_000;

interface Kept {
  org: string;
  orderId: string;
  token: string;
  /** 0: without an end. */
  until: number;
}

/** The document's link: the same as long as it is good, so that one on paper keeps working. */
export function documentToken({ store, orgId }: Context, { id = "", qrCodeDocumento }: PedidoJson): string {
  const known = store.get(DOCUMENTS, orgId, id)?.data as unknown as Kept | undefined;
  const days = Number(qrCodeDocumento?.diasValidade ?? 0);
  if (known && (!known.until || known.until > Date.now())) return known.token;
  const kept: Kept = { org: orgId, orderId: id, token: randomBytes(24).toString("base64url"), until: days > 0 ? Date.now() + days * DAY : 0 };
  store.transaction(() => {
    if (known) store.remove(TOKENS, "", known.token);
    store.put(TOKENS, "", { id: kept.token, data: { ...kept } });
    store.put(DOCUMENTS, orgId, { id, data: { ...kept } });
  });
  return kept.token;
}

/** Whose document a token opens; nothing once it has ended. */
export function readDocumentToken(store: Store, token: string): { org: string; orderId: string } | undefined {
  const kept = store.get(TOKENS, "", token)?.data as unknown as Kept | undefined;
  return kept && (!kept.until || kept.until > Date.now()) ? { org: kept.org, orderId: kept.orderId } : undefined;
}
