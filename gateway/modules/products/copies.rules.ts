/** Converts a product from another company of the group. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import type { DescMessage } from "@bufbuild/protobuf";
import { fold } from "../../core/filter.ts";
import type { Store } from "../../core/store.ts";
import { settleCopies } from "../../core/access/orgGroups.ts";

/** Finds the company's own record with the same name. A register shared by the group has the same ids. */
function idByName(store: Store, org: string, desc: DescMessage, id = "", name = ""): string {
  if (!id || store.get(desc.typeName, org, id)) return id;
  return String(store.live(desc.typeName, org).find(({ nome }) => fold(String(nome)) === fold(name))?.id ?? "");
}

settleCopies(ProdutoSchema, (product: ProdutoJson, { store, orgId, source }) => {
  const ownOf = (id = ""): ProdutoJson => store.get(ProdutoSchema.typeName, orgId, id)?.data ?? {};
  const variations = Object.entries(product.variations ?? {}).map(([key, entry]) => {
    const { situacao, quantidadeEstoqueTotal: quantity = 0 } = ownOf(entry.id);
    return [key, { ...entry, active: entry.active ?? situacao !== "INATIVO", quantity }] as const;
  });
  const known = ownOf(product.id);
  const isNew = !known.id;
  const categoriaId = idByName(store, orgId, CategoriaSchema, product.categoriaId, product.categoriaNome);
  const fabricanteId = idByName(store, orgId, FabricanteSchema, product.fabricanteId, product.fabricanteNome);
  // Each company has its own tax profiles, and chooses among them once the product is there.
  const tributacaoId = isNew
    ? idByName(store, orgId, TributacaoSchema, source.tributacaoId, source.tributacaoNome)
    : product.tributacaoId;
  return {
    ...product,
    situacao: product.situacao || source.situacao,
    tributacaoId,
    tributacaoNome: isNew && tributacaoId ? source.tributacaoNome : product.tributacaoNome,
    // A company that has no such category or maker leaves the product where it has put it.
    categoriaId: categoriaId || known.categoriaId,
    categoriaNome: categoriaId ? product.categoriaNome : known.categoriaNome,
    fabricanteId: fabricanteId || known.fabricanteId,
    fabricanteNome: fabricanteId ? product.fabricanteNome : known.fabricanteNome,
    variations: Object.fromEntries(variations),
  };
});
