/**
 * Finds out whether points in a file's numbers separate thousands or decimals: people write "5.899" for thousands, other programs for a price
 * with three decimals. A single number may be ambiguous, all of them together hardly ever are.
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

/** The only meaning among those found; nothing if they contradict each other. */
function agreed(said: ReadonlySet<unknown>): PointMeaning | undefined {
  const [decimals, thousands] = [said.has("decimals"), said.has("thousands")];
  return decimals === thousands ? undefined : decimals ? "decimals" : "thousands";
}

interface SettledPoints {
  /** The rows, with numbers rewritten so that each can be parsed by itself. */
  rows: readonly (readonly string[])[];
  /** An ambiguous number, if the file does not settle it and the user has not chosen yet. */
  open?: string;
}

/** Decides for each column as a whole; an ambiguous one follows the others. `choice` is the user's answer for files that settle nothing. */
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
