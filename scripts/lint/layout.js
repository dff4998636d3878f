// Holds the layout that docs/architecture.md describes: who may import whom.
import { dirname, relative, resolve } from "node:path";
import { root } from "../kit.js";

const place = (file) => relative(root, file).replaceAll("\\", "/");
const areaOf = (path) => /^(?:src|gateway)\/modules\/([^/]+)\//.exec(path)?.[1];
const isShared = (path) => /^(?:src|gateway)\/modules\/[^/]+\/shared\//.test(path);

/** What start-up finds by its name, and nobody imports: it brings the area itself, not something plain to use. */
const isEntry = (path) => /\/(?:module|publicRoutes|[^/]+\.(?:rules|catalog|samples|permissions|lessons|reports))(?:\.ts)?$/.test(path);

/** Why the file may not import the other one, or nothing. */
export function fault(from, to) {
  const isTest = /\.test\.ts$/.test(from) || /testCompanies|Samples?\.ts$/.test(from);
  if (from.startsWith("src/")) {
    if (to.startsWith("gateway/")) return isTest ? undefined : "The client imports nothing of the gateway.";
    if (from.startsWith("src/app/") || /^src\/[^/]+$/.test(from) || from.startsWith("src/workers/")) return undefined;
    if (to.startsWith("src/app/")) return "Nobody imports src/app: it puts everything together.";
    if (from.startsWith("src/core/")) return to.startsWith("src/modules/") ? "The core knows no business: it imports no module." : undefined;
  } else if (from.startsWith("gateway/core/")) {
    if (isTest) return undefined;
    if (to.startsWith("gateway/modules/") || to.startsWith("src/modules/")) return "The gateway's core imports no area.";
  } else if (from.startsWith("gateway/modules/") && to.startsWith("src/") && !to.startsWith("src/core/") && !isShared(to)) {
    return "The gateway takes plain rules from src/core and from the shared folders of the areas.";
  }
  const own = areaOf(from);
  const other = areaOf(to);
  if (own && other && own !== other && !isShared(to) && !isTest) return `Other areas use only what stands in modules/${other}/shared.`;
  if (own && own === other && isShared(from) && isEntry(to) && !isTest) return "What is shared imports plain files of its area, not what start-up finds by name.";
  return undefined;
}

/** @type {import("eslint").Rule.RuleModule} */
export const layout = {
  create(context) {
    const from = place(context.filename);
    const check = (source) => {
      const name = source?.value;
      if (typeof name !== "string" || !/^(@\/|\.)/.test(name)) return;
      const to = place(name.startsWith("@/") ? resolve(root, "src", name.slice(2)) : resolve(dirname(context.filename), name));
      const message = fault(from, to);
      if (message) context.report({ node: source, message });
    };
    return {
      ImportDeclaration: ({ source }) => check(source),
      ExportNamedDeclaration: ({ source }) => check(source),
      ExportAllDeclaration: ({ source }) => check(source),
      ImportExpression: ({ source }) => check(source),
    };
  },
};
