/** Finds what was typed or scanned, as items for a document. */
import { ProdutoService } from "#schema/produto/service_calls.js";
import { ServicoService } from "#schema/servico/servico_calls.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { ListProdutoRequestJson } from "#schema/produto/service_pb.js";
import { withoutZeros } from "@/core/format/text";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { useConfigStore } from "@/core/stores/config";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import { pricingOf } from "@/modules/orders/shared/pricing";
import { isEan13, isGtin } from "@/modules/products/shared/barcodes";
import { isKit } from "@/modules/products/shared/composition";
import { precoDeVenda } from "@/modules/products/shared/prices";
import { activeVariations, variationLineName } from "@/modules/products/shared/variations";
import { fromKilos } from "@/modules/products/shared/weight";
import { calculaQuantidade, type EntryRules } from "./itemEntry";

export interface Hit extends ItemModel {
  id: string;
  nome: string;
  estoque?: number;
  /** The whole record, for the questions that it asks before it can be sold. */
  produto?: ProdutoJson;
}

interface ScaleLabel {
  codigo: string;
  peso?: number;
  total?: number;
}

/** Labels of the shop's own scale: "2", six digits of code, five of weight in grams or of price in cents, check digit. */
export function readScaleLabel(text: string, coding = ""): ScaleLabel | undefined {
  if (!text.startsWith("2") || !isEan13(text)) return undefined;
  const codigo = String(Number(text.slice(1, 7)));
  const value = Number(text.slice(7, 12));
  if (!Number(codigo) || !value) return undefined;
  return coding === "valor" ? { codigo, total: value / 100 } : { codigo, peso: value / 1000 };
}

/** The scale has printed its own price, which is the cash price: restaurants may pay less, and whoever writes bread off goes by its cost. */
export function quantityOn({ codigo, peso, total = 0 }: ScaleLabel, hit: Hit): number {
  if (peso) return fromKilos(peso, hit);
  return calculaQuantidade(total, Number(withVariation(hitOf(hit.produto!), codigo).valorUnitario) || 1);
}

/** What scanners and practised hands enter: a code, and no word. */
export const isCode = (text: string): boolean =>
  text.length > 2 && !/\s/.test(text) && /^[\d./_-]*\d[\d./_-]*$|^[A-Z]{1,4}[-.]?\d[\w.-]*$/i.test(text);

/** Goods that were scanned where a table or card is said; the cards' own barcodes are short numbers behind zeros. */
export const isOfGoods = (text: unknown): boolean => isGtin(String(text ?? "").trim()) && Number(text) >= 1e6;

export function hitOf(product: ProdutoJson, list?: string): Hit {
  const valorUnitario = precoDeVenda(product, list);
  return {
    id: product.id!,
    nome: product.nome!,
    codigo: product.codigoProduto,
    un: product.un,
    valorUnitario,
    valorUnitarioOriginal: valorUnitario,
    // What is put together at the sale has no stock of its own.
    estoque: isKit(product) ? undefined : Number(product.quantidadeEstoqueTotal ?? 0),
    recompraDias: product.recompraDias,
    composto: product.composto,
    composicaoFixa: product.composicaoFixa,
    descricaoAdicionalVenda: product.descricaoAdicionalVenda,
    produto: product,
  };
}

/** The code of a variation says which one it is; the product comes along with all of them. */
export function withVariation(hit: Hit, code: string, list?: string): Hit {
  const entry = activeVariations(hit.produto ?? {}).find(({ barcode, sku, code: own }) =>
    [barcode, sku, own].includes(code.trim()),
  );
  if (!entry) return hit;
  const valorUnitario = precoDeVenda(entry, list, hit.produto);
  const nome = variationLineName(hit.nome, entry.displayName);
  return {
    ...hit,
    nome,
    variationProductId: entry.id,
    valorUnitario,
    valorUnitarioOriginal: valorUnitario,
    estoque: Number(entry.quantity ?? 0),
  };
}

const bare = (code: unknown) => withoutZeros(String(code ?? "")).toLowerCase();

/** Whether a code is the item's own, whatever zeros stand in front, and not just part of another one. */
export function bearsCode({ codigo, produto = {} }: Hit, text: string): boolean {
  const { codigoBarra, codigoReferencia, codes = [], variations = {} } = produto;
  const own = Object.values(variations).flatMap(({ barcode, sku, code }) => [barcode, sku, code]);
  return [codigo, codigoBarra, codigoReferencia, ...codes, ...own].some((code) => code && bare(code) === bare(text));
}

