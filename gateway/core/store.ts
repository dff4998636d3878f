/**
 * Stores records as JSON in one SQLite file, with a table and indexes for each kind. Recently read records are cached; every
 * change is written to the file first.
 */
import { ScalarType, type DescMessage } from "@bufbuild/protobuf";
import { once } from "node:events";
import { existsSync, mkdirSync, statfsSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync, type SQLOutputValue, type StatementSync } from "node:sqlite";
import { isDeepStrictEqual } from "node:util";
import { Worker } from "node:worker_threads";
import { columnOf, indexesOf, quote, readTexts, twinRefusal } from "./columns.ts";
import { StartFailure, storageFault } from "./errors.ts";
import { countValues, findPath, fold, searchText, type Match, type Path, type Query } from "./filter.ts";
import { filesTable, isThrowaway, KeptFiles } from "./keptFiles.ts";
import { readAhead } from "./readAhead.ts";
import { olderState, readState } from "./versions.ts";
import { withoutDefaults, type Json, type JsonObject } from "./protoJson.ts";
import { compile, type Compiled, type SqlValue, type StoredQuery } from "./query.ts";
import { messages, renew } from "./schema.ts";

export interface Entry<T = JsonObject> {
  readonly id: string;
  readonly data: T;
  /** When the record was deleted; missing while it is in use. */
  readonly deletedAt?: string;
  readonly deletedBy?: string;
}

export interface Author {
  id: string;
  name: string;
}

/** Who has changed a record, and when, if that was earlier. */
export interface History {
  action: string;
  author: Author;
  at?: string;
}

/** Files and calls name numbers, too. After a higher one there would soon be none left. */
const LEAVES_ROOM = 1_000_000_000;

/** From so many versions on, what the same user changes within seconds is one of them: everybody waits for who reads them. */
const MANY_VERSIONS = 200;
const AT_ONCE = 10_000;
const isRepeated = (last: Record<string, SQLOutputValue>, { action, author }: History): boolean =>
  Number(last.version) >= MANY_VERSIONS &&
  !last.state &&
  last.action === action &&
  last.user_id === author.id &&
  Date.now() - Date.parse(String(last.at)) < AT_ONCE;

export interface Version {
  version: number;
  action: string;
  at: string;
  userId: string;
  userName: string;
  data: JsonObject;
}

export interface Group {
  /** The values of the group, normalised as in filters. */
  values: string[];
  sum: number;
  count: number;
}

interface Row {
  row: number;
  id: string;
  data: string;
  deleted_at: string | null;
  deleted_by: string | null;
}

/** Thrown when a read-only thread tries to write. */
export class ReadOnly extends Error {}
/** Thrown when `sparing` work has read so much that others would have to wait. */
export class TooMuch extends Error {}

/** Kind of record that holds the last drawn numbers. */
export const NUMBERS = "gateway.Numbers";
/** Size of the cache in characters of JSON, at about five bytes each. */
const MOST_KEPT = 10_000_000;
const MOST_STATEMENTS = 1000;
const MOST_TEXTS = 5000;
/** Most records that `sparing` work may read: about a tenth of a second, with all that is done to them. */
const MOST_AT_ONCE = 1000;
/** Characters of JSON up to which a record counts as one; larger ones count as several. */
const USUAL_SIZE = 2000;
const LARGE = 30_000;
/** Milliseconds that a change waits for a file which another program holds. */
const SHORT_WAIT = 2000;
/** Least free space on the disk; with less, changes are refused. */
const LEAST_SPACE = 5_000_000;

/** Format of the data file; others are refused. */
const FORMAT = 2;

/** `state` is the difference from the next newer version back to this one; NULL if there is none. */
const tables = `
  CREATE TABLE versions (
    kind TEXT NOT NULL, org TEXT NOT NULL, id TEXT NOT NULL, version INTEGER NOT NULL,
    action TEXT NOT NULL, at TEXT NOT NULL, user_id TEXT NOT NULL, user_name TEXT NOT NULL, state BLOB,
    PRIMARY KEY (kind, org, id, version)
  ) STRICT, WITHOUT ROWID;
  PRAGMA user_version = ${FORMAT};
`;

/** Makes missing folders one by one: Node's recursive way never ends where a system folder refuses them. */
function makeFolder(folder: string): void {
  if (existsSync(folder)) return;
  makeFolder(dirname(folder));
  mkdirSync(folder, { mode: 0o700 });
}

const counterOf = (desc: DescMessage, fieldName: string, match: Match) =>
  `${desc.typeName} ${JSON.stringify([fieldName, match])}`;

export class Store {
  readonly folder: string;
  private readonly db: DatabaseSync;
  /** File lock: a second process would not see this one's cache. Threads may read beside it. */
  private readonly lock: DatabaseSync | undefined;
  readonly readOnly: boolean;
  /** Version of the file when a read-only thread last checked it for changes. */
  private dataVersion: unknown;
  private readonly statements = new Map<string, StatementSync>();
  /** Kinds whose tables and indexes were checked; false if there is no table yet. */
  private readonly kinds = new Map<string, boolean>();
  /** Cache of records, by kind and row. */
  private readonly kept = new Map<string, Map<number, Entry>>();
  private keptSize = 0;
  /** For how many records those count that are larger than usual. */
  private readonly weights = new WeakMap<Entry, number>();
  /** Where the cache has what was asked for by id. It counts as long as the cache holds the very same entry there. */
  private readonly places = new Map<string, { row: number; entry: Entry }>();
  private questions: Compiled["questions"] = [];

