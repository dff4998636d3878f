/** A document as a workbook or as CSV: the same lines and figures as on paper. */
import { writeCsv } from "../../../core/format/csv.ts";
import { type SheetCell, type SheetLine, writeSheet } from "../../../core/format/workbook.ts";
import { LOCAL } from "../../../core/money/currencies.ts";
import type { Line, Node, PrintDocument } from "../document.ts";

type Table = Node & { kind: "table" };

const heading = (text: string): SheetLine => ({ cells: [{ text }], bold: true });

function tableLine(line: Line, { columns }: Table): SheetLine {
  if (line.kind === "group") return heading(line.text);
  const cells = line.cells.map((cell, index): SheetCell => {
    const { decimals, isMoney } = columns[index]!;
    // Quantities have as many decimals as they need.
    return {
      text: cell?.text,
      number: cell?.number,
      decimals: decimals === 4 ? undefined : decimals,
      isMoney: isMoney && !cell?.currency,
    };
  });
  if (line.kind === "total" && !cells[0]!.text) cells[0] = { text: line.text };
  return { cells, bold: line.kind === "total" };
}

/** On paper each amount has its sign; where a file has numbers alone, a column names what they are in. */
function withCurrencies(table: Table): Table {
  const currencyOf = (line: Line) => line.kind !== "group" && line.cells.find((cell) => cell?.currency)?.currency;
  if (!table.lines.some(currencyOf)) return table;
  const lines = table.lines.map((line): Line => {
    if (line.kind === "group") return line;
    const text = currencyOf(line) || (line.kind === "row" ? LOCAL : "");
    return { ...line, cells: [...line.cells, { text }] } as Line;
  });
  return { ...table, columns: [...table.columns, { title: "Moeda", align: "left", width: 0 }], lines };
}

function tableLines(table: Table): SheetLine[] {
  const titles = table.columns.map(({ title }) => ({ text: title }));
  const head = titles.some(({ text }) => text) ? [{ cells: titles, bold: true }] : [];
  return [...head, ...table.lines.map((line) => tableLine(line, table))];
}

/** Columns stand side by side: their first texts in one line, the second ones in the next. */
function sideBySide(columns: SheetLine[][]): SheetLine[] {
  const height = Math.max(...columns.map((lines) => lines.length), 0);
  return Array.from({ length: height }, (_, index) => ({
    cells: columns.flatMap((lines) => lines[index]?.cells ?? [{}]),
    bold: columns.some((lines) => lines[index]?.bold),
  }));
}

function linesOf(node: Node): SheetLine[] {
  switch (node.kind) {
    case "text":
      return node.text
        ? [{ cells: [{ text: node.label ? `${node.label}: ${node.text}` : node.text }], bold: node.style.bold }]
        : [];
    case "group":
      return node.nodes.flatMap(linesOf);
    case "columns":
      return sideBySide(node.cells.map(({ nodes }) => nodes.flatMap(linesOf)));
    case "table":
      return tableLines(withCurrencies(node));
    case "card":
      return [{ cells: [{ text: node.title }, { text: node.value }] }];
    case "chart":
      return [
        heading(node.chart.title),
        ...node.chart.entries.map(({ label, value }) => ({ cells: [{ text: label }, { number: value }] })),
      ];
    case "code":
      return [{ cells: [{ text: node.value }] }];
    default:
      return [];
  }
}

/** Side by side, the texts of the head would widen the columns of the table below. */
function headOf(node: Node): SheetLine[] {
  if (node.kind === "columns") return node.cells.flatMap(({ nodes }) => nodes.flatMap(headOf));
  return node.kind === "group" ? node.nodes.flatMap(headOf) : linesOf(node);
}

export function writeWorkbook({ title, header, content }: PrintDocument): Uint8Array<ArrayBuffer> {
  return writeSheet({ name: title, lines: [...header.flatMap(headOf), ...content.flatMap(linesOf)] });
}

const tablesIn = (nodes: readonly Node[]): Table[] =>
  nodes.flatMap((node) => {
    if (node.kind === "table") return [node];
    if (node.kind === "group") return tablesIn(node.nodes);
    return node.kind === "columns" ? node.cells.flatMap((cell) => tablesIn(cell.nodes)) : [];
  });

/** The bare rows, each with the names of its groups in front: nothing above it tells whose it is. */
function bareRows(given: Table): SheetLine[] {
  const table = withCurrencies(given);
  const levels = Math.max(
    0,
    ...table.lines.map((line) => (line.kind === "group" && line.name !== undefined ? line.level : 0)),
  );
  const [head, ...rest] = tableLines({ ...table, lines: table.lines.filter(({ kind }) => kind === "row") });
  if (!head || !levels) return head ? [head, ...rest] : [];
  const titles = Array.from({ length: levels }, (_, index) => ({
    text: levels === 1 ? "Grupo" : `Grupo ${index + 1}`,
  }));
  const names: string[] = [];
  const rows = table.lines.flatMap((line) => {
    if (line.kind === "group") names[line.level - 1] = line.name ?? "";
    return line.kind === "row"
      ? [{ cells: [...names.slice(0, levels).map((text) => ({ text })), ...tableLine(line, table).cells] }]
      : [];
  });
  return table.columns.some(({ title }) => title) ? [{ ...head, cells: [...titles, ...head.cells] }, ...rows] : rows;
}

/** Other programs read it: the rows of the tables. A document without a table hands over its lines. */
export function writeTables({ content }: PrintDocument): string {
  const tables = tablesIn(content);
  const rows = tables.flatMap(bareRows);
  const lines = tables.length ? rows : content.flatMap(linesOf);
  return writeCsv(lines.map(({ cells }) => cells.map(({ text, number }) => number ?? text)));
}
