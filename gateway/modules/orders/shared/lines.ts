/** Converts sent lines of products and services into stored ones. Values of the register are looked up here, never taken from the page. */
import {
  PedidoProdutoSchema,
  PedidoServicoSchema,
  type PedidoProdutoJson,
  type PedidoServicoJson,
  type ItemComposicaoJson,
} from "#schema/pedido/items_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import type { TabelaPrecoJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { quantityText, unitPriceText } from "../../../../src/core/format/numbers.ts";
import { fromCents, lineTotal, multiply, round, scalePrice, toCents } from "../../../../src/core/money/money.ts";
import { hasOwnTerms, isLent } from "../../../../src/modules/orders/shared/lent.ts";
import { COMMISSION_RIGHT, PRICE_RIGHT, type SoldLine } from "../../../../src/modules/orders/shared/limits.ts";
import { pricingOf, type Pricing } from "../../../../src/modules/orders/shared/pricing.ts";
import { isPumped } from "../../../../src/modules/orders/shared/pumped.ts";
import { isKit, rendimentoDe } from "../../../../src/modules/products/shared/composition.ts";
import { costOfPiece, replacementValue } from "../../../../src/modules/products/shared/costs.ts";
import {
  isPriceList,
  precoDaTabela,
  precoDeVenda,
  resolvePreco,
} from "../../../../src/modules/products/shared/prices.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { forbidden, invalid } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { isMeantFor, parentOf, resolvePrices, tableNamed, tablesOf } from "../../products/shared/prices.ts";
import { demandLimits, orders } from "./orders.ts";
import { salesSettings } from "./settings.ts";
import { ownCode } from "../../products/shared/find.ts";
import { MOST_PARTS } from "../../products/shared/partsInside.ts";
import { stepsOf } from "./joining.ts";

const day = 86_400_000;
const later = (days: number) => new Date(Date.now() + days * day).toISOString();

/**
 * By which prices the document charges. A table that is for certain customers, groups or a channel counts for them alone: named in
 * a sale to anybody else, it is left to those who look after the tables.
 */
function pricingIn(context: Context, order: PedidoJson): Pricing {
  const usual = salesSettings(context).precoVendaPadrao;
  const pricing = pricingOf(order, usual);
  const named = tableNamed(context, pricing.sale.tabelaId);
  const isFree = !context.caller.user || context.can("estoque.tabela_preco.altera");
  if (!named || isFree || isMeantFor(context, named, pricing.sale)) return pricing;
  return pricingOf({ ...order, tabelaPreco: "" }, usual);
}

/** The list price of a product in this document. */
export function listPrice(
  context: Context,
  order: PedidoJson,
  product: ProdutoJson,
  tabelaPreco = order.tabelaPreco,
): number {
  const { list, sale } = pricingIn(context, { ...order, tabelaPreco });
  const [resolved] = resolvePrices(context, { ...sale, produtos: [{ produtoId: product.id }] });
  return Number(resolved?.preco || precoDeVenda(product, list, parentOf(context, product)));
}

/** Ids of the price lists and tables that apply to the document. */
export function priceTablesOf(context: Context, order: PedidoJson): string[] {
  const { list, sale } = pricingIn(context, order);
  const tables = tablesOf(context, sale).map(({ id }) => id!);
  return tables.includes(list) ? tables : [isPriceList(list) ? list : "avista", ...tables];
}

/** The table, of this customer or his group alone, by which the document charges a product, what others pay, and how much less that is. */
export function ownPricesOf(
  context: Context,
  order: PedidoJson,
): (productId?: string) => { table: string; usual: number; less: number } | undefined {
  const { list, sale } = pricingIn(context, order);
  const { own = [], others = [] } = Object.groupBy(tablesOf(context, sale), ({ clientes, grupos }) =>
    clientes?.length || grupos?.length ? "own" : "others",
  );
  const products = context.records(ProdutoSchema);
  return (productId) => {
    const product = own.length && productId ? products.find(productId) : undefined;
    if (!product) return undefined;
    const parent = parentOf(context, product);
    const price = (table: TabelaPrecoJson) => precoDaTabela(table, product, parent).preco;
    const table = own.find((one) => price(one) > 0);
    const usual = resolvePreco(others, product, parent).preco || precoDeVenda(product, list, parent);
    return table && { table: table.id!, usual, less: Math.max(0, round(usual - price(table), 4)) };
  };
}

