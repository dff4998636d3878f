/** Repository for one kind of record of one company, typed by its message; registers and rules use it. */
import type { DescMessage, MessageJsonType } from "@bufbuild/protobuf";
import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { own, read_only } from "#schema/api/options_pb.js";
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { invalid, notFound } from "./errors.ts";
import { findPath, unknownField, type Match, type Query } from "./filter.ts";
import { checkLimits } from "./limits.ts";
import { keepSecrets, readMessage, type JsonObject } from "./protoJson.ts";
import { optionOf } from "./options.ts";
import type { Author, Entry, Group, Store, Version } from "./store.ts";

/** Runs after each change of a record, within its transaction. */
type Follower = (
  store: Store,
  desc: DescMessage,
  /** `before` is what a changed record held. */
  change: { org: string; id: string; action: string; author: Author; before?: JsonObject },
) => void;
const followers: Follower[] = [];
export const followRecords = (follower: Follower): void => void followers.push(follower);

/** Buffer of random bytes for some hundred ids, since drawing them one by one is slow. */
let chance = randomBytes(0);
let drawn = 0;

/** A new id. Ids grow with time, so that later records sort after earlier ones. */
export function newId(): string {
  if (drawn === chance.length) [chance, drawn] = [randomBytes(4096), 0];
  return (
    Math.floor(Date.now() / 1000)
      .toString(16)
      .padStart(8, "0") + chance.toString("hex", drawn, (drawn += 8))
  );
}

/** When an id was drawn, whatever day its record names. */
export const drawnAt = (id: string): number => Number.parseInt(id.slice(0, 8), 16) * 1000;

/** A field by its name in JSON, or the path of one inside. */
type FieldOf<T> = (keyof T & string) | `${string}.${string}`;

export class Records<Desc extends DescMessage = DescMessage, T = MessageJsonType<Desc>> {
  private readonly store: Store;
  private readonly desc: Desc;
  private readonly org: string;
  private readonly author: Author;
  private readonly isClosed: (path: string) => boolean;
  private readonly mayWrite: (data: JsonObject, before?: JsonObject) => void;

  /**
   * `isClosed`: members that the user may not read are treated as unknown fields in his queries. `mayWrite` refuses changes
   * that ask for a right of their own.
   */
  constructor(
    store: Store,
    desc: Desc,
    org: string,
    author: Author,
    isClosed: (path: string) => boolean = () => false,
    mayWrite: (data: JsonObject, before?: JsonObject) => void = () => undefined,
  ) {
    this.store = store;
    this.desc = desc;
    this.org = org;
    this.author = author;
    this.isClosed = isClosed;
    this.mayWrite = mayWrite;
  }

  /** Refuses a query that uses fields closed to the user. */
  private open(query: Query<T>, ...fields: string[]): Query {
    const { match = {}, conditions = [], orConditions = [], orderBy = [] } = query as Query;
    const named = [
      ...conditions,
      ...orConditions,
      ...orderBy,
      ...[...Object.keys(match), ...fields].map((fieldName) => ({ fieldName })),
    ];
    for (const field of named) if (this.isClosed(field.fieldName ?? "")) throw unknownField(field);
    return query as Query;
  }

  private get kind(): string {
    return this.desc.typeName;
  }

  list(query: Query<T> = {}): T[] {
    return [...this.iterate(query)];
  }

  /** As `list`, with the deleted records among the others. */
  listWithHidden(query: Query<T> = {}): T[] {
    return [...this.store.entries(this.desc, this.org, { ...this.open(query), hidden: "too" })].map(
      ({ data }) => data as T,
    );
  }

  /** Reads the matches one by one, for more records than memory should hold. The work may change them. */
  iterate(query: Query<T> = {}): Generator<T> {
    return this.store.select(this.desc, this.org, this.open(query)) as Generator<T>;
  }

  /** The first match, in the query's order. */
  first(query: Query<T> = {}): T | undefined {
    return this.list({ ...query, limit: 1 })[0];
  }

  count(query: Query<T> = {}): number {
    return this.store.countMatches(this.desc, this.org, this.open(query));
  }

  exists(query: Query<T> = {}): boolean {
    return this.store.hasMatch(this.desc, this.org, this.open(query));
  }

  /** The sum of a number over all matches. */
  sum(field: FieldOf<T>, query: Query<T> = {}): number {
    return this.store.sum(this.desc, this.org, field, this.open(query, field));
  }

