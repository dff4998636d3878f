/** The combinations of a product as rows, and a typed row as an entry of the product. */
import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "@/core/format/numbers";
import { type AttributeRow, byTemplate, combinationKey, combinationName } from "../shared/variations";

export interface VariationRow {
  key: string;
  id?: string;
  active?: boolean | null;
  sku?: string;
  code?: string;
  barcode?: string;
  quantity?: number | null;
  valorUnitario?: number | null;
  precoVendaAprazo?: number | null;
  precoVendaAtacado?: number | null;
  displayName?: string;
  attributes: Record<string, string>;
  produto?: ProdutoJson;
}

export function toRow(child: ProdutoJson): VariationRow {
  const { id = "", variation = {} } = child;
  return {
    key: variation.variationKey || id,
    id,
    active: child.situacao === "ATIVO",
    sku: variation.sku ?? "",
    code: variation.code ?? "",
    barcode: child.codigoBarra ?? "",
    quantity: toNumber(child.quantidadeEstoqueTotal),
    valorUnitario: toNumber(child.valorUnitario),
    precoVendaAprazo: toNumber(child.precoVendaAprazo),
    precoVendaAtacado: toNumber(child.precoVendaAtacado),
    displayName: variation.displayName || child.nome,
    attributes: { ...variation.attributes },
    produto: child,
  };
}

/** Children as rows, in the order in which the template names their values. */
export function toVariationRows(children: readonly ProdutoJson[], attributes: readonly AttributeRow[]): VariationRow[] {
  const compare = byTemplate(attributes);
  return children
    .filter(({ variation }) => variation?.isVariationChild)
    .map(toRow)
    .sort(
      (a, b) =>
        compare(a.attributes, b.attributes) || a.displayName!.localeCompare(b.displayName!, "pt-BR", { numeric: true }),
    );
}

/** In what a product varies, as its own combinations tell it. */
export const namesIn = (variations: Record<string, VariationEntryJson> = {}): string[] => [
  ...new Set(Object.values(variations).flatMap(({ attributes = {} }) => Object.keys(attributes))),
];

/** The combinations that the product itself keeps, for those who may read nothing more. */
export const ownRows = (variations: Record<string, VariationEntryJson> = {}): VariationRow[] =>
  Object.entries(variations).map(([key, entry]) => ({ ...entry, key, attributes: entry.attributes ?? {} }));

export const MISSING = "Preencha todos os atributos da variação.";
export const TWICE = "Já existe uma variação com essa combinação.";

interface Saving {
  /** Key of the row before it was edited; none for a new one. */
  key?: string;
  row: VariationRow;
  attributes: readonly string[];
  variations?: Record<string, VariationEntryJson>;
  rows: readonly VariationRow[];
}

/** The combinations with the typed row in them, or why it cannot be. */
export function withRow({
  key,
  row,
  attributes,
  variations = {},
  rows,
}: Saving): Record<string, VariationEntryJson> | string {
  const values = Object.fromEntries(attributes.map((name) => [name, (row.attributes[name] ?? "").trim()]));
  if (!attributes.length || Object.values(values).some((value) => !value)) return MISSING;
  const next = combinationKey(values);
  const loaded = rows.find((known) => known.key === key);
  // The variation may have been renamed since it was loaded: find it by its id.
  const place = (loaded?.id && Object.keys(variations).find((known) => variations[known].id === loaded.id)) || key;
  const existing: VariationEntryJson | undefined = place
    ? (variations[place] ?? (loaded && entryOf(loaded)))
    : undefined;
  if (next !== place && variations[next]) return TWICE;
  const text = (member: "sku" | "code" | "barcode") => row[member]?.trim() || existing?.[member] || "";
  const price = (member: "valorUnitario" | "precoVendaAprazo" | "precoVendaAtacado") =>
    row[member] ?? existing?.[member] ?? 0;
  const entry: VariationEntryJson = {
    ...existing,
    attributes: values,
    displayName: combinationName(values, attributes),
    sku: text("sku"),
    code: text("code"),
    barcode: text("barcode"),
    active: row.active ?? existing?.active ?? true,
    valorUnitario: price("valorUnitario"),
    precoVendaAprazo: price("precoVendaAprazo"),
    precoVendaAtacado: price("precoVendaAtacado"),
  };
  // Only a quantity that somebody has counted is sent: any other would put back what was sold meanwhile.
  delete entry.quantity;
  if (row.quantity != null && row.quantity !== loaded?.quantity) entry.quantity = row.quantity;
  const others = Object.entries(variations).filter(([known]) => known !== place);
  return { ...withoutQuantities(Object.fromEntries(others)), [next]: entry };
}

/** Entries as they may be saved again: a quantity that nobody has counted now would put back what was sold meanwhile. */
export const withoutQuantities = (variations: Record<string, VariationEntryJson>): Record<string, VariationEntryJson> =>
  Object.fromEntries(Object.entries(variations).map(([key, { quantity: _sold, ...entry }]) => [key, entry]));

interface Grid {
  /** The values that the shop has of each attribute. */
  chosen: Record<string, readonly string[]>;
  variations?: Record<string, VariationEntryJson>;
  /** The product's own code, which those of its variations continue: "CAM01-1", "CAM01-2". */
  code?: string;
}

/** The combinations of all chosen values that the product does not have yet. */
export function newCombinations({ chosen, variations = {}, code }: Grid): Record<string, VariationEntryJson> {
  const names = Object.keys(chosen);
  const all = names.reduce<Record<string, string>[]>(
    (combinations, name) =>
      combinations.flatMap((values) => chosen[name].map((value) => ({ ...values, [name]: value.trim() }))),
    names.length ? [{}] : [],
  );
  const isNew = (attributes: Record<string, string>) => !variations[combinationKey(attributes)];
  const numbers = Object.values(variations).map(({ sku = "" }) =>
    code && sku.startsWith(`${code}-`) ? Number(sku.slice(code.length + 1)) || 0 : 0,
  );
  const last = Math.max(0, ...numbers);
  const entry = (attributes: Record<string, string>, index: number): VariationEntryJson => ({
    attributes,
    displayName: combinationName(attributes, names),
    active: true,
    ...(code && { sku: `${code}-${last + index + 1}` }),
  });
  return Object.fromEntries(
    all.filter(isNew).map((attributes, index) => [combinationKey(attributes), entry(attributes, index)]),
  );
}

const entryOf = ({
  key: _key,
  produto: _produto,
  quantity: _sold,
  active,
  ...entry
}: VariationRow): VariationEntryJson => ({ ...entry, active: active ?? true }) as VariationEntryJson;
