/** ZIP files of many entries: others get their turn between. */
import { Zip, ZipDeflate } from "fflate";
import { inTurns } from "./pieces.ts";

/** Each file is read when its turn comes. */
export async function zipInTurns<Item>(items: Iterable<Item>, read: (item: Item) => { name: string; content: Uint8Array }): Promise<Uint8Array> {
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
