/** Secrets of visitors' browsers. Each opens the conversations of one visitor. What a site says about him (id, name, e-mail) opens nothing. */
import { randomBytes } from "node:crypto";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";
import { digest } from "../../core/digest.ts";
import { currentVisitorId } from "./shared/merged.ts";

const KIND = "supportcenter.VisitorSecret";

/** Makes a secret for a visitor's browser. Only its hash is stored. */
export function makeVisitorSecret({ store, orgId }: Context, visitorId: string): string {
  const secret = randomBytes(24).toString("base64url");
  store.put(KIND, orgId, { id: digest(secret), data: { visitorId } });
  return secret;
}

/** The visitor for whom the secret was made, even if he was merged since. */
export const ownerOfSecret = (store: Store, orgId: string, secret: string): string | undefined =>
  secret ? (store.get(KIND, orgId, digest(secret))?.data.visitorId as string | undefined) : undefined;

/** The visitor with this secret, or the one into which he was merged. */
export function visitorBySecret(store: Store, orgId: string, secret: string): string | undefined {
  const id = ownerOfSecret(store, orgId, secret);
  return id && currentVisitorId({ store, orgId }, id);
}
