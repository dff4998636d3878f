/*
 * Pins down how filter values become request conditions, both for the suffixed keys of
 * buildFilterConditions and for the plain keys of legacyValuesToConditions. Both table tests share
 * one catalog and reduce each condition to field, operator and value. Single tests cover lookups,
 * groups of alternatives and sorting, which need the full result or a catalog of their own.
 */
import { describe, expect, it } from "vitest";
import {
  buildFilterConditions,
  legacyValuesToConditions,
  type FilterCatalogField,
  type FilterValues,
} from "./conditions";

/**
 * Fields without an operator fall back to "EQUALS". The "NOT_NULL" of "baixa" matters only for its
 * "_not" key, which turns it into "NULL".
 */
const catalog: FilterCatalogField[] = [
  { fieldName: "numero", label: "Número", fieldType: "INT" },
  { fieldName: "nome", fieldType: "STRING", operator: "CONTAINS" },
  { fieldName: "tags[*].value", fieldType: "STRING", operator: "IN" },
  { fieldName: "situacao", fieldType: "MULTI_SELECT", operator: "IN" },
  { fieldName: "etapa", fieldType: "SELECT" },
  { fieldName: "ativo", fieldType: "BOOLEAN" },
  { fieldName: "baixa", fieldType: "BOOLEAN", operator: "NOT_NULL" },
  { fieldName: "pessoa.id", label: "Pessoa", fieldType: "LOOKUP" },
  { fieldName: "createdAt", fieldType: "DATE" },
];

describe("buildFilterConditions", () => {
  // Each entry holds a name, the values and the expected triples. A list turns "EQUALS" into "IN",
  // as for "etapa", and its items are quoted only for a "STRING" field. The "local midnight" entry
  // expects 03:00 UTC, so it holds only where local time is three hours behind UTC on that day.
  it.each<[string, FilterValues, [string, string, string][]]>([
    ["nothing filled", {}, []],
    ["empty inputs", { nome: "", situacao: [], numero: null, etapa: undefined }, []],
    ["zero", { numero: 0 }, [["numero", "EQUALS", "0"]]],
    [
      "bounds",
      { numero_gte: 10, numero_lte: 20 },
      [
        ["numero", "GTE", "10"],
        ["numero", "LTE", "20"],
      ],
    ],
    ["a decimal", { numero_gt: 1.5 }, [["numero", "GT", "1.5"]]],
    ["texts in a list", { "tags[*].value": ["A", "B"] }, [["tags[*].value", "IN", "'A','B'"]]],
    ["options", { situacao: ["A", "B"] }, [["situacao", "IN", "A,B"]]],
    ["several options of a field that takes one", { etapa: ["A", "B"] }, [["etapa", "IN", "A,B"]]],
    ["a switch that is on", { ativo: true }, [["ativo", "EQUALS", "true"]]],
    ["a switch that is off", { ativo: false }, []],
    [
      "not",
      { ativo_not: true, baixa_not: true },
      [
        ["ativo", "EQUALS", "false"],
        ["baixa", "NULL", "false"],
      ],
    ],
    ["a day", { createdAt_gte: "2024-05-31" }, [["createdAt", "GTE", "2024-05-31"]]],
    ["local midnight", { createdAt_gte: new Date(2024, 4, 31) }, [["createdAt", "GTE", "2024-05-31T03:00:00.000Z"]]],
    ["no date", { createdAt_gte: new Date(Number.NaN) }, []],
    ["a field that the module lacks", { sumiu: "x", sumiu_gte: 1 }, []],
  ])("%s", (_, values, expected) => {
    const { conditions, ...others } = buildFilterConditions(values, catalog);
    expect(conditions.map((c) => [c.fieldName, c.operator, c.value])).toEqual(expected);
    // No entry asks for alternatives or an order, so neither may come back.
    expect(others).toEqual({});
  });

  it("sends the id of a chosen record and keeps its text", () => {
    // The id replaces the text as the value, and the text moves to lookupValue. The "__lookupId"
    // key gives no condition of its own.
    expect(buildFilterConditions({ "pessoa.id": "Maria", "pessoa.id__lookupId": "abc" }, catalog).conditions).toEqual([
      {
        fieldName: "pessoa.id",
        fieldType: "LOOKUP",
        operator: "EQUALS",
        label: "Pessoa",
        value: "abc",
        values: [],
        lookupValue: "Maria",
      },
    ]);
  });

  it("asks for any of several records", () => {
    // The second record has no label, so its value "2" stands in for it in the shown text.
    const people = [
      { value: "1", label: "Ana" },
      { value: "2", label: "" },
    ];
    const [condition] = buildFilterConditions({ "pessoa.id": people }, catalog).conditions;
    expect(condition).toMatchObject({ operator: "IN", value: "1,2", lookupValue: "Ana, 2" });
  });

  it("groups neighbouring alternatives, in the order of the catalog", () => {
    // "a" and "b" are neighbours and form group 0, whatever the case of "or". "c" ends that group,
    // so "d" opens group 1.
    const fields: FilterCatalogField[] = [
      { fieldName: "a", filterOperator: "OR" },
      { fieldName: "b", filterOperator: "or" },
      { fieldName: "c" },
      { fieldName: "d", filterOperator: "OR" },
    ];
    // "d" is filled before "b" on purpose: sorting by group must move it behind. As the first of a
    // later group it carries "AND_GROUP".
    const { conditions, orConditions } = buildFilterConditions({ a: "1", d: "2", b: "3", c: "4" }, fields);
    expect(conditions.map((c) => c.fieldName)).toEqual(["c"]);
    expect(orConditions!.map((c) => [c.fieldName, c.filterOperator])).toEqual([
      ["a", undefined],
      ["b", undefined],
      ["d", "AND_GROUP"],
    ]);
  });

  it("sorts upwards unless told otherwise", () => {
    // The order key sets only orderBy and is skipped as a condition.
    expect(buildFilterConditions({ __orderByField: "nome" }, catalog).orderBy).toEqual([
      { fieldName: "nome", direction: "ASC" },
    ]);
  });
});

describe("legacyValuesToConditions", () => {
  // Gaps leave a list before it is joined, and a list of nothing but gaps joins to an empty text
  // and is dropped. The key "type" stands for "tags[*].value", whose value is not quoted here.
  it.each<[string, FilterValues | null, [string, string, string][]]>([
    ["nothing", null, []],
    ["what is no field", { main: "Ana", limit: 50, page: 2, outro: "x" }, []],
    ["a text beside the main text", { main: "Ana", etapa: "PENDENTE" }, [["etapa", "EQUALS", "PENDENTE"]]],
    ["a list with gaps", { situacao: ["A", "", null, "B"] }, [["situacao", "IN", "A,B"]]],
    ["a list of gaps", { situacao: ["", null] }, []],
    ["the type of a tag", { type: "VIP" }, [["tags[*].value", "IN", "VIP"]]],
  ])("%s", (_, values, expected) => {
    const conditions = legacyValuesToConditions(values, catalog);
    expect(conditions.map((c) => [c.fieldName, c.operator, c.value])).toEqual(expected);
  });

  it("is empty without a catalog", () => {
    expect(legacyValuesToConditions({ etapa: "A" }, [])).toEqual([]);
  });
});
