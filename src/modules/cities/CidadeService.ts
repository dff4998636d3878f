/*
 * Sets up the shared CRUD service for cities: the constructor passes the calls, search columns and
 * a single text filter to the base class.
 */
import { CidadeService as calls } from "#schema/endereco/cidade/cidade_calls.js";
import type { CidadeJson } from "#schema/endereco/cidade/cidade_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export class CidadeService extends BaseCrudService<CidadeJson> {
  constructor() {
    super({
      calls,
      entityKey: "cidade",
      filterModule: "endereco.cidade",
      findGridColumns: [
        { name: "nome", caption: "Cidade", width: "*" },
        { name: "uf", caption: "UF", width: 80 },
        { name: "codigoIbge", caption: "Código IBGE", width: 140 },
      ],
      findFilters: [{ name: "main", label: "Buscar cidade", type: "textbox" }],
    });
    this.setRecord();
  }

  /**
   * Builds a new object on each call, so edits to one blank record never reach the next.
   */
  override getModel(): CidadeJson {
    return { nome: "", uf: "", codigoIbge: "" };
  }
}
