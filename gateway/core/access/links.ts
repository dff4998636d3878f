/** Links that people outside open without an account: a document, a quotation, a signature. Only digests are kept. */
import { randomBytes } from "node:crypto";
import { LinkSchema, type LinkJson } from "#schema/access/link_pb.js";
import { Context } from "../context.ts";
import { notFound } from "../errors.ts";
import type { JsonObject } from "../protoJson.ts";
import type { Store } from "../store.ts";
import { secretFor } from "../vault.ts";
import { digest } from "../digest.ts";

const DAY = 86_400_000;
const HOUR = 3_600_000;
/** Most expired links removed in one go, so that nobody waits for the clean-up. */
const MOST_ENDED = 500;

interface Terms {
  /** Days for which the link is valid from now on; `Infinity`: without an end. */
  days: number;
  /**
   * Key of what the link belongs to, such as an order's id. Asked for again with this key, the link stays the same, so that
   * a printed one goes on working, and its days begin anew.
   */
  same?: string;
  /**
   * The address to which the link is sent, if it speaks for one person, such as for a signature. Sent to another address
   * with the same key, it is a new link, and the earlier one ends: whoever got it by mistake is locked out.
   */
  to?: string;
}

/** Records that keep the current link for each key (`same`) that is sent to a person. */
const SENT = "gateway.SentLink";

function endOthers(store: Store, orgId: string, name: string[], id: string): void {
  const key = digest(name.join(" "));
  const before = store.get(SENT, orgId, key)?.data.link;
  if (before === id) return;
  store.transaction(() => {
    if (before && store.get(LinkSchema.typeName, "", String(before)))
      store.remove(LinkSchema.typeName, "", String(before));
    store.put(SENT, orgId, { id: key, data: { link: id } });
  });
}

const tidied = new WeakMap<Store, number>();

function tidy(store: Store): void {
  const now = Date.now();
  if (now - (tidied.get(store) ?? 0) < HOUR) return;
  const ended = [
    ...store.entries(LinkSchema, "", {
      conditions: [{ fieldName: "until", operator: "LT", value: new Date(now).toISOString() }],
      limit: MOST_ENDED,
    }),
  ];
  for (const { id } of ended) store.remove(LinkSchema.typeName, "", id);
  if (ended.length < MOST_ENDED) tidied.set(store, now);
}

const keep = (store: Store, id: string, link: LinkJson) =>
  store.put(LinkSchema.typeName, "", { id, data: { ...link } });
const readLink = (store: Store, id: string) => store.get(LinkSchema.typeName, "", id)?.data as LinkJson | undefined;

/** Makes a link and answers its token, for the address of a public page such as `/cotacao/${token}`. `openLink` answers `data`. */
export function makeLink(
  { store, orgId }: Context,
  purpose: string,
  data: JsonObject,
  { days, same, to }: Terms,
): string {
  if (!(days > 0)) throw new Error(`A link is good for some days, not for ${days}.`);
  const name = ["link", purpose, orgId, same ?? ""];
  const token =
    same === undefined
      ? randomBytes(24).toString("base64url")
      : secretFor(store, to === undefined ? name : [...name, to]);
  if (same !== undefined && to !== undefined) endOthers(store, orgId, name, digest(token));
  const until = days === Infinity ? undefined : new Date(Date.now() + days * DAY).toISOString();
  const link: LinkJson = { purpose, orgId, data: JSON.stringify(data), until };
  const known = readLink(store, digest(token));
  // Write nothing if the link is stored already and its end moves by less than half a day.
  const isKnown =
    known?.data === link.data &&
    Boolean(known?.until) === Boolean(until) &&
    (!until || Math.abs(Date.parse(until) - Date.parse(known!.until!)) < DAY / 2);
  if (isKnown) return token;
  store.transaction(() => {
    tidy(store);
    keep(store, digest(token), link);
  });
  return token;
}

export interface OpenLink<Data> {
  /** A context for the company that made the link; nobody is signed in. */
  context: Context;
  data: Data;
}

export const linkEnded = () => notFound("Este link não vale mais. Peça outro a quem o enviou.");

/** Reads the data of a link, as often as it is opened. Refused when it has expired or was made for another purpose. */
export function openLink<Data extends object>(store: Store, purpose: string, token = ""): OpenLink<Data> {
  const link = readLink(store, digest(token));
  const isGood = link?.purpose === purpose && (!link.until || Date.parse(link.until) > Date.now());
  const context = isGood ? new Context(store, { orgId: link.orgId }) : undefined;
  if (!context?.orgs.find(context.orgId)) throw linkEnded();
  return { context, data: JSON.parse(link!.data!) as Data };
}

/** The company of a link, also of an expired one, since the page shows its brand. */
export const linkOwner = (store: Store, token: string): string => readLink(store, digest(token))?.orgId ?? "";

/** Revokes a link by its token. */
export const endLink = (store: Store, token: string): void =>
  void (readLink(store, digest(token)) && store.remove(LinkSchema.typeName, "", digest(token)));

/** Revokes the link that was made with this key. */
export const endSameLink = (store: Store, orgId: string, purpose: string, same: string): void =>
  endLink(store, secretFor(store, ["link", purpose, orgId, same]));

/** Deletes all links of a company that is removed. */
export function dropLinks(store: Store, orgId: string): void {
  for (const { id } of store.entries(LinkSchema, "", { match: { orgId } })) store.remove(LinkSchema.typeName, "", id);
}
