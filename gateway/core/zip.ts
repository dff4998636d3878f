/** ZIP files of many entries: others get their turn between. */
import { strFromU8, unzipSync, Zip, ZipDeflate } from "fflate";
import { invalid } from "./errors.ts";
import { inTurns } from "./pieces.ts";

/** Each file is read when its turn comes. */
export async function zipInTurns<Item>(
  items: Iterable<Item>,
  read: (item: Item) => { name: string; content: Uint8Array },
): Promise<Uint8Array> {
  const parts: Uint8Array[] = [];
  const zip = new Zip((error, part) => {
    if (error) throw error;
    parts.push(part);
  });
  await inTurns(items, (item) => {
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

/** The XMLs that somebody sends in base64: a single one, or all of a ZIP file. */
export function xmlsIn(file: string, extension = ""): { name: string; xml: string }[] {
  const bytes = Buffer.from(file, "base64");
  if (!/zip/i.test(extension) && bytes.subarray(0, 2).toString() !== "PK")
    return [{ name: "", xml: bytes.toString("utf8") }];
  let size = 0;
  let count = 0;
  const entries = unzipSync(bytes, {
    filter: ({ name, originalSize }) => {
      if (!/\.xml$/i.test(name)) return false;
      size += originalSize;
      if (++count > MOST_FILES || size > MOST_BYTES)
        throw invalid("O arquivo ZIP traz notas demais. Divida-o em partes.");
      return true;
    },
  });
  return Object.entries(entries).map(([name, entry]) => ({ name, xml: strFromU8(entry) }));
}
