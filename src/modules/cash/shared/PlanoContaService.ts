import { PlanoContaService as calls } from "#schema/planocontas/plano_contas_calls.js";
import type { PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/** The chart of accounts. */
export class PlanoContaService extends BaseCrudService<PlanoContaJson> {
  constructor() {
    super({
      calls,
      entityKey: "planoConta",
      findGridColumns: [
        { name: "codigo", caption: "Código", width: 120 },
        { name: "nome", caption: "Nome", width: "*", minWidth: 240 },
      ],
    });
  }

  override getModel(): PlanoContaJson {
    return { nome: "", parentId: "" };
  }
}
