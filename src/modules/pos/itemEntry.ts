/**
 * How items enter a document: what each kind of document wants of them, and what is asked in which order. The widget
 * (`ConsultaItem`) keeps keys, focus and layout. A new host adds its row to `entryKinds`.
 */
import type { ProdutoJson, VariationEntryJson } from "#schema/produto/produto_pb.js";
import { fromCents, lineTotal, round, toCents } from "@/core/money/money";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";
import { isKit } from "@/modules/products/shared/composition";
import { activeVariations } from "@/modules/products/shared/variations";
import { isByWeight, toKilos } from "@/modules/products/shared/weight";

export interface EntryRules {
  /** Products, else services. */
  produto: boolean;
  /** What an item brings: what it is sold for, what it costs the company (which may be nothing), or no price at all. */
  price: "sale" | "cost" | "none";
  valorUnitarioEditavel: boolean;
  /** "18,90$" may come before the item. */
  podeAlterarValorUnitario: boolean;
  mostraQuantidade: boolean;
  mostraDesconto: boolean;
  /** What has a code enters at once, one after the other, however fast it is scanned. */
  leituraDireta: boolean;
  /** The document moves stock: what needs a batch or a serial number has to say which. */
  movimentaEstoque: boolean;
  /** Goods come in or are counted: their batches and serial numbers may be new. */
  entrada: boolean;
  /** Items that are counted nowhere: each enters once. */
  fixedQuantityOne: boolean;
  /** What the company wants of its sales does not hold here: a chosen item waits for its quantity. */
  ignorarConfigInsercaoAutomatica: boolean;
  /** Items may be lent or rented to the customer. */
  allowComodato: boolean;
  /** Parts of something that is sold by area: they are told for one square metre, and have no sides of their own. */
  porMetro: boolean;
  /**
   * The product stays for the next entry, which has another quantity, measure or description; "varied": only one that is
   * sold by its sides or described each time.
   */
  manterUltimoProduto: boolean | "varied";
  /** A whole run of colours and sizes may enter at once. */
  takesRuns: boolean;
}

const usual: EntryRules = {
  produto: true,
  price: "sale",
  valorUnitarioEditavel: true,
  podeAlterarValorUnitario: true,
  mostraQuantidade: true,
  mostraDesconto: true,
  leituraDireta: false,
  movimentaEstoque: false,
  entrada: false,
  fixedQuantityOne: false,
  ignorarConfigInsercaoAutomatica: false,
  allowComodato: false,
  porMetro: false,
  manterUltimoProduto: false,
  takesRuns: false,
};
const stock = {
  price: "cost",
  movimentaEstoque: true,
  ignorarConfigInsercaoAutomatica: true,
  mostraDesconto: false,
  takesRuns: true,
} as const;

/** Rules by kind of document; each row names what differs from the defaults. */
export const entryKinds = {
  till: { movimentaEstoque: true, leituraDireta: true },
  sale: { movimentaEstoque: true, takesRuns: true, manterUltimoProduto: "varied" },
  contract: { movimentaEstoque: true, takesRuns: true, allowComodato: true, manterUltimoProduto: "varied" },
  /** Quotes, which do not move stock. */
  offer: { takesRuns: true, manterUltimoProduto: "varied" },
  service: { produto: false },
  /** The items of a note, which asks for serial numbers itself. */
  note: {},
  return: { mostraDesconto: false },
  purchase: { ...stock, entrada: true },
  /** Goods that leave without a sale. */
  exit: stock,
  count: {
    ...stock,
    price: "none",
    valorUnitarioEditavel: false,
    podeAlterarValorUnitario: false,
    entrada: true,
    leituraDireta: true,
    takesRuns: false,
  },
  parts: { mostraDesconto: false },
  partsByArea: { mostraDesconto: false, porMetro: true },
  serviceParts: { produto: false, mostraDesconto: false },
  agreement: { produto: false, mostraQuantidade: false, mostraDesconto: false, fixedQuantityOne: true },
} satisfies Record<string, Partial<EntryRules>>;
export type EntryKind = keyof typeof entryKinds;

/** `own`: what the host says itself comes before its row. */
export function rulesOf(kind: EntryKind, own: object = {}): EntryRules {
  const said = Object.entries(own).filter(([name, value]) => name in usual && value !== undefined);
  return { ...usual, ...entryKinds[kind], ...Object.fromEntries(said) };
}

