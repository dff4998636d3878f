import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "@/core/format/numbers";
import type { TaxRates } from "../calculator";
import { CategoriaService } from "./CategoriaService";
import { taxation } from "./taxation";

export const categoryOf = async (id = ""): Promise<CategoriaJson | undefined> =>
  id ? (await new CategoriaService().settled([id]).catch(() => []))[0] : undefined;

/** Rates of the product's own profile, else its category's, else the company's; without any, prices bear no taxes. */
export async function taxRatesOf(product: ProdutoJson, category?: CategoriaJson, standardId = ""): Promise<TaxRates> {
  const id = product.tributacaoId || category?.tributacaoId || standardId;
  try {
    const [profile] = id && taxation.load ? await (await taxation.load()).getRecordsByIds([id]) : [];
    return { icms: toNumber(profile?.icmsAliquota), ipi: toNumber(profile?.ipiAliquota) };
  } catch {
    return { icms: 0, ipi: 0 };
  }
}
