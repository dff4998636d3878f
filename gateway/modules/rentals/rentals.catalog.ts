import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "../orders/shared/filterFields.ts";
import { ofType } from "../orders/shared/orders.ts";

const text = { fieldType: "STRING", operator: "CONTAINS" } as const;
const rental: FilterFieldJson[] = [
  { fieldName: "rentCar.startDate", label: "Retirada", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "rentCar.endDate", label: "Devolução", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "rentCar.vehicleLicensePlate", label: "Placa", ...text },
  { fieldName: "rentCar.vehicleMake", label: "Marca", ...text },
  { fieldName: "rentCar.vehicleModel", label: "Modelo", ...text },
  { fieldName: "rentCar.pickupLocation", label: "Local de retirada", ...text },
];

const catalog: Catalog = {
  module: "rentcar",
  record: PedidoSchema,
  fields: [...orderFields, ...rental],
  where: (context) => ofType(context, "TIPO_RENT_CAR"),
};
export default catalog;
