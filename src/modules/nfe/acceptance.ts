/** The rules of accepting a supplier's note: links, costs, prices and instalments. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeDuplicataJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import { countText, formataDinheiro, quantityText, unitPriceText } from "@/core/format/numbers";
import { addDays } from "@/core/money/dueDates";
import { dayOf, today } from "@/core/money/days";
import { type Cents, fromCents, round, toCents } from "@/core/money/money";
import { precoAprazo, precoPeloCusto, variacao } from "@/modules/products/shared/costs";
import {
  isBilledBefore,
  isOnlyLent,
  isTransfer,
  isUncharged,
  lowersDebt,
  motivoSemEstoque,
  ONLY_WORK,
  SALE_RETURN,
  USED_MATERIAL,
} from "@/modules/nfe/shared/codes";
import { isOtherUnit } from "@/modules/nfe/shared/stockUnits";
import { isPriceless, itemWorth, stockQuantity, unitCost } from "@/modules/nfe/shared/unitCost";
import { itemEhSemEstoque } from "./itemCells";

export const naturezas = [
  "Compra para revenda",
  "Compra para industrialização",
  "Bonificação",
  "Uso e consumo",
  "Ativo imobilizado",
  "Despesa",
  SALE_RETURN,
];
/** What the note most likely is. Goods that another branch sends back were never sold to it: nothing but this note brings them into stock. */
export const usualNature = ({ naturezaOperacao, finalidadeEmissao, produtos = [] }: NfeJson): string =>
  naturezas.find((name) => name === naturezaOperacao) ??
  (finalidadeEmissao === "dev" && !produtos.every(isTransfer) ? SALE_RETURN : "Compra para revenda");
/** Purposes of a single item: one carton of a purchase for sale may be for the company's own use. */
export const naturezaOperacaoOptions = [
  { value: "", text: "A mesma da nota" },
  ...[...naturezas, USED_MATERIAL, ONLY_WORK].map((text) => ({ value: text, text })),
];

export interface Margins {
  margensProduto: Record<
    string,
    {
      margemLucro: number;
      /** What a sale on credit costs more. */ margemLucroAprazo?: number;
      categoriaId: string;
      /** The product has variations, and only those are in stock. */ temVariacoes?: boolean;
      /** It is kept in batches. */ temLotes?: boolean;
      /** What a piece has cost so far. */ custo?: number;
      /** Only an ingredient of other products, and not sold itself. */ soInsumo?: boolean;
      /** Sold at a pump, whose price follows the market and not the company's margin. */ naBomba?: boolean;
    }
  >;
  margensCategoria: Record<string, number>;
  padrao: number;
}

export interface WizardOptions {
  naturezaOperacao: string;
  cadastrarProdutoNaoVinculado: boolean;
  atualizaPreco: boolean;
  ignorarDivergenciaDuplicatas: boolean;
}

/** Linked to a product whose variation nobody has told yet. */
export const faltaVariacao = (
  { produtoId = "", variationProductId }: NfeProdutoJson,
  { margensProduto }: Margins,
): boolean => !variationProductId && Boolean(margensProduto[produtoId]?.temVariacoes);

/** The supplier names no batch of a product that is kept in batches: its expiry would not be looked after. */
export const faltaLote = ({ produtoId = "", rastro }: NfeProdutoJson, { margensProduto }: Margins): boolean =>
  !rastro?.length && Boolean(margensProduto[produtoId]?.temLotes);

const knownCost = ({ produtoId = "" }: NfeProdutoJson, { margensProduto }: Margins): number =>
  margensProduto[produtoId]?.custo ?? 0;

/** What costs more than so many pieces is a box of them, and a piece that costs as many times more is no kilo. */
const PIECES = 3;

/**
 * A box would come into stock as one piece, at the price of all, or each kilo of steel as a bar: nobody has said how many pieces one unit of the
 * note makes.
 */
export const faltaFator = (item: NfeProdutoJson, margins: Margins): boolean => {
  const [cost, paid] = [knownCost(item, margins), unitCost(item)];
  const isOther = Boolean(item.conversaoUn) && isOtherUnit(item.conversaoUn, item.un) && !Number(item.conversaoFator);
  if (!isOther || !(paid > 0)) return false;
  // Of the first purchase no cost is known: a rose that is sold for 6 was not bought for 30, a bunch was.
  const price = Number(item.vendaPrecoAvistaAnterior ?? 0);
  return cost > 0 ? Math.max(paid / cost, cost / paid) > PIECES : price > 0 && paid > price;
};

