/** Makes and reads ZIP files; other calls run between the entries. */
import { strFromU8, unzipSync, Zip, ZipDeflate } from "fflate";
import { invalid } from "./errors.ts";
import { inPortions } from "./pieces.ts";
import { MAX_XML } from "./xml.ts";

/** Makes a ZIP file; each entry is read when its turn comes. */
export async function zipInPortions<Item>(
  items: Iterable<Item>,
  read: (item: Item) => { name: string; content: Uint8Array },
): Promise<Uint8Array> {
  const parts: Uint8Array[] = [];
  const zip = new Zip((error, part) => {
    if (error) throw error;
    parts.push(part);
  });
  await inPortions(items, (item) => {
    const { name, content } = read(item);
    const entry = new ZipDeflate(name);
    zip.add(entry);
    entry.push(content, true);
  });
  zip.end();
  return Buffer.concat(parts);
}

const MOST_FILES = 2000;
const MOST_BYTES = 200 * 1024 * 1024;

/** Reads XML files sent in base64: a single one, or all of a ZIP file, each unpacked when it is read. */
export function xmlsIn(file: string, extension = ""): { name: string; readonly xml: string }[] {
  const bytes = Buffer.from(file, "base64");
  if (!/zip/i.test(extension) && bytes.subarray(0, 2).toString() !== "PK")
    return [{ name: "", xml: bytes.toString("utf8") }];
  let size = 0;
  const names = new Set<string>();
  // Check the sizes given in the ZIP file first: a few bytes may hold gigabytes (zip bomb).
  unzipSync(bytes, {
    filter: ({ name, originalSize }) => {
      if (!/\.xml$/i.test(name)) return false;
      if (originalSize > MAX_XML) throw invalid(`O arquivo ${name} do ZIP passa do limite de 5 MB.`);
      size += originalSize;
      names.add(name);
      if (names.size > MOST_FILES || size > MOST_BYTES)
        throw invalid("O arquivo ZIP traz notas demais. Divida-o em partes.");
      return false;
    },
  });
  return [...names].map((name) => ({
    name,
    get xml() {
      return strFromU8(unzipSync(bytes, { filter: (entry) => entry.name === name })[name]!);
    },
  }));
}
