import { ReviewSchema } from "#schema/review/review_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { reviewFields } from "../../../src/modules/store/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "review",
  record: ReviewSchema,
  where: () => ({}),
  fields: filterFields(reviewFields, {
    status: { pin: true },
    rating: {},
    targetName: {},
    customerName: {},
    verified: {},
    createdAt: {},
  }),
  presets: [
    {
      id: "aguardando",
      name: "Aguardando",
      description: "Ainda não apareceram na loja",
      conditions: [{ fieldName: "status", fieldType: "STRING", operator: "IN", value: "REVIEW_STATUS_PENDING" }],
    },
  ],
};
export default catalog;
