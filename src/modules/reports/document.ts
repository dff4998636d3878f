/** Layout and data become a document: all values in their places, and from it page, PDF and workbook. */
import { groupBy } from "../../core/format/lists.ts";
import { exchange, isForeign, LOCAL } from "../../core/money/currencies.ts";
import type { Align, Block, Layout, Page, Style, TableBlock } from "./shared/layout.ts";
import {
  currencyAt,
  fill,
  findFormat,
  isEmpty,
  LEFT_OUT,
  numberOf,
  onlyPlace,
  placesIn,
  readValue,
  spend,
  unitsOf,
  type Scope,
} from "./shared/values.ts";

/**
 * What a table shows in one place: the text is for reading, while the number is set just where one
 * could be read from the value.
 */
export interface Cell {
  text: string;
  /** The number behind the text, for workbooks. */
  number?: number;
  /** Of an amount that is not in reais. */
  currency?: string;
}

export interface Column {
  title: string;
  align: Align;
  /** Share of the table's width; all of them make 1. */
  width: number;
  decimals?: number;
  isMoney?: boolean;
}

/**
 * A table is a flat sequence of lines. Nested groups are told apart by their level, which starts
 * at 1, and a total's cells stand at the index of their column, undefined where nothing is summed.
 */
export type Line =
  | { kind: "row"; cells: Cell[] }
  | { kind: "group"; level: number; text: string; /** What the rows below have in common. */ name?: string }
  /** The label stands before the first sum. Level 0 is the end of the table. */
  | { kind: "total"; level: number; text: string; cells: (Cell | undefined)[] };

export interface Chart {
  type: "bar" | "line" | "pie";
  title: string;
  entries: { label: string; value: number }[];
  format?: string;
}

/**
 * A block with its values filled in. Groups and columns hold further nodes, so whoever writes a
 * document has to descend into them.
 */
export type Node = { style: Style } & (
  | { kind: "text"; text: string; label?: string }
  | { kind: "group"; nodes: Node[] }
  | { kind: "columns"; cells: { width: number; nodes: Node[] }[] }
  | { kind: "table"; columns: Column[]; lines: Line[]; ruled: boolean }
  | { kind: "image"; source: string; width?: number; height?: number }
  | { kind: "code"; type: "qrcode" | "barcode"; value: string; width?: number; height?: number }
  | { kind: "line"; dashed: boolean }
  | { kind: "pageBreak" }
  | { kind: "card"; title: string; value: string }
  | { kind: "chart"; chart: Chart; width?: number; height?: number }
);

export interface PrintDocument {
  title: string;
  page: Page;
  header: Node[];
  content: Node[];
  footer: Node[];
}

/** What a layout is filled with. Module data may stand in `data` or beside it. */
export function openData(data: unknown): Scope {
  // A bare list is put under "data", so that layouts can name it, and missing data become an empty
  // object.
  const root = { value: Array.isArray(data) ? { data } : (data ?? {}) };
  const inner = (root.value as Record<string, unknown>).data;
  const isRecord = typeof inner === "object" && inner !== null && !Array.isArray(inner);
  // A record under "data" becomes the inner value, with the whole object behind it: { data: {
  // numero: 7 }, org } lets "{numero}" and "{org.name}" both be found. A list under "data" stays
  // where it is.
  return isRecord ? { value: inner, outer: root } : root;
}

/**
 * Header, content and footer are filled from the same scope. A title passed in wins over one in
 * the data.
 */
export function buildDocument(layout: Layout, data: unknown, title = ""): PrintDocument {
  const scope = openData(data);
  const write = (blocks: Block[] = []) => blocks.flatMap((block) => writeBlock(block, scope));
  return {
    title: title || fill("{title}", scope),
    page: layout.page ?? {},
    header: write(layout.header),
    content: write(layout.content),
    footer: write(layout.footer),
  };
}

