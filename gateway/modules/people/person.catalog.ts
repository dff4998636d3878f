/*
 * Describes how the register of people can be filtered: a selection of personFields with overrides
 * for some, fields that depend on the context, and ready-made presets. The fixed fields and
 * presets are built once on loading, while ownFields is a function of the context.
 */
import { PersonSchema } from "#schema/person/person_pb.js";
import { filterFields } from "../../../src/core/fields/filters.ts";
import { personFields } from "../../../src/modules/people/shared/fields.ts";
import type { Catalog, CatalogPreset } from "../../core/catalogs.ts";
import { customFilterFields } from "../customFields/shared/customFilters.ts";

/**
 * The value serves both as the preset's id and as the tag looked for. Roles are tags, so somebody
 * tagged customer and vendor matches both presets.
 */
const rolePreset = (value: string, name: string): CatalogPreset => ({
  id: value,
  name,
  conditions: [{ fieldName: "tags[*].value", fieldType: "MULTI_SELECT", operator: "IN", value }],
});

const catalog: Catalog = {
  module: "person",
  record: PersonSchema,
  fields: filterFields(personFields, {
    "tags[*].value": { pin: true, lookupUrl: "/tags/PERSON" },
    grupoId: { pin: true },
    "cliente.vendedorId": { pin: true },
    status: { fieldType: "SELECT", operator: "EQUALS" },
    "address[*].city": {},
    "address[*].state": {},
    "address[*].neighborhood": {},
    "cliente.limiteCredito": {},
    "cliente.saldoDevedor": {},
    "fields.createdAt": {},
  }),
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
