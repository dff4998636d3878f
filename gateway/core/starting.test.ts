/*
 * Checks the work of each day and of each company on test companies, with a clock that the first
 * test moves by hand. `everyDay` registers for the whole module, so the second test calls
 * `forEachCompany` directly and stays clear of that work.
 */
import "./zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { makeTestCompanies } from "./testCompanies.ts";
import { everyDay, forEachCompany, workOfDay } from "./starting.ts";

const shop = makeTestCompanies([{ id: "loja", name: "Loja", status: "STATUS_ACTIVE" }], () => undefined);
afterAll(() => {
  vi.useRealTimers();
  shop.close();
});

it("each day has its work once, also when midnight overtakes that of the day before", async () => {
  // Only `Date` is faked; real timers keep running.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-12-31T23:59:50-03:00") });
  const days: number[] = [];
  everyDay(() => {
    days.push(new Date().getDate());
    if (days.length === 1) vi.setSystemTime(new Date("2027-01-01T00:00:05-03:00"));
  });
  // The first round stores the 31st, read before the work moved the clock; the second finds the
  // 1st not done and works again; the third finds it done and skips.
  for (let minute = 0; minute < 3; minute++) await workOfDay(shop.store);
  expect(days).toEqual([31, 1]);
});

it("a fault in one company leaves the others their work", async () => {
  const orgs = ["a", "b", "c"].map((id) => ({ id, name: `Loja ${id}`, status: "STATUS_ACTIVE" as const }));
  const companies = makeTestCompanies(orgs, () => undefined);
  const failure = vi.spyOn(console, "error").mockReturnValue();
  const done: string[] = [];
  await forEachCompany(companies.store, ({ orgId }) => {
    if (orgId === "a") throw new Error("out of paper");
    done.push(orgId);
  });
  expect(done).toEqual(["b", "c"]);
  // Only company "a" logs an error.
  expect(failure).toHaveBeenCalledTimes(1);
  failure.mockRestore();
  companies.close();
});
