/** Prepares a product for storing: calculates derived values, and removes what it must not have. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import {
  type ComposicaoItemJson,
  type HistoricoPrecoJson,
  type ProdutoJson,
  ProdutoSchema,
} from "#schema/produto/produto_pb.js";
import { converteUnidade, quantityText } from "../../../src/core/format/numbers.ts";
import { multiply, round } from "../../../src/core/money/money.ts";
import { isKit, rendimentoDe, withLoss } from "../../../src/modules/products/shared/composition.ts";
import { custoNaReceita } from "../../../src/modules/products/shared/costs.ts";
import { hasVariations } from "../../../src/modules/products/shared/variations.ts";
import { isControlled } from "../../../src/modules/tax/shared/farmaciaOpcoes.ts";
import { companiesFollowing } from "../../core/access/orgGroups.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { demandLiving } from "../../core/uses.ts";
import { findByOwnCode } from "./shared/find.ts";
import { demandFewInside } from "./shared/partsInside.ts";
import { unsizedStock } from "./shared/unsized.ts";

/**
 * Trims first and then removes duplicates: [" A1", "A1 ", ""] becomes ["A1"]. Case counts, so "a1"
 * and "A1" both stay.
 */
const trimmed = (texts: readonly string[] = []) => [...new Set(texts.map((text) => text.trim()).filter(Boolean))];

/** Shelf positions by location: the last entry counts, and an empty one removes it. */
export const shelves = (places: ProdutoJson["localizacoes"] = []) =>
  [
    ...new Map(
      places.map((place) => [place.estoqueNome, { ...place, localizacao: place.localizacao?.trim() }]),
    ).values(),
  ].filter(({ estoqueNome, localizacao }) => estoqueNome && localizacao);

/** Stock counts each part in its own unit: who sends 6000 G of what is kept in KG means 6. The form does so by itself. */
function inOwnUnit(part: ComposicaoItemJson, context: Context): ComposicaoItemJson {
  const product = context.records(ProdutoSchema).find(part.itemId ?? "");
  const factor = converteUnidade(1, part.un, product?.un);
  // Without a factor between the two units, or with a factor of 1, the part stays as it was sent,
  // price included.
  if (!factor || factor === 1) return part;
  // 6000 G with a factor of 0.001 gives 6. Rounding to six places removes the remainders of binary
  // fractions.
  const quantidade = round((part.quantidade ?? 0) * factor, 6);
  // The sent price belonged to the sent unit, so the cost is taken anew from the product along
  // with its unit.
  return { ...part, un: product!.un, quantidade, valorUnitario: custoNaReceita(product!) };
}

function partOf(sent: ComposicaoItemJson, stored: ComposicaoItemJson[] = [], context: Context): ComposicaoItemJson {
  const part = inOwnUnit(sent, context);
  // The price is the one sent or set by inOwnUnit, else that of the stored part with the same id,
  // else 0. A sent 0 counts as a price, since ?? passes over only null and undefined.
  const valorUnitario = part.valorUnitario ?? stored.find(({ id }) => id === part.id)?.valorUnitario ?? 0;
  // A new part gets its id here, by which a later save finds its stored price. The total leaves
  // out losses; settleProduct includes them when it adds up the composition.
  return { ...part, id: part.id || newId(), valorUnitario, total: multiply(valorUnitario, part.quantidade) };
}

/**
 * The history keeps its newest entries up to this number; the oldest fall out.
 */
const MOST_CHANGES = 200;
/**
 * Leads from the name of a price in the history to the member of the product that holds it.
 */
const prices = { avista: "valorUnitario", aprazo: "precoVendaAprazo", atacado: "precoVendaAtacado" } as const;

/** Adds changed prices to the price history. */
export function withPriceChanges(product: ProdutoJson, stored: ProdutoJson, context: Context): ProdutoJson {
  const { id: userId = "", name: userNome = "Sistema" } = context.caller.user ?? {};
  const changes = Object.entries(prices).flatMap(([tipoPreco, member]): HistoricoPrecoJson[] => {
    // A missing price equals 0, so a new product without prices adds nothing to the history, while
    // one sold at 10 adds a change from 0 to 10.
    const [valor, precoAnterior] = [product[member] ?? 0, stored[member] ?? 0];
    return valor === precoAnterior
      ? []
      : [{ tipoPreco, valor, precoAnterior, data: new Date().toISOString(), userId, userNome }];
  });
  // Continues the stored history and ignores the one in the sent product, so a form cannot rewrite
  // or lose earlier entries.
  return { ...product, historicoPreco: [...(stored.historicoPreco ?? []), ...changes].slice(-MOST_CHANGES) };
}

