// The keys of all permissions as types, from the `*.permissions.ts` files of the gateway: a key that is none does not compile.
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

async function writePermissions(root) {
  const areas = join(root, "gateway/modules");
  const files = readdirSync(areas, { recursive: true }).filter((name) => name.endsWith(".permissions.ts"));
  // Importing runs each file in this process; its default export must hold `resources`, which maps
  // a prefix to its actions.
  const modules = await Promise.all(files.map((name) => import(pathToFileURL(join(areas, name)).href)));
  const register = ["consulta", "cria", "altera", "exclui"];
  const resources = modules.flatMap((module) => Object.entries(module.default.resources));
  // `actions` replaces the four usual ones, while `further` adds to whichever apply: `pedido` with
  // only `further: { imprime }` gives `pedido.consulta`, `pedido.cria`, `pedido.altera`,
  // `pedido.exclui` and `pedido.imprime`.
  const keys = resources.flatMap(([prefix, { actions, further = {} }]) =>
    [...(actions ? Object.keys(actions) : register), ...Object.keys(further)].map((action) => `${prefix}.${action}`),
  );
  // A name that several files give appears once, and sorting keeps the result independent of the
  // order of reading.
  const union = (names) =>
    [...new Set(names)]
      .sort()
      .map((name) => `\n  | ${JSON.stringify(name)}`)
      .join("");
  mkdirSync(join(root, "schema/gen"), { recursive: true });
  writeFileSync(
    join(root, "schema/gen/permissions.ts"),
    `/** What the keys of permissions begin with. */
export type Resource =${union(resources.map(([prefix]) => prefix))};

export type Permission =${union(keys)};
`,
  );
}

// Writes only when started directly; importing the module writes nothing.
if (process.argv[1] === fileURLToPath(import.meta.url))
  await writePermissions(fileURLToPath(new URL("..", import.meta.url)));
