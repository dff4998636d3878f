/**
 * What a point stands for in the numbers of a file. People part thousands with it; other programs write "5.899" for a price of
 * three decimals. One such number tells nothing, all of them together nearly always do.
 */
import type { TableColumn } from "./table.ts";

export type PointMeaning = "decimals" | "thousands";

function meaningIn(text: string): PointMeaning | "open" | undefined {
  const body = text.replace(/[^\d.,]/g, "");
  const [point, comma] = [body.lastIndexOf("."), body.lastIndexOf(",")];
  if (comma >= 0) return point > comma ? "decimals" : "thousands";
  if (point < 0) return undefined;
  if (body.indexOf(".") !== point) return "thousands";
  return /^[1-9]\d{0,2}\.\d{3}$/.test(body) ? "open" : "decimals";
}

/** The one meaning that all who say anything agree on. */
function agreed(said: ReadonlySet<unknown>): PointMeaning | undefined {
  const [decimals, thousands] = [said.has("decimals"), said.has("thousands")];
  return decimals === thousands ? undefined : decimals ? "decimals" : "thousands";
}

interface SettledPoints {
  /** The rows with numbers that can be read one by one. */
  rows: readonly (readonly string[])[];
  /** A number of which nothing in the file says what it means, and nobody has said so yet. */
  open?: string;
}

/** Each column is read as a whole, and one that says nothing like the others. `choice` is for files that say nothing at all. */
export function settlePoints<Row extends object>(
  rows: readonly (readonly string[])[],
  found: readonly (TableColumn<Row> | undefined)[],
  choice?: PointMeaning,
): SettledPoints {
  const columns = found.flatMap((column, at) =>
    column?.isNumber ? [{ at, said: new Set(rows.map((row) => meaningIn(row[at] ?? ""))) }] : [],
  );
  const unclear = columns.filter(({ said }) => said.has("open"));
  if (!unclear.length) return { rows };
  const all = agreed(new Set(columns.flatMap(({ said }) => [...said]))) ?? choice;
  const meanings = new Map(
    unclear.map(({ at, said }) => [at, said.has("decimals") || said.has("thousands") ? agreed(said) : all]),
  );
  const isOpen = (text: string) => meaningIn(text) === "open";
  const missing = unclear.find(({ at, said }) => !meanings.get(at) && !said.has("decimals"));
  return {
    rows: rows.map((row) =>
      row.map((text, at) =>
        meanings.get(at) && isOpen(text) ? text.replace(".", meanings.get(at) === "decimals" ? "," : "") : text,
      ),
    ),
    open:
      missing &&
      rows
        .map((row) => row[missing.at] ?? "")
        .find(isOpen)
        ?.trim(),
  };
}
