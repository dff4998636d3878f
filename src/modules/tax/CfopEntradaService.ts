import { CfopEntradaService as calls } from "#schema/cfopentrada/cfopentrada_calls.js";
import type { CfopEntradaJson } from "#schema/cfopentrada/cfopentrada_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { StandardService } from "./shared/StandardService";
import { entryFields } from "./shared/tableFields";

export class CfopEntradaService extends StandardService<CfopEntradaJson> {
  constructor() {
    super({
      calls,
      entityKey: "cfopEntrada",
      filterModule: "cfopentrada",
      fields: entryFields,
      findGridColumns: gridColumns(entryFields, {
        sufixo: { width: 90 },
        descricao: { width: "*", minWidth: 240 },
        sufixoEntrada: { width: 100 },
        sufixoUsoConsumo: { width: 130 },
        icmsCst: { width: 80 },
        icmsCsosn: { width: 90 },
        padrao: { width: 120, calculateCellValue: ({ padrao }) => (padrao ? "Padrão" : "Da empresa") },
      }),
      findFilters: [],
    });
  }

  override getModel(): CfopEntradaJson {
    const empty = {
      id: null,
      createdAt: null,
      sufixo: null,
      descricao: null,
      sufixoEntrada: null,
      sufixoUsoConsumo: null,
      icmsCst: null,
      icmsCsosn: null,
    };
    return { ...empty, padrao: false, somenteLeitura: false } as unknown as CfopEntradaJson;
  }
}
