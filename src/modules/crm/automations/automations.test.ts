/*
 * Covers the pure functions for automations and the parts of the service that need no backend:
 * figures of runs, copies, completing rules, rules in words and the rewriting of list filters. The
 * service cases make a new service each, so no record carries over from one to the next.
 */
import { expect, it } from "vitest";
import { PipelineAutomationService } from "./PipelineAutomationService";
import { computeRunStats, newAction, normalizeRules, summarizeRule } from "./automations";

const now = Date.parse("2026-12-24T12:00:00Z");
/**
 * 86,400,000 milliseconds are one day; `run(3, "failed")` happened three days before `now`.
 */
const run = (days: number, status: string) => ({ triggeredAt: new Date(now - days * 86_400_000), status });

it("counts the runs of a window, and without one those of all times", () => {
  const runs = [
    run(1, "success"),
    run(2, "success"),
    run(3, "failed"),
    run(4, "odd"),
    run(40, "success"),
    { status: "partial" },
  ];
  // The run from 40 days ago and the one without a date fall out, which leaves four. "odd" counts
  // in the total but under no state, so the rate is 2 of 4, or 50.
  expect(computeRunStats(runs, 30, now)).toEqual({
    total: 4,
    success: 2,
    partial: 0,
    failed: 1,
    successRate: 50,
    windowDays: 30,
  });
  // A window of 0 sets no limit, so even the run without a date is counted.
  expect(computeRunStats(runs, 0, now)).toMatchObject({ total: 6, partial: 1 });
  // No runs give a rate of 0, not the NaN of a division by zero.
  expect(computeRunStats([]).successRate).toBe(0);
});

it("begins a copy as a draft, beside which the original goes on alone", () => {
  const service = new PipelineAutomationService();
  service.setRecord({ id: "1", name: "Vendas", status: "active", rules: [{ id: "r", stageId: "a" }] } as never);
  service.cloneRecord();
  expect(service.record).toMatchObject({ name: "Vendas", status: "draft", rules: [{ id: "", stageId: "a" }] });
});

it("completes rules that say little", () => {
  // Days given as text become a number, and a configuration that is not valid JSON becomes an
  // empty object instead of an error.
  expect(
    normalizeRules([
      { trigger: { days: "5" } },
      {
        enabled: false,
        actions: [
          { type: "notify", configuration: '{"title":"a"}' },
          { type: "move_stage", configuration: "{" },
        ],
      },
    ]),
  ).toMatchObject([
    {
      id: "",
      stageId: "",
      trigger: { type: "entered_stage", days: 5, sendAtTime: "" },
      actions: [],
      runOnEveryEntry: false,
      enabled: true,
    },
    { enabled: false, actions: [{ config: { title: "a" } }, { config: {} }] },
  ]);
});

it("says a rule in one sentence", () => {
  const stages = [{ id: "p", name: "Proposta" }];
  // The second rule names a stage that is not in the list, so its sentence begins with "Qualquer
  // etapa".
  const [entered, stuck] = normalizeRules([
    { stageId: "p", actions: [newAction("notify"), newAction("move_stage")] },
    { stageId: "gone", trigger: { type: "stuck_in_stage_days", days: 3 } },
  ]);
  expect(summarizeRule(entered!, stages)).toBe("Proposta · Entrou na etapa → Avisar a equipe + Mover para outra etapa");
  expect(summarizeRule(stuck!, stages)).toBe("Qualquer etapa · Parada na etapa (3d) → sem ações");
});

it("looks for funnel and state as the list shows them", () => {
  const asked = (params: Record<string, unknown>) =>
    new PipelineAutomationService().buildListRequest(params).filter.conditions;
  expect(asked({ pipelineId: "Vendas para", status: "ativa" })).toMatchObject([
    { fieldName: "pipelineName", operator: "CONTAINS", value: "Vendas para" },
    { fieldName: "status", operator: "IN", value: "active" },
  ]);
});