/** Replaces list prices of the former customer by those of the new one; typed prices stay. */
export function withCustomersPrices(context: Context, order: PedidoJson, before: PedidoJson): PedidoJson {
  const products = context.records(ProdutoSchema);
  const produtos = order.produtos?.map((line) => {
    const isListed = line.produtoId && !line.comodato && !isPumped(line);
    const product = isListed ? products.find(productIdOf(line)) : undefined;
    if (!product) return line;
    const valorPartes = partsBeyond(context, order, product, line);
    const was = round(listPrice(context, before, product) + Number(line.valorPartes ?? 0), 4);
    const price = round(listPrice(context, order, product) + valorPartes, 4);
    if (!price || price === was) return line;
    // If the list has changed since the line was entered, the agreed price stays unless the new one is lower.
    const isAgreed = line.valorUnitario === line.valorUnitarioOriginal && price < Number(line.valorUnitario);
    const follows = !line.precoManual && (line.valorUnitario === was || isAgreed);
    const valorUnitario = follows ? price : line.valorUnitario;
    // One that stays is judged by what the new customer would pay.
    return { ...line, valorPartes, valorUnitario, valorUnitarioOriginal: price };
  });
  return { ...order, produtos, servicos: withPartsPrices(context, order, before) };
}

/**
 * Prices of the document's price table, after `before` had another one. With `keepsAgreed`, as after a change of the payment
 * method, a price that was agreed before the list has changed moves in proportion, and returns with the first method.
 */
export function withTablesPrices(
  context: Context,
  order: PedidoJson,
  before: PedidoJson,
  keepsAgreed = false,
): PedidoJson {
  const { tabelaPreco } = order;
  const products = context.records(ProdutoSchema);
  // Unregistered and lent items do not follow the price table. Typed prices stay, and are judged by it.
  const produtos = order.produtos?.map((line) => {
    const isListed = line.produtoId && !line.comodato && !isPumped(line);
    const product = isListed ? products.find(productIdOf(line)) : undefined;
    const plain = product && listPrice(context, order, product);
    if (!plain) return line;
    const valorPartes = partsBeyond(context, order, product, line);
    const listed = round(plain + valorPartes, 4);
    if (line.precoManual) return { ...line, tabelaPreco, valorPartes, valorUnitarioOriginal: listed };
    const former =
      keepsAgreed &&
      listPrice(context, before, product, line.tabelaPreco || undefined) + partsBeyond(context, before, product, line);
    const price = Number(line.valorUnitario ?? 0);
    const isAgreed = former && price && price !== round(former, 4);
    const valorUnitario = isAgreed ? scalePrice(price, listed / former, listed) : listed;
    return { ...line, tabelaPreco, valorPartes, valorUnitario, valorUnitarioOriginal: valorUnitario };
  });
  return { ...order, produtos, servicos: withPartsPrices(context, order, before) };
}

/** The sale as it was before a payment method brought its own price table: the next one may be paid otherwise. */
export function withFormerTable(context: Context, order: PedidoJson): PedidoJson {
  const { tabelaDaForma: known, ...own } = order;
  if (!known || known.atual !== order.tabelaPreco) return own;
  return withTablesPrices(context, { ...own, tabelaPreco: known.anterior }, order, true);
}

/** What the parts of a service cost beyond it, which one that is in no register has to cover. */
const partsBeyondService = (
  context: Context,
  order: PedidoJson,
  { servicoId = "", composicao = [] }: PedidoServicoJson,
  own: number,
): number => {
  const service = context.records(ServicoSchema).find(servicoId);
  return service
    ? surplusOfParts(context, order, partsOfService(service), composicao)
    : Math.max(0, round(worthOfParts(context, order, composicao) - own));
};

/** The services of an order that has another customer or price table than `before`: their parts cost otherwise as well. */
const withPartsPrices = (context: Context, order: PedidoJson, before: PedidoJson): PedidoJson["servicos"] =>
  order.servicos?.map((line) => {
    if (!line.composicao?.length) return line;
    const original = Number(line.valorUnitarioOriginal ?? 0);
    const own = original - Number(line.valorPartes ?? 0);
    const [now, was] = [order, before].map((one) => partsBeyondService(context, one, line, own));
    const more = now! - was!;
    const isTyped = Number(line.valorUnitario) !== original;
    return {
      ...line,
      valorPartes: round(Number(line.valorPartes ?? 0) + more, 4),
      valorUnitario: isTyped ? line.valorUnitario : round(original + more, 4),
      valorUnitarioOriginal: round(original + more, 4),
    };
  });

function partsOf(product: ProdutoJson): ItemComposicaoJson[] {
  const yields = rendimentoDe(product);
  return (product.composicao ?? []).map(
    ({ itemId, tipo, nome, un, quantidade, valorUnitario, comprimento, largura, medida }) => {
      // More decimals than stock has: 15 kg out of sacks of 15 kg are one sack.
      const amount = round(Number(quantidade ?? 0) / yields, 12);
      return {
        id: newId(),
        produtoId: itemId,
        tipo,
        nome,
        un,
        quantidade: amount,
        valorUnitario,
        valorUnitarioOriginal: valorUnitario,
        valorTotal: fromCents(lineTotal(valorUnitario, amount)),
        comprimento,
        largura,
        medida,
      };
    },
  );
}