  /** Depth of nested transactions. */
  private depth = 0;
  /** Records written by the open transaction, dropped from the cache if it fails. */
  private written: [kind: string, row: number][] = [];
  /** The versions that the open transaction has made, by their records. */
  private made = new Map<string, number>();
  private madeTables = false;
  /** Records that the running `sparing` work may still read. */
  private left = Infinity;
  /** Changes since the last ANALYZE. */
  private unlearned = 0;
  private waiting: (() => void)[] = [];
  /** Work at the end of the open transaction, and still within it. */
  private closing: ((read: Map<string, unknown>) => void)[] = [];
  /** Time at which the disk was last full. */
  private fullAt = 0;
  /** How to take back, step by step, what nested transactions have written. */
  private waysBack: (() => void)[] = [];
  /** The first of these steps that must be gone before anything else is read or written; Infinity if there is none. */
  private backTo = Infinity;
  /** Work to run if the open transaction fails. */
  private undoing: (() => void)[] = [];

  /** Files beside the records. */
  readonly files = new KeptFiles(this);

  private readonly followers: { kinds: ReadonlySet<string>; work: () => void }[] = [];
  /** Runs within each transaction that has written something, after its work. */
  private readonly beforeCommit: () => void;

  constructor(folder: string, beforeCommit = () => {}, { readOnly = false } = {}) {
    this.folder = folder;
    this.beforeCommit = beforeCommit;
    this.readOnly = readOnly;
    const file = join(folder, "orbiva.db");
    if (readOnly) {
      this.db = new DatabaseSync(file, { readOnly });
      this.addFunctions();
      return;
    }
    const isNew = !existsSync(file);
    // SQLite removes this file when the database is closed properly.
    const hasCrashed = existsSync(`${file}-wal`);
    try {
      makeFolder(folder);
      if (!isNew && statSync(file).size === 0) throw new Error("file is not a database");
      this.lock = new DatabaseSync(join(folder, "orbiva.lock"));
      this.lock.exec("BEGIN EXCLUSIVE");
      if (!isNew) readAhead(file);
      // Wait a moment if another program locks the file, such as a backup.
      this.db = new DatabaseSync(file, { timeout: SHORT_WAIT });
      // Flush each change before it is answered, so that a paid sale outlasts a power cut; not needed for tests.
      const synchronous = isThrowaway() ? "OFF" : "FULL";
      this.db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = ${synchronous}; PRAGMA cache_size = -32000;`);
      // With fewer samples SQLite misjudged fields that have the same value in every second record.
      this.db.exec("PRAGMA analysis_limit = 20000");
      this.db.exec("BEGIN IMMEDIATE; COMMIT;");
    } catch (error) {
      this.lock?.close();
      throw new StartFailure(describeFailure(error as Error, file, folder));
    }
    this.addFunctions();
    if (isNew) this.db.exec(`BEGIN; ${tables} COMMIT;`);
    else this.check(file, hasCrashed);
    this.db.exec(filesTable);
    this.files.settle({ isStart: true });
  }

  private addFunctions(): void {
    this.db.function("fold", { deterministic: true }, (text) => (text === null ? null : fold(String(text)) || null));
    // A change that leaves these texts as they are, such as one of a balance, asks for them twice: before and after.
    const texts = new Map<string, string>();
    const remembered = (signature: unknown, json: unknown, work: () => string): string => {
      const key = `${String(signature)}${String(json)}`;
      let text = texts.get(key);
      if (text === undefined) {
        text = work();
        if (texts.size >= MOST_TEXTS) texts.clear();
        if (key.length < 1000) texts.set(key, text);
      }
      return text;
    };
    this.db.function("search", { deterministic: true }, (signature, data) =>
      remembered(signature, data, () => {
        const kind = String(signature).split("(", 1)[0]!;
        return searchText(messages.get(kind)!, JSON.parse(String(data)));
      }),
    );
    this.db.function("lines", { deterministic: true }, (signature, json) => {
      if (json === null) return null;
      return remembered(signature, json, () => {
        const [kind, fieldName] = String(signature).split(" ") as [string, string];
        return readTexts(messages.get(kind)!, fieldName, String(json));
      });
    });
    this.db.function("ask", (question, json) => this.questions[Number(question)]!(json as string | null));
  }

  private check(file: string, hasCrashed: boolean): void {
    const read = (pragma: string): unknown => {
      try {
        return Object.values(this.db.prepare(`PRAGMA ${pragma}`).get() ?? {})[0];
      } catch {
        return undefined;
      }
    };
    const isWhole = Number(read("page_count")) * Number(read("page_size")) <= statSync(file).size || hasCrashed;
    if (!isWhole || (hasCrashed && read("quick_check(1)") !== "ok")) throw damaged(file);
    if (read("user_version") !== FORMAT)
      throw new StartFailure(`The data file ${file} comes from another version. It was left as it is.`);
  }

  /**
   * Refuses a file that is damaged somewhere within. To read all of a large one takes seconds, so a thread does it; nothing
   * should be written until then.
   */
  async demandWhole(): Promise<void> {
    const file = join(this.folder, "orbiva.db");
    const thread = new Worker(new URL("./wholeThread.ts", import.meta.url), {
      workerData: file,
      execArgv: ["--disable-warning=ExperimentalWarning"],
    });
    const [answer] = await once(thread, "message").catch((error: unknown) => [error]);
    if (answer !== "ok") throw damaged(file);
  }

  run(sql: string): StatementSync {
    this.goBack();
    let statement = this.statements.get(sql);
    if (!statement) {
      if (this.statements.size >= MOST_STATEMENTS) this.statements.clear();
      this.statements.set(sql, (statement = this.db.prepare(sql)));
    }
    return statement;
  }

  /** Whether records of this kind were ever written. Their indexes follow the schema. */
  private has(kind: string): boolean {
    let known = this.kinds.get(kind);
    if (known === undefined) {
      known = this.run("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(kind) !== undefined;
      // Without ANALYZE, SQLite would prefer a new index to all others.
      if (known && !this.readOnly && this.renewIndexes(kind)) this.db.exec(`ANALYZE ${quote(kind)}`);
      this.kinds.set(kind, known);
    }
    return known;
  }

  /** Renews all indexes by the schema. Slow for large registers, so run it before the first call. */
  renewAllIndexes(): void {
    for (const kind of this.allKinds()) this.has(kind);
  }

  /** Whether reading all records of a kind is slow enough to hold up others. */
  isLarge(kind: string, from = LARGE): boolean {
    return this.has(kind) && Number(this.run(`SELECT max(row) AS last FROM ${quote(kind)}`).get()!.last) > from;
  }

  private makeTable(kind: string): void {
    if (this.has(kind)) return;
    // "live" is 1 for records in use, else NULL, so that hidden ones don't count where values must be unique.
    this.db.exec(`CREATE TABLE ${quote(kind)} (
      row INTEGER PRIMARY KEY, org TEXT NOT NULL, id TEXT NOT NULL, live INTEGER,
      data TEXT NOT NULL, deleted_at TEXT, deleted_by TEXT, UNIQUE (org, id)
    ) STRICT`);
    this.renewIndexes(kind);
    this.kinds.set(kind, true);
  }

  /** Makes missing and changed indexes; true if there were any. */
  private renewIndexes(kind: string): boolean {
    this.madeTables = true;
    const wanted = indexesOf(kind, messages.get(kind));
    const found = this.run(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? AND sql IS NOT NULL",
    ).all(kind);
    for (const { name, sql } of found as { name: string; sql: string }[]) {
      if (wanted.get(name) === sql) wanted.delete(name);
      else this.db.exec(`DROP INDEX ${quote(name)}`);
    }
    for (const sql of wanted.values()) {
      try {
        this.db.exec(sql);
      } catch (error) {
        if (!isTwin(error)) throw error;
        console.warn(
          `${kind} holds equal values that should be unique. New ones are refused once these are mended. ${sql}`,
        );
      }
    }
    return wanted.size > 0;
  }

  private entryOf(kind: string, { row, id, data, deleted_at, deleted_by }: Row): Entry {
    const read = entry(id, renew(kind, JSON.parse(data)), deleted_at ?? undefined, deleted_by ?? undefined);
    this.keep(kind, row, read, data.length);
    return read;
  }

  private keep(kind: string, row: number, entry: Entry, size: number): void {
    if (size > USUAL_SIZE) this.weights.set(entry, Math.round(size / USUAL_SIZE));
    this.keptSize += size;
    if (this.keptSize > MOST_KEPT) {
      this.rest();
      this.keptSize = size;
    }
    const entries = this.kept.get(kind) ?? new Map<number, Entry>();
    this.kept.set(kind, entries.set(row, entry));
  }

  /** Runs work that throws `TooMuch` as soon as it has read too much to go on without a thread. */
  sparing<T>(work: () => T): T {
    this.left = MOST_AT_ONCE;
    try {
      return work();
    } finally {
      this.left = Infinity;
    }
  }

  /** Counts records that were read, or other work that takes as long. */
  spend(records = 1): void {
    this.left -= records;
    if (this.left < 0) throw new TooMuch();
  }

  private spendOn(entry: Entry): Entry {
    // Most work may read as much as it likes.
    if (this.left < Infinity) this.spend(this.weights.get(entry));
    return entry;
  }

  private at(kind: string, row: number): Entry | undefined {
    const known = this.kept.get(kind)?.get(row);
    if (known) return this.spendOn(known);
    const found = this.run(`SELECT row, id, data, deleted_at, deleted_by FROM ${quote(kind)} WHERE row = ?`).get(row);
    return found && this.spendOn(this.entryOf(kind, found as unknown as Row));
  }

  private rowOf(kind: string, org: string, id: string): number | undefined {
    if (!this.has(kind)) return undefined;
    return this.run(`SELECT row FROM ${quote(kind)} WHERE org = ? AND id = ?`).get(org, id)?.row as number | undefined;
  }

  /** The records in use but for those made last. */
  older(kind: string, org: string, than: number): Entry[] {
    if (!this.has(kind)) return [];
    const sql = `SELECT row FROM ${quote(kind)} WHERE org = ? AND live IS 1 ORDER BY row DESC LIMIT -1 OFFSET ?`;
    return this.run(sql)
      .all(org, than)
      .map(({ row }) => this.at(kind, row as number)!);
  }

  /** The records in use, or the hidden ones, in the order in which they were made. */
  list(kind: string, org: string, { deleted = false } = {}): Entry[] {
    if (!this.has(kind)) return [];
    const sql = `SELECT row FROM ${quote(kind)} WHERE org = ? AND live IS ${deleted ? "NULL" : "1"} ORDER BY row`;
    return this.run(sql)
      .all(org)
      .map(({ row }) => this.at(kind, row as number)!);
  }

  /** The record in use that was made first. */
  oldest(kind: string, org: string): Entry | undefined {
    const found = this.has(kind)
      ? this.run(`SELECT row FROM ${quote(kind)} WHERE org = ? AND live = 1 ORDER BY row LIMIT 1`).get(org)
      : undefined;
    return found && this.at(kind, found.row as number);
  }

  /** The data of all records in use. */
  live(kind: string, org: string): JsonObject[] {
    return this.list(kind, org).map((entry) => entry.data);
  }

  get(kind: string, org: string, id: string): Entry | undefined {
    const place = `${kind}\n${org}\n${id}`;
    const known = this.places.get(place);
    if (known && this.kept.get(kind)?.get(known.row) === known.entry) return this.spendOn(known.entry);
    const row = this.rowOf(kind, org, id);
    const entry = row === undefined ? undefined : this.at(kind, row);
    if (entry) this.places.set(place, { row: row!, entry });
    return entry;
  }

  private answer(select: string, { from, values, questions }: Compiled, rest = ""): Record<string, SqlValue>[] {
    this.questions = questions;
    return this.run(`SELECT ${select} ${from} ${rest}`).all(...values) as Record<string, SqlValue>[];
  }

  /** Finds the records of a query, in its order and on its page. Each is read when its turn comes, in its present state. */
  *select(desc: DescMessage, org: string, query: Query): Generator<JsonObject> {
    for (const { data } of this.entries(desc, org, query)) yield data;
  }

  *entries(desc: DescMessage, org: string, query: StoredQuery): Generator<Entry> {
    const kind = desc.typeName;
    const compiled = compile(desc, org, query);
    if (!this.has(kind)) return;
    const limit = query.limit && query.limit > 0 ? Math.trunc(query.limit) : Infinity;
    const wanted = Math.trunc((query.skip ?? 0) + (query.limit ?? 0) * (Math.max(query.page ?? 1, 1) - 1));
    // SQLite takes no larger numbers, and there are no records there anyway.
    const start = Math.min(wanted, Number.MAX_SAFE_INTEGER);
    const { left } = this;
    const rows = this.rowsOf(compiled, start, limit);
    for (const row of rows) {
      const entry = this.at(kind, row);
      if (entry && (query.hidden === "too" || Boolean(entry.deletedAt) === Boolean(query.hidden))) yield entry;
    }
    // Check here too, or `sparing` work could take part of the rows for all.
    if (rows.length > left) throw new TooMuch();
  }

  private rowsOf(compiled: Compiled, start: number, limit: number): number[] {
    if (!compiled.tests.length) {
      const most = Math.min(limit, this.left + 1);
      const part = `LIMIT ${most === Infinity ? -1 : most} OFFSET ${start}`;
      return this.answer("row", compiled, `${compiled.order} ${part}`).map(({ row }) => row as number);
    }
    const rows: number[] = [];
    let passed = 0;
    for (const { row } of this.scan(compiled, { order: compiled.order })) {
      if (passed++ >= start) rows.push(row);
      if (rows.length >= limit) break;
    }
    return rows;
  }

  /** Scans the records, reading only the members that the tests need. */
  private *scan(
    { from, values, questions, tests, members }: Compiled,
    { order = "", also = "" },
  ): Generator<{ row: number; part: JsonObject }> {
    const names = [...new Set(also ? [...members, also] : members)];
    const select = ["row", ...names.map((name, index) => `data -> '$.${name}' AS m${index}`)].join(", ");
    this.questions = questions;
    this.goBack();
    // A new statement instead of a cached one, since this one stays open for a while.
    for (const found of this.db.prepare(`SELECT ${select} ${from} ${order}`).iterate(...values)) {
      this.spend();
      const part: JsonObject = {};
      names.forEach((name, index) => {
        const json = found[`m${index}`];
        if (json !== null) part[name] = JSON.parse(json as string);
      });
      if (tests.every((test) => test(part))) yield { row: found.row as number, part };
    }
  }

  /** Whether anything matches. In no order, so that the first match that an index gives is enough. */
  hasMatch(desc: DescMessage, org: string, query: Query): boolean {
    const compiled = compile(desc, org, query);
    if (!this.has(desc.typeName)) return false;
    if (compiled.tests.length) return !this.entries(desc, org, { ...query, limit: 1 }).next().done;
    return this.answer("1", compiled, "LIMIT 1").length > 0;
  }

  countMatches(desc: DescMessage, org: string, query: Query): number {
    const compiled = compile(desc, org, query);
    if (!this.has(desc.typeName)) return 0;
    if (!compiled.tests.length) return Number(this.answer("count(*) AS count", compiled)[0]!.count);
    let count = 0;
    for (const _ of this.scan(compiled, {})) count++;
    return count;
  }

  sum(desc: DescMessage, org: string, fieldName: string, query: Query): number {
    const compiled = compile(desc, org, query);
    const path = findPath(desc, { fieldName });
    if (!this.has(desc.typeName)) return 0;
    const column = columnOf(path);
    if (column?.type === "number" && !compiled.tests.length)
      return Number(this.answer(`total(${column.sql}) AS sum`, compiled)[0]!.sum);
    let sum = 0;
    for (const { part } of this.scan(compiled, { also: path.first.jsonName })) {
      for (const value of path.read(part)) sum += Number(value) || 0;
    }
    return sum;
  }

  /** Sums and counts, grouped by the values of texts; these fields must be ones that an index can hold. */
  groupBy(desc: DescMessage, org: string, fieldName: string, groupNames: readonly string[], query: Query): Group[] {
    const compiled = compile(desc, org, query);
    const [column, ...groups] = [fieldName, ...groupNames].map((name) => columnOf(findPath(desc, { fieldName: name })));
    if (!column || groups.includes(undefined)) throw new Error(`${desc.typeName} cannot be summed like this.`);
    if (!this.has(desc.typeName)) return [];
    const names = groups.map((_, place) => `value${place}`);
    let { from, values } = compiled;
    if (compiled.tests.length) {
      // Find first what SQL cannot: own fields of the company, for example.
      values = [...values, JSON.stringify(Array.from(this.scan(compiled, {}), ({ row }) => row))];
      from += ` AND row IN (SELECT value FROM json_each(?${values.length}))`;
    }
    this.questions = compiled.questions;
    // The limit makes SQLite read the inner part from the index alone instead of opening every record.
    const inner = `SELECT ${[...groups.map((group, place) => `${group!.sql} AS ${names[place]}`), `${column.sql} AS amount`].join(", ")} ${from} LIMIT -1`;
    const rows = this.run(
      `SELECT ${names.join(", ")}, total(amount) AS sum, count(*) AS count FROM (${inner}) GROUP BY ${names.join(", ")}`,
    ).all(...values);
    return rows.map((row) => ({
      values: names.map((name) => String(row[name] ?? "")),
      sum: Number(row.sum),
      count: Number(row.count),
    }));
  }

  /** Reads only some members of each match, for figures over tens of thousands of records. */
  *parts(desc: DescMessage, org: string, names: readonly string[], query: Query): Generator<JsonObject> {
    const compiled = compile(desc, org, query);
    if (!this.has(desc.typeName)) return;
    if (compiled.tests.length) throw new Error(`${desc.typeName} cannot be read in parts like this.`);
    this.questions = compiled.questions;
    this.goBack();
    // With at least two paths json_extract answers a list, which is parsed in one go.
    const paths = [...names, ""].map((name) => `'$.${name || names[0]}'`).join(", ");
    for (const { part } of this.db
      .prepare(`SELECT json_extract(data, ${paths}) AS part ${compiled.from}`)
      .iterate(...compiled.values)) {
      this.spend();
      const values = JSON.parse(part as string) as Json[];
      yield Object.fromEntries(names.flatMap((name, place) => (values[place] === null ? [] : [[name, values[place]]])));
    }
  }

  /** How many matches carry each value of a field, the most frequent first. */
  countValues(desc: DescMessage, org: string, path: Path, query: Query): Map<string, number> {
    const kind = desc.typeName;
    const compiled = compile(desc, org, query);
    if (!this.has(kind)) return new Map();
    const column = columnOf(path);
    if (column && !path.field.message && !compiled.tests.length) {
      // One record of each group shows how the value is written.
      const groups = this.answer("count(*) AS count, max(row) AS row", compiled, `GROUP BY ${column.sql}`);
      const counts = new Map(groups.map(({ row, count }) => [this.at(kind, row as number)!.data, count as number]));
      return countValues(path, counts.keys(), (record) => counts.get(record)!);
    }
    return countValues(path, partsOf(this.scan(compiled, { also: path.first.jsonName })));
  }

  /**
   * Inserts or updates a record. With an author the change becomes a version of its history. No statement here returns rows:
   * SQLite would copy each page before it changes it.
   */
  put(kind: string, org: string, next: Entry, history?: History): void {
    this.transaction(() => {
      this.makeTable(kind);
      const table = quote(kind);
      const desc = messages.get(kind);
      const data = JSON.stringify(desc ? withoutDefaults(desc, next.data) : next.data);
      const stored = this.run(`SELECT * FROM ${table} WHERE org = ? AND id = ?`).get(org, next.id);
      const values = [next.deletedAt ? null : 1, data, next.deletedAt ?? null, next.deletedBy ?? null];
      // All indexes are worked out for each attempt, so what is there already is not inserted first. Without "|| ''", SQLite would copy the
      // text for each member that an index reads.
      const write = stored
        ? this.run(
            `UPDATE ${table} SET live = ?, data = ? || '', deleted_at = ?, deleted_by = ? WHERE org = ? AND id = ?`,
          )
        : this.run(
            `INSERT INTO ${table} (live, data, deleted_at, deleted_by, org, id) VALUES (?, ? || '', ?, ?, ?, ?)`,
          );
      let row = stored?.row as number;
      try {
        const { lastInsertRowid } = write.run(...values, org, next.id);
        row ??= lastInsertRowid as number;
      } catch (error) {
        throw desc && isTwin(error) ? twinRefusal(desc, (error as Error).message, next.data) : error;
      }
      this.noteBack(() =>
        stored ? this.bringBack(table, stored) : this.run(`DELETE FROM ${table} WHERE row = ?`).run(row),
      );
      this.keepHistory(kind, org, next.id, stored?.data as string | undefined, data, history);
      this.written.push([kind, row]);
      const written = entry(next.id, next.data, next.deletedAt, next.deletedBy);
      this.keep(kind, row, written, data.length);
      this.places.set(`${kind}\n${org}\n${next.id}`, { row, entry: written });
    });
  }

  /**
   * Stores the former state of a record as a difference in its newest version, and makes the next one if the change has an
   * author. Changes by rules in the transaction that made a version belong to that version, so the difference then goes into
   * the one before.
   */
  private keepHistory(
    kind: string,
    org: string,
    id: string,
    before: string | undefined,
    next: string,
    history?: History,
  ): void {
    const hasChanged = before !== undefined && before !== next;
    if (!hasChanged && !history) return;
    const record = `${kind}\n${org}\n${id}`;
    const made = this.made.get(record) ?? 0;
    const newestBut = (version: number) =>
      this.run(
        "SELECT * FROM versions WHERE kind = ? AND org = ? AND id = ? AND version <> ? ORDER BY version DESC LIMIT 1",
      ).get(kind, org, id, version);
    // A new record has none.
    let kept = before === undefined ? undefined : newestBut(history ? 0 : made);
    if (history && kept && isRepeated(kept, history)) {
      this.made.set(record, Number(kept.version));
      this.noteBack(() => void this.made.set(record, made));
      kept = newestBut(Number(kept.version));
      history = undefined;
    }
    if (kept && hasChanged) {
      const state = olderState(readState(kept.state as Uint8Array | null, before), next);
      const write = this.run("UPDATE versions SET state = ? WHERE kind = ? AND org = ? AND id = ? AND version = ?");
      write.run(state, kind, org, id, kept.version!);
      this.noteBack(() => this.bringBack("versions", kept));
    }
    if (!history) return;
    const version = Number(kept?.version ?? 0) + 1;
    const { author, at = new Date().toISOString() } = history;
    this.run(
      "INSERT INTO versions (kind, org, id, version, action, at, user_id, user_name) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
    ).run(kind, org, id, version, history.action, at, author.id, author.name);
    this.made.set(record, version);
    this.noteBack(() => {
      this.run("DELETE FROM versions WHERE kind = ? AND org = ? AND id = ? AND version = ?").run(
        kind,
        org,
        id,
        version,
      );
      this.made.set(record, made);
    });
  }

  /** The next number: above all that were drawn and all in records, including deleted, imported and typed ones. */
  nextNumber(desc: DescMessage, org: string, fieldName: string, match: Match): number {
    if (!this.depth) throw new Error("Draw numbers within a transaction, so that a failure gives them back.");
    const next = this.lastNumber(desc, org, fieldName, match) + 1;
    this.put(NUMBERS, org, { id: counterOf(desc, fieldName, match), data: { last: next } });
    return next;
  }

  /** Resets the counter after records were renumbered: the next number follows the highest one. */
  recountNumbers(desc: DescMessage, org: string, fieldName: string, match: Match): void {
    this.remove(NUMBERS, org, counterOf(desc, fieldName, match));
  }

  /** The highest number so far; does not draw one. */
  lastNumber(desc: DescMessage, org: string, fieldName: string, match: Match): number {
    const { last = 0 } = (this.get(NUMBERS, org, counterOf(desc, fieldName, match))?.data ?? {}) as { last?: number };
    const highest = (hidden: boolean) => this.highest(desc, org, fieldName, { match, hidden });
    return Math.max(last, highest(false), highest(true));
  }

  private highest(desc: DescMessage, org: string, fieldName: string, query: StoredQuery): number {
    const isShort = findPath(desc, { fieldName }).field.scalar === ScalarType.INT32;
    const conditions = isShort ? [{ fieldName, operator: "LT" as const, value: String(LEAVES_ROOM) }] : [];
    const compiled = compile(desc, org, {
      ...query,
      conditions,
      orderBy: [{ fieldName, direction: "DESC" }],
      limit: 1,
    });
    if (!this.has(desc.typeName)) return 0;
    const [found] = this.answer("row", compiled, `${compiled.order} LIMIT 1`);
    if (!found) return 0;
    return Number(findPath(desc, { fieldName }).read(this.at(desc.typeName, found.row as number)!.data)[0] ?? 0);
  }

  /** Removes a record for good, with its history. */
  remove(kind: string, org: string, id: string): void {
    const stored = this.has(kind) && this.run(`SELECT * FROM ${quote(kind)} WHERE org = ? AND id = ?`).get(org, id);
    if (!stored) return;
    this.transaction(() => {
      const versions = this.run("SELECT * FROM versions WHERE kind = ? AND org = ? AND id = ?").all(kind, org, id);
      this.run(`DELETE FROM ${quote(kind)} WHERE org = ? AND id = ?`).run(org, id);
      this.run("DELETE FROM versions WHERE kind = ? AND org = ? AND id = ?").run(kind, org, id);
      this.noteBack(() => {
        this.bringBack(quote(kind), stored);
        for (const version of versions) this.bringBack("versions", version);
      });
      this.forget(kind, stored.row as number);
    });
  }

  private forget(kind: string, row: number): void {
    this.written.push([kind, row]);
    this.kept.get(kind)?.delete(row);
  }

  private allKinds(): string[] {
    return this.run("SELECT name FROM sqlite_schema WHERE type = 'table' AND name LIKE '%.%'")
      .all()
      .map(({ name }) => String(name));
  }

  /** The number of a company's records, without internal ones. */
  count(org: string): number {
    const kinds = this.allKinds().filter((kind) => !kind.startsWith("gateway."));
    const countOf = (kind: string) =>
      this.run(`SELECT count(*) AS count FROM ${quote(kind)} WHERE org = ? AND live = 1`).get(org)!.count;
    return kinds.reduce((sum, kind) => sum + Number(countOf(kind)), 0);
  }

  /** Removes everything that belongs to a company, with its history. */
  removeAll(org: string): void {
    this.transaction(() => {
      this.noteBack(cannotGoBack);
      for (const kind of this.allKinds()) {
        for (const { row } of this.run(`DELETE FROM ${quote(kind)} WHERE org = ? RETURNING row`).all(org))
          this.forget(kind, row as number);
      }
      this.run("DELETE FROM versions WHERE org = ?").run(org);
    });
  }

  /** Converts records of older versions to the current schema, and answers how many of each kind. */
  renewAll(): Map<string, number> {
    const renewed = new Map<string, number>();
    this.transaction(() => {
      this.noteBack(cannotGoBack);
      for (const kind of this.allKinds()) {
        const desc = messages.get(kind);
        if (!desc) continue;
        for (const { row } of this.run(`SELECT row FROM ${quote(kind)} ORDER BY row`).all()) {
          const { org, id, data } = this.run(`SELECT org, id, data FROM ${quote(kind)} WHERE row = ?`).get(
            row,
          ) as Record<string, string>;
          const before = JSON.parse(data);
          const after = withoutDefaults(desc, renew(kind, before));
          if (isDeepStrictEqual(before, after)) continue;
          const next = JSON.stringify(after);
          this.keepHistory(kind, org, id, data, next);
          this.run(`UPDATE ${quote(kind)} SET data = ? WHERE row = ?`).run(next, row);
          this.forget(kind, row as number);
          renewed.set(kind, (renewed.get(kind) ?? 0) + 1);
        }
      }
    });
    return renewed;
  }

  /** The history of a record, newest first. */
  versions(kind: string, org: string, id: string, limit = -1): Version[] {
    const rows = this.run(
      "SELECT * FROM versions WHERE kind = ? AND org = ? AND id = ? ORDER BY version DESC LIMIT ?",
    ).all(kind, org, id, limit);
    if (!rows.length) return [];
    const newest = String(this.run(`SELECT data FROM ${quote(kind)} WHERE org = ? AND id = ?`).get(org, id)!.data);
    const texts: string[] = [];
    const textOf = (place: number): string => {
      while (texts.length <= place)
        texts.push(readState(rows[texts.length]!.state as Uint8Array | null, texts.at(-1) ?? newest));
      return texts[place]!;
    };
    return rows.map((row, place) => {
      let data: JsonObject | undefined;
      return {
        version: Number(row.version),
        action: String(row.action),
        at: String(row.at),
        userId: String(row.user_id),
        userName: String(row.user_name),
        // Mostly one of them is wanted, and a document may have hundreds.
        get data() {
          return (data ??= renew(kind, JSON.parse(textOf(place))));
        },
      };
    });
  }

  /**
   * Runs the work in a transaction; a nested one can fail on its own. The work must be synchronous, or other calls would
   * write into the transaction.
   */
  transaction<T>(work: () => T): T {
    if (this.readOnly) throw new ReadOnly();
    const isInner = this.depth > 0;
    // Some failures, such as a full disk, roll back the outer transaction too; do not go on outside of it.
    if (isInner && !this.db.isTransaction) throw new Error("The transaction around this one has failed.");
    if (isInner) this.goBack();
    else this.run("BEGIN IMMEDIATE").run();
    const [waiting, closing] = [this.waiting.length, this.closing.length];
    const [undoing, ways] = [this.undoing.length, this.waysBack.length];
    this.depth++;
    try {
      const result = work();
      if (typeof (result as PromiseLike<unknown> | undefined)?.then === "function")
        throw new Error("A transaction's work must not be asynchronous.");
      if (!isInner && this.closing.length) {
        const read = new Map<string, unknown>();
        for (let last = this.closing.shift(); last; last = this.closing.shift()) last(read);
      }
      if (!isInner && this.hasWritten) this.beforeCommit();
      if (!isInner) {
        this.run("COMMIT").run();
        this.fullAt = 0;
      }
      return result;
    } catch (error) {
      if (storageFault(error)?.code === "DISK_FULL") this.fullAt = Date.now();
      this.waiting.length = waiting;
      this.closing.length = Math.min(this.closing.length, closing);
      this.forgetWritten();
      for (const work of this.undoing.splice(undoing)) work();
      if (isInner) this.backTo = Math.min(this.backTo, ways);
      else if (this.db.isTransaction) this.db.exec("ROLLBACK");
      throw error;
    } finally {
      this.depth--;
      if (!isInner) {
        this.backTo = Infinity;
        this.made.clear();
      }
      // The outermost transaction is rolled back as a whole.
      if (this.depth < 2 && this.backTo === Infinity) this.waysBack = [];
      if (!isInner) this.settle();
    }
  }

  /**
   * Notes how to take back what was just written, in case that a nested transaction fails. With a savepoint, SQLite would
   * copy each page that is changed after it, which took as long as all else that a sale writes.
   */
  noteBack(way: () => void): void {
    if (this.depth > 1) this.waysBack.push(way);
  }

  /** Takes back what a failed nested transaction has written, as soon as the one around it goes on. */
  private goBack(): void {
    if (this.backTo === Infinity) return;
    const ways = this.waysBack.splice(this.backTo);
    this.backTo = Infinity;
    if (!this.db.isTransaction) throw new Error("The transaction around this one has failed.");
    try {
      for (const way of ways.toReversed()) way();
    } catch (error) {
      if (this.db.isTransaction) this.db.exec("ROLLBACK");
      throw error;
    }
  }

  /** Stores a row again as it was read. */
  bringBack(table: string, row: Record<string, SQLOutputValue>): void {
    const names = Object.keys(row);
    this.run(`INSERT OR REPLACE INTO ${table} (${names.join(", ")}) VALUES (${names.map(() => "?").join(", ")})`).run(
      ...Object.values(row),
    );
  }

  /** Whether the open transaction has changed anything so far. */
  get hasWritten(): boolean {
    return this.written.length > 0;
  }

  /** Clears the cache. */
  rest(): void {
    this.kept.clear();
    this.places.clear();
    this.keptSize = 0;
  }

  /** Runs a read-only thread's work on a snapshot of the data, whatever others write meanwhile. */
  async snapshot<T>(work: () => Promise<T>): Promise<T> {
    this.db.exec("BEGIN");
    try {
      const { data_version: version } = this.run("PRAGMA data_version").get()!;
      if (version !== this.dataVersion) {
        this.rest();
        this.kinds.clear();
        this.dataVersion = version;
      }
      return await work();
    } finally {
      this.db.exec("COMMIT");
    }
  }

  /** Whether the disk is full, or was a moment ago. */
  get isDiskFull(): boolean {
    const { bavail, bsize } = statfsSync(this.folder);
    return bavail * bsize < LEAST_SPACE || Date.now() - this.fullAt < 60_000;
  }

  get bytes(): number {
    const read = (pragma: string) => Number(Object.values(this.run(`PRAGMA ${pragma}`).get()!)[0]);
    return read("page_count") * read("page_size");
  }

  /**
   * Runs ANALYZE for tables that have grown much, so that SQLite picks the best index: a shop's first hundreds of payments are looked up by their
   * sale then, and not by what they have in common. Takes a few milliseconds.
   */
  private learn(): void {
    this.db.exec("PRAGMA optimize = 0x10012");
    this.unlearned = 0;
  }

  private forgetWritten(): void {
    for (const [kind, row] of this.written) this.kept.get(kind)?.delete(row);
    if (this.madeTables) this.kinds.clear();
  }

  /** The work runs after each transaction that has written a record of these kinds. */
  follow(kinds: readonly string[], work: () => void): void {
    this.followers.push({ kinds: new Set(kinds), work });
  }

  private settle(): void {
    this.undoing = [];
    for (const { kinds, work } of this.followers)
      if (this.written.some(([kind]) => kinds.has(kind))) this.waiting.push(work);
    this.unlearned += this.written.length;
    if (this.unlearned > 500) this.waiting.push(() => this.learn());
    this.written = [];
    this.madeTables = false;
    for (const work of this.waiting.splice(0)) {
      try {
        work();
      } catch (error) {
        // The change is stored already, so a failure here must not reach the caller.
        console.error(error);
      }
    }
  }

  /**
   * Runs the work at the end of the open transaction, and as a part of it: for what depends on all that happens in it. What it
   * keeps in `read` is there for the same work on the next record.
   */
  lastly(work: (read: Map<string, unknown>) => void): void {
    if (this.depth) this.closing.push(work);
    else work(new Map());
  }

  /** Runs the work after the open transaction is committed, and never if it fails: for what cannot be undone. */
  afterwards(work: () => void): void {
    if (this.depth) this.waiting.push(work);
    else work();
  }

  /** Runs the work if the open transaction fails, to undo what it did outside the database. */
  otherwise(work: () => void): void {
    if (this.depth) this.undoing.push(work);
  }

  get isOpen(): boolean {
    return this.db.isOpen;
  }

  close(): void {
    if (!this.isOpen) return;
    this.files.close();
    if (this.unlearned > 100) this.learn();
    this.db.close();
    this.lock?.close();
  }
}

function* partsOf(found: Iterable<{ part: JsonObject }>): Generator<JsonObject> {
  for (const { part } of found) yield part;
}

/** For what is too much to be kept in memory: the transactions around it then fail as a whole. */
const cannotGoBack = () => {
  throw new Error("This can only be taken back with all around it.");
};

const isTwin = (error: unknown) => /UNIQUE constraint failed/.test((error as Error).message);

function freeze<T>(value: T): T {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(freeze);
  }
  return value;
}

/** Makes an entry of the cache. It is frozen, because all callers share it: to change a record, write a new one. */
const entry = (id: string, data: JsonObject, deletedAt?: string, deletedBy?: string): Entry =>
  freeze(deletedAt ? { id, data, deletedAt, deletedBy } : { id, data });

const damaged = (file: string) => new StartFailure(`The data file ${file} is damaged. It was left as it is.`);

function describeFailure(error: Error & { errcode?: number }, file: string, folder: string): string {
  if (/locked|busy/i.test(error.message)) return `Another Orbiva is already running with the data folder ${folder}.`;
  if (/not a database|malformed/i.test(error.message)) return damaged(file).message;
  return `The data folder ${folder} cannot be written (${error.message}).`;
}