/** What is bought by weight and kept by the piece has a factor that nobody knows by heart: it is shown with the pieces that this may be. */
function factorWanted(item: NfeProdutoJson, margins: Margins): string {
  const { un, conversaoUn, produtoNomeNfe, quantidade } = item;
  const pieces = Math.round(itemWorth(item) / knownCost(item, margins));
  const example =
    unitCost(item) < knownCost(item, margins) && pieces
      ? ` Se ${quantityText(quantidade, 4)} ${un} são ${pieces} ${conversaoUn}, o fator é ${quantityText(pieces / Number(quantidade), 4)}.`
      : "";
  return `Informe no fator quantas unidades (${conversaoUn}) vêm em cada ${un} de ${produtoNomeNfe}.${example}`;
}

type Origin = "item" | "produto" | "categoria" | "configuracao" | "nenhuma";
const originLabels: Record<Origin, string> = {
  item: "deste item",
  produto: "do produto",
  categoria: "da categoria",
  configuracao: "padrão da empresa",
  nenhuma: "sem margem",
};

export function resolveLucro(
  item: NfeProdutoJson,
  { margensProduto, margensCategoria, padrao }: Margins,
): { lucro: number; origem: Origin } {
  if (Number(item.margemLucro) || Number(item.vendaPrecoAvista))
    return { lucro: Number(item.margemLucro ?? 0), origem: "item" };
  const known = item.produtoId ? margensProduto[item.produtoId] : undefined;
  if (known?.margemLucro) return { lucro: known.margemLucro, origem: "produto" };
  const ofCategory = known && margensCategoria[known.categoriaId];
  if (ofCategory) return { lucro: ofCategory, origem: "categoria" };
  const usual = known?.naBomba ? 0 : padrao;
  return { lucro: usual, origem: usual ? "configuracao" : "nenhuma" };
}

export const factorOf = ({ conversaoFator }: NfeProdutoJson): number => Number(conversaoFator) || 1;

/** Costs and prices of an item, as the acceptance would set them. */
export function costRow(item: NfeProdutoJson, index: number, margins: Margins, options: WizardOptions) {
  const fator = factorOf(item);
  const quantity = Number(item.quantidade ?? 0);
  const inStock = quantity * fator;
  const custoBase = Number(item.custo) || Number(item.custoUnitario) || unitCost(item);
  const { lucro, origem } = resolveLucro(item, margins);
  const byCost = precoPeloCusto(
    custoBase,
    lucro,
    item.custoIcmsAliquota,
    item.custoIpiAliquota,
    item.vendaPrecoAvistaAnterior,
  ).preco;
  // The acceptance only raises prices, and those of goods that were sold to the company.
  const soInsumo = Boolean(margins.margensProduto[item.produtoId ?? ""]?.soInsumo);
  const today = Number(item.vendaPrecoAvistaAnterior ?? 0);
  const isGiven = (item.naturezaOperacao || options.naturezaOperacao) === "Bonificação";
  const keepsPrice = (isGiven || isPriceless(item)) && today > 0;
  const precoVista = Number(item.vendaPrecoAvista) || (keepsPrice ? today : soInsumo ? 0 : Math.max(byCost, today));
  const acrescimo = Number(item.vendaMargemAprazo) || margins.margensProduto[item.produtoId ?? ""]?.margemLucroAprazo;
  const precoPrazo =
    Number(item.vendaPrecoAprazo) ||
    Math.max(
      keepsPrice
        ? 0
        : precoAprazo(precoVista, { acrescimo, lucro }, { avista: today, aprazo: item.vendaPrecoAprazoAnterior }),
      Number(item.vendaPrecoAprazoAnterior ?? 0),
    );
  // Without a margin the price stays, which is no sale at cost.
  const kept = origem === "nenhuma" && custoBase > 0 && precoVista > round(custoBase);
  const seraCadastrado =
    !item.produtoId && options.cadastrarProdutoNaoVinculado && !itemEhSemEstoque(item, options.naturezaOperacao);
  const alerta = itemEhSemEstoque(item, options.naturezaOperacao)
    ? ""
    : !item.produtoId && !seraCadastrado
      ? "Produto não vinculado — os preços só serão aplicados após o vínculo ou cadastro automático."
      : options.atualizaPreco && lucro < 0
        ? "Lucro negativo — o preço de venda ficará abaixo do custo. Revise a margem."
        : options.atualizaPreco && lucro === 0 && precoVista > 0 && precoVista <= round(custoBase)
          ? "Lucro zerado — o preço de venda ficará igual ao custo."
          : "";
  return {
    id: item.id || `item-${index}`,
    nome: item.produtoNomeNfe || item.produtoNome || "Item sem descrição",
    sub: `${quantityText(quantity, 4)} ${item.un ?? ""} × ${unitPriceText(item.valorUnitario)}${fator > 1 ? ` = ${quantityText(inStock, 4)} no estoque` : ""}`,
    vinculado: Boolean(item.produtoId),
    seraCadastrado,
    alterado: Boolean(item.entradaAlteracaoPreco),
    fator,
    custoBase,
    custoTotal: Number(item.total ?? 0),
    lucro,
    lucroMostrado: kept ? Math.round(variacao(precoVista, custoBase)!) : lucro,
    rotuloOrigem: kept ? "do preço de hoje" : originLabels[origem],
    precoVista,
    precoPrazo,
    precoVistaAtual: Number(item.vendaPrecoAvistaAnterior ?? 0),
    precoPrazoAtual: Number(item.vendaPrecoAprazoAnterior ?? 0),
    variacaoVista: variacao(precoVista, item.vendaPrecoAvistaAnterior),
    alerta,
  };
}

