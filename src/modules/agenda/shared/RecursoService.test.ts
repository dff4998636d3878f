/*
 * Checks what a cloned resource keeps: working hours are carried over, while the linked person and
 * the exceptions are emptied.
 */
import { expect, it } from "vitest";
import { RecursoService } from "./RecursoService";

it("copies a professional's hours for a colleague, and neither who it is nor the days off", () => {
  const service = new RecursoService();
  const availability = [{ dayOfWeek: "DAY_OF_WEEK_MONDAY" as const, startTime: "08:00", endTime: "12:00" }];
  const exceptions = [{ date: "2027-04-05", available: false }];
  // The record carries hours and a day off alike, so the result shows that only the latter is
  // dropped.
  service.setRecord({ id: "1", name: "Ana", personId: "ana", personName: "Ana", availability, exceptions } as object);
  service.cloneRecord();
  expect(service.record).toMatchObject({ personId: "", personName: "", availability, exceptions: [] });
});