/** Whether the next entry is likely to be the same product again. */
export const staysInHand = (
  { id, un, descricaoAdicionalVenda }: ItemModel,
  { manterUltimoProduto }: Pick<EntryRules, "manterUltimoProduto">,
): boolean =>
  Boolean(id) &&
  (manterUltimoProduto === "varied" ? un === "M2" || Boolean(descricaoAdicionalVenda) : manterUltimoProduto);

// --- What was typed before the item

export interface Said {
  quantidade?: number;
  valorUnitario?: number;
  /** The money it shall come to. */
  total?: number;
}

/** What the line comes to. */
export const calculaTotal = ({ valorUnitario, quantidade, descontoValor }: ItemModel): number =>
  fromCents(Math.max(0, lineTotal(valorUnitario, quantidade ?? 1) - toCents(descontoValor)));

/** How much of it the money buys; exact enough that the line comes to that money again, also at more than 100 reais a kilo. */
export function calculaQuantidade(total: number, price: number): number {
  const inTenthsOfGrams = round(total / price, 4);
  return lineTotal(price, inTenthsOfGrams) === toCents(total) ? inTenthsOfGrams : round(total / price, 7);
}

export function withSaid<T extends ItemModel>(
  item: T,
  { quantidade, valorUnitario, total }: Said,
  rules: EntryRules,
): T {
  // The price per unit, from a typed total and quantity.
  const paid = rules.price !== "sale" && total && quantidade ? round(total / quantidade, 4) : undefined;
  const price = valorUnitario ?? paid ?? item.valorUnitario;
  if (rules.fixedQuantityOne) return { ...item, valorUnitario: price, quantidade: 1 };
  const amount = total && price && !paid ? calculaQuantidade(total, price) : (quantidade ?? item.quantidade ?? null);
  return { ...item, valorUnitario: price, quantidade: amount };
}

/** An empty quantity counts as 1; 0 is allowed only in stock counts. */
export const orOne = (quantity: number | null | undefined, { fixedQuantityOne, price }: EntryRules): number =>
  fixedQuantityOne ? 1 : price === "none" ? (quantity ?? 1) : quantity || 1;

// --- What has to be said by a person

export type Question = "variation" | "area" | "text" | "price";
/** Fields of the widget beside its search. */
export type Place = "quantity" | "price" | "text" | "table";

const isOneOfMany = ({ produto, variationProductId }: ItemModel): boolean => {
  const product = (produto ?? {}) as ProdutoJson;
  return !product.variation?.parentId && !variationProductId && activeVariations(product).length > 0;
};

/** The next thing without which the item cannot enter; nothing for most. `isPriceSeen`: what is bought may have cost nothing. */
export function questionOf(item: ItemModel, rules: EntryRules, isPriceSeen = false): Question | undefined {
  if (isOneOfMany(item)) return "variation";
  if (item.un === "M2" && !item.medida && !rules.porMetro) return "area";
  if (item.descricaoAdicionalVenda && !String(item.obs ?? "").trim()) return "text";
  if (item.composto || item.comodato || Number(item.valorUnitario) > 0 || !rules.valorUnitarioEditavel)
    return undefined;
  return rules.price === "cost" && isPriceSeen ? undefined : "price";
}

/** Sold by weight, and not weighed yet. */
export const isUnweighed = (item: ItemModel): boolean => isByWeight(item) && !item.quantidade;

const HEAVY = 100;
const MANY = 1000;
/** More than anybody carries away, and more than there is: most likely the code of the next item was typed or scanned as a quantity. */
export function isDoubtful(item: ItemModel, { leituraDireta, price }: EntryRules): boolean {
  const quantity = Number(item.quantidade ?? 0);
  const isMuch = isByWeight(item) ? toKilos(quantity, item) > HEAVY : quantity >= MANY;
  return leituraDireta && price === "sale" && isMuch && quantity > Number(item.estoque ?? 0);
}

export const checkText = (item: ItemModel): string => (isByWeight(item) ? "Confira o peso" : "Confira a quantidade");

