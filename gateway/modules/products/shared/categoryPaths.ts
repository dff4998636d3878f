import { CategoriaSchema, type CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { Context } from "../../../core/context.ts";

/** For each category: its own id, and those of the categories above it, the nearest first. */
export function categoryPaths(categories: readonly CategoriaJson[]): (id?: string) => string[] {
  const parents = new Map(categories.map(({ id, parentId }) => [id!, parentId ?? ""]));
  return (id = "") => {
    const path: string[] = [];
    for (let next = id; next && !path.includes(next); next = parents.get(next) ?? "") path.push(next);
    return path;
  };
}

/** The chosen categories with all that lie within them: who counts, buys or reprices "Bebidas" means "Cervejas" too. */
export function categoriesWithin(context: Context, chosen: readonly string[]): string[] {
  const categories = context.records(CategoriaSchema).list();
  const above = categoryPaths(categories);
  const within = categories.flatMap(({ id }) => (above(id).some((one) => chosen.includes(one)) ? id! : []));
  return [...new Set([...chosen, ...within])];
}
