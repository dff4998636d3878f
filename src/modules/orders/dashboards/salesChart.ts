/** The twelve months of sales as bars: heights, labels and sums, ready to be drawn. */
import type { DashboardMesJson } from "#schema/pedido/tools_pb.js";
import { SHORT_MONTHS } from "@/core/format/calendar";
import { formataDinheiro, toNumber } from "@/core/format/numbers";

export type SalesView = "situacao" | "documento";
export interface DocumentOption {
  text: string;
  value: string;
}
interface SalesChartInput {
  meses: readonly DashboardMesJson[];
  documentos: readonly DocumentOption[];
  view: SalesView;
  /** The chosen document; empty: all. */
  documento: string;
  nomeDocumento: string;
  /**
   * Matters for the subtitle only: whether it points the user to the filter while all documents
   * are shown.
   */
  offersFilter: boolean;
  mediaMensal: number;
  /** Height for the tallest bar, in pixels. */
  height: number;
}

/**
 * The order must match that of `amounts`, because names, colors and values are paired by their
 * index.
 */
const STATES = [
  { name: "Fechado", color: "var(--accent)" },
  { name: "Pendente", color: "var(--chart-pending)" },
  { name: "Cancelado", color: "var(--chart-cancelled)" },
];
/**
 * Used again from the start when there are more than six kinds of document.
 */
const COLORS = ["var(--accent)", "#3b82f6", "#d97706", "#8b5cf6", "#db2777", "#64748b"];

/**
 * The locale may put a no-break space between number and unit; it becomes a plain one, as in "1
 * mil".
 */
const compactMoney = (value: number): string =>
  value.toLocaleString("pt-BR", { notation: "compact", maximumFractionDigits: 1 }).replace(/\s/g, " ");

/**
 * "2026-03" gives "03" and so index 2. An empty `mes` gives index -1, which finds nothing, and
 * `anoMes` is shown instead.
 */
const shortMonth = ({ anoMes = "", mes = "" }: DashboardMesJson) => SHORT_MONTHS[Number(mes.slice(5, 7)) - 1] ?? anoMes;

const amounts = ({ faturado, pendente, cancelado }: DashboardMesJson) =>
  [faturado, pendente, cancelado].map((state) => toNumber(state?.total));
const add = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

/** Kinds of document for the filter, those with the largest sales first. */
export function documentsOf(months: readonly DashboardMesJson[]): DocumentOption[] {
  // Sums are kept by document code, under the name that was met first. Closed and pending sales
  // count, cancelled ones do not.
  const totals = new Map<string, { text: string; total: number }>();
  for (const { documento = "", nome = "", faturado, pendente } of months.flatMap(
    ({ porDocumento = [] }) => porDocumento,
  )) {
    const known = totals.get(documento) ?? { text: nome, total: 0 };
    known.total += toNumber(faturado?.total) + toNumber(pendente?.total);
    totals.set(documento, known);
  }
  return [...totals].toSorted((a, b) => b[1].total - a[1].total).map(([value, { text }]) => ({ text, value }));
}

/**
 * Each month becomes a row of values in the order of the series. The legend adds up one place over
 * all rows, the scale adds up each row, and the segments take single values, so series and rows
 * must keep the same length and order.
 */
export function salesChart({
  meses,
  documentos,
  view,
  documento,
  nomeDocumento,
  offersFilter,
  mediaMensal,
  height,
}: SalesChartInput) {
  const byDocument = view === "documento";
  const series = byDocument
    ? documentos.map(({ text }, index) => ({ name: text, color: COLORS[index % COLORS.length]! }))
    : STATES;
  // By document only closed sales are taken; by situation, all three states.
  const valuesOf = (month: DashboardMesJson): number[] =>
    byDocument
      ? documentos.map(({ value }) =>
          toNumber(month.porDocumento?.find((entry) => entry.documento === value)?.faturado?.total),
        )
      : amounts(month);
  const values = meses.map(valuesOf);
  // The highest of the monthly sums, the average and 1, with 12 percent of room above. A highest
  // month of 1000 gives 1120, so with a height of 100 its bar is about 89 high. Including the
  // average keeps its line inside the chart, and the 1 prevents a division by zero.
  const scale = Math.max(1, mediaMensal, ...values.map(add)) * 1.12;
  // More came back than was sold: no bar.
  const heightOf = (value: number) => Math.max(0, value / scale) * height;

  return {
    scale,
    title: byDocument ? "Faturado por documento · 12 meses" : "Fechado, pendente e cancelado · 12 meses",
    subtitle: byDocument
      ? "Somente vendas fechadas"
      : documento
        ? `Somente ${nomeDocumento}`
        : offersFilter
          ? "Todos os documentos · use o filtro acima para ver só um"
          : "Todas as vendas",
    legend: series.map(({ name, color }, index) => ({
      name,
      color,
      value: compactMoney(add(values.map((month) => month[index]!))),
    })),
    average: { text: compactMoney(mediaMensal), height: heightOf(mediaMensal) },
    bars: meses.map((month, index) => {
      // Taken from the month's totals in either view, so the figure of a bar is its closed sales
      // also when the segments are split by document.
      const [closed = 0, pending = 0, cancelled = 0] = amounts(month);
      // Shown as an addition such as "+250" for 200 pending and 50 cancelled, and only in the view
      // by situation, where the bar contains them.
      const open = pending + cancelled;
      return {
        key: month.anoMes ?? "",
        label: shortMonth(month),
        value: closed > 0 ? compactMoney(closed) : "0",
        extra: !byDocument && open > 0 ? `+${compactMoney(open)}` : "",
        hasNoSale: closed <= 0,
        segments: series
          .map(({ name, color }, place) => ({ name, color, height: heightOf(values[index]![place]!) }))
          .reverse(),
        tooltip: [
          month.anoMes,
          ...series.map(({ name }, place) => `${name}: ${formataDinheiro(values[index]![place])}`),
        ].join("\n"),
      };
    }),
  };
}
