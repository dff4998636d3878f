/**
 * Preloaded by `scripts/start.js`: finds the gateway's own files by their names alone. The start reads some thousand of them, and Node would ask
 * the disk several times where each import leads. Nothing is kept from one start to the next.
 */
import { registerHooks, type ResolveFnOutput } from "node:module";

const root = new URL("../", import.meta.url).href;
const packages = new URL("node_modules/", root).href;
const descriptions = new URL("schema/gen/", root).href;

/** Where packages are, by their names: the same for all our files. */
const known = new Map<string, ResolveFnOutput>();

const formatOf = (name: string) =>
  name.endsWith(".ts") ? "module-typescript" : name.endsWith("_pb.js") ? "module" : undefined;

registerHooks({
  resolve(name, context, next) {
    const { parentURL = "", conditions } = context;
    const isOurs = parentURL.startsWith(root) && !parentURL.startsWith(packages);
    if (!isOurs || conditions.includes("require")) return next(name, context);
    const path = name.startsWith("#schema/") && name.endsWith("_pb.js") ? name.replace("#schema/", descriptions) : name;
    if (/^(\.|file:)/.test(path)) {
      const format = formatOf(path);
      return format ? { url: new URL(path, parentURL).href, format, shortCircuit: true } : next(name, context);
    }
    const found = known.get(name) ?? { ...next(name, context), shortCircuit: true };
    known.set(name, found);
    return found;
  },
});
