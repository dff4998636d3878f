import { readdirSync } from "node:fs";
import { basename } from "node:path";

/** Kinds of files that an area consists of, by the ending of their names: `person.rules.ts`, `person.samples.ts` … */
type Kind = "rules" | "catalog" | "samples" | "permissions" | "lessons" | "reports";

const gateway = new URL("..", import.meta.url);
const names = ["core", "modules"]
  .flatMap((folder) =>
    readdirSync(new URL(folder, gateway), { recursive: true }).map((name) => `${folder}/${name}`.replaceAll("\\", "/")),
  )
  .sort((a, b) => basename(a).localeCompare(basename(b)) || a.localeCompare(b));

/** Loads every file of a kind, so that an area joins by putting its file into its folder. */
export const collect = async (kind: Kind): Promise<Record<string, unknown>[]> =>
  (await collectNamed(kind)).map(([, file]) => file);

/** As `collect`, with the name of each file: "person" for `person.samples.ts`. */
export async function collectNamed(kind: Kind): Promise<[name: string, file: Record<string, unknown>][]> {
  const files: [string, Record<string, unknown>][] = [];
  // Import in sequence: rules import each other, and in parallel the test runner may run such a file twice.
  for (const name of names.filter((name) => name.endsWith(`.${kind}.ts`)))
    files.push([basename(name, `.${kind}.ts`), await import(new URL(name, gateway).href)]);
  return files;
}
