/** The car of the fleet as a rental copies it. Both sides copy by this. */
import type { RentCarJson } from "#schema/pedido/rent_car_pb.js";
import type { VehicleJson } from "#schema/produto/produto_pb.js";
import { codeText, vehicleTypes } from "./tables.ts";

/**
 * Turns each falsy value into null, so an empty text and a year of 0 count as missing too.
 */
const orNull = <T>(value: T): T | undefined => value || (null as unknown as undefined);

/**
 * Each key is present even for an incomplete car, so that assigning the result over a rental
 * leaves nothing of the car before. Type 3 is copied as "Sedã", an unknown type as an empty text.
 */
export const carOf = ({
  id,
  make,
  model,
  year,
  type,
  licensePlate,
  vin,
  odometer,
  fuelLevel,
}: VehicleJson): RentCarJson => ({
  vehicleId: orNull(id),
  vehicleMake: orNull(make),
  vehicleModel: orNull(model),
  vehicleYear: orNull(year),
  vehicleType: codeText(vehicleTypes, type),
  vehicleLicensePlate: orNull(licensePlate),
  vehicleVin: orNull(vin),
  vehicleOdometer: odometer || 0,
  vehicleFuelLevel: orNull(fuelLevel),
});

/**
 * `carOf({})` would leave an empty text as the type, hence the null; the odometer stays 0.
 */
export const noCar = (): RentCarJson => ({ ...carOf({}), vehicleType: null as unknown as undefined });

/**
 * Missing parts leave no double spaces; with none at all the name is empty.
 */
export const carName = ({ vehicleMake, vehicleModel, vehicleLicensePlate }: RentCarJson = {}): string =>
  [vehicleMake, vehicleModel, vehicleLicensePlate].filter(Boolean).join(" ");
