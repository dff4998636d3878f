/**
 * Groups of companies that share registers. A change in one is copied to the others in the same transaction; records from
 * before they joined are compared and copied on request.
 */
import { type DescMessage, type MessageJsonType } from "@bufbuild/protobuf";
import { isDeepStrictEqual } from "node:util";
import { identity, own } from "#schema/api/options_pb.js";
import {
  OrgGroupSchema,
  type OrgGroupDivergenceJson,
  type OrgGroupJson,
  type OrgGroupSyncJson,
} from "#schema/org/org_group_pb.js";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { asUser } from "../context.ts";
import type { Match } from "../filter.ts";
import { keepMoney } from "../guards.ts";
import { readMessage, type JsonObject } from "../protoJson.ts";
import { optionOf } from "../options.ts";
import { inPortions } from "../pieces.ts";
import { followRecords, keepMarked } from "../records.ts";
import { registerByRecord } from "../schema.ts";
import type { Author, Entry, Store } from "../store.ts";

const PREFIX = "ORG_GROUP_COLLECTION_";

export function groupOfOrg(store: Store, orgId: string): OrgGroupJson | undefined {
  const { groupId } = (store.get(OrgSchema.typeName, "", orgId)?.data ?? {}) as OrgJson;
  const group = groupId ? store.get(OrgGroupSchema.typeName, "", groupId) : undefined;
  return group && !group.deletedAt ? (group.data as OrgGroupJson) : undefined;
}

const nameOf = (store: Store, orgId: string): string => companyName(store.get(OrgSchema.typeName, "", orgId)?.data);

/** The other companies with which the company shares these records, and whether they keep deleted ones. */
function sharersOf(store: Store, desc: DescMessage, orgId: string): { others: string[]; keeps: boolean } | undefined {
  const collection = registerByRecord.get(desc.typeName)?.collection;
  const group = collection && orgId ? groupOfOrg(store, orgId) : undefined;
  const sync = group?.sync?.find((entry) => entry.collection === PREFIX + collection);
  return (
    sync && { others: group!.orgIds!.filter((id) => id !== orgId), keeps: sync.onDelete === "ORG_GROUP_DELETE_KEEP" }
  );
}

/** The company, and all that have its records of this kind too. */
export const companiesWith = (store: Store, desc: DescMessage, orgId: string): string[] => [
  orgId,
  ...(sharersOf(store, desc, orgId)?.others ?? []),
];

/** The other companies that take over changes of these records, with their names. */
export const companiesFollowing = (store: Store, desc: DescMessage, orgId: string): { id: string; name: string }[] =>
  (sharersOf(store, desc, orgId)?.others ?? []).map((id) => ({ id, name: nameOf(store, id) }));

/** Companies that lose a record when it is deleted in this one, with their names. */
export const companiesLosing: typeof companiesFollowing = (store, desc, orgId) =>
  sharersOf(store, desc, orgId)?.keeps ? [] : companiesFollowing(store, desc, orgId);

const isStamp = ({ jsonName, message }: DescMessage["fields"][number]) =>
  message?.typeName === "metadata.RecordFields" ||
  (message?.typeName === "google.protobuf.Timestamp" && /^(cre|upd)atedAt$/.test(jsonName));

/** The members that are the same in all companies: all but those that each keeps for itself, and the time stamps. */
function sharedPart(desc: DescMessage, data: JsonObject): JsonObject {
  const part = keepMarked(desc, data, undefined, own);
  for (const field of desc.fields) if (isStamp(field)) delete part[field.jsonName];
  return part;
}

function changedAt(data: JsonObject): string {
  const { fields, updatedAt } = data as { fields?: { updatedAt?: string }; updatedAt?: string };
  return fields?.updatedAt ?? updatedAt ?? "";
}

/** `source` is the record of the company from which it comes. */
type Settle<T> = (record: T, place: { store: Store; orgId: string; source: T }) => T;

/**
 * Functions that work out anew, in a copied record, what depends on the company's own values; by name of the message. Categories
 * come before products, which name them.
 */
const settlers = new Map<string, Settle<JsonObject>>();

export function settleCopies<Desc extends DescMessage>(desc: Desc, settle: Settle<MessageJsonType<Desc>>): void {
  settlers.set(desc.typeName, settle as unknown as Settle<JsonObject>);
}

/** The members by which the company knows another record, such as the same CPF. */
const takenIn = (store: Store, desc: DescMessage, orgId: string, { id, data }: Entry): string[] =>
  desc.fields
    .filter((field) => optionOf(field, identity) && data[field.jsonName])
    .map(({ jsonName }) => jsonName)
    .filter((name) => {
      const alike = store.select(desc, orgId, { match: { [name]: data[name] } as Match, limit: 2 });
      return [...alike].some((other) => other.id !== id);
    });

type Outcome = "same" | "copied" | "twin";

interface Copying {
  author: Author;
  /** What the record held until now, where it has just changed. */
  before?: JsonObject;
  dryRun?: boolean;
}

/**
 * Copies a record into another company, unless that has another record for the same thing. If it has both, the shared one
 * keeps the code that it had there, and follows in all else.
 */
