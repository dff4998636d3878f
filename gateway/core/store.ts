/**
 * Records as JSON in one SQLite file. A collection (one kind of record of one company) is read whole at its first use
 * and answers from memory afterwards; every change goes to the file before it is seen.
 */
import { existsSync, mkdirSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync, type StatementSync } from "node:sqlite";
import { isDeepStrictEqual } from "node:util";
import { StartFailure } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";

export interface Entry<T = JsonObject> {
  readonly id: string;
  readonly data: T;
  /** When and by whom the record was hidden; missing while it is in use. */
  readonly deletedAt?: string;
  readonly deletedBy?: string;
}

export interface Author {
  id: string;
  name: string;
}

export interface Version {
  version: number;
  action: string;
  at: string;
  userId: string;
  userName: string;
  data: JsonObject;
}

interface Collection {
  entries: Map<string, Entry>;
  /** The records in use; made anew after a change. */
  live?: readonly JsonObject[];
}

const FORMAT = 1;
const tables = `
  CREATE TABLE records (
    kind TEXT NOT NULL, org TEXT NOT NULL, id TEXT NOT NULL,
    data TEXT NOT NULL, deleted_at TEXT, deleted_by TEXT,
    PRIMARY KEY (kind, org, id)
  ) STRICT;
  CREATE TABLE versions (
    kind TEXT NOT NULL, org TEXT NOT NULL, id TEXT NOT NULL, version INTEGER NOT NULL,
    action TEXT NOT NULL, at TEXT NOT NULL, user_id TEXT NOT NULL, user_name TEXT NOT NULL, data TEXT NOT NULL,
    PRIMARY KEY (kind, org, id, version)
  ) STRICT, WITHOUT ROWID;
  PRAGMA user_version = ${FORMAT};
`;

/** One folder after the other: where a system folder takes none, the library's own way of making them all never ends. */
function makeFolder(folder: string): void {
  if (existsSync(folder)) return;
  makeFolder(dirname(folder));
  mkdirSync(folder, { mode: 0o700 });
}

export class Store {
  readonly folder: string;
  private readonly db: DatabaseSync;
  private readonly collections = new Map<string, Collection>();
  private readonly statements = new Map<string, StatementSync>();
  /** Collections changed by the open transaction; forgotten when it fails, and read again from the file. */
  private changed: Set<string> | undefined;
  /** Runs within each transaction, after its work. */
  private readonly beforeCommit: () => void;
  private readonly renew: (kind: string, data: JsonObject) => JsonObject;

  /** `renew` brings a record that an older version wrote into today's form. */
  constructor(folder: string, renew = (_kind: string, data: JsonObject) => data, beforeCommit = () => {}) {
    this.renew = renew;
    this.beforeCommit = beforeCommit;
    this.folder = folder;
    const file = join(folder, "orbiva.db");
    const isNew = !existsSync(file);
    try {
      makeFolder(folder);
      if (!isNew && statSync(file).size === 0) throw new Error("file is not a database");
      this.db = new DatabaseSync(file);
      // One process at a time: a second one would not see what this one keeps in memory.
      this.db.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;");
      this.db.exec("BEGIN IMMEDIATE; COMMIT;");
    } catch (error) {
      throw new StartFailure(describeFailure(error as Error, file, folder));
    }
    if (isNew) this.db.exec(`BEGIN; ${tables} COMMIT;`);
    else this.check(file);
  }

  private check(file: string): void {
    const read = (pragma: string): unknown => {
      try {
        return Object.values(this.db.prepare(`PRAGMA ${pragma}`).get() ?? {})[0];
      } catch {
        return undefined;
      }
    };
    const format = read("user_version");
    if (read("quick_check(1)") !== "ok") throw new StartFailure(`The data file ${file} is damaged. It was left as it is.`);
    if (format !== FORMAT) throw new StartFailure(`The data file ${file} comes from another version. It was left as it is.`);
  }

  private run(sql: string): StatementSync {
    let statement = this.statements.get(sql);
    if (!statement) this.statements.set(sql, (statement = this.db.prepare(sql)));
    return statement;
  }

  private collection(kind: string, org: string): Collection {
    const key = `${kind} ${org}`;
    let collection = this.collections.get(key);
    if (!collection) {
      const rows = this.run("SELECT id, data, deleted_at, deleted_by FROM records WHERE kind = ? AND org = ? ORDER BY rowid");
      collection = { entries: new Map() };
      for (const row of rows.iterate(kind, org) as Iterable<Record<string, string | null>>) {
        const data = this.renew(kind, JSON.parse(row.data!));
        collection.entries.set(row.id!, entry(row.id!, data, row.deleted_at ?? undefined, row.deleted_by ?? undefined));
      }
      this.collections.set(key, collection);
    }
    return collection;
  }

  /** The records in use, or the hidden ones, in the order in which they were made. */
  list(kind: string, org: string, { deleted = false } = {}): Entry[] {
    return [...this.collection(kind, org).entries.values()].filter((candidate) => Boolean(candidate.deletedAt) === deleted);
  }

  /** The data of the records in use. The same array comes back until one of them changes. */
  live(kind: string, org: string): readonly JsonObject[] {
    const collection = this.collection(kind, org);
    return (collection.live ??= this.list(kind, org).map((entry) => entry.data));
  }

