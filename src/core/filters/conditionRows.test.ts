/*
 * Sends saved conditions through the editor rows and back, using one small catalog for both
 * directions. The first test passes the rows made by conditionsToRows straight to
 * rowsToConditions, so the result must equal the input. The second starts from handmade rows that
 * must all drop out.
 */
import { expect, it } from "vitest";
import type { FilterFieldJson } from "#schema/filter/filter_pb.js";
import type { FilterCatalogField } from "./conditions";
import { conditionsToRows, joinWord, rowsToConditions } from "./conditionRows";

const catalog: FilterCatalogField[] = [
  { fieldName: "pessoa.id", label: "Pessoa", fieldType: "LOOKUP" },
  { fieldName: "situacao", fieldType: "MULTI_SELECT", operator: "IN", values: [{ value: "A", label: "Aberto" }] },
  { fieldName: "emissao", fieldType: "DATE", operator: "BETWEEN" },
  { fieldName: "nome", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "ativo", fieldType: "BOOLEAN" },
];

/**
 * Labels missing from the catalog are saved as empty texts. Option "B" is not in the catalog
 * either, so its caption is empty too.
 */
const saved: FilterFieldJson[] = [
  {
    fieldName: "pessoa.id",
    fieldType: "LOOKUP",
    label: "Pessoa",
    operator: "IN",
    value: "1,2",
    values: [
      { value: "1", label: "Silva, Ana" },
      { value: "2", label: "Bia" },
    ],
  },
  {
    fieldName: "situacao",
    fieldType: "MULTI_SELECT",
    label: "",
    operator: "IN",
    value: "A,B",
    values: [
      { value: "A", label: "Aberto" },
      { value: "B", label: "" },
    ],
  },
  { fieldName: "emissao", fieldType: "DATE", label: "", operator: "GTE", value: "2024-01-01" },
  { fieldName: "emissao", fieldType: "DATE", label: "", operator: "LTE", value: "2024-01-31" },
  { fieldName: "ativo", fieldType: "BOOLEAN", label: "", operator: "EQUALS", value: "false" },
];

it("shows a saved filter as rows and saves them as they were", () => {
  // The catalog has no field "saiu", so this condition must give no row.
  const rows = conditionsToRows([...saved, { fieldName: "saiu", value: "x" }], catalog);
  expect(rows.map(({ field, operator, value, lookupValue }) => [field, operator, value, lookupValue])).toEqual([
    ["pessoa.id", "IN", "1", "Silva, Ana"],
    ["pessoa.id", "IN", "2", "Bia"],
    ["situacao", "IN", "A,B", undefined],
    ["emissao", "GTE", "2024-01-01", undefined],
    ["emissao", "LTE", "2024-01-31", undefined],
    ["ativo", "EQUALS", "false", undefined],
  ]);
  // The slice shifts the index by one, so rows[index] is the row before. Only the two "pessoa.id"
  // rows share a list field.
  expect(rows.slice(1).map((row, index) => joinWord(row, rows[index]!))).toEqual(["ou", "e", "e", "e", "e"]);
  // The two person rows merge into one condition with "1,2", while the two date rows stay apart
  // because neither is "IN".
  expect(rowsToConditions(rows, catalog)).toEqual(saved);
});

// The first row is blank after trimming; the second has a value, but its field is unknown.
it("saves no row without a value", () => {
  expect(
    rowsToConditions(
      [
        { field: "nome", operator: "CONTAINS", value: " " },
        { field: "saiu", operator: "EQUALS", value: "1" },
      ],
      catalog,
    ),
  ).toEqual([]);
});
