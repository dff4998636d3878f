/*
 * Describes how purchase orders can be filtered: by which fields, which of them are pinned, and
 * with one ready-made filter for orders that still wait for goods. The supplier is looked up among
 * persons and matched by id.
 */
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { AWAITED } from "../../../src/modules/purchasing/shared/orderRules.ts";
import { orderFields } from "../../../src/modules/purchasing/shared/orderFields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "purchase_order",
  record: PurchaseOrderSchema,
  fields: [
    ...filterFields(orderFields, { status: { pin: true } }),
    {
      fieldName: "vendorId",
      label: orderFields.vendorName.caption,
      fieldType: "LOOKUP",
      pin: true,
      lookupComponent: "Person",
      lookupFieldName: "name",
      lookupFilter: { type: "vendor" },
    },
    ...filterFields(orderFields, {
      issueDate: {},
      expectedDeliveryDate: {},
      buyerName: {},
      totalAmount: {},
      "items[*].productName": {},
    }),
  ],
  where: () => ({}),
  // Gives the word for orders that are left out, here cancelled ones; any other status answers
  // undefined.
  leftOut: ({ status }) => (status === "PURCHASE_ORDER_STATUS_CANCELED" ? "cancelados" : undefined),
  presets: [
    {
      id: "awaited",
      name: "A receber",
      conditions: [{ fieldName: "status", fieldType: "MULTI_SELECT", operator: "IN", value: AWAITED.join(",") }],
    },
  ],
};
export default catalog;