interface LookupOptions {
  readonly venda?: PedidoJson;
  /** Ids of the only services that are offered. */
  readonly servicosIds?: string[];
  /** Services come from the sale's benefit agreement, with its prices. */
  readonly partnershipLookup?: boolean;
}

/** What one unit costs the company, as far as it knows: what was paid or spent on it comes before what the register says. */
const costOf = ({ precoUltimaCompra, precoCusto, custoMedio }: ProdutoJson): number =>
  Number(precoUltimaCompra || custoMedio || precoCusto || 0);

/** `options` may change while it works, as a component's props do; what it finds, products or services, stays. */
export function useItemLookup(options: LookupOptions, { produto, price }: EntryRules) {
  const transport = new ServiceTransport();
  const settings = () => useConfigStore().config?.vendas;

  async function products(request: ListProdutoRequestJson): Promise<Hit[]> {
    // Two equal scans are two requests: do not merge them.
    const { produtoList = [] } = await transport.call(ProdutoService.list, request, { skipDedup: true });
    const list = pricingOf(options.venda ?? {}, settings()?.precoVendaPadrao).list;
    const hits = produtoList.map((product) => withVariation(hitOf(product, list), request.filter?.main ?? "", list));
    return price !== "sale" ? hits.map((hit) => ({ ...hit, valorUnitario: costOf(hit.produto!) })) : hits;
  }
  const activeProducts = (main: string, limit: number) =>
    products({ filter: { main, limit, conditions: [{ fieldName: "situacao", value: "ATIVO" }] }, bestFirst: true });

  async function services(main: string, limit: number): Promise<Hit[]> {
    const ids = options.servicosIds?.length ? options.servicosIds : undefined;
    const { servicoList = [] } = await transport.call(ServicoService.list, {
      filter: { main, limit },
      ...(ids && { ids }),
    });
    return servicoList
      .filter(({ situacao }) => situacao !== "INATIVO")
      .map(({ id, nome, codigo, un, valorUnitario, recompraDias }) => ({
        id: id!,
        nome: nome!,
        codigo,
        un,
        valorUnitario: Number(valorUnitario ?? 0),
        recompraDias,
      }));
  }

  /** An agreement without services offers none, instead of all that the company has. */
  async function agreementServices(main: string, limit: number): Promise<Hit[]> {
    const { PartnershipServiceLookupService } = await import("@/modules/partnerships/shared/agreementLists");
    const agreement = new PartnershipServiceLookupService();
    agreement.partnershipId = options.venda?.partnership?.partnershipId ?? "";
    return (await agreement.crudList({ main, pageSize: limit })).filter(({ id }) => options.servicosIds?.includes(id));
  }

  function initLookupService() {
    if (produto) return activeProducts;
    return options.partnershipLookup ? agreementServices : services;
  }
  const lookup = initLookupService();
  const find = (main: string, limit = 12): Promise<Hit[]> => lookup(main, limit);

  /** Finds a product by its id, unless it is inactive. */
  const findProduct = async (id: string): Promise<Hit[]> =>
    (await products({ ids: [id] })).filter((hit) => hit.produto!.situacao !== "INATIVO");

  /** Finds the product with exactly this code; a scale's label also gives its weight or price. */
  async function findCode(text: string): Promise<Hit[]> {
    const label = produto ? readScaleLabel(text, settings()?.codificacaoBalanca) : undefined;
    const [found, labelled] = await Promise.all([find(text), label ? find(label.codigo) : []]);
    // A number that is nobody's code may stand inside the barcode of something else, which must not be sold for it.
    const direct = found.length === 1 && /^\d+$/.test(text) ? found.filter((hit) => bearsCode(hit, text)) : found;
    if (direct.length || !label) return direct;
    return labelled
      .filter(({ codigo }) => Number(codigo) === Number(label.codigo))
      .map((hit) => ({ ...hit, quantidade: quantityOn(label, hit) }));
  }

  /** Costs of variations, each of which has its own. */
  async function costsOf(ids: readonly string[]): Promise<number[]> {
    const { produtoList = [] } = await transport.call(ProdutoService.list, { ids: [...ids] });
    const costs = new Map(produtoList.map((product) => [product.id, costOf(product)]));
    return ids.map((id) => costs.get(id) ?? 0);
  }

  return { find, findCode, findProduct, costsOf };
}
