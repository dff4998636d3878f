/** A rental that was booked ahead starts with the mileage and the fuel of the day on which its car leaves. */
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { BLOCKING, reservations } from "./reservations.ts";

/** Gives the car's present mileage and fuel to its rentals that begin after a moment. */
export function followMileage(context: Context, vehicleId: string, after = "", except = ""): void {
  const vehicle = context.records(VehicleSchema).find(vehicleId);
  if (!vehicle) return;
  const { odometer: vehicleOdometer = 0, fuelLevel: vehicleFuelLevel } = vehicle;
  const coming = reservations(context)
    .list({ match: { "entity.id": vehicleId, status: [...BLOCKING] } })
    .filter(
      ({ sourceId, startDate = "" }) => sourceId && sourceId !== except && Date.parse(startDate) > Date.parse(after),
    );
  for (const { sourceId = "" } of coming)
    if (orders(context).find(sourceId))
      changeOrder(
        context,
        sourceId,
        (order) => {
          const { rentCar = {} } = order;
          const isSame =
            Number(rentCar.vehicleOdometer ?? 0) === vehicleOdometer &&
            (rentCar.vehicleFuelLevel ?? "") === (vehicleFuelLevel ?? "");
          return isSame ? order : { ...order, rentCar: { ...rentCar, vehicleOdometer, vehicleFuelLevel } };
        },
        { right: null },
      );
}
