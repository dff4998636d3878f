/*
 * Starts a fake clock ten seconds before midnight and lets the first job push it into the new
 * year, then calls the daily run three times for one active company.
 */
import "../../../core/zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { makeTestCompanies } from "../../../core/testCompanies.ts";
import { everyDay, workOfDay } from "./daily.ts";

const shop = makeTestCompanies([{ id: "loja", name: "Loja", status: "STATUS_ACTIVE" }], () => undefined);
afterAll(() => {
  vi.useRealTimers();
  shop.close();
});

it("each day has its work once, also when midnight overtakes that of the day before", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-12-31T23:59:50-03:00") });
  const days: number[] = [];
  everyDay(() => {
    days.push(new Date().getDate());
    if (days.length === 1) vi.setSystemTime(new Date("2027-01-01T00:00:05-03:00"));
  });
  // The first run is stored under the 31st, so the second still works for the 1st; the third finds
  // that day done.
  for (let minute = 0; minute < 3; minute++) await workOfDay(shop.store);
  expect(days).toEqual([31, 1]);
});