const partsOfService = ({ composicao = [] }: ServicoJson): ItemComposicaoJson[] =>
  composicao.map((part) => ({ ...part, id: newId() }));

const countParts = (parts: readonly ItemComposicaoJson[] = []): number =>
  parts.reduce((count, { composicao }) => count + 1 + countParts(composicao), 0);

/** Refuses more parts than anybody sells at once: each is priced and moves stock, and meanwhile all others wait. */
export function demandFewParts(
  lines: readonly (PedidoProdutoJson | PedidoServicoJson)[],
  most = MOST_PARTS.sold,
): void {
  if (lines.reduce((count, { composicao }) => count + countParts(composicao), 0) > most)
    throw invalid(
      `São no máximo ${most} componentes de uma vez, contando os que estão dentro de outros.`,
      "composicao",
    );
}

/** What parts cost at list prices, with what was changed inside them. The work in them has no price of its own. */
export function worthOfParts(context: Context, order: PedidoJson, parts: readonly ItemComposicaoJson[]): number {
  return parts.reduce((sum, { produtoId, itemId, quantidade, composicao = [] }) => {
    const id = produtoId || itemId || "";
    const product = context.records(ProdutoSchema).find(id);
    const service = product ? undefined : context.records(ServicoSchema).find(id);
    const own = product ? listPrice(context, order, product) : 0;
    if (!composicao.length) return sum + own * Number(quantidade ?? 0);
    const inner = product && isKit(product) ? partsOf(product) : service && partsOfService(service);
    const usual = inner ? worthOfParts(context, order, inner) : own;
    const more = Math.max(0, worthOfParts(context, order, composicao) - usual);
    return sum + (own + more) * Number(quantidade ?? 0);
  }, 0);
}

const partsKey = (parts: readonly ItemComposicaoJson[]): string =>
  JSON.stringify(
    parts.map(({ produtoId, itemId, quantidade, composicao = [] }) => [
      produtoId || itemId,
      Number(quantidade ?? 0),
      composicao.length ? partsKey(composicao) : "",
    ]),
  );

/** What the chosen parts of a kit or a service cost beyond those of the register: they leave the stock with it. */
function surplusOfParts(
  context: Context,
  order: PedidoJson,
  usual: readonly ItemComposicaoJson[],
  parts: readonly ItemComposicaoJson[] = [],
): number {
  const isUsual = !parts.length || partsKey(parts) === partsKey(withAllInner(context, usual));
  return isUsual ? 0 : Math.max(0, round(worthOfParts(context, order, parts) - worthOfParts(context, order, usual)));
}

const partsBeyond = (
  context: Context,
  order: PedidoJson,
  product: ProdutoJson,
  { composicao }: PedidoProdutoJson,
): number => (isKit(product) ? surplusOfParts(context, order, partsOf(product), composicao) : 0);

/** Levels of nested compositions: combos contain dishes, and those ingredients. */
const DEPTH = 3;

/** Adds the composition of a part that is itself composed, as long as there is room for so many. */
function withInner(context: Context, part: ItemComposicaoJson, room: { left: number }, depth = 1): ItemComposicaoJson {
  const id = part.produtoId || part.itemId;
  if (--room.left < 0 || !id || part.composicao?.length || depth >= DEPTH) return part;
  const service = part.tipo === "SERVICO" ? context.records(ServicoSchema).find(id) : undefined;
  if (service)
    return service.composto
      ? { ...part, composicao: partsOfService(service).map((inner) => withInner(context, inner, room, depth + 1)) }
      : part;
  const product = context.records(ProdutoSchema).find(id);
  return product && isKit(product)
    ? { ...part, composicao: partsOf(product).map((inner) => withInner(context, inner, room, depth + 1)) }
    : part;
}

const withAllInner = (context: Context, parts: readonly ItemComposicaoJson[]): ItemComposicaoJson[] => {
  const room = { left: 2 * MOST_PARTS.sold };
  return parts.map((part) => withInner(context, part, room));
};

/** The goods within parts, and how much of each a single kit or service has. */
export const goodsIn = (parts: readonly ItemComposicaoJson[] = [], times = 1): [id: string, quantity: number][] =>
  parts.flatMap(({ produtoId, itemId, quantidade, composicao }) => {
    const quantity = times * Number(quantidade ?? 0);
    return composicao?.length ? goodsIn(composicao, quantity) : [[produtoId || itemId || "", quantity]];
  });

