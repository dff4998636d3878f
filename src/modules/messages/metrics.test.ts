import { expect, it } from "vitest";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { computeDashboardMetrics } from "./metrics";

const at = (day: number) => new Date(2026, 2, day, 23, 30).toISOString();

it("counts a message that was read as sent and delivered too, and no ticket as sent", () => {
  const rows: MessageJson[] = [
    {
      status: "STATUS_READ",
      channel: "CHANNEL_EMAIL",
      createdAt: at(1),
      trackingEvents: [{ type: "TRACKING_EVENT_TYPE_CLICKED" }],
    },
    { status: "STATUS_DELIVERED", channel: "CHANNEL_SMS", createdAt: at(4) },
    { status: "STATUS_SENT", channel: "CHANNEL_SMS", createdAt: at(4) },
    { status: "STATUS_FAILED", channel: "CHANNEL_SMS", createdAt: at(4) },
    { status: "STATUS_PENDING", createdAt: at(4) },
    { status: "STATUS_OPEN" },
  ];
  const metrics = computeDashboardMetrics(rows);
  expect(metrics).toMatchObject({ total: 6, sent: 3, delivered: 2, read: 1, clicked: 1, failed: 1, pending: 1 });
  expect(metrics).toMatchObject({ deliveryRate: 50, readRate: 50, failureRate: 25 });
  expect(metrics.byChannel).toEqual([
    { channel: "CHANNEL_SMS", count: 3 },
    { channel: "CHANNEL_EMAIL", count: 1 },
  ]);
  expect(metrics.timeline.map(({ day, count, read, failed }) => [day, count, read, failed])).toEqual([
    ["2026-03-01", 1, 1, 0],
    ["2026-03-02", 0, 0, 0],
    ["2026-03-03", 0, 0, 0],
    ["2026-03-04", 4, 0, 1],
  ]);
});

it("gives zeros and empty lists for no messages", () => {
  expect(computeDashboardMetrics([])).toMatchObject({
    total: 0,
    deliveryRate: 0,
    readRate: 0,
    failureRate: 0,
    timeline: [],
    byType: [],
  });
});