export function dicaConversao(item: NfeProdutoJson): string {
  const fator = factorOf(item);
  if (fator <= 1) return "Ajustar unidade, fator de conversão e dados fiscais deste item";
  if (!item.conversaoUn)
    return `Fator ${quantityText(fator, 4)} sem unidade de destino: o cadastro fica em ${item.un}. Clique para definir.`;
  return entryText(item);
}

const entryText = (item: NfeProdutoJson): string =>
  `${quantityText(item.quantidade, 4)} ${item.un} entram no estoque como ${quantityText(stockQuantity(item), 4)} ${item.conversaoUn}`;

/** What people must see where the stock counts in another unit: without a factor, ten boxes become ten metres. */
export function avisoConversao(item: NfeProdutoJson): string {
  if (item.conversaoUn && isOtherUnit(item.conversaoUn, item.un)) return entryText(item);
  return factorOf(item) > 1 ? dicaConversao(item) : "";
}

/** Below this an instalment is no instalment; the sum may differ by as much. */
const LEAST = 1;

/** What the note asks for. Own material that comes back beside the work on it, and gifts beside a purchase, are in its total alone. */
function chargedBy(note: NfeJson): Cents {
  const free = isOnlyLent(note) ? [] : (note.produtos ?? []).filter(isUncharged);
  return free.reduce((cents, item) => cents - toCents(itemWorth(item)), toCents(note.total));
}

export function instalmentsState(note: NfeJson) {
  const { total, duplicatas = [] } = note;
  const sum = duplicatas.reduce((cents, { valor }) => cents + toCents(valor), 0);
  const isWhole = Math.abs(sum - toCents(total)) <= LEAST;
  const difference = isWhole ? 0 : sum - chargedBy(note);
  return {
    sum: fromCents(sum),
    difference: Math.abs(difference) <= LEAST ? 0 : fromCents(difference),
    hasEmpty: duplicatas.some(({ valor }) => toCents(valor) <= 0),
    hasUndated: duplicatas.some(({ vencimento }) => !vencimento),
  };
}

/** The rest of the note as one more instalment, or why there is none. */
export function nextInstalment(note: NfeJson): NfeDuplicataJson | undefined {
  const { duplicatas = [] } = note;
  const last = duplicatas.at(-1)?.vencimento;
  const value = Math.max(0, chargedBy(note) - duplicatas.reduce((cents, { valor }) => cents + toCents(valor), 0));
  if (value < LEAST) return undefined;
  const due = addDays(last ? dayOf(last) : today(), 30);
  return {
    numero: String(duplicatas.length + 1),
    vencimento: new Date(`${due}T12:00:00`).toISOString(),
    valor: fromCents(value),
  };
}

export interface Step {
  titulo: string;
  ok: boolean;
  atencao?: boolean;
  detalhe: string;
  dica: string;
}

const identificationStep = (naturezaOperacao: string, confirma: boolean): Step => ({
  titulo: "Identificação e natureza",
  ok: Boolean(naturezaOperacao),
  detalhe: naturezaOperacao
    ? `Natureza: ${naturezaOperacao}${confirma ? " · Confirmação da operação na SEFAZ" : " · Sem confirmação SEFAZ"}`
    : "Natureza da operação não selecionada",
  dica: naturezaOperacao ? "" : "Selecione a natureza da operação para avançar.",
});