/** The parts that a sold kit or service has by the register, with what is inside them. */
export function usualParts(context: Context, line: SoldLine): ItemComposicaoJson[] {
  const service = line.isService ? context.records(ServicoSchema).find(line.produtoId ?? "") : undefined;
  const product = line.isService ? undefined : context.records(ProdutoSchema).find(productIdOf(line));
  const parts = service ? partsOfService(service) : product && isKit(product) ? partsOf(product) : [];
  return withAllInner(context, parts);
}

/** Whether a line has the parts of the register. As long as nobody changes them it keeps its answer, whatever becomes of the register. */
function hasUsualParts(
  context: Context,
  line: SoldLine,
  parts: readonly ItemComposicaoJson[],
  stored?: AnyLine,
): boolean {
  const key = partsKey(parts);
  if (stored && key === partsKey(stored.composicao ?? [])) return Boolean(stored.partesDoCadastro);
  return parts.length > 0 && key === partsKey(usualParts(context, line));
}

/** A copied line without the parts that nobody has chosen for it: it gets those that the register has by now. */
export const withoutUsualParts = <Line extends AnyLine>(line: Line): Line =>
  line.partesDoCadastro ? { ...line, composicao: undefined } : line;

/** Lines that nobody has handed over yet, with the parts of the register as far as nobody has chosen others. */
export function withPartsOfToday<Line extends AnyLine>(context: Context, lines: readonly Line[] = []): readonly Line[] {
  const next = lines.map((line) => {
    if (!line.partesDoCadastro) return line;
    const sold: SoldLine = "servicoId" in line ? { isService: true, produtoId: line.servicoId } : line;
    const composicao = usualParts(context, sold);
    if (!composicao.length || partsKey(composicao) === partsKey(line.composicao ?? [])) return line;
    if (sold.isService) return { ...line, composicao };
    const product = context.records(ProdutoSchema).find(productIdOf(sold));
    return { ...line, composicao, custoUnitario: costWithParts(context, product, composicao) };
  });
  return next.every((line, place) => line === lines[place]) ? lines : next;
}

/** What one costs now. What is put together at the sale costs what its parts do, unless somebody has typed its cost. */
export function costWithParts(
  context: Context,
  product: ProdutoJson | undefined,
  parts: readonly ItemComposicaoJson[] = [],
): number {
  const known = product && isKit(product) ? Number(product.precoCusto ?? 0) : costOfPiece(product);
  if (known) return known;
  const cost = parts.reduce((sum, { produtoId, itemId, quantidade, composicao }) => {
    const part = context.records(ProdutoSchema).find(produtoId || itemId || "");
    return sum + Number(quantidade ?? 0) * costWithParts(context, part, composicao);
  }, 0);
  return round(cost, 6);
}

/** What a part is in the register: goods, or a service within a service. */
export function itemOfPart(
  context: Context,
  { produtoId, itemId }: ItemComposicaoJson,
): ProdutoJson | ServicoJson | undefined {
  const id = produtoId || itemId || "";
  return context.records(ProdutoSchema).find(id) ?? context.records(ServicoSchema).find(id);
}

/** Whoever packs a kit goes by the names of its parts. */
function settledPart(context: Context, part: ItemComposicaoJson): ItemComposicaoJson {
  const { nome, un } = itemOfPart(context, part) ?? part;
  const total = fromCents(lineTotal(part.valorUnitario, part.quantidade));
  const composicao = part.composicao?.map((inner) => settledPart(context, inner));
  const settled = { ...part, id: part.id || newId(), nome, un, ...(composicao && { composicao }) };
  return part.itemId ? { ...settled, total } : { ...settled, valorTotal: total };
}

/** Who follows lent equipment. */
export const LENDING_RIGHT = "estoque.custodia.cria";

type AnyLine = PedidoProdutoJson | PedidoServicoJson;

/** The item in the register that a line means. */
export const itemOf = (line: AnyLine): string =>
  ("variationProductId" in line && line.variationProductId) ||
  ("produtoId" in line && line.produtoId) ||
  ("servicoId" in line && line.servicoId) ||
  "";

/** Which goods leave with one of the line: the item, and the parts of a kit. */
const goodsOf = (line: AnyLine): string =>
  JSON.stringify([
    itemOf(line),
    ...(line.composicao ?? []).map((part) => [part.produtoId || part.itemId, Number(part.quantidade)]),
  ]);

const quantityOf = (line: AnyLine, stored?: AnyLine): AnyLine["quantidade"] =>
  Number(line.quantidade ?? 0) > 0 ? line.quantidade : stored ? stored.quantidade : 1;

