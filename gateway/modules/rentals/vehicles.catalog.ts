import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { vehicleFields } from "../../../src/modules/rentals/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "fleet",
  record: VehicleSchema,
  fields: filterFields(vehicleFields, { make: { pin: true }, model: { pin: true }, licensePlate: {}, year: {}, color: {}, location: {}, dailyRate: {} }),
  where: () => ({}),
};
export default catalog;
