/*
 * Describes the "fleet" list: its records are vehicles, ten of the shared vehicle fields can be
 * filtered, status and type are pinned, and the list adds no condition of its own.
 */
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { vehicleFields } from "../../../src/modules/rentals/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "fleet",
  record: VehicleSchema,
  fields: filterFields(vehicleFields, {
    status: { pin: true },
    type: { pin: true },
    make: {},
    model: {},
    licensePlate: {},
    year: {},
    color: {},
    fuelType: {},
    location: {},
    dailyRate: {},
  }),
  where: () => ({}),
};
export default catalog;
