import { expect, it } from "vitest";
import type { DealDataJson, MessageJson } from "#schema/apps/message/message_pb.js";
import { agesOf, alertsOf, forecastOf, monthlyTotals } from "./figures.ts";

const now = new Date(2026, 11, 24, 12);
const daysAgo = (days: number) => new Date(+now - days * 86_400_000).toISOString();
const deal = (dealData: DealDataJson, more: MessageJson = {}): MessageJson => ({
  id: "1",
  title: "Bar",
  createdAt: daysAgo(0),
  updatedAt: daysAgo(0),
  dealData,
  ...more,
});

it("weighs what is open by its chance, month by month", () => {
  const open = [
    deal({ amount: 8000, probability: 40, closeForecast: "2027-01-10T12:00:00Z" }),
    deal({ amount: 5000, probability: 70, closeForecast: "2026-12-30T12:00:00Z" }),
  ];
  const forecast = forecastOf(open);
  expect(forecast).toMatchObject({ totalBruto: 13_000, totalPonderado: 6700, qtdeDeals: 2 });
  expect(forecast.porMes).toMatchObject([
    { anoMes: "2026-12", ponderado: 3500 },
    { anoMes: "2027-01", ponderado: 3200 },
  ]);
  expect(forecastOf([deal({ amount: 8000, probability: 70 }), open[1]]).totalPonderado).toBe(9100);
});

it("counts deals in the month in which they were closed, and open ones in that of their making", () => {
  const months = monthlyTotals(
    [
      deal(
        { amount: 100, outcome: "DEAL_OUTCOME_CONCLUDED" },
        { createdAt: daysAgo(300), resolvedAt: "2026-11-30T12:00:00Z" },
      ),
      deal({ amount: 0.1, outcome: "DEAL_OUTCOME_LOST" }, { resolvedAt: "2026-12-01T12:00:00Z" }),
      deal({ amount: 0.2, outcome: "DEAL_OUTCOME_LOST" }, { resolvedAt: "2026-12-02T12:00:00Z" }),
      deal({ amount: 50 }, { createdAt: "2026-12-01T12:00:00Z" }),
      deal({ amount: 50 }, { createdAt: "2025-12-31T12:00:00Z" }),
    ],
    now,
  );
  expect(months).toHaveLength(12);
  expect([months[0].anoMes, months[11].anoMes]).toEqual(["2026-01", "2026-12"]);
  expect(months[10]).toMatchObject({ ganho: { qtde: 1, total: 100 }, perdido: { qtde: 0 } });
  expect(months[11]).toMatchObject({ aberto: { qtde: 1, total: 50 }, perdido: { qtde: 2, total: 0.3 } });
});

it("names what needs attention, and groups deals by their age", () => {
  const stages = [{ id: "f", stages: [{ id: "a" }] }];
  const open = [
    deal({ amount: 10, pipelineId: "f", stageId: "a" }, { id: "1", updatedAt: daysAgo(4), createdAt: daysAgo(8) }),
    deal({ amount: 90, pipelineId: "f", stageId: "a", closeForecast: daysAgo(2) }, { id: "2", createdAt: daysAgo(61) }),
    deal({ amount: 50, pipelineId: "f", stageId: "a" }, { id: "3", createdAt: daysAgo(7) }),
  ];
  const pending = new Map([
    ["2", [{ title: "Ligar", dueAt: daysAgo(1) }]],
    ["3", [{ title: "Ligar", dueAt: daysAgo(-1) }]],
  ]);
  expect(alertsOf(open, pending, stages, +now).map(({ dealId, tipo }) => [dealId, tipo])).toEqual([
    ["2", "ATIVIDADE_ATRASADA"],
    ["2", "PREVISAO_VENCIDA"],
    ["1", "SEM_ATIVIDADE"],
    ["1", "ESFRIANDO"],
  ]);
  expect(agesOf(open, +now).map(({ qtde }) => qtde)).toEqual([1, 1, 0, 0, 1]);
});
