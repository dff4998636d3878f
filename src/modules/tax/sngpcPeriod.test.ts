/*
 * Checks that the next period starts where the last transmitted file of movements ended, and ends
 * yesterday or, at the earliest, on its own first day.
 */
import { expect, it } from "vitest";
import { lastSending, nextPeriod } from "./sngpcPeriod";

it("leaves no day out between two files", () => {
  const sent = (dataFim: string, transmitidoEm: string) => ({
    tipo: "MOVIMENTOS",
    status: "TRANSMITIDO",
    dataFim,
    transmitidoEm,
  });
  const sendings = [
    sent("2026-12-10", "2026-12-11T12:00:00Z"),
    { tipo: "INVENTARIO", status: "TRANSMITIDO", dataFim: "2026-12-20" },
    { tipo: "MOVIMENTOS", status: "REJEITADO", dataFim: "2026-12-18" },
  ];
  const next = (list: typeof sendings, today: string) => Object.values(nextPeriod(lastSending(list), 7, today));
  // No sending yet: seven days that end yesterday.
  expect(next([], "2026-12-24")).toEqual(["2026-12-17", "2026-12-23"]);
  // The inventory and the rejected file do not count, so the day after 2026-12-10 comes first.
  expect(next(sendings, "2026-12-18")).toEqual(["2026-12-11", "2026-12-17"]);
  // Sent at noon: the afternoon is still to come.
  expect(next([...sendings, sent("2026-12-17", "2026-12-17T15:00:00Z")], "2026-12-24")).toEqual([
    "2026-12-17",
    "2026-12-23",
  ]);
  expect(next([sent("2026-12-23", "2026-12-24T12:00:00Z")], "2026-12-24")).toEqual(["2026-12-24", "2026-12-24"]);
});
