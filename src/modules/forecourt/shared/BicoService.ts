/*
 * Sets up the shared CRUD base for nozzles. The constructor hands it the server calls, the
 * captions from nozzleFields and the search grid, and getModel supplies the blank record. Loading
 * the nozzles adds nothing to the inherited list call.
 */
import { BicoService as calls } from "#schema/bico/bico_calls.js";
import type { BicoJson } from "#schema/bico/bico_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { nozzleFields } from "./fields";

export class BicoService extends BaseCrudService<BicoJson> {
  constructor() {
    super({
      calls,
      entityKey: "bico",
      filterModule: "bico",
      fields: nozzleFields,
      findGridColumns: gridColumns(nozzleFields, {
        numero: { width: 100 },
        produtoNome: { width: "*", minWidth: 180 },
        numBomba: { width: 100 },
        numTanque: { width: 100 },
        precoAvista: { width: 120 },
        precoAprazo: { width: 120 },
      }),
      findFilters: [
        { name: "main", label: "Consulta por combustível, bomba ou tanque", type: "textbox", width: "400px" },
      ],
    });
    this.setRecord();
  }

  override getModel(): BicoJson {
    // A blank nozzle sells at "avista", which has to stay one of the values in priceTypes; numero
    // is left out rather than zeroed.
    return {
      numBomba: "",
      numTanque: "",
      produtoId: "",
      produtoNome: "",
      tipoPreco: "avista",
      precoAvista: 0,
      precoAprazo: 0,
    };
  }

  /** Every registered nozzle. */
  carregaBicos(): Promise<BicoJson[]> {
    return this.crudList({});
  }
}
