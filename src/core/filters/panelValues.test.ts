/*
 * Checks the flat map in which the filter panel keeps its values, where a field may own several
 * keys: its name, an operator suffix such as `_gte`, `_not` for a "no", or `__lookupId`. The cases
 * follow such a map from defaults and seeds, through edits and removal, to its display text and
 * finally to the conditions of a list request. The field constants are shared and are spread
 * before a test adds a default or value, so no case changes another.
 */
import { describe, expect, it } from "vitest";
import { buildFilterConditions, type FilterCatalogField, type FilterValues } from "./conditions";
import { calendarDay, resolveDatePreset } from "./datePresets";
import {
  fieldText,
  isFieldActive,
  seedValues,
  withAnswer,
  withDefaults,
  withoutField,
  withRecord,
  withValue,
} from "./panelValues";

const emissao: FilterCatalogField = { fieldName: "emissao", fieldType: "DATE", operator: "BETWEEN" };
const entrega: FilterCatalogField = { fieldName: "entrega", fieldType: "DATE_TIME", operator: "LTE" };
/**
 * Without an operator a field counts as EQUALS, so this number is kept under `total_equals`.
 */
const total: FilterCatalogField = { fieldName: "total", fieldType: "FLOAT" };
const ativo: FilterCatalogField = { fieldName: "ativo", fieldType: "BOOLEAN" };
const pessoa: FilterCatalogField = { fieldName: "pessoa.id", fieldType: "LOOKUP" };
const situacao: FilterCatalogField = {
  fieldName: "situacao",
  fieldType: "MULTI_SELECT",
  operator: "IN",
  values: [{ value: "P", label: "Pendente" }],
};

describe("start values", () => {
  // A kept 0 counts as a value, so the default 5 is not used. One kept bound of `emissao` also
  // blocks its whole default period, otherwise `last7days` would mix with the user's own start
  // date.
  it("lets kept values win over defaults, and puts dates under their operator", () => {
    const catalog = [
      { ...total, defaultValue: 5 },
      { ...emissao, defaultValue: "last7days" },
      { ...entrega, defaultValue: "2024-05-31" },
      { ...situacao, defaultValue: ["P"] },
    ];
    expect(withDefaults({ total_equals: 0, emissao_gte: "2024-01-01" }, catalog, { fieldName: "total" })).toEqual({
      total_equals: 0,
      emissao_gte: "2024-01-01",
      entrega_lte: "2024-05-31",
      situacao: ["P"],
      __orderByField: "total",
      __orderByDirection: "ASC",
    });
  });

  // A period on a BETWEEN field fills both bounds, while an LTE field takes the end of its day or
  // period. A lookup splits in two: its text goes under the field name and its id under
  // `__lookupId`.
  it("resolves periods and relative days", () => {
    const { start, end } = resolveDatePreset("last7days")!;
    const catalog = [
      { ...emissao, value: "last7days" },
      { ...entrega, value: "today" },
      { ...pessoa, value: "7", lookupValue: "Ana" },
    ];
    expect(seedValues(catalog)).toEqual({
      emissao_gte: start,
      emissao_lte: end,
      entrega_lte: calendarDay(),
      "pessoa.id": "Ana",
      "pessoa.id__lookupId": "7",
    });
  });
});

// One key of a field is enough to remove its siblings: `emissao_lte` also takes `emissao_gte` with
// it. The unrelated `outro` must survive.
it.each<[string, FilterValues, string]>([
  ["a bound", { emissao_gte: "2024-01-01", emissao_lte: "2024-01-31" }, "emissao_lte"],
  ["a name", { emissao_gte: "2024-01-01" }, "emissao"],
  ["a comparison", { total_equals: 5, total_gt: 1, total_lt: 9 }, "total"],
  ["a record", { "pessoa.id": "Ana", "pessoa.id__lookupId": "7" }, "pessoa.id"],
  ["an answer", { ativo_not: true }, "ativo"],
])("removes the whole field, given %s", (_, values, key) => {
  expect(withoutField({ ...values, outro: 1 }, key)).toEqual({ outro: 1 });
});

// The record has no `name`, so the text falls back to `nome`. Clearing must drop text and id
// together, or the old id would stay behind.
it("takes the record that a lookup found", () => {
  const chosen = withRecord({}, pessoa, { id: "7", nome: "Ana" });
  expect(chosen).toEqual({ "pessoa.id": "Ana", "pessoa.id__lookupId": "7" });
  expect(withRecord(chosen, pessoa, null)).toEqual({});
});

// "X" has no label in the field's values and is shown as it is. A total of 0 is an active filter,
// unlike an empty value.
it.each<[FilterCatalogField, FilterValues, string]>([
  [emissao, { emissao_gte: "2024-01-01", emissao_lte: "2024-01-31" }, "01/01/2024 - 31/01/2024"],
  [emissao, { emissao_gte: "2024-01-01" }, "A partir de 01/01/2024"],
  [emissao, { emissao_lte: "2024-01-31" }, "Até 31/01/2024"],
  [emissao, { emissao: "last7days" }, "Últimos 7 dias"],
  [entrega, { entrega_lte: "2024-01-31" }, "≤ 31/01/2024"],
  [total, { total_equals: 1234.567 }, "= 1.234,57"],
  [total, { total_equals: 0 }, "= 0"],
  [situacao, { situacao: ["P", "X"] }, "Pendente, X"],
  [ativo, { ativo: true }, "Sim"],
  [ativo, { ativo_not: true }, "Não"],
  [pessoa, { "pessoa.id": "<b>Ana" }, "<b>Ana"],
])("shows %o %o", (field, values, text) => {
  expect(isFieldActive(values, field)).toBe(true);
  expect(fieldText(values, field)).toBe(text);
});

it("shows nothing for an empty field", () => {
  for (const field of [emissao, entrega, total, situacao, ativo, pessoa]) {
    expect(isFieldActive({ situacao: [], ativo: false }, field)).toBe(false);
    expect(fieldText({ situacao: [], ativo: false }, field)).toBe("");
  }
});

// Setting a single bound deletes the period stored under the plain name, so `last7days` leaves no
// condition. The answer false is stored as `ativo_not: true` and comes out as EQUALS false.
it("fills what the list request reads", () => {
  let values = withValue({ emissao: "last7days" }, emissao, "emissao_gte", "2024-01-01");
  values = withValue(values, total, "total_equals", 5);
  values = withAnswer(values, ativo, false);
  const { conditions } = buildFilterConditions(values, [emissao, total, ativo]);
  expect(conditions.map((c) => `${c.fieldName} ${c.operator} ${c.value}`)).toEqual([
    "emissao GTE 2024-01-01",
    "total EQUALS 5",
    "ativo EQUALS false",
  ]);
});
