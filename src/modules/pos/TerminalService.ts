/*
 * Connects tills to the generic record service and adds one call of its own for the NFC-e series.
 * The series is set through that call with a till's id, apart from the ordinary create and update.
 */
import { TerminalService as calls } from "#schema/terminal/terminal_calls.js";
import type { TerminalJson } from "#schema/terminal/terminal_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";

/**
 * Refuses NaN, fractions, 0 and negatives.
 */
const isSeries = (serie: number) => Number.isInteger(serie) && serie > 0;

/** The tills of the company. */
export class TerminalService extends BaseCrudService<TerminalJson> {
  constructor() {
    super({
      calls: { list: calls.list, get: calls.get, create: calls.create, update: calls.update, delete: calls.delete },
      entityKey: "terminal",
      filterModule: "terminal",
      findGridColumns: [
        { name: "nome", caption: "Terminal", width: "*", minWidth: 200 },
        {
          name: "serieNfce",
          caption: "Série da NFC-e",
          width: 140,
          // A series of 0 or none shows as the company's own.
          calculateCellValue: ({ serieNfce }: TerminalJson) => serieNfce || "A da empresa",
        },
        {
          name: "deviceId",
          caption: "Máquina",
          width: 140,
          calculateCellValue: ({ deviceId }: TerminalJson) => (deviceId ? "Ligada" : "Nenhuma"),
        },
        { name: "updatedAt", caption: "Alterado em", type: "datetime", width: 170 },
      ],
      findFilters: [],
    });
    this.setRecord();
  }

  override getModel(): TerminalJson {
    return { nome: "" };
  }

  /** Sets the series; one that is empty, 0 or no number removes it. Answers whether the till has one now. */
  async setNfceSeries({ id = "" }: TerminalJson, serie: string): Promise<boolean> {
    // "3" becomes 3 and is sent as such; "" becomes 0, "abc" NaN and "1.5" a fraction, and all
    // three are sent as 0.
    const wanted = Number(serie);
    await this.call(calls.setNfceSeries, { id, serie: isSeries(wanted) ? wanted : 0 });
    // Reached only once the call has succeeded; a failed call rejects and gives no answer.
    return isSeries(wanted);
  }
}
