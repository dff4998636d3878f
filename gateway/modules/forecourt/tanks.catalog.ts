import { TanqueSchema } from "#schema/tanque/tanque_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { tankFields } from "../../../src/modules/forecourt/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "tanque",
  record: TanqueSchema,
  fields: filterFields(tankFields, { numero: { pin: true }, produtoNome: { pin: true }, capacidade: {} }),
  where: () => ({}),
};
export default catalog;
