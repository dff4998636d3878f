/** XML files of notes, stored in the data folder to keep the store small. The law requires them for years. */
import type { Store } from "../../../core/store.ts";

/** Kinds of XML files. "told" are the company's reports on received notes. */
type XmlKind = "sent" | "authorised" | "cancelled" | "corrected" | "voided" | "received" | "told" | "authority";

/** Path of a file, with a folder for each month of the key. */
function fileOf(owner: string, kind: XmlKind, key: string): string {
  if (!/^[\w-]+$/.test(key) || !/^[\w-]*$/.test(owner))
    throw new Error(`No file can be named after "${owner} ${key}".`);
  return ["notes", owner || "public", kind, key.slice(2, 6), `${key}.xml`].join("/");
}

export const keepXml = (store: Store, owner: string, kind: XmlKind, key: string, xml: string): void =>
  store.files.write(fileOf(owner, kind, key), xml);

/** Reads an XML; nothing if it is missing, or empty after a power cut. */
export const readXmlFile = (store: Store, owner: string, kind: XmlKind, key: string): string =>
  (key && store.files.read(fileOf(owner, kind, key))?.toString("utf8")) || "";

/** Deletes all XML files of a company that is deleted with its data. */
export const dropXmls = (store: Store, owner: string): void => store.files.remove(`notes/${owner}`);

/** Key for the proof of voided numbers, which begins with year and month like those of notes. */
export const voidingKey = (id = "", at = ""): string => `00${at.slice(2, 4)}${at.slice(5, 7)}-${id}`;