/** Takes the names of category, maker and the like from their registers, since an old form may send others. */
function named(product: ProdutoJson, context: Context): Partial<ProdutoJson> {
  const { categoriaId, fabricanteId } = product;
  const category = categoriaId ? context.records(CategoriaSchema).find(categoriaId) : undefined;
  const maker = fabricanteId ? context.records(FabricanteSchema).find(fabricanteId) : undefined;
  // Without an id the name is emptied. With an id whose record is not found, the sent name stays,
  // so the product does not lose its caption.
  return {
    categoriaNome: category?.nome ?? (categoriaId ? product.categoriaNome : ""),
    fabricanteNome: maker?.nome ?? (fabricanteId ? product.fabricanteNome : ""),
  };
}

/** Whether the company calculates costs from recipes. */
export const followsRecipes = (context: Context): boolean =>
  Boolean(context.records(ConfigSchema).find(context.orgId)?.vendas?.propagaCustoFichaTecnica);

/**
 * Calculates the derived values, puts them over the sent ones, and lets check refuse the result;
 * storing is left to the caller. For a new product stored is empty, so whatever is compared with
 * it counts as changed. Price history is not handled here but in withPriceChanges.
 */
export function settleProduct(product: ProdutoJson, context: Context, stored: ProdutoJson = {}): ProdutoJson {
  // If no codes remain after trimming, the old reference code takes their place. That member is
  // then emptied, so the code is kept in one list only.
  const codes = trimmed(product.codes);
  const composicao = product.composicao?.map((part) => partOf(part, stored.composicao, context)) ?? [];
  const parts = composicao.reduce((sum, part) => sum + multiply(part.valorUnitario, withLoss(part)), 0);
  // The cost of all parts is divided by what the recipe yields: 12 for a yield of 8 gives 1.5 for
  // each unit. A product that is not composed gets 0, even if parts were sent.
  const precoComposicao = product.composto ? round(parts / rendimentoDe(product), 4) : 0;
  // The cost follows the recipe only when the recipe's price has changed. A cost typed by hand
  // therefore survives saves that leave that price alone, and a price of 0 never replaces it.
  const isRecipeNews = precoComposicao > 0 && precoComposicao !== stored.precoComposicao;
  // Controlled medicines get batch control whatever was sent. Batch control in turn switches off
  // serial control below, so a product never has both.
  const hasBatchControl = isControlled(product) || Boolean(product.hasBatchControl);
  const media = product.media ?? [];
  // The order matters: the sent product comes first, so that the values after it win, and the
  // names from the registers come last. Any situation other than "INATIVO" becomes "ATIVO", a
  // missing unit becomes "UN", and an NCM of "1234.56.78" becomes "12345678".
  const settled: ProdutoJson = {
    ...product,
    nome: product.nome?.trim(),
    situacao: product.situacao === "INATIVO" ? "INATIVO" : "ATIVO",
    un: product.un?.trim().toUpperCase() || "UN",
    codigoProduto: product.codigoProduto?.trim(),
    codigoBarra: product.codigoBarra?.trim(),
    codes: codes.length ? codes : trimmed([product.codigoReferencia ?? ""]),
    codigoReferencia: "",
    ncm: product.ncm?.replace(/[.\s-]/g, ""),
    localizacoes: shelves(product.localizacoes),
    composicao,
    precoComposicao,
    ...(isRecipeNews && followsRecipes(context) && { precoCusto: precoComposicao }),
    hasBatchControl,
    hasSerialControl: !hasBatchControl && Boolean(product.hasSerialControl),
    primaryMedia: media.find(({ mediaType }) => mediaType !== "VIDEO"),
    ...named(product, context),
  };
  // Has to come after the settling, because the checks expect trimmed codes, an NCM without dots
  // and parts in their own units.
  check(settled, stored, context);
  return settled;
}

