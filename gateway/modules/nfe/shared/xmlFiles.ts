/** The XML of notes: files in the data folder, so that the store stays small. They are kept for years, as the law asks. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Store } from "../../../core/store.ts";

/** "told": what the company has said of notes that it received. */
export type XmlKind = "sent" | "authorised" | "cancelled" | "corrected" | "voided" | "received" | "told" | "authority";

/** A folder for each month, by the year and month that the key tells. */
function fileOf(store: Store, owner: string, kind: XmlKind, key: string): string {
  if (!/^[\w-]+$/.test(key) || !/^[\w-]*$/.test(owner))
    throw new Error(`No file can be named after "${owner} ${key}".`);
  return join(store.folder, "notes", owner || "public", kind, key.slice(2, 6), `${key}.xml`);
}

export function keepXml(store: Store, owner: string, kind: XmlKind, key: string, xml: string): void {
  const file = fileOf(store, owner, kind, key);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, xml, { mode: 0o600 });
}

export function readXmlFile(store: Store, owner: string, kind: XmlKind, key: string): string {
  const file = key && fileOf(store, owner, kind, key);
  return file && existsSync(file) ? readFileSync(file, "utf8") : "";
}

/** Under which key the proof of a voided range is kept: by year and month, as notes are. */
export const voidingKey = (id = "", at = ""): string => `00${at.slice(2, 4)}${at.slice(5, 7)}-${id}`;
