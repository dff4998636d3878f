/*
 * Describes to the filter screens which quotation fields can be filtered, including those inside
 * items and proposals, and offers one ready filter for quotations still in progress, whose three
 * statuses travel as one comma-separated text.
 */
import { QuotationSchema } from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { quotationFields } from "../../../src/modules/purchasing/shared/quotationFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "quotation",
  record: QuotationSchema,
  fields: filterFields(quotationFields, {
    status: { pin: true },
    requestDate: {},
    expirationDate: {},
    requesterName: {},
    "items[*].productName": {},
    "proposals[*].vendorName": {},
  }),
  // Adds no condition of its own, whatever it is called with.
  where: () => ({}),
  presets: [
    {
      id: "open",
      name: "Em aberto",
      conditions: [
        {
          fieldName: "status",
          fieldType: "MULTI_SELECT",
          operator: "IN",
          value: "QUOTATION_STATUS_DRAFT,QUOTATION_STATUS_REQUESTED,QUOTATION_STATUS_IN_PROGRESS",
        },
      ],
    },
  ],
};
export default catalog;
