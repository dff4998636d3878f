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

/** The company's own tax profile with this name. Once the record is there, each company chooses among its own. */
const ownProfile = (store: Store, org: string, id?: string, name?: string): [id: string, name?: string] => {
  const own = idByName(store, org, TributacaoSchema, id, name);
  return [own, own && name];
};

settleCopies(CategoriaSchema, (category, { store, orgId, source }) => {
  if (store.get(CategoriaSchema.typeName, orgId, category.id!)) return category;
  const [tributacaoId, tributacaoNome] = ownProfile(store, orgId, source.tributacaoId, source.tributacaoNome);
  const [tributacaoRevendaId, tributacaoRevendaNome] = ownProfile(
    store,
    orgId,
    source.tributacaoRevendaId,
    source.tributacaoRevendaNome,
  );
  return { ...category, tributacaoId, tributacaoNome, tributacaoRevendaId, tributacaoRevendaNome };
});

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
  const [tributacaoId, tributacaoNome] = isNew
    ? ownProfile(store, orgId, source.tributacaoId, source.tributacaoNome)
    : [product.tributacaoId, product.tributacaoNome];
  const { quantidadeMinima, quantidadeMaxima } = isNew ? source : product;
  return {
    ...product,
    ...{ quantidadeMinima, quantidadeMaxima },
    situacao: product.situacao || source.situacao,
    tributacaoId,
    tributacaoNome,
    // A company that has no such category or maker leaves the product where it has put it.
    categoriaId: categoriaId || known.categoriaId,
    categoriaNome: categoriaId ? product.categoriaNome : known.categoriaNome,
    fabricanteId: fabricanteId || known.fabricanteId,
    fabricanteNome: fabricanteId ? product.fabricanteNome : known.fabricanteNome,
    variations: Object.fromEntries(variations),
  };
});
