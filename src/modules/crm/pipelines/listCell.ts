import { escapeHtml } from "@/core/format/html";

/** A list of names in one cell of the grid. */
export interface ListCell<Item> {
  one: string;
  many: string;
  empty: string;
  /** Colour of the dots. */
  accent: string;
  label: (item: Item, place: number) => string;
  badge?: (item: Item) => string;
}

/** What fits into a row; the title tells all. */
const SHOWN = 6;

export function listCellHtml<Item>(
  { one, many, empty, accent, label, badge }: ListCell<Item>,
  items: readonly Item[] = [],
): string {
  if (!items.length) return `<span class="crm-list-cell is-empty">${escapeHtml(empty)}</span>`;
  const texts = items.map((item, place) => ({ name: label(item, place), more: badge?.(item) ?? "" }));
  const shown = texts
    .slice(0, SHOWN)
    .map(
      ({ name, more }) =>
        `<span><i style="background:${escapeHtml(accent)}"></i>${escapeHtml(name)}${more ? ` <b>${escapeHtml(more)}</b>` : ""}</span>`,
    );
  const title = texts.map(({ name, more }) => [name, more].filter(Boolean).join(" ")).join(", ");
  return `<span class="crm-list-cell" title="${escapeHtml(title)}"><small>${items.length} ${items.length === 1 ? one : many}</small>${shown.join("")}</span>`;
}
