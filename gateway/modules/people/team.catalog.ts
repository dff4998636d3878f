/*
 * Describes the team fields that a filter can use: status is picked from three fixed values, while
 * region and manager match on part of their text. Each status value must stay equal to the enum
 * name in the records.
 */
import { TeamSchema } from "#schema/sales/team/team_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

const catalog: Catalog = {
  module: "team",
  record: TeamSchema,
  fields: [
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: [
        { value: "TEAM_STATUS_ACTIVE", label: "Ativo" },
        { value: "TEAM_STATUS_INACTIVE", label: "Inativo" },
        { value: "TEAM_STATUS_SUSPENDED", label: "Suspenso" },
      ],
    },
    { fieldName: "region", label: "Região", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "managerName", label: "Gerente", fieldType: "STRING", operator: "CONTAINS" },
  ],
};
export default catalog;