/** Whether a product contains another one, directly or in its parts. */
function contains(context: Context, productId: string, wanted: string, seen = new Set<string>()): boolean {
  // Ends the walk if stored recipes already form a circle, and visits a part used in several
  // recipes only once. Its first visit has already given the answer.
  if (seen.has(productId)) return false;
  seen.add(productId);
  // Parts count only while the product is marked as composed. A product that is not found contains
  // nothing.
  const { composto, composicao = [] } = context.records(ProdutoSchema).find(productId) ?? {};
  return (
    Boolean(composto) &&
    composicao.some(({ itemId = "" }) => itemId && (itemId === wanted || contains(context, itemId, wanted, seen)))
  );
}

/** Refuses codes that another product has. Unchanged ones are not checked: imported duplicates must not block other changes. */
export function demandOwnCodes(context: Context, product: ProdutoJson, stored: ProdutoJson = {}): void {
  for (const [member, caption] of [
    ["codigoBarra", "código de barras"],
    ["codigoProduto", "código"],
  ] as const) {
    const code = product[member];
    if (!code || code === stored[member]) continue;
    // Compares the same member without regard to case: "ab1" clashes with the code "AB1" of
    // another product, but not with a barcode of that text.
    const other = findByOwnCode(context, code).find(
      (found) => found.id !== product.id && found[member]?.toLowerCase() === code.toLowerCase(),
    );
    if (other) throw new Refusal(409, "PRODUTO_JA_CADASTRADO", `O ${caption} ${code} já está em ${other.nome}.`);
    // Barcodes are compared within the company only; the search in the other companies is for the
    // product's code.
    if (member === "codigoBarra") continue;
    // The companies of a group sell by the same codes: a second product with this one would stay out of the other company.
    for (const { id: orgId, name } of companiesFollowing(context.store, ProdutoSchema, context.orgId)) {
      const theirs = new Context(context.store, { orgId })
        .records(ProdutoSchema)
        .first({ match: { codigoProduto: code } });
      // The same id in another company means the same product there, which is no clash.
      if (theirs && theirs.id !== product.id)
        throw new Refusal(409, "PRODUTO_JA_CADASTRADO", `O código ${code} já está em ${theirs.nome}, de ${name}.`);
    }
  }
}

/** The company, and those that take over the change but have their own stock, with their names. */
const companiesChanging = (context: Context): [company: Context, name: string][] => [
  [context, ""],
  ...companiesFollowing(context.store, ProdutoSchema, context.orgId).map(({ id: orgId, name }): [Context, string] => [
    new Context(context.store, { orgId }),
    name,
  ]),
];

/** From now on the stock is that of each variation: goods of none of them could neither be sold nor counted any more. */
function demandNoneUnsized(context: Context, id: string, company = ""): void {
  const { nome, un, quantidadeEstoqueTotal } = context.records(ProdutoSchema).find(id) ?? {};
  // The stock is split up only if there is a total. Any remainder other than 0 refuses the change,
  // a negative one included.
  const left = quantidadeEstoqueTotal ? unsizedStock(context, { id, quantidadeEstoqueTotal }) : 0;
  if (left)
    throw invalid(
      `${nome} tem ${quantityText(left)} ${un} em estoque${company && ` em ${company}`} sem variação. Ajuste o estoque para 0 antes, e informe depois a quantidade de cada variação.`,
      "produto.variations",
    );
}

/** A kit leaves stock by its parts: goods of its own could not be sold any more. */
function demandNoneLoose(context: Context, id: string, company = ""): void {
  // Unlike stock without variation, only a positive amount refuses here: a negative one leaves no
  // goods behind that could not be sold.
  const { nome, un, quantidadeEstoqueTotal: left = 0 } = context.records(ProdutoSchema).find(id) ?? {};
  if (left > 0)
    throw invalid(
      `Há ${quantityText(left)} ${un} de ${nome} em estoque${company && ` em ${company}`}, e o que é montado na venda sai pelos seus componentes. Ajuste o estoque para 0 antes, ou marque "Ficha técnica fixa".`,
      "produto.composicao",
    );
}

