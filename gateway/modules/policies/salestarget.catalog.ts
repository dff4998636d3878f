/*
 * Declares how sales goals are listed and filtered: `list` reads all goal records of the context
 * and gives each a status worked out at that moment, and `fields` names the properties to filter
 * by.
 */
import { GoalSchema } from "#schema/salestarget/salestarget_pb.js";
import type { Catalog } from "../../core/catalogs.ts";
import { stateOf } from "../people/shared/goalSellers.ts";

/**
 * `status` comes after the spread, so the computed state replaces one that the record may hold, on
 * a shallow copy.
 */
const catalog: Catalog = {
  module: "salestarget",
  record: GoalSchema,
  // Goals whose period includes today, which no stored field tells.
  list: (context) =>
    context
      .records(GoalSchema)
      .list()
      .map((goal) => ({ ...goal, status: stateOf(goal) })),
  fields: [
    {
      fieldName: "status",
      label: "Status",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: [
        { value: "GOAL_STATUS_ACTIVE", label: "Ativa" },
        { value: "GOAL_STATUS_INACTIVE", label: "Inativa" },
        { value: "GOAL_STATUS_FINISHED", label: "Finalizada" },
      ],
    },
    { fieldName: "startDate", label: "Início", fieldType: "DATE", operator: "BETWEEN", pin: true },
    { fieldName: "endDate", label: "Fim", fieldType: "DATE", operator: "BETWEEN" },
    { fieldName: "teamName", label: "Time", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "salespeople[*].salespersonName", label: "Vendedor", fieldType: "STRING", operator: "CONTAINS" },
  ],
  presets: [],
};
export default catalog;
