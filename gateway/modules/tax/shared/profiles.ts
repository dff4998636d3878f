/** Works out the taxes of a note's items from the tax profiles of their products. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { TributacaoSchema, type TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { categoriesFrom, settledCategory } from "../../../../src/modules/products/shared/categories.ts";
import { saleCfop } from "../../../../src/modules/tax/shared/cfops.ts";
import {
  icmsCodeOf,
  itemTaxes,
  regimeOf,
  type ItemTaxes,
  type TaxBuyer,
  type TaxIssuer,
} from "../../../../src/modules/tax/shared/itemTaxes.ts";
import { standardRate } from "../../../../src/modules/tax/shared/states.ts";
import type { Context } from "../../../core/context.ts";
import { fuelsOn, isBottledGas } from "./fuels.ts";
import { fuelReformOn, ratesOn } from "./rates.ts";
import { ncmTable } from "./tables.ts";

interface NoteTerms {
  issuer: TaxIssuer;
  buyer: TaxBuyer;
  /** The day of issue. */
  date: Day;
  /** For returned goods: a day of the month in which they were sold. */
  soldOn?: Day;
  /** Whether the goods come in. */
  isEntry?: boolean;
  /** Whether they are sold at the counter, by a consumer note. */
  isWithoutIpi?: boolean;
}

export interface TaxedNoteItem extends ItemTaxes {
  /** Undefined if neither product, category nor company has a profile. */
  profile?: TributacaoJson;
  /** The CFOP for this buyer by the profile; empty without a profile. */
  cfop: string;
}

/** The tax profile of a product: its own, else that of its category or of the nearest one above it, else the company's. */
export function profileOf(
  context: Context,
  product: Pick<ProdutoJson, "tributacaoId" | "categoriaId">,
  { revenda = false } = {},
): TributacaoJson | undefined {
  const profiles = context.records(TributacaoSchema);
  const found = (id: string | undefined) => (id ? profiles.find(id) : undefined);
  const category = () => settledCategory(product.categoriaId, (id) => context.records(CategoriaSchema).find(id));
  return (
    found(product.tributacaoId) ??
    ((revenda && found(category()?.tributacaoRevendaId)) || found(category()?.tributacaoId)) ??
    found(context.records(ConfigSchema).find(context.orgId)?.dfe?.tributacaoId)
  );
}

/** ICMS codes (CST) with which the issuer charges ICMS on a sale. */
const charging = new Set(["00", "10", "20", "70", "90"]);

/** The ICMS rate of a sale within the company's state, by profile, for calculating prices. */
export function saleIcms(context: Context): (profile: TributacaoJson) => number {
  const { endUf: uf = "", simples } = context.orgs.get(context.orgId);
  const regime = regimeOf(
    context.records(ConfigSchema).find(context.orgId)?.dfe?.regimeTributario || (simples ? "SIMPLES" : "NORMAL"),
  );
  return (profile) => {
    const own = profile.icmsPorUf?.[uf];
    const cst = own?.cst || icmsCodeOf(profile, regime);
    return regime === "NORMAL" && charging.has(cst) ? own?.aliquota || standardRate(uf, uf) : 0;
  };
}

/** The tax rates that the company pays on the sale of a product, for calculating its price. */
export function saleRates(context: Context): (product: ProdutoJson) => { icms: number; ipi: number } {
  const icmsOf = saleIcms(context);
  return (product) => {
    const profile = profileOf(context, product);
    return { icms: profile ? icmsOf(profile) : 0, ipi: Number(profile?.ipiAliquota ?? 0) };
  };
}

/**
 * Refuses a deleted profile, which a user may have chosen before a colleague deleted it; otherwise other taxes would apply unnoticed. `what`:
 * 'produto "Vinho"'.
 */
export function goneProfile(
  context: Context,
  { tributacaoId, categoriaId }: Pick<ProdutoJson, "tributacaoId" | "categoriaId">,
  what: string,
): string[] {
  const profiles = context.records(TributacaoSchema);
  const isGone = (id = "") => Boolean(id) && !profiles.find(id) && profiles.hidden({ ids: [id] }).length > 0;
  if (isGone(tributacaoId)) return [`A tributação do ${what} foi excluída. Escolha outra no cadastro dele.`];
  const above = tributacaoId ? [] : categoriesFrom(categoriaId, (id) => context.records(CategoriaSchema).find(id));
  const category = above.find((one) => one.tributacaoId);
  return isGone(category?.tributacaoId)
    ? [`A tributação da categoria "${category!.nome}" foi excluída. Escolha outra no cadastro dela.`]
    : [];
}

/**
 * Calculates the taxes of items: `const taxes = taxesFor(context, terms); taxes(item).impostos`. The product's current profile applies, but an
 * item with typed taxes keeps its `tributacaoId`. `faltas` lists what prevents issuing the note.
 */
export function taxesFor(
  context: Context,
  { issuer, buyer, date, soldOn, isEntry, isWithoutIpi }: NoteTerms,
): (item: NfeProdutoJson) => TaxedNoteItem {
  const products = context.records(ProdutoSchema);
  const ncms = ncmTable(context);
  const rates = ratesOn(date);
  const fuelReform = fuelReformOn(date);
  const fuels = new Map(fuelsOn(date).map((fuel) => [fuel.codigo, fuel]));
  return (item) => {
    const product: ProdutoJson = (item.produtoId && products.find(item.produtoId)) || {};
    const [first, second] = product.id && !item.impostos?.manual ? [product, {}] : [item, product];
    const profile = profileOf(
      context,
      { tributacaoId: first.tributacaoId || second.tributacaoId, categoriaId: first.categoriaId || second.categoriaId },
      buyer,
    );
    const ncm = item.ncm || product.ncm;
    const codigoAnp = item.codigoAnp || product.codigoAnp || "";
    const taxes = itemTaxes({
      date,
      soldOn,
      isEntry,
      isWithoutIpi,
      issuer,
      buyer,
      item,
      rates,
      profile: profile ?? {},
      product: product.dadosFiscais,
      fuelIcms: fuels.get(codigoAnp)?.icmsMonofasico as number | undefined,
      fuelReform: fuelReform(codigoAnp),
      ncm: ncm ? ncms.find(ncm) : undefined,
    });
    const name = item.produtoNomeNfe || item.produtoNome || product.nome || "sem nome";
    const isInBottles = isBottledGas(codigoAnp) && (item.unTrib || item.un || "UN").toUpperCase() !== "KG";
    const withoutWeight =
      isInBottles && taxes.impostos.icms?.perfilMonofasico
        ? [`O gás é tributado por quilo: informe o peso líquido do produto "${name}" no cadastro dele.`]
        : [];
    const faltas = item.impostos?.manual
      ? taxes.faltas
      : profile
        ? [...goneProfile(context, product, `produto "${name}"`), ...withoutWeight, ...taxes.faltas]
        : [`O produto "${name}" não tem tributação, nem a categoria dele ou a empresa.`];
    return {
      ...taxes,
      faltas,
      profile,
      cfop: saleCfop(profile?.cfopSaida, issuer.uf, buyer, taxes.impostos.icms?.cst),
    };
  };
}
