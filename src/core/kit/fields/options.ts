import { fold } from "../../format/text.ts";

/** An entry of a drop-down list. */
export interface ListOption<Item = unknown> {
  value: unknown;
  text: string;
  item: Item;
  group?: string;
}

export type MemberExpr = string | ((item: never) => unknown);

const isObject = (item: unknown): item is Record<string, unknown> => typeof item === "object" && item !== null;

/** Value of a member, by a dotted name or a function; "this" is the item itself. */
export function memberOf(item: unknown, expr: MemberExpr): unknown {
  if (typeof expr === "function") return expr(item as never);
  if (expr === "this") return item;
  return expr.split(".").reduce<unknown>((value, key) => (isObject(value) ? value[key] : undefined), item);
}

const TEXT_MEMBERS = ["text", "caption", "label", "name", "nome"];

function optionOf(item: unknown, valueExpr?: MemberExpr, displayExpr?: MemberExpr, group?: string): ListOption {
  if (!isObject(item)) return { value: item, text: String(item ?? ""), item, group };
  const text = displayExpr
    ? memberOf(item, displayExpr)
    : TEXT_MEMBERS.map((key) => item[key]).find((value) => value != null);
  const value = memberOf(item, valueExpr ?? "value");
  return { value, text: String(text ?? value ?? ""), item, group };
}

/** The entries of a list; grouped lists come as {key, items}. */
export function toOptions(
  items: readonly unknown[] | null | undefined,
  { valueExpr, displayExpr, grouped }: { valueExpr?: MemberExpr; displayExpr?: MemberExpr; grouped?: boolean } = {},
): ListOption[] {
  if (!grouped) return (items ?? []).map((item) => optionOf(item, valueExpr, displayExpr));
  return (items ?? []).flatMap((entry) => {
    const { key, items: members } = entry as { key: string; items?: unknown[] };
    return (members ?? []).map((item) => optionOf(item, valueExpr, displayExpr, key));
  });
}

/** Normalises a text for searching: lower case, without accents. */
export const plainText = (text: string) => fold(text).trim();

/** The entries that contain all typed words; those that begin with the text come first. */
export function searchOptions<Option extends { text: string; group?: string }>(
  options: Option[],
  typed: string,
): Option[] {
  const wanted = plainText(typed);
  if (!wanted) return options;
  const words = wanted.split(/\s+/);
  const found = options
    .map((option) => ({ option, text: plainText(option.text) }))
    .filter(({ text }) => words.every((word) => text.includes(word)));
  // Grouped lists keep their order, so that each heading appears once.
  if (options[0]?.group !== undefined) return found.map(({ option }) => option);
  // Exact matches come first, because Enter takes the first entry: "P" must choose "P", not "PP".
  const rank = (text: string) => (text === wanted ? 0 : text.startsWith(wanted) ? 1 : 2);
  return found.toSorted((a, b) => rank(a.text) - rank(b.text)).map(({ option }) => option);
}

/** Compares values; ids may be texts or numbers. */
export function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (a == null || b == null || isObject(a) || isObject(b)) return false;
  return String(a) === String(b);
}

// Limit of drawn entries: in longer lists people search.
const DRAWN = 200;

/** The entries to draw: the first ones, and the chosen one wherever it is. */
export function drawnOptions<Option>(options: Option[], isChosen: (option: Option) => boolean): Option[] {
  return options.length > DRAWN ? [...options.slice(0, DRAWN), ...options.slice(DRAWN).filter(isChosen)] : options;
}
