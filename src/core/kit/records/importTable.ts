import { toDayText } from "@/core/format/dates";
import { plainText } from "../fields/options";
import { readDate } from "../fields/typedDate";
import { readNumber } from "../fields/typedNumber";

/** A member that the imported rows can fill. */
export interface ImportField {
  name: string;
  caption: string;
  required?: boolean;
  type?: "text" | "number" | "date" | "boolean";
  /** Other captions under which files bring it. */
  aliases?: readonly string[];
}

export interface LineError {
  /** Line of the file; the captions are line 1. */
  line: number;
  message: string;
}

export interface ImportedRow {
  line: number;
  record: Record<string, unknown>;
}

/** The text of a file: UTF-8, or the encoding in which older spreadsheets save. */
export async function readText(file: Blob): Promise<string> {
  const bytes = await file.arrayBuffer();
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}

/** Column of each field, found by its caption; -1 where the file has none. */
export function matchColumns(fields: readonly ImportField[], captions: readonly string[]): Record<string, number> {
  const plain = captions.map(plainText);
  return Object.fromEntries(
    fields.map(({ name, caption, aliases = [] }) => {
      const known = [caption, name, ...aliases].map(plainText);
      return [name, plain.findIndex((text) => text !== "" && known.includes(text))];
    }),
  );
}

function convert(text: string, { type, caption }: ImportField): { value: unknown } | { problem: string } {
  switch (type) {
    case "number": {
      const value = readNumber(text);
      return value === null ? { problem: `${caption}: “${text}” não é um número` } : { value };
    }
    case "date":
      return readDate(text) ? { value: toDayText(readDate(text)) } : { problem: `${caption}: “${text}” não é uma data` };
    case "boolean":
      return { value: ["sim", "s", "1", "true", "x"].includes(plainText(text)) };
    default:
      return { value: text };
  }
}

/** The rows below the captions as records; a line with an error is named and left out. */
export function readRows(
  fields: readonly ImportField[],
  lines: readonly (readonly string[])[],
  columns: Readonly<Record<string, number>>,
): { rows: ImportedRow[]; errors: LineError[] } {
  const rows: ImportedRow[] = [];
  const errors: LineError[] = [];
  lines.forEach((cells, index) => {
    if (index === 0 || cells.every((cell) => !cell.trim())) return;
    const record: Record<string, unknown> = {};
    const problems: string[] = [];
    for (const field of fields) {
      const text = cells[columns[field.name] ?? -1]?.trim() ?? "";
      if (text) {
        const result = convert(text, field);
        if ("problem" in result) problems.push(result.problem);
        else record[field.name] = result.value;
      } else if (field.required) {
        problems.push(`Falta preencher ${field.caption}`);
      }
    }
    if (problems.length) errors.push({ line: index + 1, message: problems.join("; ") });
    else rows.push({ line: index + 1, record });
  });
  return { rows, errors };
}