  /**
   * As `sum`, grouped by the values of a text, such as the movements of each product: one query even for hundreds of
   * thousands. The keys are normalised, so look them up with `fold(id)`.
   */
  sumBy(field: FieldOf<T>, group: FieldOf<T>, query: Query<T> = {}): Map<string, number> {
    return new Map(this.groupBy(field, [group], query).map(({ values: [value = ""], sum }) => [value, sum]));
  }

  /** Reads only some members of each match, for figures over very many records. */
  parts<Name extends FieldOf<T> & string & keyof T>(
    names: readonly Name[],
    query: Query<T> = {},
  ): Generator<Pick<T, Name>> {
    return this.store.parts(this.desc, this.org, names, this.open(query, ...names)) as Generator<Pick<T, Name>>;
  }

  /** As `sumBy`, grouped by several texts, with the number of records in each group. */
  groupBy(field: FieldOf<T>, groups: readonly FieldOf<T>[], query: Query<T> = {}): Group[] {
    return this.store.groupBy(this.desc, this.org, field, groups, this.open(query, field, ...groups));
  }

  /** How many matches carry each value of a field, the most frequent first. */
  countValues(
    field: Pick<FilterFieldJson, "fieldName" | "fieldType" | "label">,
    query: Query<T> = {},
  ): Map<string, number> {
    return this.store.countValues(
      this.desc,
      this.org,
      findPath(this.desc, field),
      this.open(query, field.fieldName ?? ""),
    );
  }

  /**
   * Draws the next number of a field: the highest one ever drawn plus one, counted separately for each `match`, such as a
   * series. Call it in the transaction that stores the record, so that a rollback frees the number.
   */
  nextNumber(field: FieldOf<T>, match: Match<T> = {}): number {
    return this.store.nextNumber(this.desc, this.org, field, match as Match);
  }

  /** Resets the counter after records were renumbered: the next number follows the highest one. */
  recountNumbers(field: FieldOf<T>, match: Match<T> = {}): void {
    this.store.recountNumbers(this.desc, this.org, field, match as Match);
  }

  /** The highest number so far, to show which one comes next; does not draw it. */
  lastNumber(field: FieldOf<T>, match: Match<T> = {}): number {
    return this.store.lastNumber(this.desc, this.org, field, match as Match);
  }

  find(id: string): T | undefined {
    const entry = this.store.get(this.kind, this.org, id);
    return entry && !entry.deletedAt ? (entry.data as T) : undefined;
  }

  get(id: string): T {
    return this.entry(id).data as T;
  }

  private entry(id: string): Entry {
    const entry = this.store.get(this.kind, this.org, id);
    if (!entry) throw notFound();
    if (entry.deletedAt) throw notFound("Este registro foi excluído.");
    return entry;
  }

  /**
   * Creates a record. Give an id only for sample data and for records that another one names. `version: false` begins no history:
   * for records that say themselves who has made them, and when.
   */
  create(record: T, id = newId(), { version = true } = {}): T {
    if (this.store.get(this.kind, this.org, id)) throw invalid(`Já existe um registro com o id "${id}".`, "id");
    return this.write(id, readMessage(this.desc, record), undefined, "CREATE", version);
  }

  /**
   * Replaces the whole record, but for its id, its creation stamp and the secrets that the new one leaves out. `version:
   * false` adds nothing to the history: for many small steps, such as the items of a document.
   */
  update(id: string, record: T, { version = true } = {}): T {
    return this.write(id, readMessage(this.desc, record), this.entry(id).data, "UPDATE", version);
  }

  /**
   * For records whose small steps make no versions: they belong to whoever has made the last version. Before somebody else
   * changes the record, what that person has changed since gets its own, and true is answered: his change begins the next one.
   */
  endSteps(id: string): boolean {
    const { store, kind, org, author } = this;
    const [last] = store.versions(kind, org, id, 1);
    if (!last || last.userId === author.id) return false;
    const { data } = this.entry(id);
    const { updatedAt } = (data.fields ?? data) as { updatedAt?: string };
    const before = { id: last.userId, name: last.userName };
    if (!isDeepStrictEqual(last.data, data))
      store.put(kind, org, { id, data }, { action: "UPDATE", author: before, at: updatedAt });
    return true;
  }

  /** Soft delete; `restore` brings the record back. */
  hide(id: string): void {
    const { data } = this.entry(id);
    const deleted = { id, data, deletedAt: new Date().toISOString(), deletedBy: this.author.name };
    this.put(deleted, "DELETE");
  }

  /** Deletes a record for a user, softly or for good. Followers of the record are told in either case, with its data. */
  delete(id: string, hard = false): void {
    this.store.transaction(() => {
      if (!hard || this.find(id)) this.hide(id);
      if (hard) this.remove(id);
    });
  }

