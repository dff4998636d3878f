// Holds the layout that docs/architecture.md describes: who may import whom.
import { existsSync, readFileSync, readdirSync, statSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { root } from "../kit.js";

const place = (file) => relative(root, file).replaceAll("\\", "/");
const areaOf = (path) => /^(?:src|gateway)\/modules\/([^/]+)\//.exec(path)?.[1];
const isShared = (path) => /^(?:src|gateway)\/modules\/[^/]+\/shared\//.test(path);

/** Entry files of an area, which start-up finds by their names; other files must not import them. */
const isEntry = (path) =>
  /\/(?:module|publicRoutes|[^/]+\.(?:rules|catalog|samples|permissions|lessons|reports))(?:\.ts)?$/.test(path);

/** Why the file may not import the other one, or nothing. */
export function fault(from, to) {
  const isTest = /\.test\.ts$/.test(from) || /testCompanies|Samples?\.ts$/.test(from);
  if (from.startsWith("src/")) {
    if (to.startsWith("gateway/")) return isTest ? undefined : "The client imports nothing of the gateway.";
    if (from.startsWith("src/app/") || /^src\/[^/]+$/.test(from) || from.startsWith("src/workers/")) return undefined;
    if (to.startsWith("src/app/")) return "Nobody imports src/app: it puts everything together.";
    if (from.startsWith("src/core/"))
      return to.startsWith("src/modules/") ? "The core knows no business: it imports no module." : undefined;
  } else if (from.startsWith("gateway/core/")) {
    if (isTest) return undefined;
    if (to.startsWith("gateway/modules/") || to.startsWith("src/modules/"))
      return "The gateway's core imports no area.";
  } else if (
    from.startsWith("gateway/modules/") &&
    to.startsWith("src/") &&
    !to.startsWith("src/core/") &&
    !isShared(to)
  ) {
    return "The gateway takes plain rules from src/core and from the shared folders of the areas.";
  }
  const own = areaOf(from);
  const other = areaOf(to);
  if (own && other && own !== other && !isShared(to) && !isTest)
    return `Other areas use only what stands in modules/${other}/shared.`;
  if (own && own === other && isShared(from) && isEntry(to) && !isTest)
    return "What is shared imports plain files of its area, not what start-up finds by name.";
  return undefined;
}

const target = (from, name) =>
  place(name.startsWith("@/") ? resolve(root, "src", name.slice(2)) : resolve(root, dirname(from), name));
const fileOf = (path) =>
  ["", ".ts", ".vue", "/index.ts"]
    .map((end) => path + end)
    .find((file) => /\.(?:ts|vue)$/.test(file) && existsSync(join(root, file)));

/** All files that a file imports, dynamic and type-only imports included. */
const importsOf = (file) =>
  [...readFileSync(join(root, file), "utf8").matchAll(/\b(?:from|import)\s*\(?\s*"((?:@\/|\.)[^"]+)"/g)].flatMap(
    ([, name]) => fileOf(target(file, name)) ?? [],
  );

const modulesOf = (path) => /^(?:src|gateway)\/modules\/[^/]+\//.exec(path)?.[0];

/** Of each area and side: the files behind its shared ones, and the other areas that these use. */
function readDoors() {
  const doors = new Map();
  for (const side of ["src/modules", "gateway/modules"]) {
    for (const area of readdirSync(join(root, side))) {
      const folder = `${side}/${area}/`;
      if (!existsSync(join(root, folder, "shared")) || !statSync(join(root, folder, "shared")).isDirectory()) continue;
      const names = readdirSync(join(root, folder, "shared"), { recursive: true }).map(
        (name) => `${folder}shared/${name.replaceAll("\\", "/")}`,
      );
      const files = new Set(names.filter((name) => /\.(?:ts|vue)$/.test(name) && !/\.test\.ts$/.test(name)));
      const uses = new Set();
      for (const file of files) {
        for (const used of importsOf(file)) {
          if (modulesOf(used) === folder) files.add(used);
          else if (modulesOf(used)) uses.add(modulesOf(used));
        }
      }
      doors.set(folder, { files, uses });
    }
  }
  return doors;
}

let doors;

/** Whether the import would make a circular dependency: what the other area shares is built on this one already. */
function closesCircle(from, to) {
  const [own, other] = [modulesOf(from), modulesOf(to)];
  if (!own || !other || own === other) return false;
  doors ??= readDoors();
  if (!doors.get(own)?.files.has(from)) return false;
  const reached = new Set([other]);
  for (const area of reached) for (const next of doors.get(area)?.uses ?? []) reached.add(next);
  return reached.has(own);
}

const SMALL = 4000;

/** Every start waits for the entries of all modules, so a file that they import must be small and import no module itself. */
function isHeavy(from, to) {
  const file = /^src\/modules\/.*\/module\.ts$/.test(from) && modulesOf(to) && fileOf(to);
  return Boolean(file) && (statSync(join(root, file)).size > SMALL || importsOf(file).some(modulesOf));
}

/** @type {import("eslint").Rule.RuleModule} */
export const layout = {
  create(context) {
    const from = place(context.filename);
    const check = (source, isAtOnce = false) => {
      const name = source?.value;
      if (typeof name !== "string" || !/^(@\/|\.)/.test(name)) return;
      const to = target(from, name);
      const message =
        fault(from, to) ??
        (closesCircle(from, to)
          ? `What modules/${areaOf(to)} shares is built on modules/${areaOf(from)}, so this closes a circle.`
          : undefined);
      if (message) context.report({ node: source, message });
      if (isAtOnce && isHeavy(from, to))
        context.report({ node: source, message: "Every start waits for this file too: load it late, with import()." });
    };
    return {
      ImportDeclaration: ({ source, importKind }) => check(source, importKind !== "type"),
      ExportNamedDeclaration: ({ source }) => check(source),
      ExportAllDeclaration: ({ source }) => check(source),
      ImportExpression: ({ source }) => check(source),
    };
  },
};
