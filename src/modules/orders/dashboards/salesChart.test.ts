/*
 * Checks the numbers and texts of the sales chart, the order of the document filter, and how the
 * summary deals with answers that overtake each other. The chart tests compare plain returned
 * data, so nothing is drawn. The summary is given a fake service whose answers the test releases
 * by hand.
 */
import { expect, it, vi } from "vitest";
import type { DashboardMesJson, DashboardVendasResponseJson } from "#schema/pedido/tools_pb.js";
import { documentsOf, salesChart } from "./salesChart";
import { useSalesSummary } from "./useSalesSummary";

/**
 * "2026-01" becomes "01/2026" for `anoMes`. Closed sales are booked on "ped" and pending ones on
 * "os", so the two kinds can be ranked against each other.
 */
const month = (mes: string, closed = 0, pending = 0, cancelled = 0): DashboardMesJson => ({
  anoMes: mes.split("-").reverse().join("/"),
  mes,
  faturado: { total: closed },
  pendente: { total: pending },
  cancelado: { total: cancelled },
  porDocumento: [
    { documento: "ped", nome: "Pedidos", faturado: { total: closed }, pendente: { total: 0 } },
    { documento: "os", nome: "OS", pendente: { total: pending } },
  ],
});
const common = {
  documentos: [],
  view: "situacao",
  documento: "",
  nomeDocumento: "",
  offersFilter: true,
  mediaMensal: 0,
  height: 100,
} as const;

it("draws closed below open sales, and marks a month without a sale", () => {
  const { scale, bars, legend, subtitle } = salesChart({
    ...common,
    meses: [month("2026-01", 1000, 200, 50), month("2026-02", 0, 300)],
    mediaMensal: 500,
  });
  // The months add up to 1250 and 300; the larger one times 1.12 is 1400.
  expect(scale).toBeCloseTo(1400);
  expect(bars[0]).toMatchObject({ label: "jan", value: "1 mil", extra: "+250", hasNoSale: false });
  // Of 100 pixels, 50, 200 and 1000 out of 1400 take 3.6, 14.3 and 71.4, listed from the top of
  // the bar down.
  expect(bars[0]!.segments.map(({ name, height }) => [name, Math.round(height)])).toEqual([
    ["Cancelado", 4],
    ["Pendente", 14],
    ["Fechado", 71],
  ]);
  expect(bars[1]).toMatchObject({ value: "0", extra: "+300", hasNoSale: true });
  expect(legend.map(({ value }) => value)).toEqual(["1 mil", "500", "50"]);
  expect(subtitle).toBe("Todos os documentos · use o filtro acima para ver só um");
  // Without sales the scale rests on 1, so no height is divided by zero.
  expect(salesChart({ ...common, meses: [month("2026-01")] })).toMatchObject({
    scale: 1.12,
    bars: [{ segments: [{ height: 0 }, { height: 0 }, { height: 0 }] }],
  });
});

it("orders documents by what they are worth", () => {
  // "OS" has 300 pending and "Pedidos" 100 + 150 = 250 closed, so pending sales count in the
  // ranking.
  expect(documentsOf([month("2026-01", 100, 300), month("2026-02", 150)])).toEqual([
    { text: "OS", value: "os" },
    { text: "Pedidos", value: "ped" },
  ]);
});

it("shows the answer to the latest question alone, and keeps the chosen month", async () => {
  // Keeps the resolver of each request, so that the test can answer them in any order.
  const answers: ((answer: DashboardVendasResponseJson | DashboardMesJson[]) => void)[] = [];
  const resumo = vi.fn(
    (_mes: string, _documento: string) =>
      new Promise<DashboardVendasResponseJson | DashboardMesJson[]>((resolve) => void answers.push(resolve)),
  );
  const summary = useSalesSummary({ resumo });
  const first = summary.load();
  answers[0]!([month("2026-01", 1), month("2026-02", 2)]);
  await first;
  // No month was chosen before, so the newest of the two is taken; a bare list of months brings no
  // curve.
  expect([summary.mes.value, summary.opcoesMes.value.length, summary.curvaAbc.value]).toEqual(["02/2026", 2, []]);
  summary.mes.value = "01/2026";
  summary.documento.value = "ped";
  const [late, latest] = [summary.load(), summary.load()];
  // The third request is answered before the second, whose empty answer must then change nothing.
  answers[2]!({ meses: [month("2026-01", 5), month("2026-02", 6)] });
  await latest;
  answers[1]!({ meses: [] });
  await late;
  expect(resumo).toHaveBeenLastCalledWith("2026-01", "ped");
  expect([
    summary.mes.value,
    summary.meses.value.length,
    summary.documentos.value.length,
    summary.loading.value,
  ]).toEqual(["01/2026", 2, 2, false]);
});
