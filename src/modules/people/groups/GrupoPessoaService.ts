import { GrupoPessoaService as calls } from "#schema/grupopessoa/grupopessoa_calls.js";
import type { GrupoPessoaJson } from "#schema/grupopessoa/grupopessoa_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export class GrupoPessoaService extends BaseCrudService<GrupoPessoaJson> {
  constructor() {
    super({
      calls,
      entityKey: "grupoPessoa",
      findGridColumns: [
        { name: "nome", caption: "Nome", width: 280 },
        { name: "obs", caption: "Obs", width: "*" },
      ],
      findFilters: [{ name: "main", label: "Buscar grupo", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): GrupoPessoaJson {
    return { nome: "", obs: "" };
  }
}
