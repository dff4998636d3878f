/*
 * Runs daily defaults under a fake clock that passes midnight, to check that an untouched value
 * moves on while a chosen one stays.
 */
import { expect, it, vi } from "vitest";
import { effectScope, reactive } from "vue";
import { useDaily } from "./useToday";

it("a field of a page that stays open proposes the new day, and keeps what somebody has chosen", () => {
  vi.useFakeTimers({ now: new Date("2026-12-31T23:59:30") });
  const scope = effectScope();
  const period = scope.run(() =>
    reactive({
      from: useDaily<string | null>((day) => `${day.slice(0, 7)}-01`),
      to: useDaily<string | null>((day) => day),
    }),
  )!;
  expect(period).toEqual({ from: "2026-12-01", to: "2026-12-31" });
  // Null counts as a choice too, because the setter wraps whatever it gets in an object.
  period.to = null;
  vi.advanceTimersByTime(60_000);
  expect(period).toEqual({ from: "2027-01-01", to: null });
  scope.stop();
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});
