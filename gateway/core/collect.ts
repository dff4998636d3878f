import { readdirSync } from "node:fs";
import { basename } from "node:path";

/** What the files of an area bring, by how their names end: `person.rules.ts`, `person.samples.ts` … */
type Kind = "rules" | "catalog" | "samples" | "permissions" | "lessons" | "reports";

const gateway = new URL("..", import.meta.url);
const names = ["core", "modules"]
  .flatMap((folder) => readdirSync(new URL(folder, gateway), { recursive: true }).map((name) => `${folder}/${name}`.replaceAll("\\", "/")))
  .sort((a, b) => basename(a).localeCompare(basename(b)) || a.localeCompare(b));

/** Loads every file of a kind, so that an area joins by putting its file into its folder. */
export const collect = (kind: Kind): Promise<Record<string, unknown>[]> =>
  Promise.all(names.filter((name) => name.endsWith(`.${kind}.ts`)).map((name) => import(new URL(name, gateway).href)));
