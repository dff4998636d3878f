/** A product's variations as a table: its last attribute across, such as the sizes, and the others down. */
import type { VariationEntryJson } from "#schema/produto/produto_pb.js";

export interface VariationGrid {
  columns: string[];
  rows: { name: string; cells: (VariationEntryJson | undefined)[] }[];
}

export function variationGrid(variations: readonly VariationEntryJson[]): VariationGrid {
  const names = [...new Set(variations.flatMap(({ attributes = {} }) => Object.keys(attributes)))];
  const across = names.pop() ?? "";
  const columnOf = ({ attributes = {} }: VariationEntryJson) => attributes[across] ?? "";
  const columns = [...new Set(variations.map(columnOf))];
  const rows = Map.groupBy(variations, ({ attributes = {} }) => names.map((name) => attributes[name] ?? "").join(", "));
  return { columns, rows: [...rows].map(([name, own]) => ({ name, cells: columns.map((column) => own.find((entry) => columnOf(entry) === column)) })) };
}
