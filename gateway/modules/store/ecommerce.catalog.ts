import { EcommerceSchema } from "#schema/ecommerce/ecommerce_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { storeFields } from "../../../src/modules/store/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "ecommerce",
  record: EcommerceSchema,
  where: () => ({}),
  fields: filterFields(storeFields, { storeSlug: { label: "Endereço" }, enabled: { label: "Ativa", pin: true } }),
};
export default catalog;
