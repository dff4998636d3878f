/** Cars that are rented out, for steps and sentences. */
import { VehicleSchema } from "#schema/produto/produto_pb.js";
import { Context } from "../core/context.ts";
import type { Deal } from "./paper.ts";
import { ORG, perTown, type Customer, type Town } from "./town.ts";

const DAY = 86_400_000;

/** What a day costs, in cents. */
export const cars = { mobi: 15000, argo: 18035 } as const;
export type Car = keyof typeof cars;

export interface Rental extends Deal {
  customer: Customer;
  car: Car;
  start: number;
  end: number;
  /** When the car came back. */
  back?: number;
  paid: number;
  isCancelled?: boolean;
}
export const rentals = perTown((): Rental[] => []);

/** Each begun day is charged, also those after the agreed ones. */
export const priceOfRental = ({ car, start, end, back = 0 }: Rental): number =>
  Math.ceil((Math.max(end, back) - start) / DAY) * cars[car];

/** Whether somebody else has the car in that time. One that is not back in time may still be so a day from now. */
export function isTaken(town: Town, car: Car, start: number, end: number, except?: Rental): boolean {
  const now = Date.now();
  return rentals(town).some((one) => {
    if (one === except || one.isCancelled || one.back || one.car !== car) return false;
    const until = one.end <= now ? now + DAY : one.end;
    return one.start < end && until > start;
  });
}

export const openGarage = perTown(({ store }) => {
  const vehicles = new Context(store, { orgId: ORG }).records(VehicleSchema);
  for (const [id, cents] of Object.entries(cars))
    vehicles.create(
      { make: "Fiat", model: id, dailyRate: cents / 100, odometer: 1000, fuelLevel: "8/8", status: 1 },
      id,
    );
  return { isOpen: true };
});
