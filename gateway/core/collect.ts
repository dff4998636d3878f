import { readdirSync } from "node:fs";

/** Loads every file of a folder, so that a module joins by putting its file there. */
export async function collect(folder: "modules" | "samples" | "catalogs" | "permissions" | "lessons"): Promise<Record<string, unknown>[]> {
  const url = new URL(`${folder}/`, import.meta.url);
  const names = readdirSync(url).filter((name) => name.endsWith(".ts") && !name.endsWith(".test.ts"));
  return Promise.all(names.sort().map((name) => import(new URL(name, url).href)));
}