function copy(
  store: Store,
  desc: DescMessage,
  { id, data }: Entry,
  orgId: string,
  { author, before, dryRun }: Copying,
): Outcome {
  const kind = desc.typeName;
  const theirs = store.get(kind, orgId, id);
  const isInUse = theirs && !theirs.deletedAt;
  const isAlike = (other: JsonObject) =>
    isInUse && isDeepStrictEqual(sharedPart(desc, theirs.data), sharedPart(desc, other));
  if (isAlike(data)) return "same";
  const taken = takenIn(store, desc, orgId, { id, data });
  const outcome = taken.length ? "twin" : "copied";
  if (taken.length && !isInUse) return outcome;
  const fitting = { ...data, ...Object.fromEntries(taken.map((name) => [name, theirs!.data[name]])) };
  const arrived = readMessage(desc, keepMarked(desc, fitting, theirs?.data, own));
  const settle = settlers.get(kind);
  const settled = settle ? readMessage(desc, settle(arrived, { store, orgId, source: data })) : arrived;
  const there = asUser(store, orgId, author.id);
  const allowed = there ? keepMoney(there, desc, settled, { here: theirs?.data, before }) : settled;
  if (isAlike(allowed)) return taken.length ? "twin" : "same";
  if (dryRun) return outcome;
  store.put(kind, orgId, { id, data: allowed }, { action: isInUse ? "UPDATE" : theirs ? "RESTORE" : "CREATE", author });
  return outcome;
}

followRecords((store, desc, { org, id, action, author, before }) => {
  const sharing = sharersOf(store, desc, org);
  if (!sharing) return;
  const kind = desc.typeName;
  const entry = store.get(kind, org, id);
  const theirs = sharing.others.map((orgId) => ({ orgId, known: store.get(kind, orgId, id) }));
  const living = theirs.filter(({ known }) => known && !known.deletedAt);
  if (!entry || entry.deletedAt) {
    if (sharing.keeps) return;
    for (const { orgId, known } of living) {
      if (entry) store.put(kind, orgId, { ...entry, data: known!.data }, { action, author });
      else store.remove(kind, orgId, id);
    }
  } else if (action === "RESTORE" && living.length) {
    // The other companies went on working with the restored record, so theirs is the newer one.
    copy(store, desc, living[0].known!, org, { author });
  } else {
    for (const { orgId, known } of theirs) {
      // A company that deleted the record on its own does not get it back.
      if (!known?.deletedAt || (action === "RESTORE" && !sharing.keeps))
        copy(store, desc, entry, orgId, { author, before });
    }
  }
});

/** Warnings for the user after a deletion, naming the companies of the group that still have the record. */
export function warningsAfterDelete(store: Store, desc: DescMessage, orgId: string, id: string): string[] {
  const { others = [] } = sharersOf(store, desc, orgId) ?? {};
  const keepers = others.filter((other) => {
    const entry = store.get(desc.typeName, other, id);
    return entry && !entry.deletedAt;
  });
  return keepers.map((other) => `O registro continua em ${nameOf(store, other)}.`);
}

export interface Comparison {
  checked: number;
  divergences: OrgGroupDivergenceJson[];
}

/** Compares the shared records of a group and, unless it is a dry run, copies the newest of each to the others. */
export async function compareGroup(
  store: Store,
  group: OrgGroupJson,
  author: Author,
  dryRun: boolean,
): Promise<Comparison> {
  const result: Comparison = { checked: 0, divergences: [] };
  const shared = [...registerByRecord.values()].flatMap(({ record, collection }) => {
    const entry = group.sync?.find((one) => one.collection === PREFIX + collection);
    return entry ? { record, collection: entry.collection } : [];
  });
  // Whose copies name others of the company, such as a product its category, come after these.
  const order = [...settlers.keys()];
  const place = ({ record }: { record: DescMessage }) => order.indexOf(record.typeName);
  for (const { record, collection } of shared.toSorted((a, b) => place(a) - place(b)))
    await compareRecords(store, record, group.orgIds!, collection, { author, dryRun, result });
  return result;
}

async function compareRecords(
  store: Store,
  desc: DescMessage,
  orgIds: string[],
  collection: OrgGroupSyncJson["collection"],
  { author, dryRun, result }: { author: Author; dryRun: boolean; result: Comparison },
): Promise<void> {
  const newest = new Map<string, { orgId: string; at: string }>();
  for (const orgId of orgIds) {
    await inPortions(store.select(desc, orgId, {}), (data) => {
      const [id, at] = [String(data.id), changedAt(data)];
      if (at > (newest.get(id)?.at ?? "") || !newest.has(id)) newest.set(id, { orgId, at });
    });
  }
  result.checked += newest.size;
  const compare = ([id, { orgId: source }]: [string, { orgId: string }]) => {
    const entry = store.get(desc.typeName, source, id);
    // The record was deleted after the comparison began.
    if (!entry || entry.deletedAt) return;
    const { data } = entry;
    const found: Record<"lacking" | "different" | "twin", string[]> = { lacking: [], different: [], twin: [] };
    for (const orgId of orgIds) {
      const theirs = store.get(desc.typeName, orgId, id);
      // A company that deleted the record on its own does not get it back.
      if (theirs?.deletedAt) continue;
      const outcome = copy(store, desc, { id, data }, orgId, { author, dryRun });
      if (outcome !== "same") found[outcome === "twin" ? "twin" : theirs ? "different" : "lacking"].push(orgId);
    }
    const concerned = Object.values(found).flat();
    if (!concerned.length) return;
    const names = (ids: string[]) => ids.map((orgId) => nameOf(store, orgId)).join(", ");
    result.divergences.push({
      collection,
      id,
      nome: String(data.nome ?? data.name ?? ""),
      descricao: [
        found.lacking.length && `Falta em ${names(found.lacking)}`,
        found.different.length && `Diferente em ${names(found.different)}`,
        found.twin.length && `Já existe com outro registro em ${names(found.twin)}`,
      ]
        .filter(Boolean)
        .join(". "),
      orgIds: concerned,
      corrigida: !dryRun && !found.twin.length,
    });
  };
  await inPortions(newest, compare, dryRun ? undefined : (turn) => store.transaction(turn));
}
