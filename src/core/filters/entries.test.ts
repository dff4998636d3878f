/*
 * Checks the filter bar's entries in both directions. The first group turns one entry at a time
 * into list values, saved conditions and a chip, so that the three results are seen to agree on
 * which part of the entry counts. The second group reads saved conditions back into entries,
 * merging those of one field. A closing round trip saves a mixed set, reads it back and expects
 * the same entries.
 */
import { describe, expect, it } from "vitest";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { buildFilterConditions, type FilterCatalogField } from "./conditions";
import {
  conditionsToEntries,
  entriesToChips,
  entriesToConditions,
  entriesToFilterValues,
  type FilterEntry,
} from "./entries";

/**
 * `obs` has neither label nor operator and `tipo` has no operator, which brings the fallbacks into
 * play: the field name as label, CONTAINS for a text and IN for options.
 */
const catalog: FilterCatalogField[] = [
  { fieldName: "total", label: "Total", fieldType: "FLOAT" },
  { fieldName: "emissao", label: "Emissão", fieldType: "DATE" },
  { fieldName: "createdAt", label: "Criação", fieldType: "DATE_TIME" },
  { fieldName: "nome", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "obs", fieldType: "STRING" },
  { fieldName: "ativo", label: "Ativo", fieldType: "BOOLEAN" },
  { fieldName: "pessoa.id", label: "Pessoa", fieldType: "LOOKUP" },
  {
    fieldName: "situacao",
    label: "Situação",
    fieldType: "SELECT",
    operator: "IN",
    values: [
      { value: "P", label: "Pendente" },
      { value: "F", label: "Faturado" },
    ],
  },
  { fieldName: "tipo", label: "Tipo", fieldType: "SELECT", values: [{ value: "1", label: "Um" }] },
];

describe("an entry", () => {
  // Each row gives the field, the rest of the entry, the chip's label, the list values, the saved
  // conditions as "operator value", and the chip's text. The row with both `from` and `text` shows
  // that a date bound outranks a text. The preset "nunca" is unknown: it yields no list values,
  // yet it is saved and shown under its raw name.
  it.each<[string, Omit<FilterEntry, "field">, string, Record<string, unknown>, string[], string]>([
    ["total", { min: 0 }, "Total", { total_gte: 0 }, ["GTE 0"], "≥ 0"],
    [
      "total",
      { min: 10, max: 1234.5 },
      "Total",
      { total_gte: 10, total_lte: 1234.5 },
      ["GTE 10", "LTE 1234.5"],
      "10 – 1.234,5",
    ],
    [
      "emissao",
      { from: "2024-01-01", text: "x" },
      "Emissão",
      { emissao_gte: "2024-01-01" },
      ["GTE 2024-01-01"],
      "a partir de 01/01/2024",
    ],
    ["emissao", { to: "2024-01-31" }, "Emissão", { emissao_lte: "2024-01-31" }, ["LTE 2024-01-31"], "até 31/01/2024"],
    [
      "emissao",
      { from: "2024-01-01", to: "2024-01-01" },
      "Emissão",
      { emissao_gte: "2024-01-01", emissao_lte: "2024-01-01" },
      ["GTE 2024-01-01", "LTE 2024-01-01"],
      "01/01/2024",
    ],
    [
      "createdAt",
      { from: "2024-01-01T13:30:00.000Z", to: "2024-01-02" },
      "Criação",
      { createdAt_gte: "2024-01-01T13:30:00.000Z", createdAt_lte: "2024-01-02" },
      ["GTE 2024-01-01T13:30:00.000Z", "LTE 2024-01-02"],
      "01/01/2024 10:30 – 02/01/2024",
    ],
    ["emissao", { datePreset: "nunca" }, "Emissão", {}, ["BETWEEN nunca"], "nunca"],
    ["nome", { text: "<b>Ana" }, "Nome", { nome: "<b>Ana" }, ["CONTAINS <b>Ana"], "<b>Ana"],
    ["obs", { text: "a" }, "obs", { obs: "a" }, ["CONTAINS a"], "a"],
    ["ativo", { values: [{ value: "false" }] }, "Ativo", { ativo_not: true }, ["IN false"], "Não"],
    [
      "pessoa.id",
      { values: [{ value: "1", label: "Ana" }, { value: "2" }] },
      "Pessoa",
      {
        "pessoa.id": [
          { value: "1", label: "Ana" },
          { value: "2", label: "" },
        ],
      },
      ["IN 1,2"],
      "Ana, 2",
    ],
    ["situacao", { values: [{ value: "P" }] }, "Situação", { situacao: ["P"] }, ["IN P"], "Pendente"],
    ["tipo", { values: [{ value: "1" }] }, "Tipo", { tipo: "1" }, ["IN 1"], "Um"],
    ["tipo", { values: [{ value: "1" }, { value: "2" }] }, "Tipo", { tipo: ["1", "2"] }, ["IN 1,2"], "Um, 2"],
  ])("%s %o", (field, entry, label, values, saved, displayValue) => {
    // The field name is added here because the rows leave it out; it links the entry to its
    // catalog field.
    const entries = [{ field, ...entry }];
    expect(entriesToFilterValues(entries, catalog)).toEqual(values);
    // Joining operator and value makes a range visible as two conditions, GTE before LTE; the
    // comparison depends on that order.
    expect(entriesToConditions(entries, catalog).map((c) => `${c.operator} ${c.value}`)).toEqual(saved);
    expect(entriesToChips(entries, catalog)).toEqual([{ field, label, displayValue }]);
  });

  it("counts for nothing without a value or a field", () => {
    // Each is dropped for a reason of its own: an empty text, an empty list of options, and a
    // field that is not in the catalog.
    const entries: FilterEntry[] = [
      { field: "nome", text: "" },
      { field: "nome", values: [] },
      { field: "saiu", text: "a" },
    ];
    expect(entriesToFilterValues(entries, catalog)).toEqual({});
    expect(entriesToConditions(entries, catalog)).toEqual([]);
    expect(entriesToChips(entries, catalog)).toEqual([]);
  });
});

