import { CustodiaSchema } from "#schema/custodia/custodia_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "custodia",
  record: CustodiaSchema,
  fields: [],
  presets: [{ id: "active", name: "Com o cliente", conditions: [{ fieldName: "status", fieldType: "SELECT", operator: "EQUALS", value: "CUSTODIA_STATUS_ATIVA" }] }],
};
export default catalog;
