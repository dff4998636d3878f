import { MarcaService as calls } from "#schema/marca/marca_calls.js";
import type { MarcaJson } from "#schema/marca/marca_pb.js";
import { CatalogService } from "@/core/services/CatalogService";

export class MarcaService extends CatalogService<MarcaJson> {
  constructor() {
    super({
      calls,
      entityKey: "marca",
      findGridColumns: [{ name: "nome", caption: "Nome" }],
      findFilters: [{ label: "Consulta por nome", name: "main", width: "400px", type: "textbox" }],
      failureTexts: {
        create: "Erro ao criar Marca:",
        update: "Erro ao atualizar Marca:",
        delete: "Erro ao excluir Marca:",
      },
    });
  }

  override getModel(): MarcaJson {
    return { id: null, createdAt: null, updatedAt: null, nome: null } as unknown as MarcaJson;
  }
}
