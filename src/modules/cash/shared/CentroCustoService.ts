import { CentroCustoService as calls } from "#schema/centrocusto/centro_custo_calls.js";
import type { CentroCustoJson } from "#schema/centrocusto/centro_custo_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export class CentroCustoService extends BaseCrudService<CentroCustoJson> {
  constructor() {
    super({ calls, entityKey: "centroCusto", filterModule: "centrocusto", findGridColumns: [{ name: "nome", caption: "Nome", width: "*" }] });
  }

  override getModel(): CentroCustoJson {
    return { id: null, createdAt: null, updatedAt: null, nome: null } as unknown as CentroCustoJson;
  }
}
