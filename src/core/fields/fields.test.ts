import { describe, expect, it } from "vitest";
import type { PersonJson } from "#schema/person/person_pb.js";
import { gridColumns } from "./columns";
import { type Fields, historyTextsOf, showField } from "./fields";
import { filterFields } from "./filters";

const fields = {
  name: { caption: "Nome" },
  status: { caption: "Situação", options: [{ value: "PERSON_STATUS_ACTIVE", label: "Ativo" }] },
  "contacts[*].name": { caption: "Contato" },
  "contacts[*].phone": { caption: "Telefone", show: (phone) => `(${phone})` },
  "cliente.limiteCredito": { caption: "Limite de crédito", type: "currency" },
  "fields.createdAt": { caption: "Cadastro", type: "date" },
} satisfies Fields<PersonJson>;

// @ts-expect-error -- the compiler knows which members there are
export const wrong = { "cliente.limite": { caption: "Limite" } } satisfies Fields<PersonJson>;

describe("table of fields", () => {
  it("gives lists their columns, in the order and with the widths that the list chooses", () => {
    const columns = gridColumns(fields, {
      status: { width: 90 },
      name: { caption: "Pessoa" },
      "contacts[*].phone": {},
      "cliente.limiteCredito": {},
    });
    expect(columns).toMatchObject([
      { name: "status", caption: "Situação", width: 90 },
      { name: "name", caption: "Pessoa" },
      { name: "contacts", caption: "Telefone" },
      { name: "cliente.limiteCredito", caption: "Limite de crédito", type: "currency" },
    ]);
    const person = { status: "PERSON_STATUS_ACTIVE", contacts: [{ phone: "31 9" }, { phone: "2" }] };
    expect(columns.map(({ calculateCellValue }) => calculateCellValue?.(person))).toEqual([
      "Ativo",
      undefined,
      "(31 9)",
      undefined,
    ]);
    expect(columns[2]!.calculateCellValue!({})).toBe("");
  });

  it("gives filters the control that fits each field", () => {
    expect(filterFields(fields, { name: { pin: true }, status: {}, "fields.createdAt": {} })).toEqual([
      { fieldName: "name", label: "Nome", fieldType: "STRING", operator: "CONTAINS", pin: true },
      {
        fieldName: "status",
        label: "Situação",
        fieldType: "MULTI_SELECT",
        operator: "IN",
        values: [{ value: "PERSON_STATUS_ACTIVE", label: "Ativo" }],
      },
      { fieldName: "fields.createdAt", label: "Cadastro", fieldType: "DATE" },
    ]);
  });

  it("gives the history its words; a member of the record comes before one inside it", () => {
    expect(historyTextsOf(fields)).toMatchObject({ name: "Nome", phone: "Telefone", PERSON_STATUS_ACTIVE: "Ativo" });
  });

  it.each([
    [{ type: "currency" }, 1234.5, "R$ 1.234,50"],
    [{ type: "unit-price" }, 0.0349, "R$ 0,0349"],
    [{ type: "number" }, "1200", "1.200"],
    [{ type: "number", decimals: 3 }, 0, "0,000"],
    [{ type: "boolean" }, false, "Não"],
    [{ type: "date" }, "2026-03-01T03:00:00Z", "01/03/2026"],
    [{ options: [{ value: "a", label: "Azul" }] }, ["a", "b"], "Azul, b"],
    [{ type: "currency" }, null, ""],
  ] as const)("writes %j %j as %s", (field, value, text) => {
    expect(showField({ caption: "", ...field }, value)).toBe(text);
  });
});
