/*
 * Checks groupingColumns and groupRows together on five rows: the order of headers and rows, the
 * sort positions, and what a folded group leaves out.
 */
import { describe, expect, it } from "vitest";
import { groupingColumns, groupRows, GroupRow } from "./groups";
import type { GridColumn } from "./types";

/**
 * Listed out of group order on purpose: groupIndex puts Cidade outside Pago, and allowGrouping
 * keeps Total from grouping at all.
 */
const columns: GridColumn[] = [
  { field: "pago", title: "Pago", type: "boolean", groupIndex: 1 },
  { field: "nome", title: "Nome" },
  { field: "cidade", title: "Cidade", groupIndex: 0 },
  { field: "total", title: "Total", groupIndex: 2, allowGrouping: false },
];
const rows = [
  { nome: "a", cidade: "Santos", pago: true },
  { nome: "b", cidade: "Bauru", pago: false },
  { nome: "c", cidade: "Santos", pago: false },
  { nome: "d", cidade: "Santos", pago: true },
  { nome: "e", cidade: "", pago: true },
];
const label = (row: object) => (row instanceof GroupRow ? row.caption : (row as { nome: string }).nome);

describe("groups of rows", () => {
  const by = groupingColumns(columns);

  it("follow the group columns and keep the order of the rows inside", () => {
    const grouping = groupRows(rows, by, new Set());
    expect(grouping.rows.map(label)).toEqual([
      "Cidade: não informado (1)",
      "Pago: Sim (1)",
      "e",
      "Cidade: Bauru (1)",
      "Pago: Não (1)",
      "b",
      "Cidade: Santos (3)",
      "Pago: Não (1)",
      "c",
      "Pago: Sim (2)",
      "a",
      "d",
    ]);
    // The twelve lines get the positions 0 to 10.
    const places = grouping.rows.map((row) => grouping.places.get(row)!);
    expect(places).toEqual(places.toSorted((a, b) => a - b));
    // Rows a and d are in one group, so both get 10, the size of the map before either is added.
    expect(places.at(-1)).toBe(places.at(-2));
  });

  it("hide what is inside a folded group, but hold it", () => {
    // The key depends only on the path of texts, so one taken from an unfolded run also fits the
    // next.
    const santos = groupRows(rows, by, new Set()).rows.find((row) =>
      label(row).startsWith("Cidade: Santos"),
    ) as GroupRow;
    const grouping = groupRows(rows, by, new Set([santos.groupKey]));
    // Three city headers, four Pago headers and five rows, folded or not.
    expect(grouping.rows).toHaveLength(12);
    expect([...grouping.places.keys()].map(label).slice(-2)).toEqual(["b", "Cidade: Santos (3)"]);
  });
});
