/** The attributes of a variation as rows that can be dragged: the record keeps them in a map with their places. */
import type { VariationJson } from "#schema/variation/variation_pb.js";
import type { AttributeRow } from "../shared/variations";

/** Rows without a name wait for one; of two with the same name the first counts. */
export function toAttributes(rows: readonly AttributeRow[]): NonNullable<VariationJson["attributes"]> {
  const attributes: NonNullable<VariationJson["attributes"]> = {};
  rows.forEach(({ name, values }, index) => {
    const key = name.trim();
    if (key && !Object.hasOwn(attributes, key)) attributes[key] = { values: [...values], order: index + 1 };
  });
  return attributes;
}

/** The rows with those of a ready-made template: new attributes at the end, new values behind the known ones. */
export function mergeRows(rows: readonly AttributeRow[], brought: readonly AttributeRow[]): AttributeRow[] {
  const merged = rows.filter(({ name }) => name.trim()).map((row) => ({ ...row, values: [...row.values] }));
  for (const { name, values } of brought) {
    const known = merged.find((row) => row.name.trim().toLowerCase() === name.toLowerCase());
    if (known) known.values = [...new Set([...known.values, ...values])];
    else merged.push({ name, values: [...values] });
  }
  return merged;
}
