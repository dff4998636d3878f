import { BatchSchema } from "#schema/batch/batch_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { batchFields } from "../../../src/modules/stock/shared/batchFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "batch",
  record: BatchSchema,
  where: () => ({}),
  fields: filterFields(batchFields, {
    status: { pin: true },
    expirationDate: { pin: true },
    stockId: { pin: true },
    supplierId: {},
    productName: {},
    quantity: {},
    manufacturingDate: {},
  }),
};
export default catalog;
