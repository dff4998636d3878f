/** Reports that customers get by plan, each built with his own data. */
import type { PersonJson } from "#schema/person/person_pb.js";
import type { RelatorioDisponivelJson } from "#schema/reportplan/reportplan_pb.js";
import type { Period } from "../../../../src/modules/reports/shared/schedule.ts";
import { sum } from "../../../../src/core/money/money.ts";
import { escapeXml } from "../../../../src/modules/reports/shared/escape.ts";
import { findFormat } from "../../../../src/modules/reports/shared/values.ts";
import type { Context } from "../../../core/context.ts";
import { reportOrg } from "./sources.ts";

interface PlanMessage {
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

export const planReports = (): PlanReport[] =>
  [...reports.values()].sort((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR"));

export const findPlanReport = (chave = ""): PlanReport | undefined => reports.get(chave);

/** Dated amounts as a letter to the customer: what they are, line by line, and their sum. */
export function letterOfAmounts(
  context: Context,
  customer: PersonJson,
  {
    subject,
    intro,
    lines,
  }: { subject: string; intro: string; lines: { date?: string; text: string; amount?: number }[] },
): PlanMessage {
  const money = findFormat("moeda")!.write;
  const org = reportOrg(context).name ?? "";
  const rows = lines.map(
    ({ date, text, amount }) =>
      `<tr><td>${findFormat("data")!.write(date)}</td><td>${escapeXml(text)}</td><td align="right">${money(amount)}</td></tr>`,
  );
  const total = sum(lines.map(({ amount = 0 }) => amount));
  return {
    assunto: `${subject} na ${org}`,
    conteudo: `<p>Olá, ${escapeXml(customer.name ?? "")}!</p><p>${intro}</p><table cellpadding="4">${rows.join("")}</table><p>Total: <b>${money(total)}</b></p><p>${escapeXml(org)}</p>`,
  };
}
