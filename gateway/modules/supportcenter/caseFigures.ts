/** Statistics of cases that match a filter, grouped by operator, department or channel. */
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { CaseReportRowJson } from "#schema/supportcenter/case/assistance_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { kindOfChannel } from "../../../src/modules/supportcenter/shared/channelKinds.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { casesOf } from "./cases.ts";
import { listed } from "./listing.ts";

const isNoSpam = { fieldName: "spam", fieldType: "BOOLEAN", value: "false" } as const;

/**
 * The keys are the report names that callers send. `group` returns the name shown in the row,
 * which is also the grouping key, so two operators with the same name share one row.
 */
export const caseReports: Record<string, { title: string; group: (item: CaseJson) => string }> = {
  AtendimentosPorOperador: {
    title: "Atendimentos por operador",
    group: ({ operatorName }) => operatorName || "Sem operador",
  },
  AtendimentosPorDepartamento: {
    title: "Atendimentos por departamento",
    group: ({ departmentName }) => departmentName || "Sem departamento",
  },
  AtendimentosPorCanal: {
    title: "Atendimentos por canal",
    group: ({ channelOrigin }) => kindOfChannel(channelOrigin)?.label ?? "Outro canal",
  },
};

/** When an operator first answered. Conversations that the company began have no first answer. */
export const firstAnswerOf = ({ createdAt = "", firstResponseAt = "" }: CaseJson): string | undefined =>
  Date.parse(firstResponseAt) - Date.parse(createdAt) >= 1000 ? firstResponseAt : undefined;

class Sum {
  private cases = 0;
  private resolved = 0;
  /**
   * Each pair has its own count, since not every case has an answer, an end or a rating, and cases
   * without one must not lower the mean.
   */
  private readonly first: [seconds: number, count: number] = [0, 0];
  private readonly whole: [seconds: number, count: number] = [0, 0];
  private readonly ratings: [points: number, count: number] = [0, 0];

  add(item: CaseJson): void {
    const { createdAt = "", resolvedAt, csatRating = 0 } = item;
    const answeredAt = firstAnswerOf(item);
    // Seconds from creation to `end`, with 0 for an end that lies before the creation.
    const since = (end: string) => Math.max(0, (Date.parse(end) - Date.parse(createdAt)) / 1000);
    const note = (place: [number, number], value: number) => void ((place[0] += value), place[1]++);
    this.cases++;
    if (resolvedAt) this.resolved++;
    if (answeredAt) note(this.first, since(answeredAt));
    if (resolvedAt) note(this.whole, since(resolvedAt));
    // A rating of 0 means that none was given, so it stays out of mean and count.
    if (csatRating) note(this.ratings, csatRating);
  }

  row(name: string): CaseReportRowJson {
    const mean = ([sum, count]: [number, number]) => (count ? sum / count : 0);
    // Times are rounded to whole seconds and ratings to two places: 5, 4 and 4 give 13 / 3, shown
    // as 4.33. Without any values the mean is 0.
    return {
      name,
      cases: this.cases,
      resolved: this.resolved,
      firstResponseSeconds: Math.round(mean(this.first)),
      resolutionSeconds: Math.round(mean(this.whole)),
      csatAverage: Math.round(mean(this.ratings) * 100) / 100,
      csatCount: this.ratings[1],
    };
  }
}

export function figuresOf(
  context: Context,
  reportName = "",
  filter: FilterJson = {},
): { rows: CaseReportRowJson[]; total: CaseReportRowJson } {
  const report = caseReports[reportName];
  if (!report) throw invalid("Este relatório não existe.", "reportName");
  const groups = new Map<string, Sum>();
  const total = new Sum();
  // Paging and order of the caller's filter are removed, since the figures must cover all matching
  // cases and not one page of them.
  const whole = {
    ...filter,
    limit: 0,
    page: 0,
    skip: 0,
    orderBy: undefined,
    conditions: [...(filter.conditions ?? []), listed, isNoSpam],
  };
  for (const item of casesOf(context).iterate(whole)) {
    const name = report.group(item);
    const sum = groups.get(name) ?? groups.set(name, new Sum()).get(name)!;
    sum.add(item);
    // The total adds up cases, not rows: one case of 10 s and a group of three with 50 s each
    // average 40 s, not 30 s.
    total.add(item);
  }
  // Groups with the most cases come first, and equal ones are sorted by name.
  const rows = [...groups]
    .map(([name, sum]) => sum.row(name))
    .sort((one, other) => (other.cases ?? 0) - (one.cases ?? 0) || (one.name ?? "").localeCompare(other.name ?? ""));
  return { rows, total: total.row("Total") };
}