  get(kind: string, org: string, id: string): Entry | undefined {
    return this.collection(kind, org).entries.get(id);
  }

  /** Writes a record, new or known. With an author the change becomes a version of its history. */
  put(kind: string, org: string, next: Entry, history?: { action: string; author: Author }): void {
    this.transaction(() => {
      const data = JSON.stringify(next.data);
      this.run(
        `INSERT INTO records (kind, org, id, data, deleted_at, deleted_by) VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET data = excluded.data, deleted_at = excluded.deleted_at, deleted_by = excluded.deleted_by`,
      ).run(kind, org, next.id, data, next.deletedAt ?? null, next.deletedBy ?? null);
      if (history) {
        const { action, author } = history;
        this.run(
          `INSERT INTO versions (kind, org, id, version, action, at, user_id, user_name, data)
           SELECT ?1, ?2, ?3, coalesce(max(version), 0) + 1, ?4, ?5, ?6, ?7, ?8 FROM versions
           WHERE kind = ?1 AND org = ?2 AND id = ?3`,
        ).run(kind, org, next.id, action, new Date().toISOString(), author.id, author.name, data);
      }
      this.touch(kind, org).set(next.id, entry(next.id, next.data, next.deletedAt, next.deletedBy));
    });
  }

  /** Removes a record for good, with its history. */
  remove(kind: string, org: string, id: string): void {
    this.transaction(() => {
      this.run("DELETE FROM records WHERE kind = ? AND org = ? AND id = ?").run(kind, org, id);
      this.run("DELETE FROM versions WHERE kind = ? AND org = ? AND id = ?").run(kind, org, id);
      this.touch(kind, org).delete(id);
    });
  }

  /** How many records a company has, without those that only the gateway knows. */
  count(org: string): number {
    const sql = "SELECT count(*) AS count FROM records WHERE org = ? AND deleted_at IS NULL AND kind NOT LIKE 'gateway.%'";
    return Number(this.run(sql).get(org)!.count);
  }

  /** Removes everything that belongs to a company, with its history. */
  removeAll(org: string): void {
    this.transaction(() => {
      const kinds = this.run("SELECT DISTINCT kind FROM records WHERE org = ?").all(org);
      for (const { kind } of kinds) this.touch(String(kind), org).clear();
      this.run("DELETE FROM records WHERE org = ?").run(org);
      this.run("DELETE FROM versions WHERE org = ?").run(org);
    });
  }

  /** Writes the records that an older version left in today's form, and says how many of each kind. */
  renewAll(): Map<string, number> {
    const renewed = new Map<string, number>();
    this.transaction(() => {
      for (const row of this.run("SELECT kind, org, id, data FROM records").all() as Record<string, string>[]) {
        const before = JSON.parse(row.data);
        const after = this.renew(row.kind, before);
        if (isDeepStrictEqual(before, after)) continue;
        this.run("UPDATE records SET data = ? WHERE kind = ? AND org = ? AND id = ?").run(JSON.stringify(after), row.kind, row.org, row.id);
        renewed.set(row.kind, (renewed.get(row.kind) ?? 0) + 1);
      }
    });
    return renewed;
  }

  /** The history of a record, newest first. */
  versions(kind: string, org: string, id: string): Version[] {
    const rows = this.run("SELECT * FROM versions WHERE kind = ? AND org = ? AND id = ? ORDER BY version DESC").all(kind, org, id);
    return (rows as Record<string, string | number>[]).map((row) => ({
      version: Number(row.version),
      action: String(row.action),
      at: String(row.at),
      userId: String(row.user_id),
      userName: String(row.user_name),
      data: JSON.parse(String(row.data)),
    }));
  }

  private touch(kind: string, org: string): Map<string, Entry> {
    this.changed!.add(`${kind} ${org}`);
    const collection = this.collection(kind, org);
    collection.live = undefined;
    return collection.entries;
  }

  /** All of its changes or none. The work may not wait for anything: other calls would fall into the transaction. */
  transaction<T>(work: () => T): T {
    if (this.changed) return work();
    this.changed = new Set();
    this.db.exec("BEGIN IMMEDIATE");
    try {
      const result = work();
      if (result instanceof Promise) throw new Error("A transaction's work must not be asynchronous.");
      this.beforeCommit();
      this.db.exec("COMMIT");
      return result;
    } catch (error) {
      this.db.exec("ROLLBACK");
      for (const key of this.changed) this.collections.delete(key);
      throw error;
    } finally {
      this.changed = undefined;
    }
  }

  close(): void {
    this.db.close();
  }
}

function freeze<T>(value: T): T {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(freeze);
  }
  return value;
}

/** Frozen, because everybody gets the same object: who wants to change a record writes a new one. */
const entry = (id: string, data: JsonObject, deletedAt?: string, deletedBy?: string): Entry =>
  freeze(deletedAt ? { id, data, deletedAt, deletedBy } : { id, data });

function describeFailure(error: Error & { errcode?: number }, file: string, folder: string): string {
  if (/locked|busy/i.test(error.message)) return `Another Orbiva is already running with the data folder ${folder}.`;
  if (/not a database|malformed/i.test(error.message)) return `The data file ${file} is damaged. It was left as it is.`;
  return `The data folder ${folder} cannot be written (${error.message}).`;
}
