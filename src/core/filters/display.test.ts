/*
 * Checks how the conditions of a list request read as chips: the label, with a suffix for a bound,
 * and the value as shown text. A table holds one condition per row with the two texts it should
 * yield, and a last test covers conditions that yield no chip. Both run against one small catalog.
 */
import { expect, it } from "vitest";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { FilterCatalogField } from "./conditions";
import { conditionsToChips } from "./display";

const catalog: FilterCatalogField[] = [
  { fieldName: "emissao", label: "Emissão", fieldType: "DATE" },
  {
    fieldName: "situacao",
    label: "Situação",
    values: [
      { value: "A", label: "Aberto" },
      { value: "B", label: "Baixado" },
    ],
  },
  { fieldName: "pessoa.id", label: "Pessoa", fieldType: "LOOKUP" },
  { fieldName: "ativo", fieldType: "BOOLEAN" },
];

it.each<[FilterConditionJson, string[]]>([
  [
    { fieldName: "emissao", fieldType: "DATE", operator: "GTE", value: "2024-05-31" },
    ["Emissão (A partir)", "31/05/2024"],
  ],
  [
    { fieldName: "emissao", fieldType: "DATE", operator: "LTE", value: "2024-05-31T03:00:00.000Z" },
    ["Emissão (Até)", "31/05/2024"],
  ],
  [{ fieldName: "emissao", fieldType: "DATE", operator: "BETWEEN", value: "today" }, ["Emissão", "Hoje"]],
  [{ fieldName: "situacao", operator: "IN", value: "'B', 'A','X'" }, ["Situação", "Baixado, Aberto, X"]],
  [{ fieldName: "situacao", value: "A" }, ["Situação", "Aberto"]],
  [{ fieldName: "pessoa.id", value: "7", lookupValue: "Ana" }, ["Pessoa", "Ana"]],
  [{ fieldName: "ativo", value: "false" }, ["ativo", "Não"]],
])("a chip for %o", (condition, expected) => {
  // The condition goes in through `orConditions` while `conditions` stays empty, so the rows also
  // prove that the optional list is read.
  const [chip] = conditionsToChips({ conditions: [], orConditions: [condition] }, catalog);
  expect([chip!.label, chip!.displayValue]).toEqual(expected);
});

it("has no chip for what is empty or unknown", () => {
  // One has an empty value, the other a field that the catalog lacks.
  const conditions = [
    { fieldName: "situacao", value: "" },
    { fieldName: "saiu", value: "1" },
  ];
  expect(conditionsToChips({ conditions }, catalog)).toEqual([]);
});
