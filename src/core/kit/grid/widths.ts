import { NAME_WIDTH, ROW_ACTIONS, type ColumnLayout } from "./columns";

/** A column as it stands in the view. */
interface ShownColumn {
  id: string;
  /** Its usual width. */
  width: number;
  /** What its widest visible text takes. */
  needed: number;
  /** How narrow it may get. */
  least: number;
  /** Texts give and take width; the others keep theirs. Amounts and dates should stay in view. */
  kind: "text" | "amount" | "date" | "other";
}

const sum = <T>(list: readonly T[], of: (item: T) => number) => list.reduce((total, item) => total + of(item), 0);

/**
 * Widths for the texts of a list: first each gets what its texts take, within its usual width, then those that are cut get
 * what the others don't need, and only the rest is left empty. Amounts and dates stay in view as far as possible, amounts first.
 */
function fitTexts(columns: readonly ShownColumn[], room: number): Map<string, number> {
  const upToLast = (...kinds: string[]) =>
    columns.slice(0, columns.findLastIndex(({ kind }) => kinds.includes(kind)) + 1);
  const leftBy = (shown: readonly ShownColumn[]) =>
    room - sum(shown, ({ kind, least, width }) => (kind === "text" ? least : width));
  const isText = ({ kind }: ShownColumn) => kind === "text";
  const shown =
    [columns, upToLast("amount", "date"), upToLast("amount")].find((part) => part.some(isText) && leftBy(part) >= 0) ??
    columns;
  return share(shown.filter(isText), Math.max(0, leftBy(shown)));
}

function share(texts: readonly ShownColumn[], room: number): Map<string, number> {
  const widths = new Map(texts.map(({ id, least }) => [id, least]));
  let left = room;
  for (const goal of [
    ({ width, needed }: ShownColumn) => Math.min(width, needed),
    ({ needed }: ShownColumn) => needed,
    ({ width }: ShownColumn) => width,
  ]) {
    const missing = (column: ShownColumn) => Math.max(0, goal(column) - widths.get(column.id)!);
    const wanted = sum(texts, missing);
    const part = wanted && Math.min(1, left / wanted);
    for (const column of texts) widths.set(column.id, widths.get(column.id)! + part * missing(column));
    left -= part * wanted;
  }
  return new Map([...widths].map(([id, width]) => [id, Math.floor(width)]));
}

const LEAST_TEXT = 96;
/** Texts up to this width are states, codes and short names, which are shown whole. */
const SHORT_TEXT = 185;

interface View {
  /** Width of the list, without what its check boxes take. */
  room: number;
  /** What the widest visible text of a column takes. */
  needed: ReadonlyMap<string, number>;
  /** Width at which a column that takes the rest stops growing, unless its texts need more. */
  restWidth?: number;
}

function shownColumn({ column, name, side, isNumber, takesRest, ...layout }: ColumnLayout, view: View): ShownColumn {
  const text = view.needed.get(name) ?? 0;
  const width = takesRest ? Math.max(view.restWidth ?? layout.width ?? NAME_WIDTH, layout.minWidth) : layout.width!;
  // A text may end in an ellipsis, but an amount without its last digits would be a wrong one.
  if (isNumber || side === "right")
    return {
      id: name,
      width: column.isSized ? width : Math.max(width, text),
      needed: text,
      least: width,
      kind: "amount",
    };
  const isDate = /date|time/i.test(column.type ?? "");
  const isFixed = column.isSized || column.type === "boolean" || name === ROW_ACTIONS;
  // Other columns are pushed out of view before names get too narrow to be read.
  const short = text <= SHORT_TEXT ? text : takesRest ? NAME_WIDTH : LEAST_TEXT;
  const least = Math.max(Math.min(short, width), Math.min(layout.minWidth, width));
  return {
    id: name,
    width,
    needed: Math.max(text || width, least),
    least,
    kind: isDate ? "date" : isFixed ? "other" : "text",
  };
}

interface ColumnWidth {
  width: number;
  /** It takes a share of what is left, in proportion to its width. */
  isElastic: boolean;
}

/** The widths of all columns, by what their texts take in this view. */
export function columnWidths(layouts: readonly ColumnLayout[], view: View): Map<string, ColumnWidth> {
  const shown = layouts.map((layout) => shownColumn(layout, view));
  const fitted = fitTexts(shown, view.room);
  const widthOf = ({ id, width }: ShownColumn) => fitted.get(id) ?? width;
  // Where nothing is left, a column that takes the rest would get its least width.
  const hasRest = sum(shown, widthOf) <= view.room;
  return new Map(
    layouts.map(({ name, takesRest, column }, index) => [
      name,
      {
        width: widthOf(shown[index]!),
        isElastic: takesRest && !column.isSized && !view.restWidth && hasRest,
      },
    ]),
  );
}

/** Space beside the text of a cell, with its border. */
const CELL_PADDING = 18;

/** What the texts of drawn cells take, by column. For a moment, each cell below `root` is as wide as its content. */
export function neededWidths(
  root: HTMLElement,
  selector: string,
  nameOf: (cell: HTMLElement) => string,
): Map<string, number> {
  const widths = new Map<string, number>();
  root.classList.add("is-measured");
  for (const cell of root.querySelectorAll<HTMLElement>(selector)) {
    const content = cell.querySelector<HTMLElement>(".f-cell");
    const field = content?.querySelector<HTMLElement>(".f-cell__field");
    // Typed texts scroll within their field; typed amounts are to be seen whole.
    if (!content || (field && !cell.matches(".is-number"))) continue;
    const width = field
      ? field.offsetWidth + field.scrollWidth - field.clientWidth
      : content.getBoundingClientRect().width;
    const name = nameOf(cell);
    widths.set(name, Math.max(widths.get(name) ?? 0, Math.ceil(width) + CELL_PADDING));
  }
  root.classList.remove("is-measured");
  return widths;
}
