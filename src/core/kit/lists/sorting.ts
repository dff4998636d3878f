export interface SortMove {
  fromIndex: number;
  toIndex: number;
  itemData: unknown;
  itemElement: HTMLElement;
  fromData: unknown[] | undefined;
  toData: unknown[] | undefined;
  dropInsideItem: boolean;
}

/** A sortable list, as other lists see it. */
export interface Sortable {
  readonly group: string | undefined;
  data(): unknown[] | undefined;
  count(): number;
  place(x: number, y: number): DropPlace & { mark: DOMRect };
  add(move: SortMove): void;
}

/** All sortable lists of the page by their element, for dragging entries between them. */
export const sortables = new Map<Element, Sortable>();

/** The drop position of a dragged entry. */
interface DropPlace {
  /** Position among the entries of the list, counted as they stand now. */
  index: number;
  /** Drop onto the entry at `index`, not before it. */
  inside: boolean;
}

interface Span {
  start: number;
  end: number;
}

/** The drop position for a pointer, among entries along one axis. */
export function dropPlace(entries: readonly Span[], pointer: number, allowInside = false): DropPlace {
  if (allowInside) {
    const index = entries.findIndex(
      ({ start, end }) => pointer > start + (end - start) / 4 && pointer < end - (end - start) / 4,
    );
    if (index >= 0) return { index, inside: true };
  }
  return { index: entries.filter(({ start, end }) => pointer > (start + end) / 2).length, inside: false };
}

/** Index of an entry after it was removed from its old position in the same list. */
export const indexAfterMove = (from: number, place: number) => (place > from ? place - 1 : place);

/** Moves an entry inside one list, or from one list to another. */
export function moveItem(from: { list: unknown[]; index: number }, to: { list: unknown[]; index: number }): void {
  const [item] = from.list.splice(from.index, 1);
  to.list.splice(to.index, 0, item);
}
