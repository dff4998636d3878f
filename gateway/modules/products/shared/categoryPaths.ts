import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";

/** For each category: its own id, and those of the categories above it, the nearest first. */
export function categoryPaths(categories: readonly CategoriaJson[]): (id?: string) => string[] {
  const parents = new Map(categories.map(({ id, parentId }) => [id!, parentId ?? ""]));
  return (id = "") => {
    const path: string[] = [];
    for (let next = id; next && !path.includes(next); next = parents.get(next) ?? "") path.push(next);
    return path;
  };
}
