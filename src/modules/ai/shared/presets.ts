/** The settings with which texts were written before, on this device: one history for each purpose. */
import type { TextWish } from "./AiTextGeneratorService";

export interface Preset {
  /** Time of creation and number of presets before it: "1700000000000-3". */
  id: string;
  name: string;
  renamed: boolean;
  usedAt: number;
  params: TextWish;
}

const MOST_PRESETS = 8;

const normalised = (params: TextWish): TextWish =>
  Object.fromEntries(
    Object.entries(params)
      .filter(([, value]) => value !== "" && value != null && !(Array.isArray(value) && !value.length))
      .sort(([one], [other]) => one.localeCompare(other)),
  );
const canonical = (params: TextWish) => JSON.stringify(normalised(params));

const nameOf = ({ subject = "", tone = "", length = "" }: TextWish): string =>
  [subject.slice(0, 40), tone, length].filter(Boolean).join(" · ") || "Texto";

/** Adds a preset to the history. Presets that the user has named stay; of the others, the ones used last. */
export function remember(history: readonly Preset[], params: TextWish, now = Date.now()): Preset[] {
  const same = history.find((preset) => canonical(preset.params) === canonical(params));
  const all = same
    ? history.map((preset) => (preset === same ? { ...preset, usedAt: now } : preset))
    : [
        ...history,
        {
          id: `${now}-${history.length}`,
          name: nameOf(params),
          renamed: false,
          usedAt: now,
          params: normalised(params),
        },
      ];
  const latest = all.toSorted((one, other) => other.usedAt - one.usedAt);
  let room = Math.max(0, MOST_PRESETS - latest.filter(({ renamed }) => renamed).length);
  return latest.filter(({ renamed }) => renamed || room-- > 0);
}

const place = (key: string) => `ai-text-presets:${key}`;
export function readPresets(key: string): Preset[] {
  try {
    return JSON.parse(localStorage.getItem(place(key)) ?? "[]") as Preset[];
  } catch {
    return [];
  }
}
export const storePresets = (key: string, history: Preset[]): void =>
  localStorage.setItem(place(key), JSON.stringify(history));
