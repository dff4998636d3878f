/*
 * Defines how fuel tank measurements are offered as a catalog: four fields picked from the shared
 * definitions, tank number and date pinned, with no extra condition from where.
 */
import { MedicaoSchema } from "#schema/medicao/medicao_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { measurementFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "medicao",
  record: MedicaoSchema,
  fields: filterFields(measurementFields, {
    tanqueNumero: { pin: true },
    dataHora: { fieldType: "DATE", pin: true },
    origem: {},
    produtoNome: {},
  }),
  where: () => ({}),
};
export default catalog;