/** Who answers for what leaves with a line: whoever has entered it, or put other goods or another quantity into it since. */
function writerOf({ caller }: Context, line: AnyLine, stored?: AnyLine): Pick<AnyLine, "userId" | "userName"> {
  const termsOf = (one: AnyLine) =>
    JSON.stringify([goodsOf(one), Number(one.quantidade ?? 0), "produtoId" in one && isLent(one)]);
  const { id, name } = caller.user ?? {};
  return stored && termsOf(stored) === termsOf(line)
    ? { userId: stored.userId, userName: stored.userName }
    : { userId: id, userName: name };
}

/** What is lent costs nothing: beside contracts, whose equipment is followed as a matter of course, it asks for the right to it. */
function demandLending(context: Context, { tipo }: PedidoJson, line: PedidoProdutoJson, stored?: AnyLine): void {
  const isKept =
    stored &&
    "comodato" in stored &&
    stored.comodato &&
    goodsOf(stored) === goodsOf(line) &&
    Number(line.quantidade ?? 0) <= Number(stored.quantidade ?? 0);
  if (isKept || tipo === "TIPO_CONTRACT" || context.can(LENDING_RIGHT)) return;
  throw forbidden(
    "Você não pode emprestar itens em comodato. Venda o item, ou peça a quem cuida das custódias.",
    LENDING_RIGHT,
  );
}

/**
 * Refuses a typed price without the permission for it. List prices, and the line's former price, are always allowed, as is any price if the
 * register has none.
 */
export function demandPriceRight(
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson | PedidoServicoJson,
  stored?: PedidoProdutoJson | PedidoServicoJson,
): void {
  if ("comodato" in line && line.comodato) return demandLending(context, order, line, stored);
  const priceOf = (one: PedidoProdutoJson | PedidoServicoJson) => round(one.valorUnitario, 4);
  const wasLent = stored && "comodato" in stored && stored.comodato;
  const [price, listed, item] = [priceOf(line), round(line.valorUnitarioOriginal, 4), itemOf(line)];
  if (stored && !wasLent && itemOf(stored) === item && priceOf(stored) === price) return;
  // Unknown services have only the typed price.
  const isKnown =
    Boolean(item) && (!("servicoId" in line) || Boolean(context.records(ServicoSchema).find(String(item))));
  if ((isKnown && (!listed || price === listed)) || context.can(PRICE_RIGHT)) return;
  const name = "servicoNome" in line ? line.servicoNome : (line as PedidoProdutoJson).nome;
  throw forbidden(
    `Você não pode alterar preços${isKnown ? `: "${name}" custa ${unitPriceText(listed)}` : ` nem vender "${name}", que não está no cadastro`}.`,
    PRICE_RIGHT,
  );
}

/** Sets the commission of a line: the percentage if somebody with the permission has typed it, and the amount that follows from it. */
export function withTypedCommission<L extends PedidoProdutoJson | PedidoServicoJson>(
  context: Context,
  line: L,
  stored?: L,
): L {
  const [typed, before] = [line, stored].map((one) =>
    one?.comissaoManual ? Number(one.comissaoPercentual ?? 0) : undefined,
  );
  const mayType = Boolean(context.caller.user) && context.can(COMMISSION_RIGHT);
  if (typed === before || (typed === undefined && !mayType)) {
    const { comissaoManual, comissaoPercentual, comissaoValor } = stored ?? {};
    return { ...line, comissaoManual, comissaoPercentual, comissaoValor };
  }
  if (!mayType) throw forbidden("Você não pode definir a comissão de um item.", COMMISSION_RIGHT);
  if (typed !== undefined && !(typed >= 0 && typed <= 100))
    throw invalid("A comissão vai de 0 a 100%.", "comissaoPercentual");
  return { ...line, comissaoValor: 0 };
}

/** Converts a product line for storing. `stored` is the line that it replaces. */
export const productLine = (
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  stored?: PedidoProdutoJson,
): PedidoProdutoJson =>
  stepsOf("line", order).reduce(
    (result, complete) => complete(context, result, order),
    registerLine(context, order, line, stored),
  );

/** Days until the repurchase reminder: those of the line, else of the register. */
const daysOf = (
  { recompraDias }: PedidoProdutoJson | PedidoServicoJson,
  stored?: object,
  item?: ProdutoJson | ServicoJson,
): number => Number(recompraDias ?? (stored ? 0 : item?.recompraDias) ?? 0);

/**
 * Whoever picks and loads the goods goes by their name. So a description of one's own stands behind it, unless somebody has typed it
 * who may also name the goods themselves.
 */
