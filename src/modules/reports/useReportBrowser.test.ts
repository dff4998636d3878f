// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { ReportJson } from "#schema/report/report_pb.js";
import { useAlertStore } from "@/core/stores/alert";
import { useNoticeStore } from "@/core/stores/notice";
import type { ReportService } from "./shared/ReportService";
import { useReportBrowser } from "./useReportBrowser";

/**
 * The name doubles as id and description, so tests can tell reports apart by one letter. Unless
 * `more` says otherwise, reports share category and data source.
 */
const report = (nome: string, more: ReportJson = {}): ReportJson => ({
  id: nome,
  nome,
  descricao: nome,
  modulo: "pedido_impressao",
  tipo: "REPORT",
  categoria: "Vendas",
  datasource: "pedido",
  ...more,
});
/**
 * A later key wins, so a test can replace either default answer or add further methods.
 */
const answers = (reportList: ReportJson[], more: Partial<Record<keyof ReportService, unknown>> = {}) =>
  ({
    listReports: vi.fn(async () => ({ reportList })),
    getReportData: vi.fn(async () => "[]"),
    ...more,
  }) as unknown as ReportService;
const month = (value: string) => ({ conditions: [{ fieldName: "mes", value }] });

// A new store for each test, so that notices and alerts of one do not show up in the next.
beforeEach(() => setActivePinia(createPinia()));

describe("opening", () => {
  const list = [report("A"), report("B", { padrao: true }), report("C", { tipo: "DASHBOARD" })];
  // In report mode the default B opens, though A comes first. A given name goes before the
  // default, even for the dashboard C. A name that is not in the list falls back to the first
  // report, and with neither name nor report mode nothing opens.
  it.each([
    [{ reportMode: true, module: "x" }, "B"],
    [{ reportMode: true, module: "x", name: "C" }, "C"],
    [{ module: "x", name: "gone" }, "A"],
    [{ module: "x" }, undefined],
  ])("%o opens %s", async (options, nome) => {
    const browser = useReportBrowser(options, answers(list));
    await browser.start();
    expect(browser.report.value?.nome).toBe(nome);
  });

  // The module passed in ends in "_relatorios", but the request has to carry "pedido_dashboard".
  it("asks for dashboards under their own key", async () => {
    const service = answers(list);
    await useReportBrowser({ type: "dashboard", module: "pedido_relatorios" }, service).start();
    expect(service.listReports).toHaveBeenCalledWith({
      filter: { limit: 100 },
      tipo: "DASHBOARD",
      modulo: "pedido_dashboard",
    });
  });

  it("tells a list that did not come from an empty one, and works at the next try", async () => {
    // Fails once and answers from then on, so the second start must also clear the fault kept from
    // the first.
    const listReports = vi.fn().mockRejectedValueOnce(new Error("Sem conexão")).mockResolvedValue({ reportList: list });
    const browser = useReportBrowser({ reportMode: true, module: "x" }, answers([], { listReports }));
    await browser.start();
    expect(browser.listFault.value).toBe("Sem conexão");
    await browser.start();
    expect([browser.listFault.value, browser.report.value?.nome]).toEqual(["", "B"]);
  });
});

describe("data", () => {
  // A and B share the category "Vendas" while C is in "Caixa", which decides whether a filter goes
  // along to the next report.
  const [a, b, other] = [report("A"), report("B"), report("C", { categoria: "Caixa" })];
  // The answer spells out its report and the value of its first condition: "A:fev" shows at once
  // whose data it is and under which filter.
  const getReportData = vi.fn(
    async (_source: string, filter?: { conditions: { value: string }[] }, entry?: ReportJson) =>
      `${entry!.nome}:${filter?.conditions[0]!.value ?? ""}`,
  );

  it("of one filter never stand under another", async () => {
    const browser = useReportBrowser({}, answers([a, b, other], { getReportData }));
    await browser.start();
    await browser.open(a);
    await browser.applyFilter(month("jan"));
    await browser.open(b);
    await browser.applyFilter(month("fev"));
    await browser.open(a);
    // A was last fetched under "jan", and the filter changed to "fev" while B was open. Coming
    // back must therefore fetch A again instead of showing "A:jan".
    expect(browser.shownData.value).toBe("A:fev");
    const calls = getReportData.mock.calls.length;
    await browser.open(b);
    // B was already fetched under "fev", so its data comes back without another call.
    expect([browser.shownData.value, getReportData.mock.calls.length]).toEqual(["B:fev", calls]);
    await browser.open(other);
    // C is in the other category and shows nothing, rather than taking over "fev".
    expect(browser.shownData.value).toBe("");
  });

  it("are fetched anew for whoever comes back in the evening", async () => {
    // Just the clock is faked: it stands still until the test moves it, and real timers keep
    // running.
    vi.useFakeTimers({ toFake: ["Date"] });
    const browser = useReportBrowser(
      { autoFilter: true },
      answers([a, b], { getReportData: async () => `${Date.now()}` }),
    );
    await browser.start();
    await browser.open(a);
    await browser.open(b);
    vi.setSystemTime(Date.now() + 8 * 3_600_000);
    // Each answer is the time of its fetch, so equality with the present time proves a new call.
    // After the jump of eight hours that must hold for the open B, and also for A, whose data was
    // kept from before.
    await browser.renew();
    expect(browser.shownData.value).toBe(`${Date.now()}`);
    await browser.open(a);
    expect(browser.shownData.value).toBe(`${Date.now()}`);
    vi.useRealTimers();
  });

  it("are asked for with the conditions alone that their own source knows", async () => {
    const goals = report("Metas", { datasource: "metas" });
    // The third argument tells which fields a source knows, here "vendedor" alone.
    const browser = useReportBrowser({}, answers([a, goals], { getReportData }), async () => ["vendedor"]);
    await browser.start();
    await browser.open(a);
    await browser.applyFilter({ conditions: [...month("jan").conditions, { fieldName: "vendedor", value: "Rita" }] });
    await browser.open(goals);
    // The month came first in the filter, so "Metas:Rita" shows that it was dropped before the
    // call. The visible filter shrinks in the same way.
    expect([browser.shownData.value, browser.filter.value]).toEqual([
      "Metas:Rita",
      { conditions: [{ fieldName: "vendedor", value: "Rita" }] },
    ]);
  });

  it("that come late stay with their own report", async () => {
    let arrive = (_: string) => {};
    // A's answer waits until the test calls `arrive`, while B's is there at once; this puts the
    // two answers in reverse order.
    const slow = vi.fn((_s: string, _f: unknown, entry: ReportJson) =>
      entry.nome === "A" ? new Promise<string>((resolve) => (arrive = resolve)) : Promise.resolve("B"),
    );
    const browser = useReportBrowser({ autoFilter: true }, answers([a, b], { getReportData: slow }));
    await browser.start();
    const first = browser.open(a);
    await browser.open(b);
    arrive("A");
    await first;
    expect(browser.shownData.value).toBe("B");
    await browser.open(a);
    // A's late answer was kept for A though B was open, so opening A again needs no third call.
    expect([browser.shownData.value, slow.mock.calls.length]).toEqual(["A", 2]);
  });

  it("of the caller are drawn with every layout and nothing is called", async () => {
    const service = answers([a, b]);
    const browser = useReportBrowser(
      { reportMode: true, autoFilter: true, module: "x", reportData: { numero: 1 } },
      service,
    );
    await browser.start();
    await browser.open(b);
    // An object handed in by the caller is shown as JSON text, and opening a second report keeps
    // it.
    expect(browser.shownData.value).toBe('{"numero":1}');
    expect(service.getReportData).not.toHaveBeenCalled();
  });
});

