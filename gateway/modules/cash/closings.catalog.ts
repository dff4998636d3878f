/*
 * Describes till closings for filtering: which fields can be filtered, which two are pinned, and
 * two ready-made filters, for closings awaiting a check and for those with a shortage.
 */
import { FechamentoCaixaSchema } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { closingFields } from "../../../src/modules/cash/shared/closings.ts";
import type { Catalog } from "../../core/catalogs.ts";

/**
 * Preset values are text, also for numbers. The difference is negative when money is missing, so
 * "at most -0.01" takes in shortages from one cent up and leaves out exact counts and surpluses.
 */
const catalog: Catalog = {
  module: "fechamentocaixa",
  record: FechamentoCaixaSchema,
  fields: filterFields(closingFields, {
    situacao: { pin: true },
    dataHoraFinal: { pin: true },
    operadorNome: {},
    numero: {},
    diferenca: {},
  }),
  // A rejected closing was counted again in another one, so leave it out of sums.
  leftOut: ({ situacao }) => (situacao === "REJEITADO" ? "rejeitados" : undefined),
  presets: [
    {
      id: "pendentes",
      name: "Esperam conferência",
      conditions: [{ fieldName: "situacao", fieldType: "MULTI_SELECT", operator: "IN", value: "PENDENTE" }],
    },
    {
      id: "faltas",
      name: "Com falta",
      description: "Foi contado menos do que o sistema apurou",
      conditions: [{ fieldName: "diferenca", fieldType: "FLOAT", operator: "LTE", value: "-0.01" }],
    },
  ],
};
export default catalog;