export function describedAs(context: Context, typed = "", registered = "", before?: string): string {
  if (!typed.trim()) return registered;
  const isFree = !context.caller.user || context.can("estoque.produto.altera");
  const isSame =
    typed.toLowerCase().startsWith(registered.toLowerCase()) && !/^[\p{L}\d]/u.test(typed.slice(registered.length));
  const own = (isSame ? typed.slice(registered.length) : typed).replace(/^[\s,;:·–-]+/, "").trim();
  return isFree || typed === before || !own || (isSame && /^\(.*\)$/.test(own)) ? typed : `${registered} (${own})`;
}

/**
 * Whoever picks the goods goes by their sides. Only what has its price by the square metre is cut to them: more may be charged than they
 * come to, but not less.
 */
function sidesOf({ nome, un }: ProdutoJson, line: PedidoProdutoJson): PedidoProdutoJson {
  const { quantidade, pecas, comprimento, largura } = line;
  const area = un === "M2" ? multiply(multiply(comprimento, largura, 4), pecas || 1, 4) : 0;
  if (area > Number(quantidade ?? 0))
    throw invalid(
      `As medidas de "${nome}" dão ${quantityText(area, 4)} m², e a quantidade é ${quantityText(quantidade, 4)}.`,
      "product.quantidade",
    );
  return area ? { comprimento, largura, pecas } : { comprimento: undefined, largura: undefined, pecas: undefined };
}

/** The kitchen makes what a line says is in it: only kits can have more than their recipe, and its price with it. */
const ownParts = (product: ProdutoJson, parts: readonly ItemComposicaoJson[]): ItemComposicaoJson[] => {
  const known = new Set(product.composto ? product.composicao?.map(({ itemId }) => itemId) : []);
  return isKit(product) ? [...parts] : parts.filter(({ produtoId, itemId }) => known.has(produtoId || itemId));
};

/**
 * Contracts go on in the unit of their last month. Whoever picks the goods goes by it: a page that names another one would have a box go out for
 * a bottle's price.
 */
function contractUnit(context: Context, { origemId }: PedidoJson, line: PedidoProdutoJson): string | undefined {
  if (!line.contractLineId || !origemId) return undefined;
  const isBefore = ({ id, contractLineId, produtoId }: PedidoProdutoJson) =>
    (contractLineId || id) === line.contractLineId && produtoId === line.produtoId;
  return orders(context).find(origemId)?.produtos?.find(isBefore)?.un;
}

