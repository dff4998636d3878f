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
    } else if (character === '"') {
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
