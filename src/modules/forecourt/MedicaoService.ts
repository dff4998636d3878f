/*
 * Lists tank measurements and sets the stock by them. The constructor sets up the CRUD base; the
 * two further calls run inside `worded`, each with the Portuguese text that belongs to its
 * failure. Both leave the service's own record alone.
 */
import { MedicaoService as calls } from "#schema/medicao/medicao_calls.js";
import type { AjustaResponseJson, MedicaoJson } from "#schema/medicao/medicao_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { worded } from "./shared/failures";
import { counted, measurementFields } from "./shared/fields";

export class MedicaoService extends BaseCrudService<MedicaoJson> {
  constructor() {
    super({
      calls,
      entityKey: "medicao",
      filterModule: "medicao",
      fields: measurementFields,
      findGridColumns: gridColumns(measurementFields, {
        dataHora: { width: 165 },
        tanqueNumero: { width: 90 },
        produtoNome: { width: "*", minWidth: 160 },
        volume: { width: 120 },
        agua: { ...counted, width: 110 },
        nivel: { ...counted, width: 110 },
        temperatura: { width: 140 },
        origem: { width: 120 },
      }),
      findFilters: [{ name: "main", label: "Consulta por combustível", type: "textbox", width: "400px" }],
    });
    this.setRecord();
  }

  override getModel(): MedicaoJson {
    // The clock is read when the model is made, not when it is saved.
    return { volume: 0, agua: 0, temperatura: 0, nivel: 0, dataHora: new Date().toISOString() };
  }

  /** The last measurement of each tank on a day, by the tank's number. */
  doDia(day: string): Promise<Map<number, MedicaoJson>> {
    return worded("Falha ao consultar as medições", async () => {
      // Both bounds carry the same day, compared as dates, so together they enclose just that day.
      const span = (["GTE", "LTE"] as const).map((operator) => ({
        fieldName: "dataHora",
        fieldType: "DATE" as const,
        operator,
        value: day,
      }));
      // The order by time matters: a map keeps the last entry of a repeated key. If tank 1
      // measured 500 in the morning and 300 in the evening, 300 remains.
      const { medicaoList = [] } = await this.call(calls.list, {
        filter: { conditions: span, orderBy: [{ fieldName: "dataHora" }] },
      });
      return new Map(medicaoList.map((medicao) => [medicao.tanqueNumero!, medicao]));
    });
  }

  /** Sets the stock of the fuel to what all of its tanks held then. */
  ajusta(id: string, once?: OnceKey): Promise<AjustaResponseJson> {
    // The id is that of a measurement; the key lets a repeated try be told from a second
    // adjustment.
    return worded("Falha ao ajustar o estoque", () => this.call(calls.ajusta, { id }, { once }));
  }
}
