/*
 * Runs nextCycleDay over a table of contract, due day and expected next day, with the defaults in
 * the first row.
 */
import { expect, it } from "vitest";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import { nextCycleDay } from "./recurrence";

// The start day counts only if the due day ends its month: from 2026-02-28, a start on the 30th
// gives 03-30.
it.each<[ContractJson, string, string]>([
  [{}, "2026-03-10", "2026-04-10"],
  [{ recurrenceType: "DAILY", recurrenceIncrement: 10 }, "2026-02-25", "2026-03-07"],
  [{ recurrenceType: "WEEKLY", recurrenceIncrement: 2 }, "2026-03-10", "2026-03-24"],
  [{ recurrenceType: "YEARLY" }, "2028-02-29", "2029-02-28"],
  [{ startDate: "2026-01-31T12:00:00Z" }, "2026-01-31", "2026-02-28"],
  [{ startDate: "2026-01-31T12:00:00Z" }, "2026-02-28", "2026-03-31"],
  [{ startDate: "2026-01-30T12:00:00Z" }, "2026-02-28", "2026-03-30"],
  [{ startDate: "2026-01-05T12:00:00Z" }, "2026-02-28", "2026-03-28"],
])("the cycle %o that ends on %s goes on until %s", (contract, due, next) =>
  expect(nextCycleDay(contract, due)).toBe(next),
);
