/** Data files of earlier versions, brought into today's form at the first start. */
import type { DatabaseSync } from "node:sqlite";
import { olderState } from "./versions.ts";
import { withoutDefaults } from "./protoJson.ts";
import { messages, renew } from "./schema.ts";
import type { Store } from "./store.ts";

export const FORMAT = 2;

interface Target {
  db: DatabaseSync;
  /** SQL of the tables that every file has. */
  tables: string;
  put: Store["put"];
}

/** In the first format one table held the records of all kinds, and each version was a whole record. */
export function takeOver(format: number, { db, tables, put }: Target): boolean {
  if (format !== 1) return false;
  // The rename frees the name `versions` before `tables` runs, so the new table can take it while
  // the old rows stay readable.
  db.exec(`ALTER TABLE versions RENAME TO old_versions; ${tables}`);
  const compact = (kind: string, text: string) => {
    const desc = messages.get(kind);
    return desc ? JSON.stringify(withoutDefaults(desc, renew(kind, JSON.parse(text)))) : text;
  };
  // Newest first, because a row is stored in relation to the state that followed it. With versions
  // 3, 2 and 1, row 3 is paired with the current record, row 2 with the data of 3, and row 1 with
  // the data of 2.
  const versions = db.prepare("SELECT * FROM old_versions WHERE kind = ? AND org = ? AND id = ? ORDER BY version DESC");
  const add = db.prepare("INSERT INTO versions VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)");
  const records = db.prepare("SELECT kind, org, id FROM records ORDER BY rowid").all() as Record<string, string>[];
  const read = db.prepare("SELECT data, deleted_at, deleted_by FROM records WHERE kind = ? AND org = ? AND id = ?");
  for (const { kind, org, id } of records) {
    const { data, deleted_at, deleted_by } = read.get(kind, org, id) as Record<string, string | null>;
    const known = renew(kind, JSON.parse(data!));
    put(kind, org, {
      id,
      data: known,
      ...(deleted_at && { deletedAt: deleted_at, deletedBy: deleted_by ?? undefined }),
    });
    // Both sides of a comparison pass through `compact`, so a default written out in one and left
    // out in the other does not count as a change. Kinds without a schema message keep their text.
    let newer = compact(kind, data!);
    for (const version of versions.all(kind, org, id) as Record<string, string | number>[]) {
      const older = compact(kind, String(version.data));
      add.run(
        kind,
        org,
        id,
        version.version,
        version.action,
        version.at,
        version.user_id,
        version.user_name,
        olderState(older, newer),
      );
      newer = older;
    }
  }
  // Dropped last, since the loop reads from both tables until its end.
  db.exec("DROP TABLE records; DROP TABLE old_versions;");
  return true;
}