/** Stock and recipes count in the unit of before: another name for it would turn 5 kg into 5 g. */
function demandSameMeasure(context: Context, { un, nome }: ProdutoJson, { id, un: before }: ProdutoJson): void {
  // A new product has no stock or recipes to protect, so null passes, as does a factor of 1, where
  // the amounts keep their meaning. From KG to G the factor is 1000, and the checks go on.
  const factor = id ? converteUnidade(1, before, un) : null;
  if (factor === null || factor === 1) return;
  for (const [company, name] of companiesChanging(context)) {
    const products = company.records(ProdutoSchema);
    const { quantidadeEstoqueTotal = 0 } = products.find(id!) ?? {};
    // Recipes hold amounts in the unit of the part, as inOwnUnit sees to, so they would change
    // their meaning just as the stock would. One such recipe is enough to refuse.
    const recipe = products.first({ match: { "composicao[*].itemId": id } });
    if (quantidadeEstoqueTotal)
      throw invalid(
        `Há ${quantityText(quantidadeEstoqueTotal)} ${before} de ${nome} em estoque${name && ` em ${name}`}. Ajuste o estoque para 0, mude a unidade para ${un} e informe a quantidade de novo.`,
        "produto.un",
      );
    if (recipe)
      throw invalid(
        `A composição de ${recipe.nome}${name && `, em ${name},`} leva ${nome} em ${before}. Tire-o de lá antes, e inclua-o de novo em ${un}.`,
        "produto.un",
      );
  }
}

/**
 * Throws at the first rule that is broken. Checks on the product alone come first, then those that
 * read other products and companies. Several apply only to what differs from the stored product,
 * so that older records can still be saved.
 */
function check(product: ProdutoJson, stored: ProdutoJson, context: Context): void {
  const { id = stored.id, ncm, composicao = [] } = product;
  // A malformed NCM that is already stored passes; it is refused only when it is new or changed.
  if (ncm && ncm !== stored.ncm && !/^\d{8}$/.test(ncm)) throw invalid("O NCM deve ter 8 dígitos.", "produto.ncm");
  // A controlled medicine stored without a prescription type can still be edited, until one of
  // these two members changes.
  const isMedicineNews =
    product.classeTerapeutica !== stored.classeTerapeutica || product.tipoReceituario !== stored.tipoReceituario;
  if (isControlled(product) && !product.tipoReceituario && isMedicineNews)
    throw invalid(
      `Informe a "Receita exigida" de ${product.nome}: medicamento com classe terapêutica só sai com receita.`,
      "produto.tipoReceituario",
    );
  if (id && composicao.some(({ itemId }) => itemId === id)) {
    throw invalid(`${product.nome} não pode fazer parte da própria composição.`, "produto.composicao");
  }
  // A kit without parts does not count yet, so adding its first part is the moment when the loose
  // stock is checked.
  const isMadeUp = (one: ProdutoJson) => isKit(one) && Boolean(one.composicao?.length);
  const becomesKit = isMadeUp(product) && !isMadeUp(stored);
  const getsVariations = hasVariations(product) && !hasVariations(stored);
  // Only the change into a kit or into a product with variations is checked, and only for a stored
  // product, as a new one has no stock. Each company that takes over the change is asked, since
  // each has its own stock.
  if (stored.id && (becomesKit || getsVariations))
    for (const [company, name] of companiesChanging(context)) {
      if (becomesKit) demandNoneLoose(company, stored.id, name);
      if (getsVariations) demandNoneUnsized(company, stored.id, name);
    }
  const known = new Set(stored.composicao?.map(({ itemId }) => itemId));
  // Only newly added parts are searched, which spares a walk through the recipes on every save. If
  // cake already contains dough, adding cake to dough finds dough inside cake and is refused.
  const circle = id && composicao.find(({ itemId }) => itemId && !known.has(itemId) && contains(context, itemId, id));
  if (circle)
    throw invalid(
      `${context.records(ProdutoSchema).get(circle.itemId!).nome} já leva ${product.nome} na composição, e por isso não pode ser insumo dele.`,
      "produto.composicao",
    );
  // The id found above goes along, since the sent product may lack it; without it, demandOwnCodes
  // would take the stored product for another one with the same code.
  demandFewInside(context, { ...product, id }, stored);
  demandOwnCodes(context, { ...product, id }, stored);
  demandSameMeasure(context, product, stored);
  demandLiving(context, ProdutoSchema, product, stored);
}
