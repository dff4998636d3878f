/*
 * Lists and edits the places where goods are stored, on top of CatalogService. The readable status
 * exists only on this side: mapList adds it to each location for the grid, and prepareRecord takes
 * it off again before saving. A location counts as active unless its status says it is inactive.
 */
import { EstoqueService as calls } from "#schema/estoque/estoque_calls.js";
import type { EstoqueJson } from "#schema/estoque/estoque_pb.js";
import type { AnyRecord } from "@/core/services/BaseService";
import { CatalogService } from "@/core/services/CatalogService";

/** With what the list shows beside it. */
type StockLocation = EstoqueJson & { situacaoLabel?: string };

/** The places in which the company keeps its goods. */
export class EstoqueService extends CatalogService<StockLocation> {
  constructor() {
    // The status column shows the label but sorts by situacao, the field that the record itself
    // holds.
    super({
      calls,
      entityKey: "estoque",
      filterModule: "estoque",
      findGridColumns: [
        { name: "id", caption: "ID", type: "text", width: 110 },
        { name: "nome", caption: "Nome", type: "text", width: 220 },
        { name: "descricao", caption: "Descrição", width: "*", minWidth: 220 },
        { name: "situacaoLabel", sortBy: "situacao", caption: "Situação", width: 110 },
      ],
      findFilters: [{ name: "main", label: "Consulta por nome", type: "textbox" }],
      failureTexts: { update: "Erro ao atualizar:" },
    });
  }

  /**
   * A new location starts active, with its other fields null.
   */
  override getModel(): StockLocation {
    const empty = {
      id: null,
      nome: null,
      descricao: null,
      createdAt: null,
      updatedAt: null,
      userId: null,
      userName: null,
    };
    return { ...empty, situacao: "ESTOQUE_SITUACAO_ATIVO" } as unknown as StockLocation;
  }

  override mapList(locations: AnyRecord[]): StockLocation[] {
    // The base class maps the records first, and the label is then worked out from the result. A
    // missing status reads "Ativo".
    return super.mapList(locations).map((location) => ({
      ...location,
      situacaoLabel: location.situacao === "ESTOQUE_SITUACAO_INATIVO" ? "Inativo" : "Ativo",
    }));
  }

  /** The places where goods are kept now. */
  async inUse(): Promise<StockLocation[]> {
    // Up to 200 locations are read and the inactive ones are dropped afterwards, so those count
    // towards the 200 as well.
    return (await this.crudList({ limit: 200 })).filter(({ situacao }) => situacao !== "ESTOQUE_SITUACAO_INATIVO");
  }

  /**
   * The label is pulled out under a name that is not used, just to keep it from the record that is
   * sent.
   */
  override prepareRecord({ situacaoLabel: _shown, ...location }: StockLocation): AnyRecord {
    return location;
  }

  /**
   * Only these four fields are passed on; dates and user names stay behind.
   */
  getMutationParams({ id, nome, descricao, situacao }: StockLocation): StockLocation {
    return { id, nome, descricao, situacao };
  }
}