function linksStep(items: readonly NfeProdutoJson[], margins: Margins, options: WizardOptions): Step {
  const { naturezaOperacao, cadastrarProdutoNaoVinculado } = options;
  const stocked = items.filter((item) => !itemEhSemEstoque(item, naturezaOperacao));
  const pending = stocked.filter(({ produtoId }) => !produtoId).length;
  const linked = items.filter(({ produtoId }) => produtoId).length;
  const toRegister = cadastrarProdutoNaoVinculado ? pending : 0;
  const unlinked = pending - toRegister;
  const untold = stocked.filter((item) => faltaVariacao(item, margins)).length;
  const box = stocked.find((item) => faltaFator(item, margins));
  return {
    titulo: "Vínculo de produtos",
    ok: unlinked + untold === 0 && !box,
    detalhe: motivoSemEstoque(naturezaOperacao)
      ? `${naturezaOperacao}: vínculo dispensado`
      : !pending
        ? `${linked} de ${countText(items.length, "item vinculado", "itens vinculados")} ao estoque`
        : unlinked === 0
          ? `${linked} vinculados · ${toRegister} serão cadastrados`
          : `${countText(unlinked, "item", "itens")} ainda sem vínculo`,
    dica: unlinked
      ? `${countText(unlinked, "produto", "produtos")} sem vínculo — vincule, marque para cadastrar ou mude a natureza.`
      : untold
        ? `Escolha a variação de ${countText(untold, "item", "itens")}.`
        : box
          ? factorWanted(box, margins)
          : "",
  };
}

function costsStep({ produtos: items = [], total }: NfeJson, margins: Margins, options: WizardOptions): Step {
  const rows = items.map((item, index) => costRow(item, index, margins, options));
  const alerts = rows.filter(({ alerta }) => alerta).length;
  const sold = rows.filter((_, index) => !itemEhSemEstoque(items[index]!, options.naturezaOperacao));
  const average = sold.length ? sold.reduce((sum, { lucro }) => sum + lucro, 0) / sold.length : 0;
  const profit = average.toLocaleString("pt-BR", { maximumFractionDigits: 1 });
  const warning = alerts ? ` · ${countText(alerts, "alerta", "alertas")}` : "";
  return {
    titulo: "Custos e preços de venda",
    ok: true,
    detalhe: options.atualizaPreco
      ? `Lucro médio ${profit}% · valor total ${formataDinheiro(total)}${warning}`
      : "Cálculo de custo e preços desativado",
    dica: alerts ? `${countText(alerts, "item", "itens")} com alerta — você ainda pode avançar.` : "",
  };
}

function instalmentsStep(note: NfeJson, { naturezaOperacao, ignorarDivergenciaDuplicatas }: WizardOptions): Step {
  const { sum, difference, hasEmpty, hasUndated } = instalmentsState(note);
  const isIgnored = difference !== 0 && ignorarDivergenciaDuplicatas;
  const away = formataDinheiro(Math.abs(difference));
  const isReturn = naturezaOperacao === SALE_RETURN || lowersDebt(naturezaOperacao);
  const { duplicatas = [] } = note;
  const isFree = !duplicatas.length && (isBilledBefore(note) || isOnlyLent(note));
  const inOrder = isReturn || isFree || (!hasEmpty && !hasUndated && (difference === 0 || isIgnored));
  const match = difference === 0 ? " — confere com a nota" : ` — difere da nota em ${away}`;
  const parcels = countText(duplicatas.length, "parcela", "parcelas");
  return {
    titulo: "Duplicatas no contas a pagar",
    ok: inOrder,
    atencao: isIgnored,
    detalhe: isReturn
      ? `${naturezaOperacao}: nada a pagar`
      : isFree
        ? `${isBilledBefore(note) ? "Entrega do que outra nota cobra" : "Remessa sem cobrança, como consignação, transferência ou brinde"}: nada a pagar`
        : `${parcels} · soma ${formataDinheiro(sum)}${match}${isIgnored ? ", divergência ignorada" : ""}`,
    dica:
      hasEmpty && !isReturn
        ? "Há parcela sem valor. Informe o valor de cada parcela ou remova a que estiver sobrando."
        : inOrder
          ? ""
          : difference === 0 || isIgnored
            ? "Há parcela sem vencimento. Informe quando ela vence."
            : `Ajuste as duplicatas: diferença de ${away}.`,
  };
}

export const checklist = (note: NfeJson, margins: Margins, options: WizardOptions, confirma: boolean): Step[] => [
  identificationStep(options.naturezaOperacao, confirma),
  linksStep(note.produtos ?? [], margins, options),
  costsStep(note, margins, options),
  instalmentsStep(note, options),
];
