import { collect } from "../collect.ts";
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
}

export const loadSamples = async (): Promise<SampleFile[]> => (await collect("samples")) as unknown as SampleFile[];

/** What any company can have as an example. */
export const loadExamples = async (): Promise<SampleFile[]> => (await loadSamples()).filter(({ demoOnly }) => !demoOnly);
