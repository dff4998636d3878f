const DELIMITERS = [";", ",", "\t"];

function delimiterOf(text: string): string {
  const firstLine = text.split(/[\r\n]/, 1)[0];
  const pieces = DELIMITERS.map((delimiter) => firstLine.split(delimiter).length);
  return DELIMITERS[pieces.indexOf(Math.max(...pieces))];
}

/** Rows and cells of a CSV text as spreadsheets write it: with ";", "," or tabs, any line ending, quoted cells. */
export function parseCsvText(text?: string | null): string[][] {
  const source = (text ?? "").replace(/^\uFEFF/, "");
  const delimiter = delimiterOf(source);
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = "";
  let quoted = false;

  const endRow = () => {
    rows.push([...row, cell]);
    row = [];
    cell = "";
  };

  for (let i = 0; i < source.length; i++) {
    const character = source[i];
    if (quoted) {
      if (character !== '"') cell += character;
      else if (source[i + 1] === '"') cell += source[++i];
      else quoted = false;
    } else if (character === '"' && !cell && source.includes('"', i + 1)) {
      // A quote opens a quoted cell only at its beginning: the inches of 3/4" are text.
      quoted = true;
    } else if (character === delimiter) {
      row.push(cell);
      cell = "";
    } else if (character === "\n" || character === "\r") {
      if (character === "\r" && source[i + 1] === "\n") i++;
      endRow();
    } else {
      cell += character;
    }
  }
  if (cell || row.length) endRow();
  return rows;
}

export type Cell = string | number | undefined;

/** Puts a quote before texts that a spreadsheet would run as a formula. */
export const harmless = (text: string) => (/^[=+\-@\t\r]/.test(text) ? `'${text}` : text);

function csvCell(value: Cell): string {
  if (typeof value === "number") return String(value).replace(".", ",");
  const text = harmless(value ?? "");
  return /[;"\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

/** Writes CSV as Brazilian spreadsheets read it: with semicolons, decimal commas and a UTF-8 byte order mark. */
export const writeCsv = (lines: readonly (readonly Cell[])[]): string =>
  `\uFEFF${lines.map((line) => line.map(csvCell).join(";")).join("\r\n")}\r\n`;
