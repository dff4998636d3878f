import { VeiculoSchema } from "#schema/veiculo/veiculo_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { vehicleFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "veiculo",
  record: VeiculoSchema,
  fields: filterFields(vehicleFields, { pessoaNome: { pin: true }, inativo: { pin: true }, tag: {} }),
  where: () => ({}),
};
export default catalog;
