/*
 * Describes how lists of rentals can be filtered. The general order fields come first, followed by
 * those for dates, mileage, car and pickup place under rentCar. Only situacao and the two rental
 * dates are pinned; the pin of the other order fields is switched off. The presets combine
 * conditions on these same fields, and the where function narrows the records to rentals.
 */
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { orderFields } from "../orders/shared/filterFields.ts";
import { ofType } from "../orders/shared/orders.ts";

const text = { fieldType: "STRING", operator: "CONTAINS" } as const;
/**
 * Shared by the three presets, so that cancelled rentals stay out of each.
 */
const standing = {
  fieldName: "situacao",
  fieldType: "MULTI_SELECT",
  operator: "IN",
  value: "PENDENTE,FECHADO",
} as const;
const rental: FilterFieldJson[] = [
  { fieldName: "rentCar.startDate", label: "Retirada", fieldType: "DATE", operator: "BETWEEN", pin: true },
  { fieldName: "rentCar.endDate", label: "Devolução", fieldType: "DATE", operator: "BETWEEN", pin: true },
  { fieldName: "rentCar.returnedAt", label: "Devolvido em", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "rentCar.finalOdometer", label: "Km na volta", fieldType: "INT", operator: "GTE" },
  { fieldName: "rentCar.vehicleLicensePlate", label: "Placa", ...text },
  { fieldName: "rentCar.vehicleMake", label: "Marca", ...text },
  { fieldName: "rentCar.vehicleModel", label: "Modelo", ...text },
  { fieldName: "rentCar.pickupLocation", label: "Local de retirada", ...text },
];

/**
 * The preset for late rentals also asks for a finalOdometer of at most 0, because a recorded
 * return stores its mileage there: a car that came back with 42000 km drops out.
 */
const catalog: Catalog = {
  module: "rentcar",
  record: PedidoSchema,
  // Rentals are filtered by their own dates, not by seller and date of sale.
  fields: [...orderFields.map((field) => ({ ...field, pin: field.fieldName === "situacao" })), ...rental],
  where: (context) => ofType(context, "TIPO_RENT_CAR"),
  presets: [
    {
      id: "late",
      name: "Atrasadas",
      conditions: [
        { fieldName: "rentCar.endDate", fieldType: "DATE", operator: "BETWEEN", value: "overdue" },
        { fieldName: "rentCar.finalOdometer", fieldType: "INT", operator: "LTE", value: "0" },
        standing,
      ],
    },
    {
      id: "out",
      name: "Retiradas de hoje",
      conditions: [
        { fieldName: "rentCar.startDate", fieldType: "DATE", operator: "BETWEEN", value: "today" },
        standing,
      ],
    },
    {
      id: "back",
      name: "Devoluções de hoje",
      conditions: [{ fieldName: "rentCar.endDate", fieldType: "DATE", operator: "BETWEEN", value: "today" }, standing],
    },
  ],
};
export default catalog;
