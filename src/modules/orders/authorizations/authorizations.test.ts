// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { httpClient } from "@/core/services/http";
import { appointmentText } from "@/modules/agenda/shared/appointment";
import { AuthorizedSalesService } from "./AuthorizedSalesService";
import { useAgreement } from "./useAgreement";

/**
 * Months count from 0, so 2 is March. Both times are made from local time, so that the expected
 * 14:30 does not hang on the time zone of the machine.
 */
const startTime = new Date(2026, 2, 12, 14, 30).toISOString();
const endTime = new Date(2026, 2, 12, 15).toISOString();
it.each([
  [{}, ""],
  [{ startTime }, "12/03/2026, 14:30"],
  [{ startTime, endTime, status: "EVENT_STATUS_CANCELLED" }, "12/03/2026, 14:30 às 15:00 (cancelado)"],
] as const)("appointment %j", (event, text) => expect(appointmentText(event)).toBe(text));

// A new store for each test, since the agreement code reads the configuration from one.
beforeEach(() => setActivePinia(createPinia()));

it("the agreement chosen last decides whom and what is offered, however late the others answer; without one nothing is asked", async () => {
  const service = new AuthorizedSalesService();
  const { choose } = useAgreement(service);
  // Replaced at once by the real resolver, because a promise runs its executor immediately.
  let release = () => {};
  const slow = new Promise<void>((resolve) => (release = resolve));
  const request = vi.spyOn(httpClient, "request").mockImplementation(async ({ url = "", data }) => {
    const { partnershipId } = data as { partnershipId: string };
    // Only the answers for "a" wait, so those for "b" overtake them.
    if (partnershipId === "a") await slow;
    const rows = url.includes("servicos")
      ? { partnershipServiceList: [{ id: "r", serviceId: `service ${partnershipId}` }] }
      : { partnershipProfessionalList: [] };
    return { data: rows, headers: {} } as never;
  });
  // Not awaited yet: "a" must still be on its way when "b" is chosen.
  const first = choose({ id: "a", name: "A" });
  await choose({ id: "b", name: "B" });
  release();
  await first;
  expect(service.servicosIdsFilter).toEqual(["service b"]);
  // Choosing nothing must leave this count as it is, while it empties the service filter and
  // removes the holder "Rita".
  const calls = request.mock.calls.length;
  service.record.partnership!.titularName = "Rita";
  await choose();
  expect([request.mock.calls.length, service.servicosIdsFilter, service.record.partnership!.titularName]).toEqual([
    calls,
    [],
    "",
  ]);
});
