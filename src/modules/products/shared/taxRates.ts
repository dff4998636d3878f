import type { CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "@/core/format/numbers";
import type { TaxRates } from "../calculator";
import { CategoriaService } from "./CategoriaService";

interface TaxationService {
  getRecordsByIds: (ids: string[]) => Promise<{ icmsAliquota?: number; ipiAliquota?: number }[]>;
}

let load: (() => Promise<TaxationService>) | undefined;

/** The tax module says how its profiles are loaded. */
export const provideTaxation = (loader: () => Promise<TaxationService>): void => void (load = loader);

export const categoryOf = async (id = ""): Promise<CategoriaJson | undefined> =>
  id ? (await new CategoriaService().crudListByIds([id]).catch(() => []))[0] : undefined;

/** Rates of the product's own profile, else its category's, else the company's; without any, prices bear no taxes. */
export async function taxRatesOf(product: ProdutoJson, category?: CategoriaJson, standardId = ""): Promise<TaxRates> {
  const id = product.tributacaoId || category?.tributacaoId || standardId;
  try {
    const [profile] = id && load ? await (await load()).getRecordsByIds([id]) : [];
    return { icms: toNumber(profile?.icmsAliquota), ipi: toNumber(profile?.ipiAliquota) };
  } catch {
    return { icms: 0, ipi: 0 };
  }
}
