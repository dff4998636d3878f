/** Tells which kinds of records have changed since a moment, whatever was written and taken back in between. */
import type { DatabaseSync, Session } from "node:sqlite";
import type { Store } from "../core/store.ts";

/**
 * What may change with any call: answers that are kept for the next try, what others keep of what they refused, and files of
 * earlier calls, which reach the disk a little later; words to customers, which arrive by themselves; and what the database knows of its tables.
 */
const free =
  /^(gateway\.(once|Counterpart\..*)|files_underway|supportcenter\.case\.Case(Interaction)?|supportcenter\.Alarm|sqlite_stat\d)$/;
/** A note that can't go out stays as a draft with its number, in which people mend what is wrong. */
const draft = /^(versions|pedido\.Pedido|nfe\.Nfe|gateway\.Numbers|access\.Link)$/;

/** The store keeps its database to itself; nobody but this test tool looks past it. */
export const databaseOf = (store: Store): DatabaseSync => (store as unknown as { db: DatabaseSync }).db;

export class Changes {
  private readonly database: DatabaseSync;
  private session: Session;

  constructor(store: Store) {
    this.database = databaseOf(store);
    this.session = this.database.createSession();
  }
  /** Counts from now on. */
  begin(): void {
    this.end();
    this.session = this.database.createSession();
  }
  end(): void {
    this.session.close();
  }

  private kinds(): string[] {
    const changed = Buffer.from(this.session.changeset()).toString("latin1");
    if (!changed) return [];
    const tables = this.database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all();
    return tables
      .map(({ name }) => String(name))
      .filter((name) => changed.includes(`\0${name}\0`) || changed.includes(`\x01${name}\0`));
  }

  /** Fails if anything has changed. */
  demandNone(after: string): void {
    const mayLeaveDraft = /\/(gera-nf|emitir) /.test(after);
    const changed = this.kinds();
    // Cases keep their versions, which stand in one table with those of all records.
    const hasCase = changed.includes("supportcenter.case.Case");
    const isFree = (kind: string) => free.test(kind) || (hasCase && kind === "versions");
    const kinds = changed.filter((kind) => !isFree(kind) && !(mayLeaveDraft && draft.test(kind)));
    if (kinds.length) throw new Error(`${after}, and has changed all the same: ${kinds.join(", ")}`);
  }
}
