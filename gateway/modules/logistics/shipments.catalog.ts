import { ShipmentSchema } from "#schema/shipment/shipment_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { shipmentFields } from "../../../src/modules/logistics/shared/fields.ts";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "shipment",
  record: ShipmentSchema,
  fields: [
    ...filterFields(shipmentFields, { dispatchStatus: { pin: true } }),
    {
      fieldName: "carrierPersonId",
      label: shipmentFields.carrierName.caption,
      fieldType: "LOOKUP",
      pin: true,
      lookupComponent: "Person",
      lookupFieldName: "name",
      lookupFilter: { type: "transporter" },
    },
    {
      fieldName: "driverPersonId",
      label: shipmentFields.driverName.caption,
      fieldType: "LOOKUP",
      lookupComponent: "Person",
      lookupFieldName: "name",
      lookupFilter: { type: "driver" },
    },
    ...filterFields(shipmentFields, { dispatchedAt: {}, completedAt: {}, vehiclePlate: {}, externalShipmentCode: {} }),
    { fieldName: "orders[*].customerName", label: "Cliente", fieldType: "STRING" },
    { fieldName: "orders[*].city", label: "Cidade", fieldType: "STRING" },
  ],
  where: () => ({}),
  presets: [
    {
      id: "road",
      name: "Em trânsito",
      conditions: [{ fieldName: "dispatchStatus", fieldType: "SELECT", operator: "EQUALS", value: "IN_TRANSIT" }],
    },
  ],
};
export default catalog;
