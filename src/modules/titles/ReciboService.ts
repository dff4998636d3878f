/*
 * Handles receipts through BaseCrudService, adding the print, clone and import calls. These go
 * straight to the server and give back what it answers, without merging anything into the open
 * record.
 */
import { ReciboService as calls } from "#schema/recibo/recibo_calls.js";
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { OnceKey } from "@/core/services/once";
import { receiptFields } from "./shared/receiptFields";

/** Receipts: that an amount was paid or received. */
export default class ReciboService extends BaseCrudService<ReciboJson> {
  constructor() {
    super({
      calls,
      entityKey: "recibo",
      fields: receiptFields,
      findGridColumns: gridColumns(receiptFields, {
        numero: { caption: "Nº", width: 70, minWidth: 70, alignment: "left" },
        dataHoraRegistro: { width: 110 },
        tipo: { width: 110 },
        pessoaNome: { width: "*", minWidth: 200, openRecordLink: true },
        referente: { width: 320 },
        valor: { width: 130 },
      }),
    });
  }

  override getModel(): ReciboJson {
    // A new receipt is of type "r", the one montaRecibo gives to every kind but "pag", and carries
    // the current moment in UTC.
    return { tipo: "r", dataHoraRegistro: new Date().toISOString(), pessoaNome: "", referente: "", recebidoPor: "" };
  }

  /** Data of the receipt for the report viewer. */
  async imprimir(id: string): Promise<string> {
    return (await this.call(calls.imprimirRecibo, { id })).response?.data ?? "";
  }

  async clonar(id: string, once?: OnceKey): Promise<ReciboJson> {
    // An answer without a receipt becomes an empty object, so a caller that needs the copy's id
    // has to check for it.
    return (await this.call(calls.cloneRecibo, { id }, { once })).recibo ?? {};
  }

  importa(fileContent: string, fileName: string, validateOnly = false, once?: OnceKey) {
    // The import sets a timeout of its own, unlike the other calls here. Leaving out validateOnly
    // asks for the import itself, not just for a check.
    return this.call(calls.import, { fileContent, fileName, validateOnly }, { timeout: 120_000, once });
  }
}
