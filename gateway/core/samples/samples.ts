import { collectNamed } from "../collect.ts";
import type { Context } from "../context.ts";

/**
 * Fills a company that was just made; the default export of `<name>.samples.ts`.
 * `size` says how much the company wants: a whole shop, or a few records.
 */
export type Sample = (context: Context, size: "full" | "small") => void;

export interface SampleFile {
  default: Sample;
  /** Belongs to the sample companies: nobody else gets it as an example, and it does not go with the examples. */
  demoOnly?: boolean;
  /** What it builds on, by the names of the files: "person" for `person.samples.ts`. Nothing else says which comes first. */
  after?: string[];
}

/** Each sample after those that it builds on. Unknown names and circles are faults of ours, told before anything is made. */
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

/** What any company can have as an example. */
export const loadExamples = async (): Promise<SampleFile[]> =>
  (await loadSamples()).filter(({ demoOnly }) => !demoOnly);
