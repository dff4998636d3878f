import { priceMembers } from "../shared/prices";

const names = ["nome", "codigoProduto", "codigoBarra", "codigoReferencia", "un"];
const prices: string[] = [...Object.values(priceMembers), "precoCusto"];

/**
 * What a file is read for, by its columns, where it names products that are known. A list of new prices, or one that was exported here and changed
 * in a spreadsheet, brings nothing else: left as they are, the shop would go on selling at the old prices. One without names has no new products.
 */
export function usualWithKnown(keys: readonly string[]): "skip" | "update" | "overwrite" {
  const isPriceList =
    keys.some((key) => prices.includes(key)) && keys.every((key) => [...names, ...prices].includes(key));
  if (isPriceList || keys.includes("versaoExportada")) return "overwrite";
  return keys.includes("nome") ? "skip" : "update";
}
