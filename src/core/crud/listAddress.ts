/*
 * Turns a list's search text, filters and sort order into query parameters and back.
 * `withListAddress` writes each filter through `entryText`, and `readListAddress` hands the same
 * text to `readEntry`, which tells the kind of filter from its form alone. A change to one side
 * therefore needs the matching change on the other. Parameters that `isOwn` does not claim belong
 * to the rest of the page and are kept.
 */
import type { LocationQuery } from "vue-router";
import type { FilterEntry, FilterOption } from "@/core/filters/entries";
import type { GridSort } from "@/core/kit/grid/types";

/** The search text, filters and sort order of a list, as its address holds them. */
interface ListAddress {
  main: string;
  filters: FilterEntry[];
  sort?: GridSort;
}

const MAIN = "busca";
const SORT = "ordem";
const FIELD = "f.";

const isOwn = (name: string) => name === MAIN || name === SORT || name.startsWith(FIELD);
/**
 * Escapes the marks that `readEntry` splits on, and `%` itself, so that decoding restores the
 * value: `a..b~` becomes `a%2E%2Eb%7E` and can't pass for a range.
 */
const escape = (text: string) =>
  text.replace(/[%,:~.]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`);
const option = ({ value, label }: FilterOption) =>
  escape(value) + (label && label !== value ? `:${escape(label)}` : "");

/** "@preset", "from..to", "~text", or options as "value:caption,value:caption". */
function entryText({ datePreset, from, to, min, max, text, values = [] }: FilterEntry): string {
  if (datePreset) return `@${datePreset}`;
  if (from || to) return `${from ?? ""}..${to ?? ""}`;
  // Compares with null because 0 is a real bound: a `min` of 0 without `max` gives `0..`.
  if (min != null || max != null) return `${min ?? ""}..${max ?? ""}`;
  return text ? `~${text}` : values.map(option).join(",");
}

function readOption(text: string): FilterOption {
  const [value, label] = text.split(":").map(decodeURIComponent);
  return label ? { value, label } : { value };
}

function readEntry(field: string, text: string): FilterEntry {
  if (text.startsWith("@")) return { field, datePreset: text.slice(1) };
  if (text.startsWith("~")) return { field, text: text.slice(1) };
  const bounds = text.split("..");
  if (bounds.length !== 2) return { field, values: text.split(",").map(readOption) };
  const [lower, upper] = bounds;
  // Either side may be empty, so the one that is there decides between dates and numbers.
  const isDate = /^\d{4}-\d{2}-\d{2}/.test(lower || upper);
  // An empty side means no bound; `Number("")` would make it 0.
  const read = (bound: string) => (bound === "" ? undefined : isDate ? bound : Number(bound));
  return (
    isDate ? { field, from: read(lower), to: read(upper) } : { field, min: read(lower), max: read(upper) }
  ) as FilterEntry;
}

/** The query with this list's filter; other parameters stay. */
export function withListAddress(query: LocationQuery, { main, filters, sort }: ListAddress): LocationQuery {
  // Own parameters are dropped first, so a filter that was cleared does not linger. An empty
  // `main` or a missing `sort` spreads to nothing.
  return {
    ...Object.fromEntries(Object.entries(query).filter(([name]) => !isOwn(name))),
    ...(main && { [MAIN]: main }),
    ...Object.fromEntries(filters.map((entry) => [FIELD + entry.field, entryText(entry)])),
    ...(sort && { [SORT]: (sort.direction === "DESC" ? "-" : "") + sort.field }),
  };
}

/** The filter in a query; nothing if there is none, or if it is malformed. */
export function readListAddress(query: LocationQuery): ListAddress | undefined {
  // A parameter that is repeated or has no value arrives as an array or null, and is ignored.
  const own = Object.entries(query).filter(
    (entry): entry is [string, string] => isOwn(entry[0]) && typeof entry[1] === "string",
  );
  if (own.length === 0) return undefined;
  try {
    const { [MAIN]: main = "", [SORT]: order = "", ...fields } = Object.fromEntries(own);
    return {
      main,
      filters: Object.entries(fields).map(([name, text]) => readEntry(name.slice(FIELD.length), text)),
      sort: order ? { field: order.replace(/^-/, ""), direction: order.startsWith("-") ? "DESC" : "ASC" } : undefined,
    };
  } catch {
    return undefined;
  }
}
