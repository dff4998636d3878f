/** Products by what is scanned or typed for them. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../../core/context.ts";

const clean = (code = "") => code.trim().toLowerCase();

/** Products with this barcode or own code, also those that searches hide. */
export function findByOwnCode(context: Context, code: string): ProdutoJson[] {
  const products = context.records(ProdutoSchema);
  const wanted = code.trim();
  if (!wanted) return [];
  // In the order of their own index: a young store would read the whole list to have them by name.
  const found = (["codigoBarra", "codigoProduto"] as const).flatMap((fieldName) =>
    products.list({ match: { [fieldName]: wanted }, orderBy: [{ fieldName }] }),
  );
  return [...new Map(found.map((product) => [product.id, product])).values()];
}

/** What documents call a product by: a variation has a code of its own, such as "CAM01-2", so that sizes are told apart. */
export const ownCode = ({ codigoProduto, variation }: ProdutoJson): string =>
  codigoProduto || variation?.sku || variation?.code || "";

const furtherCodes = ({ codes = [], codigoReferencia, variation }: ProdutoJson) =>
  [...codes, codigoReferencia, variation?.sku, variation?.code].map(clean);

/** References are found by the main text, among products that only mention them. */
const MOST_MENTIONS = 500;

/** The products that bear exactly this code: barcode, own code or a reference. */
export function findByCode(context: Context, code: string): ProdutoJson[] {
  const found = findByOwnCode(context, code);
  if (found.length || !clean(code) || /\s/.test(code.trim())) return found;
  const mentions = context.records(ProdutoSchema).list({ main: code, limit: MOST_MENTIONS });
  return mentions.filter((product) => furtherCodes(product).includes(clean(code)));
}
