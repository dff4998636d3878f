/** The barcodes that a supplier's note names, and whose they become. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { changeProduct } from "../products/shared/change.ts";
import { findByOwnCode } from "../products/shared/find.ts";
import { parentOf } from "../products/shared/prices.ts";

/** The code of what goes into stock: the pieces in a box have one of their own, if the supplier names it. */
const barcodeOf = ({ codigoEan = "", codigoEanTrib = "", conversaoFator }: NfeProdutoJson): string =>
  Number(conversaoFator) > 1 ? (codigoEanTrib === codigoEan ? "" : codigoEanTrib) : codigoEan;

/** Items of the same goods: of one product, or under one code and name of the supplier. */
export const goodsOf = ({ variationProductId, produtoId, codigo, produtoNomeNfe }: NfeProdutoJson): string =>
  variationProductId || produtoId || `${codigo} ${produtoNomeNfe}`;

/** Codes under which the supplier sends different goods, such as all sizes of a shirt: they tell none of them. */
export function sharedCodes(items: readonly NfeProdutoJson[]): Set<string> {
  const byCode = Map.groupBy(items.filter(barcodeOf), barcodeOf);
  return new Set([...byCode].flatMap(([code, alike]) => (new Set(alike.map(goodsOf)).size > 1 ? code : [])));
}

/** What a product that is registered from an item gets as its barcode. `shared` are the `sharedCodes` of the note. */
export function newBarcode(context: Context, item: NfeProdutoJson, shared: ReadonlySet<string>): string {
  const code = barcodeOf(item);
  const isTaken = Number(item.conversaoFator) > 1 && findByOwnCode(context, code).length > 0;
  return isTaken || shared.has(code) ? "" : code;
}

/**
 * Products without a barcode get the supplier's. What different variations bear becomes the code of their product, so that
 * whoever scans it is asked for the variation. `given` has the items that brought one, `told` what a person should know.
 */
export function giveBarcodes(
  context: Context,
  items: readonly NfeProdutoJson[],
): { given: Map<string, string>; told: string[] } {
  const shared = sharedCodes(items);
  const told = new Set<string>();
  const give = (item: NfeProdutoJson): string => {
    const product = context.records(ProdutoSchema).find(item.variationProductId || item.produtoId || "");
    const code = barcodeOf(item);
    if (!product || product.codigoBarra || !code) return "";
    const parent = parentOf(context, product);
    const holders = findByOwnCode(context, code);
    const siblings = holders.filter(({ variation }) => parent && variation?.parentId === parent.id);
    if (holders.length > siblings.length) return "";
    if (!shared.has(code) && !siblings.length) {
      changeProduct(context, product.id, { codigoBarra: code });
      return code;
    }
    const isOfFamily = items.every((other) => barcodeOf(other) !== code || familyOf(context, other) === parent?.id);
    if (!parent || parent.codigoBarra || !isOfFamily) {
      told.add(`O código de barras ${code} veio em mais de um produto ou variação e não foi gravado em nenhum deles.`);
      return "";
    }
    for (const { id } of siblings) changeProduct(context, id, { codigoBarra: "" });
    changeProduct(context, parent.id, { codigoBarra: code });
    told.add(
      `O código de barras ${code} vale para mais de uma variação de ${parent.nome}: quem o lê escolhe a variação.`,
    );
    // What a variation had before is not taken from its product again when the acceptance is undone.
    return siblings.length ? "" : code;
  };
  return { given: new Map(items.map((item) => [item.id!, give(item)])), told: [...told] };
}

const familyOf = (context: Context, { variationProductId, produtoId = "" }: NfeProdutoJson) =>
  context.records(ProdutoSchema).find(variationProductId || produtoId)?.variation?.parentId;

/** The code goes with the acceptance that gave it. One that somebody has changed since stays. */
export function takeBackBarcode(
  context: Context,
  { entradaCodigoBarra }: NfeProdutoJson,
  holders: readonly ProdutoJson[],
): void {
  for (const { id, codigoBarra } of holders) {
    if (entradaCodigoBarra && codigoBarra === entradaCodigoBarra) changeProduct(context, id, { codigoBarra: "" });
  }
}
