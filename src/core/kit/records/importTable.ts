import type { TableColumn, TableLine } from "@/core/fields/table";
import { parseCsvText, writeCsv } from "@/core/format/csv";
import { decodeText } from "@/core/format/encoding";
import type { OnceKey } from "@/core/services/once";

// Dialogs take the columns of any record.
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export type ImportColumn = TableColumn<any>;
export type ImportLine = TableLine<Record<string, unknown>>;

export interface LineError {
  /** Line of the file; nothing for an error of the whole file. */
  line?: number;
  message: string;
}

/** A batch of correct lines for the server. */
export interface ImportPart {
  /** CSV text with the known columns under their own captions. `lines` maps its lines to those of the file. */
  text: string;
  lines: readonly ImportLine[];
  /** Keys of the assigned columns. */
  keys: readonly string[];
  fileName: string;
  /** Idempotency key of this batch: sending it again after a lost answer imports nothing twice. */
  once: OnceKey;
  /** Dry run: validates everything and stores nothing. For dialogs with `can-check`. */
  validateOnly: boolean;
}

/** Result of a batch. Missing counts are 0; lines without a mention were created. */
export interface ImportAnswer {
  created?: number;
  updated?: number;
  /** Lines that existed already. */
  unchanged?: number;
  refused?: readonly LineError[];
}

const begins = (bytes: Uint8Array, ...mark: number[]) => mark.every((byte, index) => bytes[index] === byte);

/** Reads "workbooks" that are really web pages, as many programs write them: the rows of the longest table. */
function readPageRows(text: string): string[][] {
  const tables = [...new DOMParser().parseFromString(text, "text/html").querySelectorAll("table")];
  const longest = tables.sort((a, b) => b.rows.length - a.rows.length)[0];
  if (!longest) throw new Error("O arquivo não tem uma tabela. Salve a planilha como .xlsx ou .csv.");
  return [...longest.rows].map(({ cells }) =>
    [...cells].map(({ textContent }) => (textContent ?? "").replace(/\s+/g, " ").trim()),
  );
}

/** The rows of a workbook or CSV file, recognised by its content and not its name. */
export async function readFileRows(file: Blob): Promise<string[][]> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  if (begins(bytes, 0xd0, 0xcf, 0x11, 0xe0))
    throw new Error("Este formato do Excel é antigo. Salve a planilha como .xlsx ou .csv.");
  if (!begins(bytes, 0x50, 0x4b)) {
    const text = decodeText(bytes);
    return /^\s*<(!doctype|html|table|meta|head|style)\b/i.test(text.replace(/^\uFEFF/, ""))
      ? readPageRows(text)
      : parseCsvText(text);
  }
  const { readWorkbook } = await import("@/core/format/readWorkbook");
  return readWorkbook(bytes);
}

const LINES_IN_PART = 500;
const MOST_PARTS = 40;

/** Splits the lines into batches of some hundred. Lines with the same key stay together, wherever they are (the items of an order). */
export function partsOf(
  lines: readonly ImportLine[],
  keyOf?: (record: Record<string, unknown>) => unknown,
): ImportLine[][] {
  const size = Math.max(LINES_IN_PART, Math.ceil(lines.length / MOST_PARTS));
  const parts: ImportLine[][] = [];
  for (const group of Map.groupBy(lines, (line) => keyOf?.(line.record) || line).values()) {
    const part = parts.at(-1);
    if (part && part.length < size) part.push(...group);
    else parts.push(group);
  }
  return parts.map((part) => part.sort((a, b) => a.line - b.line));
}

/** CSV text of some lines, with empty lines before them to keep the numbering of the file. */
export function partText(
  lines: readonly ImportLine[],
  found: readonly (ImportColumn | undefined)[],
  cellsOf: (line: number) => readonly string[],
): string {
  const known = found.flatMap((column, at) => (column ? [{ column, at }] : []));
  const rows: string[][] = [known.map(({ column }) => column.caption)];
  for (const { line } of lines) {
    const cells = cellsOf(line);
    while (rows.length < line - 1) rows.push([]);
    rows.push(known.map(({ at }) => cells[at]?.trim() ?? ""));
  }
  return writeCsv(rows);
}

/** Reads a server's message on one line: "Linha 12 (Ana): Falta o nome." */
export function readRefusal(text: string): LineError {
  const [, line, name, message] = /^Linha (\d+)(?: \((.*?)\))?: (.*)$/s.exec(text) ?? [];
  return line ? { line: Number(line), message: name ? `${name}: ${message}` : message! } : { message: text };
}
