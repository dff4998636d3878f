/** Reports that customers get by plan, each built with his own data. */
import type { PersonJson } from "#schema/person/person_pb.js";
import type { RelatorioDisponivelJson } from "#schema/reportplan/reportplan_pb.js";
import type { Period } from "../../../../src/modules/reports/shared/schedule.ts";
import type { Context } from "../../../core/context.ts";

export interface PlanMessage {
  assunto: string;
  /** HTML; other channels than e-mail get its text. */
  conteudo: string;
}

export interface PlanReport extends RelatorioDisponivelJson {
  chave: string;
  /** The customer's message for a period; nothing when there is nothing to tell him. */
  build: (context: Context, customer: PersonJson, period: Period) => PlanMessage | undefined;
}

const reports = new Map<string, PlanReport>();

/** Offers a report to the plans, such as a customer's purchases of the month. */
export const definePlanReport = (report: PlanReport): void => void reports.set(report.chave, report);

export const planReports = (): PlanReport[] => [...reports.values()].sort((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR"));

export const findPlanReport = (chave = ""): PlanReport | undefined => reports.get(chave);