function registerLine(
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  stored?: PedidoProdutoJson,
): PedidoProdutoJson {
  demandLimits(PedidoProdutoSchema, line, stored);
  demandFewParts([line]);
  const goesOn = hasOwnTerms(order);
  const quantidade = quantityOf(line, stored);
  const base: PedidoProdutoJson = {
    ...line,
    pedidoId: order.id,
    ...writerOf(context, { ...line, quantidade }, stored),
    quantidade,
    vendedorId: line.vendedorId || order.vendedor?.id,
    vendedorNome: line.vendedorNome || order.vendedor?.nome,
    composicao: line.composicao?.map((part) => settledPart(context, part)),
    stockDecreaseApplied: stored?.stockDecreaseApplied,
    producaoEnviada: stored?.producaoEnviada,
    producaoQuantidade: stored?.producaoQuantidade,
    producaoMesa: stored?.producaoMesa,
    entregue: stored?.entregue,
    // Lent goods may have left stock earlier; all others leave with the sale.
    skipStockDecrease: goesOn(line) ? line.skipStockDecrease : !goesOn(stored ?? {}) && stored?.skipStockDecrease,
    numeroItem: stored?.numeroItem,
    quantidadeDevolvida: undefined,
  };
  if (!line.produtoId) {
    if (!stored && !salesSettings(context).permiteProdutoAvulso) {
      throw invalid(
        "Selecione um produto do cadastro na consulta. Lançar produto avulso (sem cadastro) está desligado em Configurações › Vendas.",
      );
    }
    if (!line.nome?.trim()) throw invalid("Informe o nome do item.", "product.nome");
    return { ...base, valorUnitarioOriginal: stored?.valorUnitarioOriginal ?? line.valorUnitario, custoUnitario: 0 };
  }
  const isSame =
    stored?.produtoId === line.produtoId && (stored.variationProductId ?? "") === (line.variationProductId ?? "");
  const product = context.records(ProdutoSchema).find(productIdOf(line));
  if (!product) {
    // The product was deleted since: keep the line as it was sold.
    if (isSame)
      return { ...base, valorUnitarioOriginal: stored.valorUnitarioOriginal, custoUnitario: stored.custoUnitario };
    throw invalid(
      `${line.nome?.trim() ? `"${line.nome.trim()}"` : "O produto"} não está mais no cadastro. Troque ou retire o item.`,
      "product.produtoId",
    );
  }
  const valorPartes = partsBeyond(context, order, product, line);
  const [plain, partsBefore] = isSame
    ? [Number(stored.valorUnitarioOriginal ?? 0), Number(stored.valorPartes ?? 0)]
    : [listPrice(context, order, product, line.tabelaPreco || undefined), 0];
  const original = round(plain + valorPartes - partsBefore, 4);
  // A price that nobody has typed rises with the parts.
  const isUntouched = Number(line.valorUnitario) === Number(isSame ? stored.valorUnitario : plain);
  const sent = Number(line.valorUnitario ?? 0);
  const typed = sent && isUntouched ? round(sent + valorPartes - partsBefore, 4) : sent;
  const isFree = Boolean(line.comodato);
  // A lent item that is now sold needs a price. An item given away in a quote stays free in the order.
  const isGift = isSame ? !stored.comodato : Boolean(line.precoManual);
  const price = isFree ? 0 : typed || (isGift ? 0 : original);
  const parts = base.composicao?.length
    ? ownParts(product, base.composicao)
    : isKit(product) && !isSame
      ? partsOf(product)
      : base.composicao;
  const composicao = parts && withAllInner(context, parts);
  if (!isSame) demandFewParts([{ composicao }]);
  const cost = costWithParts(context, product, composicao?.length ? composicao : usualParts(context, line));
  const days = daysOf(line, stored, isLent(line) ? undefined : (parentOf(context, product) ?? product));
  return {
    ...base,
    ...sidesOf(product, base),
    profundidade: undefined,
    // A variation says itself what it is one of.
    ...(line.variationProductId && !isSame && { produtoId: product.variation?.parentId || product.id }),
    recompraDias: days,
    // By which table it was priced. Only the document as a whole gets another one, with its prices.
    tabelaPreco: isSame ? stored.tabelaPreco : line.tabelaPreco || order.tabelaPreco,
    nome: describedAs(context, line.nome, product.nome, isSame ? stored.nome : undefined),
    un: (isSame && stored.un) || contractUnit(context, order, line) || product.un,
    codigo: (isSame && stored.codigo) || ownCode(product),
    ncm: product.ncm,
    codigoAnp: product.codigoAnp,
    codigoAnpDescricao: product.codigoAnpDescricao,
    classeTerapeutica: product.classeTerapeutica,
    tipoReceituario: product.tipoReceituario,
    imagemUrl: product.primaryMedia?.url || (isSame ? stored.imagemUrl : undefined),
    pesoUnitario: product.pesoBruto,
    composto: product.composto,
    valorPartes,
    composicao,
    partesDoCadastro: hasUsualParts(context, line, composicao ?? [], isSame ? stored : undefined),
    valorUnitario: price,
    valorUnitarioOriginal: original,
    precoManual: !isFree && price !== original && !(isSame && isUntouched && !stored.precoManual),
    diferencaValorVenda: isFree ? 0 : round(price - original),
    valorReposicao: isLent(line) ? Number(line.valorReposicao || replacementValue(original, cost)) : 0,
    custoUnitario: cost,
    valorCompra: product.precoUltimaCompra,
    lucroBrutoUnitario: isFree ? 0 : round(price - cost),
    recompraEm: days > 0 ? (isSame && stored.recompraDias === days && stored.recompraEm) || later(days) : undefined,
  };
}

/**
 * Price and share of a service under a benefit agreement; a professional may have own terms. 0 means free. They hold in
 * authorizations alone, which say for whom: any other sale could name an agreement to get its prices.
 */
function agreedTerms(
  context: Context,
  { partnership, tipo }: PedidoJson,
  serviceId: string | undefined,
): { amount: number; commission: number } | undefined {
  const { partnershipId, professionalId } = partnership ?? {};
  if (!partnershipId || !serviceId || tipo !== "TIPO_AUTHORIZATION") return undefined;
  const professional = professionalId
    ? context.records(PartnershipProfessionalSchema).first({ match: { partnershipId, personId: professionalId } })
    : undefined;
  const own = professional?.prices?.find((price) => price.serviceId === serviceId);
  const agreed = context.records(PartnershipServiceSchema).first({ match: { partnershipId, serviceId } });
  if (!agreed && own?.amount === undefined) return undefined;
  return {
    amount: Number(own?.amount ?? agreed?.amount ?? 0),
    commission: Number(own?.commission ?? agreed?.commission ?? 0),
  };
}

