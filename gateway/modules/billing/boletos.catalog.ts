/*
 * Tells the catalog code how boletos can be filtered: by state, with choices built from the shared
 * vocabulary, and by a range of due dates, plus two presets.
 */
import { BoletoSchema } from "#schema/boleto/boleto_pb.js";
import { situacoesBoleto } from "../../../src/modules/billing/shared/vocabulary.ts";
import type { Catalog } from "../../core/catalogs.ts";

/**
 * Builds the condition list of a preset, so `having("EMITIDO")` asks for boletos whose `situacao`
 * equals EMITIDO.
 */
const having = (value: string) => [
  { fieldName: "situacao", fieldType: "SELECT" as const, operator: "EQUALS" as const, value },
];

const catalog: Catalog = {
  module: "boleto",
  record: BoletoSchema,
  fields: [
    {
      fieldName: "situacao",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: Object.entries(situacoesBoleto).map(([value, { text }]) => ({ value, label: text })),
    },
    { fieldName: "vencimento", label: "Vence", fieldType: "DATE", operator: "BETWEEN", pin: true },
  ],
  presets: [
    { id: "issued", name: "Esperam remessa", conditions: having("EMITIDO") },
    { id: "rejected", name: "Rejeitados", description: "O banco não os registrou", conditions: having("REJEITADO") },
  ],
  where: () => ({}),
};
export default catalog;
