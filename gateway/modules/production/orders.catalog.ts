/*
 * Describes to the shared filter code how production orders can be searched: their schema, the
 * fields on offer, and a preset for orders that are pending or in progress. Captions come from
 * orderFields wherever it has the field, so a change there shows up here too. Conditions pass
 * through meaning, while where adds no restriction of its own.
 */
import { ProductionOrderSchema } from "#schema/productionorder/productionorder_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { IN_PROGRESS, orderFields, PENDING } from "../../../src/modules/production/shared/orderFields.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { lateConditions } from "./late.ts";

const catalog: Catalog = {
  module: "productionorder",
  record: ProductionOrderSchema,
  fields: [
    ...filterFields(orderFields, { status: { pin: true } }),
    {
      fieldName: "productId",
      label: orderFields.productName.caption,
      fieldType: "LOOKUP",
      pin: true,
      lookupComponent: "Produto",
      lookupFieldName: "nome",
      lookupFilter: { composto: "true" },
    },
    { fieldName: "number", label: orderFields.number.caption, fieldType: "INT" },
    { fieldName: "demands[*].saleOrderNumber", label: "Pedido", fieldType: "INT" },
    ...filterFields(orderFields, {
      expectedDate: {},
      finishDate: {},
      createdAt: {},
      batchCode: {},
      plannedQuantity: {},
      totalCost: {},
      "inputs[*].productName": {},
    }),
  ],
  where: () => ({}),
  // Exchanges onlyLate for the same conditions that listFilter adds, so that the counted total and
  // the list agree.
  meaning: (condition) => (condition.fieldName === "onlyLate" ? lateConditions() : [condition]),
  presets: [
    {
      id: "open",
      name: "Em aberto",
      conditions: [
        { fieldName: "status", fieldType: "MULTI_SELECT", operator: "IN", value: `${PENDING},${IN_PROGRESS}` },
      ],
    },
  ],
};
export default catalog;
