/** What a category takes from those that it is part of. */
import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";

type Find = (id: string) => CategoriaJson | undefined;

/** The category and those above it, the nearest first. */
export function categoriesFrom(id: string | undefined, find: Find): CategoriaJson[] {
  const path: CategoriaJson[] = [];
  for (let next = id ? find(id) : undefined; next && !path.some((known) => known.id === next!.id);)
    next = (path.push(next), next.parentId) ? find(next.parentId!) : undefined;
  return path;
}

/** The category with the taxes and the margin of the nearest one above it that has some, where it has none of its own. */
export function settledCategory(id: string | undefined, find: Find): CategoriaJson | undefined {
  const path = categoriesFrom(id, find);
  const taxed = path.findIndex(({ tributacaoId }) => tributacaoId);
  const { tributacaoId, tributacaoNome } = path[taxed] ?? {};
  const { tributacaoRevendaId, tributacaoRevendaNome } =
    path.slice(0, taxed < 0 ? path.length : taxed + 1).find((one) => one.tributacaoRevendaId) ?? {};
  const margemLucroPadrao = path.find((one) => one.margemLucroPadrao)?.margemLucroPadrao;
  return (
    path[0] && {
      ...path[0],
      ...{ tributacaoId, tributacaoNome, tributacaoRevendaId, tributacaoRevendaNome, margemLucroPadrao },
    }
  );
}
