/** A tag as coloured pickers and records hold it. */
export interface TagEntry {
  value: string;
  color: string;
}

/** What callers may give: a text, or an object with its text in `value` or `text`. */
export type TagSource = string | { value?: string; text?: string; color?: string };

export interface OfferedTag {
  name?: string;
  color?: string;
}

export const DEFAULT_TAG_COLOR = "#64748b";

export const isColor = (text: string | undefined): text is string =>
  /^#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(text ?? "");

export const textOf = (source: TagSource): string =>
  (typeof source === "string" ? source : source.value || source.text || "").trim();

const keyOf = (source: TagSource) => textOf(source).toLowerCase();
const colorOf = (source: TagSource | undefined) => (typeof source === "object" ? source.color : undefined);

/** Removes duplicates, ignoring case, and empty entries. */
function unique(sources: TagSource[]): TagSource[] {
  const seen = new Set<string>();
  return sources.filter((source) => {
    const key = keyOf(source);
    if (!key || seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

const asSources = (tags: OfferedTag[]): TagSource[] => tags.map(({ name, color }) => ({ value: name, color }));

/** Sources of a picker's entries, and of colours for entries without one. */
export interface TagSources {
  alwaysInclude: TagSource[];
  modelValue: TagSource[];
  selection: string[];
  /** The register's tags. */
  tags: OfferedTag[];
  offered: TagSource[];
}

/** Colours by text in lower case; the first valid one counts. */
export function knownColors({ offered, alwaysInclude, tags }: TagSources): Map<string, string> {
  const colors = new Map<string, string>();
  for (const source of [...offered, ...alwaysInclude, ...asSources(tags)]) {
    const [key, color] = [keyOf(source), colorOf(source)];
    if (isColor(color) && !colors.has(key)) colors.set(key, color);
  }
  return colors;
}

export function toEntry(source: TagSource, colors: Map<string, string>): TagEntry {
  const own = colorOf(source);
  return { value: textOf(source), color: isColor(own) ? own : (colors.get(keyOf(source)) ?? DEFAULT_TAG_COLOR) };
}

const toEntries = (texts: TagSource[], sources: TagSources): TagEntry[] => {
  const colors = knownColors(sources);
  return unique(texts).map((source) => toEntry(source, colors));
};

export function offeredEntries(sources: TagSources): TagEntry[] {
  const { alwaysInclude, modelValue, selection, tags, offered } = sources;
  const kept = offered.filter((entry) => typeof entry === "object");
  return toEntries([...alwaysInclude, ...modelValue, ...selection, ...asSources(tags), ...kept], sources);
}

/** Texts for plain pickers: the register's tags as they are, and entries that it lacks. */
export function offeredTexts(tags: OfferedTag[], alwaysInclude: TagSource[]): string[] {
  const names = tags.map((tag) => textOf(tag.name ?? "")).filter(Boolean);
  const known = new Set(names.map((name) => name.toLowerCase()));
  return [
    ...names,
    ...unique(alwaysInclude)
      .filter((source) => !known.has(keyOf(source)))
      .map(textOf),
  ];
}

export const selectedEntries = toEntries;
