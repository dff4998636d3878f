import type { FindFilter } from "@/core/services/BaseService";
import { describe, expect, it } from "vitest";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { buildFindParameters, type FindRequest, initialFindValues, valuesOfConditions } from "./findParameters";

const filters: FindFilter[] = [
  { name: "main", type: "textbox" },
  { name: "nome", type: "textbox" },
  {
    name: "status",
    type: "combobox",
    options: [
      { text: "Aberto", value: 1 },
      { text: "Não", value: false },
    ],
  },
  { name: "person", type: "lookup", lookupFieldName: "name" },
  { name: "vendorId", type: "lookup", lookupFieldName: "name" },
  { name: "semCampo", type: "lookup" },
  { name: "dia", type: "date" },
  { name: "createdAtGte", type: "date" },
  { name: "createdAtLte", type: "date" },
  { name: "horaLte", type: "datetime" },
  { name: "tags", type: "tagbox" },
  { name: "valor", type: "currency" },
  { name: "vencidos", type: "checkbox" },
];

describe("buildFindParameters", () => {
  it.each<[string, FindRequest["values"], object]>([
    ["nothing", {}, {}],
    ["one letter", { main: "a" }, { main: "a" }],
    ["two letters", { main: "ab" }, { main: "ab", limit: 150 }],
    ["a text with backslashes", { nome: "a\\b" }, { nome: "ab" }],
    ["an option that is no text", { status: 1 }, { status: 1 }],
    ["empty and zero inputs", { nome: "", status: 0, tags: [], dia: null }, {}],
    ["a chosen record", { person: "Ana", "person_lookup-value-id": "7" }, { person: "Ana", personId: "7" }],
    [
      "a chosen record by its id",
      { vendorId: "Ana", "vendorId_lookup-value-id": "7" },
      { vendorId: "7", vendorIdId: "7" },
    ],
    ["a lookup without field", { semCampo: "Ana" }, {}],
    ["a day", { dia: "2024-05-31" }, { dia: "2024-05-31T00:00:00-03:00" }],
    ["all of a last day", { createdAtLte: "2024-05-31" }, { createdAtLte: "2024-05-31T23:59:59-03:00" }],
    ["all of a first day", { createdAtGte: new Date(2024, 4, 31, 9) }, { createdAtGte: "2024-05-31T00:00:00-03:00" }],
    ["a moment", { horaLte: "2024-05-31T14:30:00" }, { horaLte: "2024-05-31T14:30:00-03:00" }],
    ["no date", { dia: "ontem" }, {}],
    ["a list", { tags: ["A", "B"] }, { tags: ["A", "B"] }],
    ["numbers and switches", { valor: 0, vencidos: true }, { valor: 0, vencidos: true }],
  ])("sends %s", (_, values, expected) => {
    expect(buildFindParameters({ filters, values })).toEqual({ limit: 50, ...expected });
  });

  it("lets later sources win: caller, search, internal filters, the screen's fixed values", () => {
    const sent = buildFindParameters({
      parameters: { a: 1, nome: "caller", orderBy: [], nothing: null },
      filters,
      values: { nome: "typed", b: "internal" },
      internalFilters: [{ name: "b" }, { name: "c", type: "date", value: "2024-01-02" }],
      fixed: { b: "fixed", d: "", e: true },
    });
    expect(sent).toEqual({
      a: 1,
      nome: "typed",
      orderBy: [],
      b: "fixed",
      c: "2024-01-02T00:00:00-03:00",
      e: true,
      limit: 50,
    });
  });

  it("asks for further pages in the service's way", () => {
    const request = { filters, values: { main: "ana" }, page: 3 };
    expect(buildFindParameters(request)).toEqual({ main: "ana", limit: 150, page: 3 });
    expect(buildFindParameters({ ...request, pagesByParameter: false })).toEqual({ main: "ana[page=3]", limit: 150 });
    expect(buildFindParameters({ ...request, page: 1 })).toEqual({ main: "ana", limit: 150 });
  });
});

it("starts from presets, then from what others left", () => {
  const presets: FindFilter[] = [
    { name: "caixa", type: "lookup", value: "Loja 1", lookupValueId: "9" },
    { name: "status", type: "combobox", default: "OPEN" },
    { name: "tipo", type: "combobox", value: "A" },
  ];
  expect(initialFindValues(presets, undefined, { tipo: "B" })).toEqual({
    caixa: "Loja 1",
    caixa_input: "Loja 1",
    "caixa_lookup-value-id": "9",
    status: "OPEN",
    tipo: "B",
  });
});

it("finds the named values in the conditions of the filter bar", () => {
  const conditions: FilterConditionJson[] = [
    { fieldName: "nome", operator: "CONTAINS", value: "Ana" },
    { fieldName: "status", value: "false" },
    { fieldName: "caixaId", operator: "IN", value: "9", lookupValue: "Loja 1" },
    { fieldName: "createdAt", operator: "GTE", value: "2024-05-01" },
    { fieldName: "createdAt", operator: "LTE", value: "2024-05-31" },
    { fieldName: "tags", operator: "IN", value: "'A','B'" },
    { fieldName: "valor", value: "10.5" },
    { fieldName: "preco", operator: "GTE", value: "3" },
    { fieldName: "outro", value: "x" },
  ];
  const all: FindFilter[] = [
    ...filters,
    { name: "caixa", type: "lookup", campoFiltro: "caixaId" },
    { name: "precoGte", type: "currency" },
  ];
  expect(valuesOfConditions(conditions, all)).toEqual({
    nome: "Ana",
    status: false,
    caixa: "Loja 1",
    caixa_input: "Loja 1",
    "caixa_lookup-value-id": "9",
    createdAtGte: "2024-05-01",
    createdAtLte: "2024-05-31",
    tags: ["A", "B"],
    valor: 10.5,
    precoGte: 3,
  });
});
