/** Reports for customers that plans can send, each made from his own data. */
import type { PersonJson } from "#schema/person/person_pb.js";
import type { Permission } from "#schema/permissions.ts";
import type { RelatorioDisponivelJson } from "#schema/reportplan/reportplan_pb.js";
import type { Period } from "../../../../src/modules/reports/shared/schedule.ts";
import { sum } from "../../../../src/core/money/money.ts";
import { escapeXml } from "../../../../src/modules/reports/shared/escape.ts";
import { findFormat } from "../../../../src/modules/reports/shared/values.ts";
import type { Context } from "../../../core/context.ts";
import { greeting } from "../../../core/outbox.ts";
import { reportOrg } from "./sources.ts";

interface PlanMessage {
  assunto: string;
  /** HTML text; channels other than e-mail get it as plain text. */
  conteudo: string;
}

export interface PlanReport extends RelatorioDisponivelJson {
  chave: string;
  /** Who may see a customer's message before it is sent. */
  permission: Permission;
  /** Makes the customer's message for a period; nothing without data. */
  build: (context: Context, customer: PersonJson, period: Period) => PlanMessage | undefined;
}

const reports = new Map<string, PlanReport>();

/** Registers a report for plans, such as a customer's purchases of the month. */
export const definePlanReport = (report: PlanReport): void => void reports.set(report.chave, report);

export const planReports = (): PlanReport[] =>
  [...reports.values()].sort((a, b) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR"));

export const findPlanReport = (chave = ""): PlanReport | undefined => reports.get(chave);

/** A letter with a list of dated amounts and their total. */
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
    assunto: `${subject} em ${org}`,
    conteudo: `<p>${greeting(customer.name)}!</p><p>${intro}</p><table cellpadding="4">${rows.join("")}</table><p>Total: <b>${money(total)}</b></p><p>${escapeXml(org)}</p>`,
  };
}
