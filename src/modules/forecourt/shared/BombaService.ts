/*
 * Sets up the shared CRUD base for pumps and narrows what a copy takes over. The blank record from
 * getModel serves twice: as the model of a new pump and as the source of the values that
 * cloneRecord resets.
 */
import { BombaService as calls } from "#schema/bomba/bomba_calls.js";
import type { BombaJson } from "#schema/bomba/bomba_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { pumpFields } from "./fields";

export class BombaService extends BaseCrudService<BombaJson> {
  constructor() {
    super({
      calls,
      entityKey: "bomba",
      filterModule: "bomba",
      fields: pumpFields,
      findGridColumns: gridColumns(pumpFields, {
        numero: { width: 120 },
        modelo: { width: "*", minWidth: 160 },
        fabricante: { width: 200 },
        numeroSerie: { width: 180 },
      }),
      findFilters: [{ name: "main", label: "Consulta por número ou modelo", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  override getModel(): BombaJson {
    return { numero: "", modelo: "", fabricante: "", numeroSerie: "", lacres: [], intervencoes: [] };
  }

  /** Seals and interventions belong to one pump: what a nozzle was set to would count once more in the fuel book. */
  override cloneRecord(): void {
    super.cloneRecord();
    // getModel builds new arrays on each call, so the copy shares no seal or intervention list
    // with the pump it came from.
    const { numero, numeroSerie, lacres, intervencoes } = this.getModel();
    // Has to follow super.cloneRecord, which would otherwise leave the copied values in place.
    Object.assign(this.record, { numero, numeroSerie, lacres, intervencoes });
  }
}
