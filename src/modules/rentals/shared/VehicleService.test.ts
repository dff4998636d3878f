/*
 * Checks cloning on the service alone, with no call to a server. `toMatchObject` compares only the
 * named fields, so whatever else the copy holds, its id for instance, is not tested.
 */
import { expect, it } from "vitest";
import { VehicleService } from "./VehicleService";

it("copies a car for the next one of its model, without what is known of the first one alone", () => {
  const service = new VehicleService();
  const first = { licensePlate: "RNT4E55", hqRentalId: "77", odometer: 41000, maintenanceHistory: [{ id: "1" }] };
  service.setRecord({ id: "1", model: "Polo", dailyRate: 150, ...first });
  service.cloneRecord();
  const own = { licensePlate: "", hqRentalId: "", odometer: 0, maintenanceHistory: [] };
  expect(service.record).toMatchObject({ model: "Polo", dailyRate: 150, ...own });
});