function styleOf({ bold, italic, size, align, color, space, box }: Block): Style {
  // Only hexadecimal colours of three or six digits pass; other text is dropped, so a layout
  // cannot put further style rules into the output through this member.
  const isColor = color && /^#([\da-f]{3}|[\da-f]{6})$/i.test(color);
  return {
    bold,
    italic,
    size: Number(size) || undefined,
    align,
    color: isColor ? color : undefined,
    space: Number(space) || undefined,
    box,
  };
}

/**
 * A single value counts as a list of one, and an empty one as no entries. The number of entries is
 * reported to spend before anything is written for them.
 */
function listAt(path: string, scope: Scope): unknown[] {
  const value = readValue(path, scope);
  const entries = Array.isArray(value) ? value : isEmpty(value) ? [] : [value];
  spend(entries.length);
  return entries;
}

/** Drawing one takes as long as many texts. */
const CODE = 200;

/**
 * Turns one block into any number of nodes: none when its condition is empty, several for a
 * repetition. The first member found decides what it is, and a block that is nothing else is text.
 */
function writeBlock(block: Block, scope: Scope): Node[] {
  if (block.when && isEmpty(readValue(block.when, scope))) return [];
  const style = styleOf(block);
  const { width, height } = block;
  const inside = (blocks: Block[], place = scope) => blocks.flatMap((item) => writeBlock(item, place));
  // Has to come before the test for content, because a repetition keeps its blocks there. Each
  // entry becomes a scope of its own with the surrounding one behind it, and positions count from
  // 1.
  if (block.each) {
    const nodes = listAt(block.each, scope).flatMap((value, index) =>
      inside(block.content ?? [], { value, outer: scope, position: index + 1 }),
    );
    // Without a box or spacing the nodes join their neighbours directly; a group is made only when
    // there is a style to hold.
    return style.box || style.space ? [{ kind: "group", nodes, style }] : nodes;
  }
  if (block.table) return [writeTable(block.table, scope, style)];
  if (block.columns) {
    // A column whose condition fails is removed before its cell is made, since an empty cell would
    // still take up its share of the width. The width is then cleared for the block inside: there
    // it would be read as the size of an image or code, not as a share.
    const cells = block.columns
      .filter(({ when }) => !when || !isEmpty(readValue(when, scope)))
      .map((column) => ({
        width: Number(column.width) || 1,
        nodes: writeBlock({ ...column, width: undefined }, scope),
      }));
    return [{ kind: "columns", cells, style }];
  }
  if (block.content) return [{ kind: "group", nodes: inside(block.content), style }];
  // Tested against undefined, so an image whose source is or becomes empty draws nothing instead
  // of falling through to an empty text.
  if (block.image !== undefined) {
    const source = fill(block.image, scope);
    return source ? [{ kind: "image", source, width, height, style }] : [];
  }
  for (const type of ["qrcode", "barcode"] as const) {
    const value = block[type] === undefined ? "" : fill(block[type], scope);
    if (value) spend(CODE);
    // An empty value gives no code at all, and the cost of drawing is counted only when there is
    // something to draw.
    if (block[type] !== undefined) return value ? [{ kind: "code", type, value, width, height, style }] : [];
  }
  if (block.line) return [{ kind: "line", dashed: block.line === "dashed", style }];
  if (block.pageBreak) return [{ kind: "pageBreak", style }];
  if (block.card)
    return [{ kind: "card", title: fill(block.card.title, scope), value: fill(block.card.value, scope), style }];
  if (block.chart) {
    const { type = "bar", title = "", rows, label, limit = 12 } = block.chart;
    // "valorTotal|moeda" says how the sums are written.
    const [value = "", format] = block.chart.value.split("|");
    const entries = chartEntries(listAt(rows, scope), { label, value, limit, scope });
    // Time and other steps keep their order; shares read best by size.
    const sorted =
      type === "line"
        ? entries
        : entries.toSorted((a, b) => Number(a.label === OTHERS) - Number(b.label === OTHERS) || b.value - a.value);
    return [
      { kind: "chart", chart: { type, title: fill(title, scope), entries: sorted, format }, width, height, style },
    ];
  }
  return [{ kind: "text", text: fill(block.text ?? "", scope), label: block.label && fill(block.label, scope), style }];
}

