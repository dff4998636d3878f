import { collectNamed } from "../collect.ts";
import type { Context } from "../context.ts";

/**
 * Fills a company that was just made; the default export of `<name>.samples.ts`.
 * `size` says how much the company wants: a whole shop, or a few records.
 */
export type Sample = (context: Context, size: "full" | "small") => void;

export interface SampleFile {
  default: Sample;
  /** Only for the sample companies, not offered as an example to others. */
  demoOnly?: boolean;
  /** Of a sample company alone, but removed with its examples, such as the goods of another trade. */
  isExample?: boolean;
  /** Samples that must be made before this one, by the names of their files: "person" for `person.samples.ts`. */
  after?: string[];
}

/** Sorts samples by their dependencies. Unknown names and circles throw before anything is made. */
export function inOrder(files: [name: string, file: SampleFile][]): SampleFile[] {
  const byName = new Map(files);
  if (byName.size < files.length)
    throw new Error(
      `Two samples have one name: ${files.map(([name]) => name).find((name, index, all) => all.indexOf(name) < index)}.`,
    );
  const placed = new Set<SampleFile>();
  const place = (name: string, way: string[]): void => {
    const file = byName.get(name);
    if (!file) throw new Error(`The sample "${way.at(-1)}" comes after "${name}", which does not exist.`);
    if (way.includes(name))
      throw new Error(`Samples wait for each other: ${[...way.slice(way.indexOf(name)), name].join(" > ")}.`);
    if (placed.has(file)) return;
    for (const other of file.after ?? []) place(other, [...way, name]);
    placed.add(file);
  };
  for (const name of byName.keys()) place(name, []);
  return [...placed];
}

export const loadSamples = async (): Promise<SampleFile[]> =>
  inOrder((await collectNamed("samples")) as unknown as [string, SampleFile][]);

/** Loads the samples that any company can have as examples. */
export const loadExamples = async (): Promise<SampleFile[]> =>
  (await loadSamples()).filter(({ demoOnly }) => !demoOnly);
