/*
 * Checks how the message dashboard deals with late answers, failed loads and a period whose dates
 * are still missing. The service hands out promises that the test settles itself, in the order it
 * needs, while the figures come from the real computation.
 */
import { expect, it, vi } from "vitest";
import type { MessageRow } from "@/modules/messages/shared/MessageService";
import { computeDashboardMetrics } from "@/modules/messages/metrics";
import { useMessageDashboard } from "./useMessageDashboard";

/** A service whose answers the test gives when it wants. */
function slowService() {
  // The answers stand in the order of the requests, so answers[0] belongs to the oldest one.
  const answers: PromiseWithResolvers<MessageRow[]>[] = [];
  const listForDashboard = vi.fn(() => {
    const answer = Promise.withResolvers<MessageRow[]>();
    answers.push(answer);
    return answer.promise;
  });
  return { service: { listForDashboard, computeDashboardMetrics }, answers };
}

/**
 * Lets waiting promise callbacks run before the refs are read.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

it("drops the answer of an older period, however late it comes", async () => {
  const { service, answers } = slowService();
  const { choose, metrics, isLoading } = useMessageDashboard(service);
  // Choosing a period starts a load by itself, so these two lines make two requests.
  choose("90d");
  choose("7d");
  answers[1].resolve([{ status: "STATUS_SENT" }]);
  await settle();
  expect([metrics.value.total, isLoading.value]).toEqual([1, false]);
  // Three rows would turn the total into 3 if the older answer were still taken.
  answers[0].resolve([{}, {}, {}]);
  await settle();
  expect(metrics.value.total).toBe(1);
});

it("says that a load failed instead of showing old figures, and waits for the dates of a period of one's own", async () => {
  const { service, answers } = slowService();
  const { choose, load, metrics, hasFailed, isLoading } = useMessageDashboard(service);
  vi.spyOn(console, "error").mockImplementation(() => {});
  void load();
  answers[0].resolve([{}]);
  await settle();
  // This period has no dates yet, so choosing it sends nothing; the second request comes from the
  // load below.
  choose("custom");
  expect(service.listForDashboard).toHaveBeenCalledTimes(1);
  void load();
  answers[1].reject(new Error("down"));
  await settle();
  expect([metrics.value.total, hasFailed.value, isLoading.value]).toEqual([0, true, false]);
});