interface ChartValues {
  label: string;
  value: string;
  limit: number;
  scope: Scope;
}

const OTHERS = "Outros";

/**
 * Adds up one value by label. The sums are kept in whole ten-thousandths, so that ten times 0.1
 * gives 10000 units and exactly 1 in the end.
 */
function chartEntries(rows: unknown[], { label, value, limit, scope }: ChartValues): Chart["entries"] {
  const sums = new Map<string, number>();
  // "#" counts the entries.
  for (const row of value === "#" ? rows : countedOf(rows, (record) => record)) {
    const place = { value: row, outer: scope, position: 1 };
    // The label may be a bare path or a text with places: "nome" is read as "{nome}".
    const name = fill(/\{/.test(label) ? label : `{${label}}`, place) || "Não informado";
    // What cannot be read as a number adds 0, but its label still appears.
    const amount = value === "#" ? 1 : (numberOf(readValue(value, place)) ?? 0);
    sums.set(name, (sums.get(name) ?? 0) + unitsOf(amount, 4));
  }
  const entries = [...sums].map(([name, sum]) => ({ label: name, value: sum / 10_000 }));
  if (entries.length <= limit) return entries;
  // One entry is given up for the rest, so the limit holds for the whole chart: of 15 labels with
  // a limit of 12, the 11 largest stay and 4 are added together.
  const bySize = entries.toSorted((a, b) => b.value - a.value);
  const others = bySize.slice(limit - 1).reduce((sum, entry) => sum + unitsOf(entry.value, 4), 0) / 10_000;
  return [...bySize.slice(0, limit - 1), { label: OTHERS, value: others }];
}

/**
 * Gives the reason for leaving a record out as a list of one, or an empty list, so that callers
 * can test its length or join the lists of many records.
 */
const leftOut = (record: unknown): string[] => {
  const kind = (record as Record<string, unknown> | undefined)?.[LEFT_OUT];
  return typeof kind === "string" ? [kind] : [];
};

/** What sums count: no cancelled records, unless there are no others, which is what somebody has asked for then. */
function countedOf<T>(rows: readonly T[], recordOf: (row: T) => unknown): Set<T> {
  // With one cancelled and one valid record the valid one counts; with two cancelled ones both do.
  // The set holds the rows themselves, so later lookups need the same objects.
  const counted = rows.filter((row) => !leftOut(recordOf(row)).length);
  return new Set(counted.length ? counted : rows);
}

/** A column with what its cells and sums need. */
interface Reader extends Column {
  read: (scope: Scope) => Cell;
  sum?: { path: string; write: (value: number, currency?: string) => string };
}

/**
 * Prepares a column once, so that its format and places are not worked out again for each row. A
 * value that mixes text and places, such as "Nº {numero}", has no single place of its own; its
 * first place then supplies the format and the path for sums.
 */
function readerOf({ title = "", value, align, total }: TableBlock["columns"][number], scope: Scope): Reader {
  const whole = onlyPlace(value);
  const place = whole ?? placesIn(value)[0];
  const format = place?.format ? findFormat(place.format) : undefined;
  const { decimals, isMoney } = format ?? {};
  // Without a format, what has as many decimals as money and quantities is added up exactly too.
  const write = (sum: number, currency?: string) => (format ?? findFormat("quantidade")!).write(sum, currency);
  return {
    title: fill(title, scope),
    align: align ?? (decimals === undefined && !total ? "left" : "right"),
    width: 0,
    decimals: decimals ?? (total ? 4 : undefined),
    isMoney,
    read: (row) => {
      // The text comes from the full value, the number from its single place. They part here
      // because a workbook needs the number without its format.
      const text = fill(value, row);
      const found = whole && readValue(whole.path, row);
      // The number of a document is one as well: a spreadsheet sorts by it.
      if (decimals === undefined)
        return whole && !whole.format && typeof found === "number" ? { text, number: found } : { text };
      const number = numberOf(found);
      if (number === undefined) return { text };
      const currency = isMoney ? currencyAt(whole!.path, row) : "";
      // Rounded to the decimals of the format, so the workbook holds what the paper shows: 0.285
      // as money becomes 29 units and then 0.29.
      const cell = { text, number: unitsOf(number, decimals) / 10 ** decimals };
      return isForeign(currency) ? { ...cell, currency } : cell;
    },
    sum: total && place ? { path: place.path, write } : undefined,
  };
}

interface Entry {
  scope: Scope;
  cells: Cell[];
}

/**
 * Reads the cells first, then writes rows, groups and totals as one sequence of lines, and settles
 * the widths last, because they depend on the texts.
 */
function writeTable(table: TableBlock, scope: Scope, style: Style): Node {
  const readers = table.columns.map((column) => readerOf(column, scope));
  const entries = listAt(table.rows, scope).map((value, index): Entry => {
    const row = { value, outer: scope, position: index + 1 };
    return { scope: row, cells: readers.map(({ read }) => read(row)) };
  });
  // Decided once for the whole table, not within each group. A group with nothing but cancelled
  // rows therefore comes to zero while other groups have valid ones.
  const counted = countedOf(entries, ({ scope: row }) => row.value);
  // The distinct reasons of the rows that do not count. If all rows are left out they all count
  // after all, and this stays empty.
  const kinds = [...new Set(entries.flatMap((entry) => (counted.has(entry) ? [] : leftOut(entry.scope.value))))];
  const lines: Line[] = [];
  const hasSums = readers.some(({ sum }) => sum);
  // Works on the rows given to it but adds just those that count; without a summed column it
  // writes nothing.
  const total = (rows: Entry[], level: number, text: string) => {
    if (!hasSums) return;
    const own = rows.filter((row) => counted.has(row));
    lines.push({ kind: "total", level, text, cells: readers.map((reader) => sumOf(reader, own)) });
  };
  // Takes the first group path and hands the others down, one level deeper each time. When none is
  // left, the rows themselves are written.
  const writeRows = (rows: Entry[], [group, ...further]: string[], level: number) => {
    if (!group) {
      for (const { cells } of rows) lines.push({ kind: "row", cells });
      return;
    }
    // The heading comes first, then the inner groups or rows, then the total. The count moves to
    // the heading when there is no total line to carry it.
    for (const [name, members] of groupRows(rows, group)) {
      lines.push({
        kind: "group",
        level,
        name,
        text: hasSums ? name : `${name} (${members.length.toLocaleString("pt-BR")})`,
      });
      writeRows(members, further, level + 1);
      total(members, level, `Total de ${name} (${members.length.toLocaleString("pt-BR")})`);
    }
  };
  writeRows(entries, table.groups ?? [], 1);
  if (entries.length) total(entries, 0, kinds.length ? `Total, sem ${kinds.join(" e ")}` : "Total");
  else lines.push({ kind: "group", level: 1, text: table.empty ?? "Nenhum registro encontrado." });
  return { kind: "table", columns: withWidths(readers, table, entries), lines, ruled: table.lines !== false, style };
}

/**
 * Adds up what stands on the paper: each value rounded as it is shown, in whole units of its last decimal. Amounts in
 * several currencies come to reais by their own rates; those without one stand behind them.
 */
function sumOf({ sum, decimals = 4, isMoney }: Reader, rows: Entry[]): Cell | undefined {
  // Columns that are not summed give undefined, which keeps the cells in line with the columns.
  if (!sum) return undefined;
  spend(rows.length / 8);
  const amounts = rows.map(({ scope }) => ({
    units: unitsOf(numberOf(readValue(sum.path, scope)) ?? 0, decimals),
    currency: (isMoney && currencyAt(sum.path, scope)) || LOCAL,
    rate: isMoney ? numberOf(readValue("cotacaoMoeda", scope)) : undefined,
  }));
  // Rates matter only when currencies meet. Dollars alone are added as dollars, even if each
  // record has a rate.
  const isMixed = new Set(amounts.map(({ currency }) => currency)).size > 1;
  const sums = new Map<string, number>();
  for (const { units, currency, rate } of amounts) {
    // A foreign amount with a rate goes into the sum in reais. Without one, or with a rate of 0,
    // it keeps a sum of its own currency.
    const isExchanged = isMixed && isForeign(currency) && rate;
    const into = isExchanged ? LOCAL : currency;
    sums.set(into, (sums.get(into) ?? 0) + (isExchanged ? exchange(units, rate, 1) : units));
  }
  // No counted rows still give a written zero, in reais.
  if (!sums.size) sums.set(LOCAL, 0);
  // Reais come first, then the foreign sums in the order in which they appeared.
  const totals = [...sums].toSorted(([a], [b]) => Number(isForeign(a)) - Number(isForeign(b)));
  const [currency, units] = totals[0]!;
  const text = totals.map(([own, total]) => sum.write(total / 10 ** decimals, own)).join(" + ");
  // A sum in several currencies is no single number, so a workbook gets just the text, such as "R$
  // 8.244,56 + $ 10,00".
  const cell = { text, number: totals.length > 1 ? undefined : units / 10 ** decimals };
  return isForeign(currency) ? { ...cell, currency } : cell;
}

/**
 * Numbers inside texts are compared by value, so "2" comes before "10", and neither case nor
 * accents affect the order.
 */
const collator = new Intl.Collator("pt-BR", { numeric: true, sensitivity: "base" });

/** The rows by the value at a path, in the order of these values; within each group they stay as they came. */
function groupRows(rows: Entry[], group: string): [string, Entry[]][] {
  // A group may be a bare path or a text with places and formats.
  const text = /\{/.test(group) ? group : `{${group}}`;
  const found = groupBy(rows, ({ scope }) => fill(text, scope) || "Não informado");
  const path = placesIn(text)[0]?.path ?? ".";
  // Groups are formed by the written text but ordered by the raw value of their first row: dates
  // shown as 31/01/2026 still follow their ISO order. A missing value gets a very high character,
  // which puts its group at the end.
  const keyOf = ([, members]: [string, Entry[]]) => String(readValue(path, members[0]!.scope) ?? "\uffff");
  return [...found].sort((a, b) => collator.compare(keyOf(a), keyOf(b)));
}

/** Shares as given, or by the length of the texts. */
function withWidths(readers: Reader[], table: TableBlock, entries: Entry[]): Column[] {
  // The first 200 rows are enough for an estimate and keep the cost of sorting small in long
  // tables.
  const sample = entries.slice(0, 200);
  const sizes = readers.map(({ title }, index) => {
    // A given width is taken as it is and weighed against the estimated ones, so both are measured
    // on the same scale.
    const given = Number(table.columns[index]!.width);
    if (given > 0) return given;
    // Takes the length at nine tenths of the sorted ones: of 100 texts, the 91st. An empty table
    // leaves 0, and the title decides.
    const lengths = sample.map(({ cells }) => cells[index]!.text.length).sort((a, b) => a - b);
    // One long name must not take the room of all others.
    const usual = lengths[Math.floor(lengths.length * 0.9)] ?? 0;
    // Lengths are kept between 3 and 40, with 2 added for the space between columns. A usual
    // length of 12 under the title "Cliente" gives 14.
    return Math.min(Math.max(usual, title.length, 3), 40) + 2;
  });
  const sum = sizes.reduce((whole, size) => whole + size, 0);
  // Dividing by the sum makes shares of the sizes: 14 and 10 become 14/24 and 10/24. The functions
  // of the readers are left behind, so the document holds plain data.
  return readers.map(({ title, align, decimals, isMoney }, index) => ({
    title,
    align,
    decimals,
    isMoney,
    width: sizes[index]! / sum,
  }));
}
