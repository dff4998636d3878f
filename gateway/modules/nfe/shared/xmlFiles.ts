/** The XML of notes: files in the data folder, so that the store stays small. They are kept for years, as the law asks. */
import type { Store } from "../../../core/store.ts";

/** "told": what the company has said of notes that it received. */
type XmlKind = "sent" | "authorised" | "cancelled" | "corrected" | "voided" | "received" | "told" | "authority";

/** A folder for each month, by the year and month that the key tells. */
function fileOf(owner: string, kind: XmlKind, key: string): string {
  if (!/^[\w-]+$/.test(key) || !/^[\w-]*$/.test(owner))
    throw new Error(`No file can be named after "${owner} ${key}".`);
  return ["notes", owner || "public", kind, key.slice(2, 6), `${key}.xml`].join("/");
}

export const keepXml = (store: Store, owner: string, kind: XmlKind, key: string, xml: string): void =>
  store.files.write(fileOf(owner, kind, key), xml);

/** Nothing where there is none, and where a power cut has left an empty one. */
export const readXmlFile = (store: Store, owner: string, kind: XmlKind, key: string): string =>
  (key && store.files.read(fileOf(owner, kind, key))?.toString("utf8")) || "";

/** All that a company has kept, when it goes with all its data. */
export const dropXmls = (store: Store, owner: string): void => store.files.remove(`notes/${owner}`);

/** Under which key the proof of a voided range is kept: by year and month, as notes are. */
export const voidingKey = (id = "", at = ""): string => `00${at.slice(2, 4)}${at.slice(5, 7)}-${id}`;
