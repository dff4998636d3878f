/** What the product list asks of the server. */
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { ListProdutoRequestJson } from "#schema/produto/service_pb.js";

/** Filter values that name a field of the product; lookups of other screens bring them. */
const shortcuts = [
  "categoriaId",
  "fabricanteId",
  "tributacaoId",
  "situacao",
  "un",
  "ncm",
  "composto",
  "insumo",
  "promocao",
  "codigoAnp",
  "codigoProduto",
  "codigoBarra",
  "hasBatchControl",
  "hasSerialControl",
] as const;

type NamedValues = { [name in (typeof shortcuts)[number]]?: unknown };

export type ProductFilter = FilterJson & NamedValues & { combustivel?: unknown };

export interface ProductListOptions {
  filter?: ProductFilter;
  parentProductId?: string;
  includeVariationChildren?: boolean;
  excludeInsumos?: boolean;
  ids?: string[];
  orderByDirection?: string;
}

const isGiven = (value: unknown) => value != null && value !== "";

/** A request from the options, or from a bare filter; the caller's own filter stays as it is. */
export function productListRequest(
  options: ProductListOptions | ProductFilter = {},
  page?: number,
): ListProdutoRequestJson {
  const {
    filter: given,
    parentProductId,
    includeVariationChildren,
    excludeInsumos,
    ids,
    orderByDirection,
  } = options as ProductListOptions;
  const { combustivel, ...filter } = { ...(given ?? (options as ProductFilter)) };
  for (const own of ["parentProductId", "includeVariationChildren", "excludeInsumos", "orderByDirection"]) {
    delete (filter as Record<string, unknown>)[own];
  }
  const conditions: FilterConditionJson[] = [...(filter.conditions ?? [])];
  for (const name of shortcuts) {
    const value = filter[name];
    if (isGiven(value)) conditions.push({ fieldName: name, operator: "EQUALS", value: String(value) });
    delete filter[name];
  }
  if (combustivel) conditions.push({ fieldName: "codigoAnp", operator: "NOT_NULL" });
  if (page) filter.page = page;
  // Products that are named are all wanted.
  if (!filter.limit && !ids?.length) filter.limit = 50;
  return {
    filter: { ...filter, ...(conditions.length && { conditions }) },
    ...(parentProductId && { parentProductId }),
    ...(includeVariationChildren !== undefined && { includeVariationChildren }),
    ...(excludeInsumos !== undefined && { excludeInsumos }),
    ...(ids?.length && { ids }),
    ...(orderByDirection && { orderByDirection }),
  };
}
