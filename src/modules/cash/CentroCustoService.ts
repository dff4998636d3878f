/*
 * Keeps cost centres through the CRUD methods of the base class and adds one printed report. The
 * constructor gives the base class its calls, the record's key and a single find column. The
 * report calls the server directly and tells failure by its result instead of throwing.
 */
import { CentroCustoService as calls } from "#schema/centrocusto/centro_custo_calls.js";
import type { CentroCustoJson } from "#schema/centrocusto/centro_custo_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";

export class CentroCustoService extends BaseCrudService<CentroCustoJson> {
  constructor() {
    super({
      calls,
      entityKey: "centroCusto",
      filterModule: "centrocusto",
      findGridColumns: [{ name: "nome", caption: "Nome", width: "*" }],
    });
  }

  override getModel(): CentroCustoJson {
    // The keys exist with null from the start; the double cast gets those nulls past the message
    // type.
    return { id: null, createdAt: null, updatedAt: null, nome: null } as unknown as CentroCustoJson;
  }

  /** The list as it is printed. */
  async reportListaSimples(filter: ListParams): Promise<{ success: boolean; data?: string; error?: unknown }> {
    // Callers must look at `success`, as nothing is thrown to them. Missing or empty `data` counts
    // as an invalid answer and ends in the same catch as a failed call.
    try {
      const { response } = await this.call(calls.report, { filter: filter as object });
      if (!response?.data) throw errorRecord("Resposta inválida do servidor");
      return { success: true, data: response.data };
    } catch (error) {
      console.error("Error executing reportListaSimples:", error);
      return { success: false, error };
    }
  }
}
