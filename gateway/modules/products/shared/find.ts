/** Finds products by a scanned or typed code. */
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Context } from "../../../core/context.ts";
import { eachOnce } from "../../../core/pick.ts";

const clean = (code = "") => code.trim().toLowerCase();

/** Products with this barcode or own code, including those that searches hide. */
export function findByOwnCode(context: Context, code: string): ProdutoJson[] {
  const products = context.records(ProdutoSchema);
  const wanted = code.trim();
  if (!wanted) return [];
  // Sort by the index of the code: sorting by name would read the whole list.
  const found = (["codigoBarra", "codigoProduto"] as const).flatMap((fieldName) =>
    products.list({ match: { [fieldName]: wanted }, orderBy: [{ fieldName }] }),
  );
  return eachOnce(found);
}

/** The code of a product in documents. A variation has its own, such as "CAM01-2", to distinguish sizes. */
export const ownCode = ({ codigoProduto, variation }: ProdutoJson): string =>
  codigoProduto || variation?.sku || variation?.code || "";

const furtherCodes = ({ codes = [], codigoReferencia, variation }: ProdutoJson) =>
  [...codes, codigoReferencia, variation?.sku, variation?.code].map(clean);

/** References are searched in the main text, which also finds products that merely mention them. */
const MOST_MENTIONS = 500;

/** Products with exactly this code, as barcode, own code or reference. */
export function findByCode(context: Context, code: string): ProdutoJson[] {
  const found = findByOwnCode(context, code);
  if (found.length || !clean(code) || /\s/.test(code.trim())) return found;
  const mentions = context.records(ProdutoSchema).list({ main: code, limit: MOST_MENTIONS });
  return mentions.filter((product) => furtherCodes(product).includes(clean(code)));
}
