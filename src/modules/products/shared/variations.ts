/** Families of products: one for each combination of values, such as "Azul" and "M". */
import type { VariationEntryJson } from "#schema/produto/produto_pb.js";
import type { VariationJson } from "#schema/variation/variation_pb.js";

type Attributes = Record<string, string>;

const plain = (text: string) =>
  text.trim().normalize("NFD").replace(/\p{M}/gu, "").toLowerCase().replace(/[%|=.]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);

/** Equal combinations have equal keys, however they are written and in whatever order they stand. */
export const combinationKey = (attributes: Attributes): string =>
  Object.entries(attributes)
    .map(([name, value]) => `${plain(name)}=${plain(value)}`)
    .sort()
    .join("|");

export const combinationName = (attributes: Attributes, order: readonly string[] = Object.keys(attributes)): string =>
  order.flatMap((name) => attributes[name]?.trim() || []).join(", ");

/** In what a template lets products vary. */
export interface AttributeRow {
  name: string;
  values: string[];
}

export const toRows = (attributes: VariationJson["attributes"] = {}): AttributeRow[] =>
  Object.entries(attributes)
    .sort(([, a], [, b]) => (a.order ?? 0) - (b.order ?? 0))
    .map(([name, { values = [] }]) => ({ name, values: [...values] }));

/** Puts combinations in the order in which their template names the values, from PP to GG; others come last. */
export function byTemplate(rows: readonly AttributeRow[]) {
  const place = (attributes: Attributes) =>
    rows.map(({ name, values }) => {
      const index = values.indexOf(attributes[name] ?? "");
      return index < 0 ? values.length : index;
    });
  return (a: Attributes = {}, b: Attributes = {}): number => {
    const others = place(b);
    return place(a).reduce((order, index, at) => order || index - others[at]!, 0);
  };
}

/** How documents name the line of a variation. */
export const variationLineName = (parentName = "", displayName = ""): string => (displayName ? `${parentName} - ${displayName}` : parentName);

/** The combinations on sale. */
export const activeVariations = ({ variations }: { variations?: Record<string, VariationEntryJson> }): VariationEntryJson[] =>
  Object.values(variations ?? {}).filter(({ id, active }) => id && active !== false);
