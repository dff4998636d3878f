import { TipoObjetoService as calls } from "#schema/tipoObjeto/tipoObjeto_calls.js";
import type { TipoObjetoJson } from "#schema/tipoObjeto/tipoObjeto_pb.js";
import { CatalogService } from "@/core/services/CatalogService";

export class TipoObjetoService extends CatalogService<TipoObjetoJson> {
  constructor() {
    super({
      calls,
      entityKey: "tipoObjeto",
      findGridColumns: [{ name: "nome", caption: "Nome" }],
      findFilters: [{ label: "Consulta por nome", name: "main", width: "400px", type: "textbox" }],
      failureTexts: {
        create: "Erro ao criar TipoObjeto:",
        update: "Erro ao atualizar TipoObjeto:",
        delete: "Erro ao excluir TipoObjeto:",
      },
    });
  }

  override getModel(): TipoObjetoJson {
    return { id: null, createdAt: null, updatedAt: null, nome: null } as unknown as TipoObjetoJson;
  }
}
