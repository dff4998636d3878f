/*
 * Describes counters as a catalog, with the fields by which they can be filtered: part of the name
 * and the two restart settings. It gives no list function of its own.
 */
import { SequencialSchema } from "#schema/sequencial/sequencial_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "sequencial",
  record: SequencialSchema,
  fields: [
    { fieldName: "name", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "dailyReset", label: "Reinicia a cada dia", fieldType: "BOOLEAN" },
    { fieldName: "monthlyReset", label: "Reinicia a cada mês", fieldType: "BOOLEAN" },
  ],
};
export default catalog;
