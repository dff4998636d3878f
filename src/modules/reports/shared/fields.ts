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