describe("changing layouts", () => {
  it("a system model stays, and the next save goes on from its copy", async () => {
    const model = report("M", { padraoSistema: true, padrao: true, template: "1" });
    // The service answers with a new id and without the system mark, as for a stored copy; the
    // next save depends on both.
    const saveLayout = vi.fn(async (_id: string, entry: ReportJson) => ({
      ...entry,
      id: "copy",
      nome: "M_copia",
      padraoSistema: false,
    }));
    const browser = useReportBrowser(
      { reportMode: true, module: "x", reportData: "{}" },
      answers([model], { saveLayout }),
    );
    await browser.start();
    // A double click: both get the answer of one call.
    await Promise.all([1, 2].map(() => browser.saveLayout({ ...model, template: "2" })));
    expect(saveLayout).toHaveBeenCalledWith(
      "M",
      expect.objectContaining({ descricao: "M (cópia)", padrao: false, template: "2" }),
    );
    expect(browser.report.value).toMatchObject({ id: "copy", template: "2" });
    expect(useNoticeStore().notices.at(-1)?.message).toBe(
      'O modelo do sistema não muda: salvo como "M (cópia)" (nome M_copia).',
    );
    await browser.saveLayout({ ...browser.report.value!, template: "3" });
    // The open report is now the copy, so its own id is used and the model is not copied a second
    // time.
    expect(saveLayout).toHaveBeenLastCalledWith("copy", expect.objectContaining({ template: "3" }));
    expect(browser.report.value?.template).toBe("3");
    // One copy stands beside the model, although the double click asked for two saves and a third
    // followed.
    expect(browser.reports.value.map(({ id }) => id)).toEqual(["M", "copy"]);
  });

  it("fetches the data anew for a changed layout, which may name more of them", async () => {
    const getReportData = vi.fn(async () => "[]");
    const own = report("A");
    const browser = useReportBrowser(
      { autoFilter: true },
      answers([own], { getReportData, saveLayout: async (_id: string, entry: ReportJson) => entry }),
    );
    await browser.start();
    await browser.open(own);
    await browser.saveLayout({ ...own, template: "2" });
    // One call comes from opening and one from saving. The second carries the changed template,
    // and no filter, since none was applied.
    expect(getReportData).toHaveBeenCalledTimes(2);
    expect(getReportData).toHaveBeenLastCalledWith("pedido", undefined, expect.objectContaining({ template: "2" }));
  });

  it("marks the chosen default alone, whichever report is open", async () => {
    const browser = useReportBrowser(
      { reportMode: true, module: "x" },
      answers([report("A", { padrao: true }), report("B")], { setDefaultReport: vi.fn(async () => {}) }),
    );
    await browser.start();
    // B is marked while A stays open, so A has to lose its mark in the list and in the open report
    // alike.
    await browser.setDefault(browser.reports.value[1]!);
    expect(browser.reports.value.map(({ padrao }) => padrao)).toEqual([false, true]);
    expect(browser.report.value).toMatchObject({ nome: "A", padrao: false });
  });

  it("asks for name and description of a copy", async () => {
    const browser = useReportBrowser({}, answers([]));
    // A name of blanks counts as missing, even with a description given, and the result false
    // tells the caller that no copy was made.
    expect(await browser.duplicate(report("A"), " ", "x")).toBe(false);
    expect(useAlertStore().message).toBe("Informe o nome e a descrição da cópia.");
  });
});
