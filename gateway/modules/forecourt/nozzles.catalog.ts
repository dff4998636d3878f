/*
 * Defines how nozzles are offered as a catalog: four fields picked from the shared definitions,
 * nozzle number and product name pinned, with no extra condition from where.
 */
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { nozzleFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "bico",
  record: BicoSchema,
  fields: filterFields(nozzleFields, {
    numero: { pin: true },
    numBomba: {},
    numTanque: {},
    produtoNome: { pin: true },
  }),
  where: () => ({}),
};
export default catalog;
