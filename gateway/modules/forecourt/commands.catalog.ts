/*
 * Describes the pump commands for the catalog machinery: of the shared command fields, type and
 * status are pinned, `createdAt` filters as a date, and `where` adds no condition.
 */
import { ComandoSchema } from "#schema/comando/comando_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { commandFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "comando",
  record: ComandoSchema,
  fields: filterFields(commandFields, {
    tipo: { pin: true },
    situacao: { pin: true },
    createdAt: { fieldType: "DATE" },
    numeroBomba: {},
    numeroBico: {},
  }),
  where: () => ({}),
};
export default catalog;