describe("conditionsToEntries", () => {
  // Most rows leave `fieldType` out of the condition, so the type has to come from the catalog.
  // The captions in `lookupValue` are matched by position and only when their number fits: "a,b"
  // with "Ana" keeps no caption, while a single value takes the whole text, comma included.
  it.each<[string, FilterConditionJson[], FilterEntry[]]>([
    ["no field", [{ value: "x" }], []],
    [
      "bounds of one date",
      [
        { fieldName: "emissao", operator: "GTE", value: "2024-01-01" },
        { fieldName: "emissao", operator: "LTE", value: "2024-01-31" },
      ],
      [{ field: "emissao", from: "2024-01-01", to: "2024-01-31" }],
    ],
    [
      "one day",
      [{ fieldName: "emissao", value: "2024-01-01" }],
      [{ field: "emissao", from: "2024-01-01", to: "2024-01-01" }],
    ],
    [
      "a date preset",
      [{ fieldName: "emissao", operator: "BETWEEN", value: "last30days" }],
      [{ field: "emissao", datePreset: "last30days" }],
    ],
    ["numbers", [{ fieldName: "total", operator: "GTE", value: "0" }], [{ field: "total", min: 0 }]],
    [
      "no number",
      [
        { fieldName: "total", operator: "GTE", value: "abc" },
        { fieldName: "total", operator: "LTE", value: "" },
      ],
      [],
    ],
    [
      "quoted values with their captions",
      [{ fieldName: "pessoa.id", operator: "IN", value: "'a', 'b'", lookupValue: "Ana, Bia" }],
      [
        {
          field: "pessoa.id",
          values: [
            { value: "a", label: "Ana" },
            { value: "b", label: "Bia" },
          ],
        },
      ],
    ],
    [
      "more values than captions",
      [{ fieldName: "pessoa.id", operator: "IN", value: "a,b", lookupValue: "Ana" }],
      [{ field: "pessoa.id", values: [{ value: "a" }, { value: "b" }] }],
    ],
    [
      "one record whose name holds a comma",
      [{ fieldName: "pessoa.id", operator: "IN", value: "a", lookupValue: "Silva, Ana" }],
      [{ field: "pessoa.id", values: [{ value: "a", label: "Silva, Ana" }] }],
    ],
    [
      "not",
      [{ fieldName: "ativo", operator: "NULL", value: "false" }],
      [{ field: "ativo", values: [{ value: "false", label: "Não" }] }],
    ],
    ["an option", [{ fieldName: "tipo", value: "1" }], [{ field: "tipo", values: [{ value: "1" }] }]],
    ["a text", [{ fieldName: "nome", operator: "CONTAINS", value: "Ana" }], [{ field: "nome", text: "Ana" }]],
    ["an empty text", [{ fieldName: "nome", value: "" }], []],
  ])("%s", (_, conditions, expected) => {
    // The comparison ignores keys that are undefined, but a caption left as an empty string would
    // fail it.
    expect(conditionsToEntries(conditions, catalog)).toEqual(expected);
  });

  it("gives back what was saved", () => {
    // These values are easy to damage on the way: a minimum of 0, a text with commas and quotes, a
    // name with a comma, and an option without a caption.
    const entries: FilterEntry[] = [
      { field: "emissao", datePreset: "last30days" },
      { field: "total", min: 0, max: 5 },
      { field: "nome", text: "Ana, 'Bia'" },
      { field: "ativo", values: [{ value: "false" }] },
      { field: "pessoa.id", values: [{ value: "1", label: "Silva, Ana" }, { value: "2" }] },
    ];
    // The name "Silva, Ana" survives because the saved condition carries its options in `values`,
    // which is read before the joined text would have to be split.
    expect(conditionsToEntries(entriesToConditions(entries, catalog), catalog)).toEqual(entries);
    // The date preset and the number range give two bounds each and the other three entries one
    // value each: 2 + 2 + 1 + 1 + 1 = 7.
    expect(buildFilterConditions(entriesToFilterValues(entries, catalog), catalog).conditions).toHaveLength(7);
  });
});
