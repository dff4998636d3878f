/** Families of products: one for each combination of values, such as "Azul" and "M". */
import type { VariationEntryJson } from "#schema/produto/produto_pb.js";
import type { VariationJson } from "#schema/variation/variation_pb.js";

type Attributes = Record<string, string>;

const plain = (text: string) =>
  text
    .trim()
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .replace(/[%|=.]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);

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

/** 36 comes before 37, and 9 before 10. */
const collator = new Intl.Collator("pt-BR", { numeric: true, sensitivity: "base" });

/** Puts combinations in the order in which their template names the values, from PP to GG; others come last, by number and by letter. */
export function byTemplate(rows: readonly AttributeRow[]) {
  return (a: Attributes = {}, b: Attributes = {}): number => {
    for (const { name, values } of rows) {
      const [one = "", other = ""] = [a[name], b[name]];
      const [place, otherPlace] = [one, other].map((value) =>
        values.includes(value) ? values.indexOf(value) : values.length,
      ) as [number, number];
      const order = place - otherPlace || (place === values.length ? collator.compare(one, other) : 0);
      if (order) return order;
    }
    return 0;
  };
}

/** How documents name the line of a variation. */
export const variationLineName = (parentName = "", displayName = ""): string =>
  displayName ? `${parentName} - ${displayName}` : parentName;

/** The combinations on sale. */
export const activeVariations = ({
  variations,
}: {
  variations?: Record<string, VariationEntryJson>;
}): VariationEntryJson[] => Object.values(variations ?? {}).filter(({ id, active }) => id && active !== false);

/** Whether documents have to name a variation of the product instead of the product itself. */
export const hasVariations = ({ variations }: { variations?: Record<string, VariationEntryJson> }): boolean =>
  Object.values(variations ?? {}).some(({ active }) => active !== false);
