// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { DashboardMesJson, DashboardResponseJson } from "#schema/dfe/dashboard_pb.js";
import { lastMonths } from "@/core/dashboard/months";
import { countTooltip, monthRange } from "./dashboard";
import { useDfeDashboard } from "./useDfeDashboard";

const notices = vi.hoisted(() => [] as { message: string }[]);
vi.mock("@/core/dialogs", () => ({ $showMessage: (notice: { message: string }) => void notices.push(notice) }));
beforeEach(() => void notices.splice(0));

it("offers 24 months back over the turn of the year", () => {
  const months = lastMonths(24, new Date(2026, 0, 15));
  expect(months).toHaveLength(24);
  expect(months.slice(0, 2)).toEqual([
    { value: "2026-01", text: "Janeiro de 2026" },
    { value: "2025-12", text: "Dezembro de 2025" },
  ]);
  expect(monthRange("2028-02")).toEqual({ inicio: "2028-02-01", fim: "2028-02-29" });
});

it("tells only the series that count something, with the sum of all", () => {
  const series = [
    { name: "Autorizadas", color: "green", count: "autorizadas", value: "autorizadasValor" },
    { name: "Canceladas", color: "red", count: "canceladas", value: "canceladasValor" },
  ] as const;
  const text = (point?: DashboardMesJson) =>
    countTooltip<DashboardMesJson>("Maio", series, point)
      ?.replace(/<[^>]+>/g, " ")
      .replace(/\s+/g, " ")
      .trim();
  expect(text({ autorizadas: 3, autorizadasValor: 10, canceladas: 0, canceladasValor: 5 })).toBe(
    "Maio Autorizadas 3 · R$ 10,00 Total R$ 15,00",
  );
  expect(text({ autorizadas: 0 })).toBeUndefined();
  expect(text()).toBeUndefined();
});

describe("the figures", () => {
  function open() {
    const answers = new Map<
      string,
      { resolve: (answer?: DashboardResponseJson) => void; reject: (error: unknown) => void }
    >();
    const ask = (inicio: string) =>
      new Promise<DashboardResponseJson | undefined>((resolve, reject) =>
        answers.set(inicio.slice(0, 7), { resolve, reject }),
      );
    const dashboard = useDfeDashboard({ getDashboardSummary: ask });
    const choose = (month: string) => ((dashboard.filter.month = month), dashboard.load());
    return { dashboard, answers, choose };
  }
  const [now, before] = lastMonths(2);

  it("are those of the last choice, however late the earlier one is answered", async () => {
    const { dashboard, answers, choose } = open();
    const loads = [choose(now!.value), choose(before!.value)];
    answers.get(before!.value)!.resolve({ kpis: { autorizadas: 2 } });
    answers.get(now!.value)!.resolve({ kpis: { autorizadas: 1 } });
    await Promise.all(loads);
    expect([dashboard.kpis.value.autorizadas, dashboard.shown.value, dashboard.isLoading.value]).toEqual([
      2,
      before!.text,
      false,
    ]);
  });

  it("keep the name of their period when the next one does not come", async () => {
    const { dashboard, answers, choose } = open();
    const first = choose(now!.value);
    answers.get(now!.value)!.resolve({ kpis: { autorizadas: 1 }, cfops: [{ cfop: "5102" }] });
    await first;
    const second = choose(before!.value);
    answers.get(before!.value)!.reject({ message: "Timeout of 15000ms", code: "X" });
    await second;
    expect([dashboard.kpis.value.autorizadas, dashboard.shown.value, notices.length]).toEqual([1, now!.text, 0]);
  });

  it("ask for a month, and tell other failures", async () => {
    const { answers, choose } = open();
    await choose("");
    expect(answers.size).toBe(0);
    const load = choose(now!.value);
    answers.get(now!.value)!.reject({ message: "Sem permissão" });
    await load;
    expect(notices.map(({ message }) => message)).toEqual([
      "Selecione um mês/ano para carregar o dashboard.",
      "Sem permissão",
    ]);
  });
});
