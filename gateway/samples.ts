/** Sample data of the first start. Each module puts its own into `samples/<module>.ts`. */
import { readdirSync } from "node:fs";
import type { Context } from "./context.ts";

/** Fills a company that was just made. `size` says how much it wants: a whole shop, or a few records. */
export type Sample = (context: Context, size: "full" | "small") => void;

export async function importAll(folder: string): Promise<Record<string, unknown>[]> {
  const url = new URL(`${folder}/`, import.meta.url);
  const names = readdirSync(url).filter((name) => name.endsWith(".ts") && !name.endsWith(".test.ts"));
  return Promise.all(names.sort().map((name) => import(new URL(name, url).href)));
}
