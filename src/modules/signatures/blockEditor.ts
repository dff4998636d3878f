/** How the parts of a legal text's editor work together. */
import type { LegalBlockJson } from "#schema/legaldocs/text_pb.js";
import { newUuid } from "@/core/services/records";

export interface BlockEditorContext {
  /** Puts the marker around the words that are chosen in the text at hand. */
  wrap: (marker: string) => void;
  /** There is a panel with data of a record. */
  dataPanel: boolean;
  openData: () => void;
}
export const BLOCK_EDITOR = "legalBlockEditor";

export const newBlock = (type: LegalBlockJson["type"]): LegalBlockJson => ({ id: newUuid(), type, title: "", text: "", children: [], rows: type === "BLOCK_TYPE_TABLE" ? [{ cells: ["Coluna 1", "Coluna 2"] }, { cells: ["", ""] }] : [] });

/** Copies get ids of their own: notes and problems name a block by it. */
export const copyBlock = (block: LegalBlockJson): LegalBlockJson => ({ ...block, id: newUuid(), children: block.children?.map(copyBlock) });

export const countBlocks = (blocks: readonly LegalBlockJson[] = []): number => blocks.reduce((sum, { children }) => sum + 1 + countBlocks(children), 0);

export function moved<T>(list: readonly T[], from: number, by: number): T[] {
  const to = from + by;
  if (to < 0 || to >= list.length) return [...list];
  const next = [...list];
  next.splice(to, 0, ...next.splice(from, 1));
  return next;
}
