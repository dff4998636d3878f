import { PersonSchema } from "#schema/person/person_pb.js";
import { UtilsMixing } from "../../../src/core/format/options.ts";
import { personRoles } from "../../../src/modules/people/shared/roles.ts";
import type { Catalog, CatalogPreset } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";

const rolePreset = (value: string, name: string): CatalogPreset => ({
  id: value,
  name,
  conditions: [{ fieldName: "tags[*].value", fieldType: "MULTI_SELECT", operator: "IN", value }],
});

const catalog: Catalog = {
  module: "person",
  record: PersonSchema,
  fields: [
    {
      fieldName: "tags[*].value",
      label: "Tipo ou tag",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      pin: true,
      values: personRoles.map(({ value, label }) => ({ value, label })),
      lookupUrl: "/tags/PERSON",
    },
    { fieldName: "grupoId", label: "Grupo", fieldType: "LOOKUP", lookupComponent: "GrupoPessoa", lookupFieldName: "nome", pin: true },
    {
      fieldName: "cliente.vendedorId",
      label: "Vendedor",
      fieldType: "LOOKUP",
      lookupUrl: "/ui/person",
      lookupFieldName: "name",
      lookupFilter: { type: "salesman" },
      pin: true,
    },
    {
      fieldName: "status",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      values: [
        { value: "PERSON_STATUS_ACTIVE", label: "Ativo" },
        { value: "PERSON_STATUS_INACTIVE", label: "Inativo" },
      ],
    },
    { fieldName: "address[*].city", label: "Cidade", fieldType: "STRING", operator: "CONTAINS" },
    {
      fieldName: "address[*].state",
      label: "UF",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      values: UtilsMixing.stateBr.map(({ value }) => ({ value, label: value })),
    },
    { fieldName: "address[*].neighborhood", label: "Bairro", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "cliente.limiteCredito", label: "Limite de crédito", fieldType: "FLOAT" },
    { fieldName: "cliente.saldoDevedor", label: "Saldo devedor", fieldType: "FLOAT" },
    { fieldName: "fields.createdAt", label: "Cadastro", fieldType: "DATE" },
  ],
  ownFields: (context) => customFilterFields(context, "person"),
  presets: [
    rolePreset("customer", "Clientes"),
    rolePreset("vendor", "Fornecedores"),
    rolePreset("salesman", "Vendedores"),
    rolePreset("transporter", "Transportadoras"),
    rolePreset("driver", "Motoristas"),
    {
      id: "inativas",
      name: "Inativos",
      conditions: [{ fieldName: "status", fieldType: "SELECT", operator: "EQUALS", value: "PERSON_STATUS_INACTIVE" }],
    },
  ],
  where: () => ({}),
};
export default catalog;