/** Updates services to the terms of agreement and professional. Typed and paid prices stay; the share always follows the professional. */
export function withAgreedTerms(context: Context, order: PedidoJson, before: PedidoJson): PedidoJson {
  const [now, was] = [order.partnership ?? {}, before.partnership ?? {}];
  const isSame = (name: "partnershipId" | "professionalId") => (now[name] ?? "") === (was[name] ?? "");
  if (isSame("partnershipId") && isSame("professionalId")) return order;
  const servicos = order.servicos?.map((line) => {
    const former = agreedTerms(context, before, line.servicoId);
    const agreed = agreedTerms(context, order, line.servicoId);
    if (!former && !agreed) return line;
    if (!agreed && now.partnershipId)
      throw invalid(
        `${now.partnershipName || "O convênio"} não atende "${line.servicoNome}". Retire o serviço antes de trocar o convênio.`,
        "pedido.partnership",
      );
    const service = context.records(ServicoSchema).find(line.servicoId ?? "");
    if (order.situacao === "FECHADO" && isSame("partnershipId")) {
      const share = Math.min(toCents(agreed?.commission), toCents(line.valorUnitario));
      return { ...line, repasseValor: fromCents(Math.round(share * Number(line.quantidade ?? 1))) };
    }
    const original = agreed?.amount ?? Number(service?.valorUnitario ?? line.valorUnitarioOriginal ?? 0);
    const repasseValor = fromCents(Math.round(toCents(agreed?.commission) * Number(line.quantidade ?? 1)));
    const valorUnitario = line.precoManual ? line.valorUnitario : original;
    return {
      ...line,
      repasseValor,
      valorUnitario,
      valorUnitarioOriginal: original,
      precoManual: valorUnitario !== original,
    };
  });
  return { ...order, servicos };
}

export function serviceLine(
  context: Context,
  order: PedidoJson,
  line: PedidoServicoJson,
  stored?: PedidoServicoJson,
): PedidoServicoJson {
  demandLimits(PedidoServicoSchema, line, stored);
  demandFewParts([line]);
  const service = line.servicoId ? context.records(ServicoSchema).find(line.servicoId) : undefined;
  const isSame = Boolean(stored) && stored!.servicoId === line.servicoId;
  if (!line.servicoNome?.trim() && !service) throw invalid("Informe o serviço.", "service.servicoNome");
  const agreed = isSame ? undefined : agreedTerms(context, order, line.servicoId);
  const plain = isSame
    ? Number(stored!.valorUnitarioOriginal ?? 0)
    : Number(agreed?.amount ?? service?.valorUnitario ?? line.valorUnitario ?? 0);
  const partsBefore = isSame ? Number(stored!.valorPartes ?? 0) : 0;
  const hasSameParts = isSame && partsKey(line.composicao ?? []) === partsKey(stored!.composicao ?? []);
  // A service that is in no register costs what was typed, but hardly less than the goods that leave the stock with it.
  const valorPartes = hasSameParts ? partsBefore : partsBeyondService(context, order, line, plain - partsBefore);
  const more = valorPartes - partsBefore;
  const original = round(plain + more, 4);
  const sent = Number(line.valorUnitario ?? 0);
  // A price that nobody has typed rises with the parts.
  const isUntouched = isSame ? sent === Number(stored!.valorUnitario) : Boolean(service) && sent === plain;
  const price = (sent && isUntouched ? round(sent + more, 4) : sent) || (isSame || line.precoManual ? 0 : original);
  const days = daysOf(line, stored, service);
  const quantidade = quantityOf(line, stored);
  // The share for one unit, times the quantity.
  const share = isSame
    ? toCents(stored!.repasseValor) / Number(stored!.quantidade || 1)
    : agreed && toCents(agreed.commission);
  const parts = line.composicao?.length || isSame || !service?.composto ? line.composicao : partsOfService(service);
  const composicao =
    parts &&
    withAllInner(
      context,
      parts.map((part) => settledPart(context, part)),
    );
  const sold = { isService: true, produtoId: line.servicoId };
  return {
    ...line,
    pedidoId: order.id,
    ...writerOf(context, { ...line, quantidade }, stored),
    servicoNome: line.servicoNome || service?.nome,
    un: line.un || service?.un || "UN",
    codigo: line.codigo || service?.codigo,
    quantidade,
    // What goes on to a professional is agreed with him, and not typed.
    repasseValor: fromCents(Math.round((share ?? 0) * Number(quantidade))),
    composto: service ? service.composto : line.composto,
    valorPartes,
    composicao,
    partesDoCadastro: hasUsualParts(context, sold, composicao ?? [], isSame ? stored : undefined),
    valorUnitario: price,
    valorUnitarioOriginal: original,
    precoManual: price !== original,
    numeroItem: stored?.numeroItem,
    recompraDias: days,
    recompraEm: days > 0 ? (isSame && stored!.recompraDias === days && stored!.recompraEm) || later(days) : undefined,
  };
}

/** Numbers the lines from 1. */
export const numbered = <Line extends { numeroItem?: number }>(lines: readonly Line[]): Line[] =>
  lines.map((line, index) => (line.numeroItem === index + 1 ? line : { ...line, numeroItem: index + 1 }));
