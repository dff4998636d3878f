/*
 * Gives the captions, in Portuguese, for fields of the report messages. Each object names its
 * message under the `OF` key and maps field names to captions; `satisfies` has the compiler check
 * it against the message's type while its own exact keys stay known.
 */
import type { ReportSubscriptionJson } from "#schema/report/subscription_pb.js";
import type { ReportJson, EditLayoutWithAiRequestJson } from "#schema/report/report_pb.js";
import type { ReportViewJson } from "#schema/reportview/reportview_pb.js";
import type { ReportPlanJson } from "#schema/reportplan/reportplan_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const reportPlanFields = {
  [OF]: "reportplan.ReportPlan",
  name: { caption: "Nome do plano" },
} satisfies Fields<ReportPlanJson>;

export const reportViewFields = {
  [OF]: "reportview.ReportView",
  name: { caption: "Nome" },
  description: { caption: "Descrição" },
} satisfies Fields<ReportViewJson>;

/**
 * `id` and `fields`, which a report carries too, have no caption here.
 */
export const reportFields = {
  [OF]: "report.Report",
  descricao: { caption: "Descrição" },
  nome: { caption: "Nome" },
  template: { caption: "Layout" },
} satisfies Fields<ReportJson>;

export const layoutWishFields = {
  [OF]: "report.EditLayoutWithAiRequest",
  instruction: { caption: "O que deve mudar" },
} satisfies Fields<EditLayoutWithAiRequestJson>;

export const reportSubscriptionFields = {
  [OF]: "report.ReportSubscription",
  email: { caption: "Para" },
} satisfies Fields<ReportSubscriptionJson>;
