/*
 * Describes fuel-book sheets as a catalog: the record it lists, the fields it filters by, and no
 * condition of its own.
 */
import { LmcSchema } from "#schema/lmc/lmc_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { sheetFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "lmc",
  record: LmcSchema,
  fields: filterFields(sheetFields, { data: { pin: true }, produtoNome: { pin: true }, numero: {} }),
  where: () => ({}),
};
export default catalog;