  /** The soft-deleted records, the last one first. */
  hidden(query: Query<T> = {}): Entry<T>[] {
    return [...this.store.entries(this.desc, this.org, { ...this.open(query), hidden: true })] as Entry<T>[];
  }

  restore(id: string): T {
    const entry = this.store.get(this.kind, this.org, id);
    if (!entry) throw notFound();
    if (entry.deletedAt) this.put({ id, data: entry.data }, "RESTORE");
    return this.get(id);
  }

  /** Removes the record for good, with its history. */
  remove(id: string): void {
    if (!this.store.get(this.kind, this.org, id)) throw notFound();
    this.change(id, "REMOVE", () => this.store.remove(this.kind, this.org, id));
  }

  versions(id: string): Version[] {
    return this.store.versions(this.kind, this.org, id);
  }

  private write(id: string, record: JsonObject, before: JsonObject | undefined, action: string, version = true): T {
    checkLimits(this.desc, record);
    this.mayWrite(record, before);
    const data = stamp(this.desc, { ...keepSecrets(this.desc, record, before), id }, before, this.author, this.org);
    this.put({ id, data }, action, version, before);
    return data as T;
  }

  private put(entry: Entry, action: string, version = true, before?: JsonObject): void {
    this.change(
      entry.id,
      action,
      () => this.store.put(this.kind, this.org, entry, version ? { action, author: this.author } : undefined),
      before,
    );
  }

  private change(id: string, action: string, work: () => void, before?: JsonObject): void {
    const { store, desc, org, author } = this;
    store.transaction(() => {
      work();
      for (const follow of followers) follow(store, desc, { org, id, action, author, before });
    });
  }
}

const makers = new WeakMap<DescMessage, string[]>();

/** Members that hold the author and the company of a record. Where users may write them, they mean something else. */
function makerMembers(desc: DescMessage): string[] {
  let names = makers.get(desc);
  if (!names) {
    const own = desc.fields.filter((field) => optionOf(field, read_only)).map(({ jsonName }) => jsonName);
    names = own.includes("userId") && own.includes("userName") ? ["userId", "userName"] : [];
    if (own.includes("accountId")) names.push("accountId");
    makers.set(desc, names);
  }
  return names;
}

/** Stamps a record with its author, creation and last change, as far as its message has members for them. */
function stamp(
  desc: DescMessage,
  record: JsonObject,
  before: JsonObject | undefined,
  author: Author,
  org: string,
): JsonObject {
  const now = new Date().toISOString();
  if (!before && author.id) {
    const made: JsonObject = { userId: author.id, userName: author.name, accountId: org };
    for (const name of makerMembers(desc)) record[name] ||= made[name];
  }
  for (const { jsonName, message } of desc.fields) {
    const old = before?.[jsonName];
    if (message?.typeName === "metadata.RecordFields") {
      record[jsonName] = {
        createdAt: now,
        userId: author.id,
        userName: author.name,
        ...(old as JsonObject),
        updatedAt: now,
      };
    } else if (message?.typeName === "google.protobuf.Timestamp") {
      // Only the gateway itself may set an earlier time, as for sample data.
      if (jsonName === "createdAt") record[jsonName] = old ?? ((!author.id && record[jsonName]) || now);
      if (jsonName === "updatedAt") record[jsonName] = now;
    }
  }
  return record;
}

/** Restores the stored values of read-only members. */
export const keepReadOnly = (desc: DescMessage, record: JsonObject, before: JsonObject | undefined): JsonObject =>
  keepMarked(desc, record, before, read_only);

/** The record with the earlier values of all fields that carry the option. */
export function keepMarked(
  desc: DescMessage,
  record: JsonObject,
  before: JsonObject | undefined,
  option: typeof read_only | typeof own,
): JsonObject {
  const copy = { ...record };
  for (const field of desc.fields) {
    const name = field.jsonName;
    const stored = before?.[name];
    if (optionOf(field, option)) {
      if (stored === undefined) delete copy[name];
      else copy[name] = stored;
    } else if (field.fieldKind === "message" && copy[name] && !field.message.typeName.startsWith("google.")) {
      copy[name] = keepMarked(field.message, copy[name] as JsonObject, stored as JsonObject | undefined, option);
    } else if (field.fieldKind === "map" && field.mapKind === "message" && copy[name]) {
      const entries = Object.entries(copy[name] as Record<string, JsonObject>).map(([key, entry]) => [
        key,
        keepMarked(field.message, entry, (stored as Record<string, JsonObject> | undefined)?.[key], option),
      ]);
      copy[name] = Object.fromEntries(entries) as JsonObject;
    }
  }
  return copy;
}
