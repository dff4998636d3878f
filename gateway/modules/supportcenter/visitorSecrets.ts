/**
 * Each browser that talks with the company holds a random secret: it opens this visitor's conversations, and no others.
 * What a site says of him (his id there, name, e-mail) opens nothing.
 */
import { createHash, randomBytes } from "node:crypto";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";
import { currentVisitorId } from "./shared/merged.ts";

const KIND = "supportcenter.VisitorSecret";
const digest = (secret: string) => createHash("sha256").update(secret).digest("hex");

/** A new secret for a visitor's browser. Only its digest is kept. */
export function makeVisitorSecret({ store, orgId }: Context, visitorId: string): string {
  const secret = randomBytes(24).toString("base64url");
  store.put(KIND, orgId, { id: digest(secret), data: { visitorId } });
  return secret;
}

/** For whom it was made, also where he has gone into another contact since. */
export const ownerOfSecret = (store: Store, orgId: string, secret: string): string | undefined =>
  secret ? (store.get(KIND, orgId, digest(secret))?.data.visitorId as string | undefined) : undefined;

/** Whose it is; of a contact that went into another one, the other. */
export function visitorBySecret(store: Store, orgId: string, secret: string): string | undefined {
  const id = ownerOfSecret(store, orgId, secret);
  return id && currentVisitorId({ store, orgId }, id);
}
