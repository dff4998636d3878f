/** Barcodes on suppliers' notes, and the products to which they are assigned. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { changeProduct } from "../products/shared/change.ts";
import { findByOwnCode } from "../products/shared/find.ts";
import { parentOf } from "../products/shared/prices.ts";

/** Barcode of the unit that goes into stock. Pieces in a box have their own, if the supplier names it. */
const barcodeOf = ({ codigoEan = "", codigoEanTrib = "", conversaoFator }: NfeProdutoJson): string =>
  Number(conversaoFator) > 1 ? (codigoEanTrib === codigoEan ? "" : codigoEanTrib) : codigoEan;

/** Key of an item's goods: the product, or the supplier's code and name. */
export const goodsOf = ({ variationProductId, produtoId, codigo, produtoNomeNfe }: NfeProdutoJson): string =>
  variationProductId || produtoId || `${codigo} ${produtoNomeNfe}`;

/** Codes that the supplier uses for different goods, such as all sizes of a shirt, and which therefore identify none. */
export function sharedCodes(items: readonly NfeProdutoJson[]): Set<string> {
  const byCode = Map.groupBy(items.filter(barcodeOf), barcodeOf);
  return new Set([...byCode].flatMap(([code, alike]) => (new Set(alike.map(goodsOf)).size > 1 ? code : [])));
}

/** The barcode for a product created from an item. `shared` are the `sharedCodes` of the note. */
export function newBarcode(context: Context, item: NfeProdutoJson, shared: ReadonlySet<string>): string {
  const code = barcodeOf(item);
  const isTaken = Number(item.conversaoFator) > 1 && findByOwnCode(context, code).length > 0;
  return isTaken || shared.has(code) ? "" : code;
}

/**
 * Gives products without a barcode that of the supplier. A code shared by several variations goes to their product, so that scanning it asks for
 * the variation. `given` are the items that brought one, `told` are messages for the user.
 */
export function giveBarcodes(
  context: Context,
  items: readonly NfeProdutoJson[],
): { given: Map<string, string>; told: string[] } {
  const shared = sharedCodes(items);
  const told = new Set<string>();
  const give = (item: NfeProdutoJson): string => {
    const product = context.records(ProdutoSchema).find(productIdOf(item));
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
    // A variation had the code before, so undoing the acceptance must not remove it.
    return siblings.length ? "" : code;
  };
  return { given: new Map(items.map((item) => [item.id!, give(item)])), told: [...told] };
}

const familyOf = (context: Context, { variationProductId, produtoId = "" }: NfeProdutoJson) =>
  context.records(ProdutoSchema).find(variationProductId || produtoId)?.variation?.parentId;

/** Removes a barcode that the acceptance had set, unless it was changed since. */
export function takeBackBarcode(
  context: Context,
  { entradaCodigoBarra }: NfeProdutoJson,
  holders: readonly ProdutoJson[],
): void {
  for (const { id, codigoBarra } of holders) {
    if (entradaCodigoBarra && codigoBarra === entradaCodigoBarra) changeProduct(context, id, { codigoBarra: "" });
  }
}
