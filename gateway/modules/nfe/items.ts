/** Fills in items with data of their products. */
import { CategoriaSchema, type CategoriaJson } from "#schema/categoria/categoria_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { round } from "../../../src/core/money/money.ts";
import { isTransfer } from "../../../src/modules/nfe/shared/codes.ts";
import { operationOf } from "../../../src/modules/tax/shared/cfops.ts";
import type { Context } from "../../core/context.ts";
import { costOf } from "../production/shared/recipe.ts";
import { ownCode } from "../products/shared/find.ts";
import { isBottledGas } from "../tax/shared/fuels.ts";

const isEmpty = (value: unknown) => value === undefined || value === null || value === "" || value === 0;

/** The unit in which a product is taxed. Bottled gas is taxed by the kilo, also if nobody has said so: then its net weight counts. */
function taxableUnit(product: ProdutoJson, variation?: ProdutoJson): NfeProdutoJson {
  const { un = "UN", fatorConversaoUnidadeTrib } = product;
  const unTrib = product.unTrib?.trim().toUpperCase();
  if (!isBottledGas(product.codigoAnp) || (unTrib && unTrib !== un)) return { unTrib, fatorConversaoUnidadeTrib };
  return { unTrib: "KG", fatorConversaoUnidadeTrib: variation?.pesoLiquido || product.pesoLiquido };
}

/** Data of a product. A variation has its own codes, and the fiscal data of its parent. */
function dataOf(product: ProdutoJson, variation?: ProdutoJson, category?: CategoriaJson): NfeProdutoJson {
  const own = variation ?? product;
  const { dadosFiscais } = product;
  return {
    produtoNome: own.nome,
    produtoNomeNfe: own.nome?.slice(0, 120),
    codigo: ownCode(own) || product.codigoProduto,
    codigoEan: /^\d{8,14}$/.test(own.codigoBarra ?? "") ? own.codigoBarra : "",
    un: own.un || product.un || "UN",
    ...taxableUnit(product, variation),
    ncm: onlyNumber(product.ncm || category?.ncm || "").slice(0, 8),
    codigoCest: onlyNumber(product.cest).slice(0, 7),
    tributacaoId: product.tributacaoId,
    categoriaId: product.categoriaId,
    categoriaNome: product.categoriaNome,
    pesoLiquido: own.pesoLiquido || product.pesoLiquido,
    pesoBruto: own.pesoBruto || product.pesoBruto,
    codigoAnp: product.codigoAnp,
    composicaoGlp: product.composicaoGlp,
    origensCombustivel: product.origensCombustivel,
    cprodAnvisa: product.registroMs,
    impostos: { icms: { origem: dadosFiscais?.icmsOrigem || "0" } },
  };
}

function registered(context: Context, item: NfeProdutoJson): NfeProdutoJson | undefined {
  const products = context.records(ProdutoSchema);
  const product = item.produtoId ? products.find(item.produtoId) : undefined;
  if (!product) return undefined;
  const variation = item.variationProductId ? products.find(item.variationProductId) : undefined;
  const category = product.categoriaId ? context.records(CategoriaSchema).find(product.categoriaId) : undefined;
  return dataOf(product, variation, category);
}

/** Fiscal members, which are often corrected in the register after a refusal. */
const fiscal = ["ncm", "codigoCest", "codigoEan", "codigoAnp", "cprodAnvisa"] as const;

/** Updates fiscal data from the register; typed values stay. */
function following(item: NfeProdutoJson, known: NfeProdutoJson): NfeProdutoJson {
  const followed = fiscal.filter(
    (name) => known[name] && (!item[name] || item[name] === item.cadastro?.[name] || item[name] === known[name]),
  );
  const data = Object.fromEntries(followed.map((name) => [name, known[name]!]));
  return { ...item, ...data, cadastro: { ...item.cadastro, ...data } };
}

/** Completes the missing data of an item. */
export function completed(context: Context, item: NfeProdutoJson): NfeProdutoJson {
  const known = registered(context, item);
  if (!known) return item;
  const { unTrib, fatorConversaoUnidadeTrib, ...others } = known;
  const missing = Object.entries(others).filter(([name]) => isEmpty(item[name as keyof NfeProdutoJson]));
  // The conversion factor applies only to the product's own unit.
  const isInOwnUnit = !item.un || item.un === known.un;
  const taxable = !item.unTrib && isInOwnUnit ? { unTrib, fatorConversaoUnidadeTrib } : {};
  const impostos = {
    ...item.impostos,
    icms: { ...item.impostos?.icms, origem: item.impostos?.icms?.origem || known.impostos!.icms!.origem },
  };
  return following({ ...item, ...Object.fromEntries(missing), ...taxable, impostos }, known);
}

/** Clears the taxable unit after a change of the item's unit, for which it no longer fits. */
export function inOtherUnit(context: Context, item: NfeProdutoJson): NfeProdutoJson {
  const known = registered(context, item);
  const { unTrib, fatorConversaoUnidadeTrib } = known?.un === item.un ? known! : {};
  return { ...item, unTrib, fatorConversaoUnidadeTrib };
}

/**
 * Sets the product's price for a typed item without one. Items from other documents keep theirs, even 0. What goes to another branch is worth what it
 * has cost: at its selling price, the company would own more by having moved it. So is what goes back to its supplier, who would owe its profit.
 */
export function priced(
  context: Context,
  item: NfeProdutoJson,
  { naturezaOperacao, finalidadeEmissao, tipoOperacao }: NfeJson = {},
): NfeProdutoJson {
  const products = context.records(ProdutoSchema);
  const [own, parent] = [item.variationProductId, item.produtoId].map((id) => (id ? products.find(id) : undefined));
  const price = own?.valorUnitario || parent?.valorUnitario || 0;
  const valorUnitario = item.valorUnitario || price;
  const isMoved = isTransfer(item) || operationOf(naturezaOperacao) === "transferencia";
  const goesBack = finalidadeEmissao === "dev" && tipoOperacao !== "e";
  const costs = (isMoved || goesBack) && valorUnitario === price ? [own, parent] : [];
  const cost = costs.map((one) => one && costOf(context, one)).find(Boolean);
  return { ...item, valorUnitario: cost ? round(cost, 4) : valorUnitario };
}

/** An item whose code has just been changed to that of a transfer. A price that somebody types afterwards stays. */
export const pricedAnew = (context: Context, item: NfeProdutoJson, before: NfeProdutoJson): NfeProdutoJson =>
  isTransfer(item) && !isTransfer(before) ? priced(context, item) : item;

/** Updates an item before the note is sent, since its product may have been corrected after a refusal. */
export function corrected(context: Context, item: NfeProdutoJson): NfeProdutoJson {
  const known = registered(context, item);
  if (!known) return item;
  const { impostos, un, unTrib } = item;
  if (impostos?.manual) return following(item, known);
  const { unTrib: ownUnit, fatorConversaoUnidadeTrib } = known;
  const isUntold = un === known.un && (!unTrib || unTrib === un);
  return following(
    {
      ...item,
      ...(isUntold && { unTrib: ownUnit, fatorConversaoUnidadeTrib }),
      impostos: { ...impostos, icms: { ...impostos?.icms, origem: known.impostos!.icms!.origem } },
    },
    known,
  );
}
