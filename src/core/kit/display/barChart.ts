import { BarChart, LineChart } from "echarts/charts";
import { GridComponent, LegendComponent, TitleComponent, TooltipComponent } from "echarts/components";
import { init, use } from "echarts/core";
import { CanvasRenderer } from "echarts/renderers";
import { sanitizeHtml } from "@/core/format/html";

export interface ChartData {
  labels?: string[];
  /** `backgroundColor`: any colour, or the name of one of the theme, such as "--danger". */
  datasets?: { label?: string; data: number[]; backgroundColor?: string; type?: "bar" | "line" }[];
  /** Stacks the bars of a label. */
  stacked?: boolean;
  /** Formats the values, such as `formataDinheiro`. */
  format?: (value: number) => string;
  /** Markup for the bars of a label, in place of the usual list; nothing: no tooltip. All text in it is escaped. */
  tooltip?: (index: number) => string | undefined;
}

const countFormat = new Intl.NumberFormat("pt-BR");

use([BarChart, LineChart, GridComponent, LegendComponent, TitleComponent, TooltipComponent, CanvasRenderer]);

/** Draws bars into the element. Colours come from the theme, and are read again at each drawing. */
export function createBarChart(element: HTMLElement, title: string) {
  const chart = init(element);
  const color = (name: string) => getComputedStyle(element).getPropertyValue(name).trim();

  function chartOptions({ labels = [], datasets = [], stacked, format, tooltip }: ChartData) {
    const text = { color: color("--text") };
    const line = { lineStyle: { color: color("--line") } };
    return {
      textStyle: { fontFamily: getComputedStyle(element).fontFamily },
      color: ["--accent", "--info", "--warning", "--success", "--danger"].map(color),
      title: { text: title, left: "center", textStyle: { ...text, fontSize: 14 } },
      legend: { top: title ? 28 : 0, textStyle: text },
      tooltip: {
        trigger: "axis",
        confine: true,
        formatter: tooltip && ((bars: { dataIndex: number }[]) => sanitizeHtml(tooltip(bars[0]?.dataIndex ?? 0) ?? "")),
        valueFormatter: (value: unknown) => (format ?? countFormat.format)(Number(value ?? 0)),
      },
      grid: { top: title ? 72 : 44, left: 8, right: 8, bottom: 8, containLabel: true },
      xAxis: { type: "category", data: labels, axisLabel: text, axisLine: line },
      yAxis: {
        type: "value",
        min: 0,
        // Without a format they are counts: there is no half of a document.
        minInterval: format ? undefined : 1,
        axisLabel: { ...text, formatter: format ?? countFormat.format },
        splitLine: line,
      },
      series: datasets.map(({ label, data, backgroundColor, type = "bar" }) => ({
        type,
        stack: stacked && type === "bar" ? "bars" : undefined,
        name: label,
        data,
        itemStyle: { color: backgroundColor?.startsWith("--") ? color(backgroundColor) : backgroundColor },
      })),
    };
  }
  const draw = (data: ChartData) => chart.setOption(chartOptions(data), { notMerge: true });

  return { draw, resize: () => chart.resize(), dispose: () => chart.dispose() };
}