/** The product has batches or serial numbers, and nobody has chosen yet which ones leave. */
export const isUntold = ({ produto, batch, serial }: ItemModel): boolean => {
  const product = (produto ?? {}) as ProdutoJson;
  return Boolean((product.hasBatchControl || product.hasSerialControl) && !isKit(product) && !batch && !serial);
};

/**
 * Where the cursor goes once an item is chosen. What it is comes first, then how much of it, then a price that is missing.
 * `isCounted`: the quantity was said before the item.
 */
export function nextPlace(
  question: Question | undefined,
  rules: EntryRules,
  { isCounted = false, asksTable = false } = {},
): Place {
  if (question === "text") return "text";
  const hasQuantity = rules.mostraQuantidade && !rules.fixedQuantityOne;
  if (question === "price" && (isCounted || !hasQuantity)) return "price";
  if (asksTable && !question) return "table";
  return hasQuantity ? "quantity" : "price";
}

/** Why a scanned item waits for the user. */
export function whyWaiting(item: ItemModel, rules: EntryRules): string | undefined {
  const question = questionOf(item, rules);
  if (question)
    return {
      variation: "Escolha a variação",
      area: "Informe as medidas",
      text: "Informe a descrição",
      price: "Informe o preço",
    }[question];
  if (isUnweighed(item)) return "Informe o peso";
  if (isDoubtful(item, rules)) return checkText(item);
  if (rules.movimentaEstoque && isUntold(item))
    return (item.produto as ProdutoJson).hasBatchControl ? "Escolha o lote" : "Escolha a série";
  return undefined;
}

/** What has batches or numbers is told one by one, and so are measures, a description or a missing price. `priceOf`: that of a variation. */
export function takesRun(
  item: ItemModel,
  said: Said,
  rules: EntryRules,
  priceOf: (variation: VariationEntryJson) => number,
): boolean {
  const { hasBatchControl, hasSerialControl, ...product } = (item.produto ?? {}) as ProdutoJson;
  if (!rules.takesRuns || item.quantidade || said.total || hasBatchControl || hasSerialControl) return false;
  return activeVariations(product).every((variation) => {
    const question = questionOf(
      { ...item, variationProductId: variation.id, valorUnitario: priceOf(variation) },
      rules,
    );
    return !question || (question === "price" && (rules.price !== "sale" || Boolean(said.valorUnitario)));
  });
}

/** Fuel that a nozzle has given; without a quantity, the nozzle that was chosen. */
export interface NozzleSale {
  produtoId: string;
  numero?: string | number;
  numBomba?: string | number;
  numTanque?: string | number;
  preco?: number;
  quantidade?: number;
  tabelaPreco?: string;
  descontoValor?: number;
  acrescimoValor?: number;
  frentistaId?: string;
  frentistaNome?: string;
  encerranteInicial?: number;
  encerranteFinal?: number;
  abastecimentoIds?: string[];
}

export const ofNozzle = <T extends ItemModel>(item: T, nozzle: NozzleSale): T => ({
  ...item,
  postoNumBico: nozzle.numero,
  postoNumBomba: nozzle.numBomba,
  postoNumTanque: nozzle.numTanque,
  postoEncerranteInicial: nozzle.encerranteInicial,
  postoEncerranteFinal: nozzle.encerranteFinal,
  postoAbastecimentoIds: nozzle.abastecimentoIds ?? [],
  postoFrentistaId: nozzle.frentistaId,
  postoFrentistaNome: nozzle.frentistaNome,
  tabelaPreco: nozzle.tabelaPreco,
  quantidade: nozzle.quantidade || null,
  valorUnitario: nozzle.preco ?? item.valorUnitario,
  // The pump has shown this price to the customer: no table changes it.
  valorUnitarioOriginal: undefined,
  descontoValor: nozzle.descontoValor ?? null,
  acrescimoValor: nozzle.acrescimoValor,
});

/** A scanner that came too soon has written a code into the quantity, or at the till into the price. */
export function scannedInto(
  { quantidade, valorUnitario }: ItemModel,
  { leituraDireta }: EntryRules,
): "quantidade" | "valorUnitario" | undefined {
  if (Number(quantidade) >= 1e7) return "quantidade";
  return leituraDireta && Number(valorUnitario) >= 1e7 ? "valorUnitario" : undefined;
}
