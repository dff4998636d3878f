/** How the parts of a legal text's editor work together. */
import type { InjectionKey } from "vue";
import type { LegalBlockJson } from "#schema/legaldocs/text_pb.js";
import { newUuid } from "@/core/services/records";

export interface BlockEditorContext {
  /** Puts the marker around the words that are chosen in the text at hand. */
  wrap: (marker: string) => void;
  /** There is a panel with data of a record. */
  dataPanel: boolean;
  openData: () => void;
  /** False as long as nobody has been in one of the texts. */
  isInText?: boolean;
}
export const BLOCK_EDITOR = "legalBlockEditor";

/** A block that is being dragged, and where it would go. */
export interface BlockDrag {
  id: string;
  targetId: string;
  isAfter: boolean;
  drop: () => void;
}
export const BLOCK_DRAG: InjectionKey<BlockDrag> = Symbol("block drag");

export const newBlock = (type: LegalBlockJson["type"]): LegalBlockJson => ({
  id: newUuid(),
  type,
  title: "",
  text: "",
  children: [],
  rows: type === "BLOCK_TYPE_TABLE" ? [{ cells: ["Coluna 1", "Coluna 2"] }, { cells: ["", ""] }] : [],
});

/** Copies get ids of their own: notes and problems name a block by it. */
export const copyBlock = (block: LegalBlockJson): LegalBlockJson => ({
  ...block,
  id: newUuid(),
  children: block.children?.map(copyBlock),
});

export const countBlocks = (blocks: readonly LegalBlockJson[] = []): number =>
  blocks.reduce((sum, { children }) => sum + 1 + countBlocks(children), 0);

/**
 * Moves a block beside another one, also below another clause. A block that would land in itself stays, as does a
 * clause or heading that would land inside of a clause.
 */
export function relocated(
  blocks: readonly LegalBlockJson[],
  id: string,
  targetId: string,
  isAfter: boolean,
): LegalBlockJson[] {
  const find = (list: readonly LegalBlockJson[], depth = 0): { block: LegalBlockJson; depth: number } | undefined => {
    for (const block of list) {
      const found = block.id === wanted ? { block, depth } : find(block.children ?? [], depth + 1);
      if (found) return found;
    }
    return undefined;
  };
  let wanted = id;
  const moved = find(blocks);
  wanted = targetId;
  const target = find(blocks);
  if (!moved || !target || id === targetId || find([moved.block])) return [...blocks];
  if (target.depth && (moved.block.type === "BLOCK_TYPE_CLAUSE" || moved.block.type === "BLOCK_TYPE_HEADING"))
    return [...blocks];
  const without = (list: readonly LegalBlockJson[]): LegalBlockJson[] =>
    list
      .filter((block) => block.id !== id)
      .map((block) => (block.children?.length ? { ...block, children: without(block.children) } : block));
  const within = (list: readonly LegalBlockJson[]): LegalBlockJson[] =>
    list.flatMap((block) =>
      block.id === targetId
        ? isAfter
          ? [block, moved.block]
          : [moved.block, block]
        : [block.children?.length ? { ...block, children: within(block.children) } : block],
    );
  return within(without(blocks));
}

export function moved<T>(list: readonly T[], from: number, by: number): T[] {
  const to = from + by;
  if (to < 0 || to >= list.length) return [...list];
  const next = [...list];
  next.splice(to, 0, ...next.splice(from, 1));
  return next;
}
