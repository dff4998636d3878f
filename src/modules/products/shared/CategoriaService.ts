import { CategoriaService as calls } from "#schema/categoria/categoria_calls.js";
import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";
import { CatalogService } from "@/core/services/CatalogService";
import { settledCategory } from "./categories";

/** A new record: everything unset but the store's flag and the tags. */
type Model = { [member in keyof CategoriaJson]: CategoriaJson[member] | null };

const model = (): Model => ({
  id: null,
  createdAt: null,
  updatedAt: null,
  code: null,
  nome: null,
  tributacaoId: null,
  tributacaoNome: null,
  tributacaoRevendaId: null,
  tributacaoRevendaNome: null,
  ncm: null,
  quantidadeMinima: null,
  quantidadeMaxima: null,
  margemLucroPadrao: null,
  ecommerceAvailable: false,
  imageUrl: null,
  slug: null,
  grupoProducao: null,
  tags: [],
  impressoraId: null,
  impressoraNome: null,
  parentId: null,
});

const mutationParams = [
  "nome",
  "tributacaoId",
  "tributacaoNome",
  "tributacaoRevendaId",
  "tributacaoRevendaNome",
  "ncm",
  "quantidadeMinima",
  "quantidadeMaxima",
  "margemLucroPadrao",
] as const satisfies (keyof CategoriaJson)[];

export class CategoriaService extends CatalogService<CategoriaJson> {
  constructor() {
    super({
      calls,
      entityKey: "categoria",
      filterModule: "categoria",
      findGridColumns: [
        { name: "code", caption: "Código", width: 100 },
        { name: "nome", caption: "Nome", width: "*", minWidth: 220 },
        { name: "tributacaoNome", caption: "Tributação", width: 220 },
        { name: "ncm", caption: "Ncm", width: 120 },
      ],
      findFilters: [],
      failureTexts: { update: "Erro ao atualizar Categoria:" },
    });
  }

  override getModel(): CategoriaJson {
    return model() as CategoriaJson;
  }

  /** The categories with the taxes and the margins that they take from those above them. */
  async settled(ids: readonly string[]): Promise<CategoriaJson[]> {
    const known = new Map<string, CategoriaJson | undefined>();
    for (let wanted = [...new Set(ids)]; wanted.length;) {
      for (const id of wanted) known.set(id, undefined);
      for (const category of await this.crudListByIds(wanted)) known.set(category.id!, category);
      wanted = [...known.values()].flatMap((one) => (one?.parentId && !known.has(one.parentId) ? one.parentId : []));
    }
    return ids.flatMap((id) => settledCategory(id, (one) => known.get(one)) ?? []);
  }

  /** What an edit in the list changes. */
  getMutationParams(record: CategoriaJson): Pick<CategoriaJson, (typeof mutationParams)[number]> {
    return Object.fromEntries(mutationParams.map((member) => [member, record[member]]));
  }
}
