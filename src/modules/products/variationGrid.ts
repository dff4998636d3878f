/** A product's variations as a table: its last attribute across, such as the sizes, and the others down. */
import type { VariationEntryJson } from "#schema/produto/produto_pb.js";

interface VariationGrid {
  columns: string[];
  rows: { name: string; cells: (VariationEntryJson | undefined)[] }[];
}

/** The values of all rows. One that the first row lacks stands before what follows it in its own. */
function merged(rows: readonly string[][]): string[] {
  const all: string[] = [];
  for (const row of rows) {
    for (const [place, value] of row.entries()) {
      if (all.includes(value)) continue;
      const next = row.slice(place).find((later) => all.includes(later));
      all.splice(next === undefined ? all.length : all.indexOf(next), 0, value);
    }
  }
  return all;
}

export function variationGrid(variations: readonly VariationEntryJson[]): VariationGrid {
  const names = [...new Set(variations.flatMap(({ attributes = {} }) => Object.keys(attributes)))];
  const across = names.pop() ?? "";
  const columnOf = ({ attributes = {} }: VariationEntryJson) => attributes[across] ?? "";
  const rows = Map.groupBy(variations, ({ attributes = {} }) => names.map((name) => attributes[name] ?? "").join(", "));
  const columns = merged([...rows.values()].map((own) => own.map(columnOf)));
  return {
    columns,
    rows: [...rows].map(([name, own]) => ({
      name,
      cells: columns.map((column) => own.find((entry) => columnOf(entry) === column)),
    })),
  };
}
