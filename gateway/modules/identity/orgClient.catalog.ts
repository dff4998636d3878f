/*
 * Describes how the list of client companies can be filtered and supplies its records. The catalog
 * object offers filter fields, a few ready-made filters and a list function. Two extra fields
 * depend on which company is asking. The field names refer to properties of the organisation
 * record, and the ready-made filters reuse those names, so a renamed field has to change in both
 * places.
 */
import { OrgSchema } from "#schema/org/org_pb.js";
import { orgStatuses } from "../../../src/modules/identity/shared/orgStatus.ts";
import type { Catalog } from "../../core/catalogs.ts";
import { clientsOf } from "./clients.ts";
import { MAKER } from "../../core/access/companyState.ts";

const catalog: Catalog = {
  module: "orgClient",
  record: OrgSchema,
  fields: [
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: orgStatuses.map(({ value, text }) => ({ value, label: text })),
    },
    { fieldName: "lastAccess", label: "Último acesso", fieldType: "DATE", pin: true },
    { fieldName: "createdAt", label: "Cliente desde", fieldType: "DATE" },
    { fieldName: "endCidade", label: "Cidade", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "endUf", label: "UF", fieldType: "STRING", operator: "CONTAINS" },
  ],
  // The reseller's name and the state of a submitted brand are offered only when the current
  // company is the maker; another company gets an empty list, not an error.
  ownFields: ({ orgId }) =>
    orgId === MAKER
      ? [
          { fieldName: "revendaNome", label: "Revenda", fieldType: "STRING", operator: "CONTAINS" },
          {
            fieldName: "revenda.whiteLabelPending.status",
            label: "Marca enviada",
            fieldType: "SELECT",
            operator: "EQUALS",
            values: [
              { value: "WHITE_LABEL_STATUS_PENDING_APPROVAL", label: "Aguarda revisão" },
              { value: "WHITE_LABEL_STATUS_REJECTED", label: "Rejeitada" },
            ],
          },
        ]
      : [],
  presets: [
    {
      id: "ativas",
      name: "Ativas",
      conditions: [{ fieldName: "status", fieldType: "MULTI_SELECT", operator: "IN", value: "STATUS_ACTIVE" }],
    },
    {
      id: "paradas",
      name: "Paradas há mais de 30 dias",
      description: "Ninguém entra na empresa há mais de um mês",
      conditions: [{ fieldName: "lastAccess", fieldType: "DATE", operator: "BETWEEN", value: "over30days" }],
    },
    {
      id: "bloqueadas",
      name: "Bloqueadas",
      conditions: [{ fieldName: "status", fieldType: "MULTI_SELECT", operator: "IN", value: "STATUS_BLOCKED" }],
    },
  ],
  // The permission is demanded before anything is read, so a refused user gets no client data.
  list: (context) => {
    context.demand("sistema.config.consulta");
    return clientsOf(context);
  },
};
export default catalog;
