import { afterEach, expect, it, vi } from "vitest";
import { effectScope, nextTick } from "vue";
import { useDashboard } from "./useDashboard";

afterEach(() => vi.useRealTimers());

it("left open overnight, it shows the new day", async () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 31, 23, 58) });
  const days: number[] = [];
  const scope = effectScope();
  const dashboard = scope.run(() => useDashboard(async ({ to }) => void days.push(new Date(to).getDate()), undefined))!;
  await dashboard.load();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await nextTick();
  expect(days).toEqual([31, 1]);
  scope.stop();
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  expect(days).toHaveLength(2);
});
