/** Links with which people outside open their notes: a page without sign-in, for those notes only, and not for ever. */
import { randomBytes } from "node:crypto";
import type { Context } from "../../core/context.ts";
import type { Store } from "../../core/store.ts";

const KIND = "gateway.NfeLink";
const DAY = 86_400_000;
const VALID_DAYS = 365;

export interface NotesLink {
  orgId: string;
  ids: string[];
  until: number;
}

/** The path of the page. */
export function publicPath({ store, orgId }: Context, ids: string[]): string {
  const token = randomBytes(24).toString("base64url");
  store.put(KIND, "", { id: token, data: { orgId, ids, until: Date.now() + VALID_DAYS * DAY } });
  return `/notas/${token}`;
}

export function linkOf(store: Store, token: string): NotesLink | undefined {
  const link = store.get(KIND, "", token)?.data as unknown as NotesLink | undefined;
  return link && link.until > Date.now() ? link : undefined;
}
