/*
 * Connects printer records to the generic create, read, update and delete service: it supplies the
 * remote calls, the columns of the search grid and the starting values of a new record. It also
 * changes how list requests are built when certain ids are asked for.
 */
import { ImpressoraService as calls } from "#schema/impressora/impressora_calls.js";
import type { ImpressoraJson } from "#schema/impressora/impressora_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";

/**
 * Null typed as undefined, so a model can hold the key with a null value where the JSON type has
 * no room for null.
 */
const nothing = null as unknown as undefined;

/** The printers of production points. */
export class ImpressoraService extends BaseCrudService<ImpressoraJson> {
  override updatesWholeRecord = true;

  constructor() {
    super({
      calls: {
        list: calls.listImpressora,
        get: calls.getImpressora,
        create: calls.createImpressora,
        update: calls.updateImpressora,
        delete: calls.deleteImpressora,
      },
      entityKey: "impressora",
      filterModule: "impressora",
      findGridColumns: [
        { name: "nome", caption: "Nome", width: "*", minWidth: 200 },
        { name: "grupo", caption: "Grupo", width: 180 },
        { name: "tipoConexao", caption: "Conexão", width: 120 },
      ],
      findFilters: [],
    });
    this.setRecord();
  }

  /**
   * A new printer starts active, as "REDE" on port 9100.
   */
  override getModel(): ImpressoraJson {
    return {
      id: nothing,
      createdAt: nothing,
      updatedAt: nothing,
      nome: nothing,
      tipoConexao: "REDE",
      host: nothing,
      porta: 9100,
      modelo: 0,
      ativo: true,
      grupo: nothing,
      setorId: nothing,
      setorNome: nothing,
    };
  }

  /** Ids stand in the filter as well as beside it. */
  override buildListRequest(params: ListParams): AnyRecord {
    const { ids } = params;
    const request = super.buildListRequest(params);
    // With ids ["a"] the request has them at both levels and the rest of the filter is kept;
    // without ids the base request goes out unchanged.
    return ids ? { ...request, filter: { ...(request.filter as object), ids }, ids } : request;
  }
}
