import { FabricanteService as calls } from "#schema/fabricante/fabricante_calls.js";
import type { FabricanteJson } from "#schema/fabricante/fabricante_pb.js";
import { CatalogService } from "@/core/services/CatalogService";

export class FabricanteService extends CatalogService<FabricanteJson> {
  constructor() {
    super({
      calls,
      entityKey: "fabricante",
      filterModule: "fabricante",
      findGridColumns: [{ name: "nome", caption: "Nome", width: "*", minWidth: 220 }],
      findFilters: [],
      failureTexts: {
        create: "Erro ao criar Fabricante:",
        update: "Erro ao atualizar Fabricante:",
        delete: "Erro ao excluir Fabricante:",
      },
    });
  }

  override getModel(): FabricanteJson {
    return { id: null, createdAt: null, updatedAt: null, nome: null } as unknown as FabricanteJson;
  }
}
