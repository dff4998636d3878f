/** Carts of visitors: the browser names the items, and the server calculates the prices. */
import type { EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import { TransactionSchema, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import type { CartJson, CartLineJson } from "#schema/ecommerce/store_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { toCents } from "../../../src/core/money/money.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { pick } from "../../core/pick.ts";
import { withDiscounts, withoutShares } from "../orders/shared/discounts.ts";
import { numbered, productLine, serviceLine } from "../orders/shared/lines.ts";
import { changeOrder, orders, settled } from "../orders/shared/orders.ts";
import { hangingCharges } from "../pos/shared/charging.ts";
import { mayBePaid } from "../pos/shared/openCharges.ts";
import { priceOfProduct, priceOfService, readItem, storeTables, type Price } from "./catalogue.ts";
import { partsInStock } from "../stock/shared/kits.ts";
import { freeOf } from "../stock/shared/sellable.ts";
import { delivers, shippingOptions } from "./shipping.ts";
import { isAsked } from "./visits.ts";

export const FROM_STORE = "loja";
const MOST_LINES = 100;
const MOST_PIECES = 10_000;

type Line = PedidoProdutoJson | PedidoServicoJson;

export const gone = () => notFound("Este carrinho não existe mais.");

/** Finds a cart of this store; others are treated as missing. */
export function cartOf(context: Context, store: EcommerceJson, id = ""): PedidoJson {
  const cart = id ? orders(context).find(id) : undefined;
  if (!cart || cart.tipo !== "cart" || cart.origem !== FROM_STORE || cart.origemId !== store.id) throw gone();
  return cart;
}

/** Refuses changes of a cart that was paid, or may have been. */
function demandUnpaid(context: Context, { id }: PedidoJson): void {
  const open = context
    .records(TransactionSchema)
    .list({ match: { originId: id, status: "TRANSACTION_STATUS_PENDING" } });
  if (open.some(({ paid, timeout }) => paid || timeout)) {
    throw new Refusal(
      409,
      "PAGAMENTO_EM_ANALISE",
      "Um pagamento deste carrinho está sendo confirmado. Aguarde alguns instantes.",
    );
  }
}

/** The line at today's price. Without one it leaves the cart, as it can't be put into it either. */
const atPrice = <L extends Line>(line: L, { price, original }: Price): L[] => {
  if (!toCents(price)) return [];
  const isSame = price === line.valorUnitario && original === line.valorUnitarioOriginal;
  return [isSame ? line : { ...line, valorUnitario: price, valorUnitarioOriginal: original }];
};

/** Updates the lines to today's prices. What is no longer sold in the store is removed. */
function withPrices(context: Context, store: EcommerceJson, cart: PedidoJson): PedidoJson {
  const tables = storeTables(context);
  const isSold = (type: "product" | "service", id = "") =>
    readItem(context, store, type, id, { tables, isListed: true }) !== undefined;
  const produtos = (cart.produtos ?? []).flatMap((line) => {
    const product = context.records(ProdutoSchema).find(productIdOf(line));
    // A size may have been taken off alone.
    return product && product.situacao !== "INATIVO" && isSold("product", line.produtoId)
      ? atPrice(line, priceOfProduct(context, tables, product))
      : [];
  });
  const servicos = (cart.servicos ?? []).flatMap((line) => {
    const service = context.records(ServicoSchema).find(line.servicoId!);
    return service && isSold("service", line.servicoId) ? atPrice(line, priceOfService(service)) : [];
  });
  return { ...cart, produtos: numbered(produtos), servicos: numbered(servicos) };
}

/** Updates the price of the chosen delivery. If it is no longer offered, the choice is cleared. */
export function withFreight(store: EcommerceJson, cart: PedidoJson): PedidoJson {
  const { delivery } = cart;
  if (!delivery?.deliveryZoneId) return { ...cart, valorFrete: 0 };
  const option = delivers(store)
    ? shippingOptions(store, cart, delivery.address?.zipCode ?? "").find(({ id }) => id === delivery.deliveryZoneId)
    : undefined;
  if (!option)
    return {
      ...cart,
      valorFrete: 0,
      delivery: {
        ...delivery,
        deliveryZoneId: "",
        deliveryZoneName: "",
        shippingFee: 0,
        estimatedDays: 0,
        carrierService: "",
      },
    };
  return {
    ...cart,
    valorFrete: option.fee,
    delivery: { ...delivery, shippingFee: option.fee, estimatedDays: option.days },
  };
}

/** Text of the values that a buyer would notice, for comparing two versions. */
function noticed(cart: PedidoJson): string {
  const {
    valorTotal,
    produtos = [],
    servicos = [],
    cupomCodigo,
    delivery,
    pessoa,
  } = readMessage(PedidoSchema, cart) as PedidoJson;
  return JSON.stringify([
    valorTotal,
    [...produtos, ...servicos].map((line) => [
      line.id,
      line.quantidade,
      line.valorUnitario,
      line.valorUnitarioOriginal,
      line.descontoValor,
    ]),
    cupomCodigo,
    delivery,
    pessoa,
  ]);
}

/** Refuses fractions of products that cannot be divided. */
function demandWhole(context: Context, count: number, productId = ""): void {
  if (Number.isInteger(count) || context.records(ProdutoSchema).find(productId)?.isFracionavel) return;
  throw invalid("Este item é vendido inteiro. Informe uma quantidade sem casas decimais.", "quantity");
}

/** Checks the quantities of changed lines at every change of a cart. Unchanged ones are left alone, so that old carts can still be bought. */
function demandPieces(context: Context, next: PedidoJson, before: PedidoJson): void {
  const was = new Map(
    [...(before.produtos ?? []), ...(before.servicos ?? [])].map((line) => [line.id, line.quantidade]),
  );
  for (const line of next.produtos ?? [])
    if (was.get(line.id) !== line.quantidade) demandWhole(context, Number(line.quantidade), line.produtoId);
  for (const line of next.servicos ?? [])
    if (was.get(line.id) !== line.quantidade) demandWhole(context, Number(line.quantidade));
}

/** Changes a cart, and recalculates prices, discounts and freight. An unchanged result is not stored. */
export function changeCart(
  context: Context,
  store: EcommerceJson,
  id: string,
  change: (cart: PedidoJson) => PedidoJson = (cart) => cart,
): PedidoJson {
  return changeOrder(
    context,
    id,
    (stored) => {
      if (stored.situacao !== "PENDENTE") throw gone();
      const changed = change(withoutShares(stored));
      demandPieces(context, changed, stored);
      const priced = withPrices(context, store, changed);
      const discounted = settled(context, withDiscounts(context, priced, stored));
      const next = settled(context, withFreight(store, discounted));
      if (noticed(next) === noticed(stored)) return stored;
      demandUnpaid(context, stored);
      return next;
    },
    { right: null },
  );
}

/** Whether there is an open Pix code or boleto for the cart, which may be being paid. */
export const isPromised = (context: Context, id = ""): boolean =>
  context
    .records(TransactionSchema)
    .list({ match: { originId: id, status: "TRANSACTION_STATUS_PENDING" } })
    .some(mayBePaid);

/** Whether the buyer has done his part: he may be paying, or has to open the link that confirms his order. */
export const isAgreed = (context: Context, id = ""): boolean => isPromised(context, id) || isAsked(context, id);

/** The cart with today's prices for viewing, unless its buyer has agreed to those that it has. */
export const lookAtCart = (context: Context, store: EcommerceJson, cart: PedidoJson): PedidoJson =>
  cart.situacao !== "PENDENTE" || isAgreed(context, cart.id) ? cart : changeCart(context, store, cart.id!);

// --- Stock

/** Whether its buyer has signed in, and bought before: anybody may register. Others are guests. */
export const isCustomers = (context: Context, { pessoa }: PedidoJson): boolean =>
  Boolean(pessoa?.identificado) &&
  orders(context).exists({ match: { "pessoa.id": pessoa!.id, situacao: "FECHADO", tipo: ["ped", "os"] } });

/** A boleto waits for days, and costs nothing: one of a guest keeps no more pieces in all, or a single one could empty the store. */
const MOST_KEPT = 5;

/**
 * So often guests have kept as much in vain lately for each piece that somebody has bought, as many forget their boleto. Beyond that they keep less:
 * with codes that he never pays, a rival could empty the store.
 */
const IN_VAIN = 3;
const HOUR = 3_600_000;
const LATELY = { PIX: HOUR, BOLETO: 30 * 24 * HOUR };
/** More ended codes are a script's, which may hide among them those by which it keeps goods. */
const MOST_ENDED = 300;

const UNPAID: TransactionJson["status"][] = [
  "TRANSACTION_STATUS_PENDING",
  "TRANSACTION_STATUS_EXPIRED",
  "TRANSACTION_STATUS_CANCELED",
];

/** The codes or boletos of late that were paid, or that ended without a payment. */
function chargesLately(context: Context, paymentType: keyof typeof LATELY, isPaid: boolean): TransactionJson[] {
  const now = Date.now();
  return context.records(TransactionSchema).list({
    match: { paymentType, status: isPaid ? "TRANSACTION_STATUS_AUTHORIZED" : UNPAID },
    conditions: [
      { fieldName: "createdAt", operator: "GTE", value: new Date(now - LATELY[paymentType]).toISOString() },
      ...(isPaid ? [] : [{ fieldName: "expiration", operator: "LT", value: new Date(now).toISOString() } as const]),
    ],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: MOST_ENDED,
  });
}

const isCart = (order?: PedidoJson): order is PedidoJson => order?.tipo === "cart";

type Kept = Map<string, number>;

/** What the goods of these carts need of the stock, up to so many pieces of each cart. */
function neededFor(context: Context, carts: readonly PedidoJson[], most = Infinity): Kept {
  const needed: Kept = new Map();
  for (const { produtos = [] } of carts) {
    let left = most;
    for (const line of produtos) {
      const product = left > 0 ? context.records(ProdutoSchema).find(productIdOf(line)) : undefined;
      for (const part of product ? partsInStock(context, product, Number(line.quantidade ?? 0)) : []) {
        const quantity = Math.min(part.quantidade, left);
        left -= quantity;
        needed.set(part.produtoId, (needed.get(part.produtoId) ?? 0) + quantity);
      }
    }
  }
  return needed;
}

/** What guests keep who have a code or a boleto, and have paid nothing yet. */
function keptByGuests(context: Context, carts: readonly PedidoJson[], paymentType: keyof typeof LATELY): Kept {
  const most = paymentType === "BOLETO" ? MOST_KEPT : Infinity;
  const kept = neededFor(context, carts, most);
  if (!kept.size) return kept;
  const [ended, paid] = [chargesLately(context, paymentType, false), chargesLately(context, paymentType, true)];
  if (ended.length === MOST_ENDED && paid.length * IN_VAIN < MOST_ENDED) return new Map();
  const salesOf = (charges: readonly TransactionJson[]) =>
    charges.flatMap(({ originId = "" }) => orders(context).find(originId) ?? []);
  const inVain = neededFor(context, salesOf(ended).filter(isCart), most);
  const bought = neededFor(context, salesOf(paid), most);
  const fewer = (id: string) => Math.floor((inVain.get(id) ?? 0) / IN_VAIN) - (bought.get(id) ?? 0);
  return new Map(Array.from(kept, ([id, quantity]) => [id, Math.max(0, quantity - Math.max(0, fewer(id)))]));
}

/**
 * Quantities reserved by other carts: paid ones that are not booked yet, and those with an open Pix code or boleto. Open card forms reserve
 * nothing, since the stock is checked right before charging.
 */
function heldByOthers(context: Context, ownId = ""): Kept {
  const now = new Date().toISOString();
  const promised = context
    .records(TransactionSchema)
    .list({ match: { status: "TRANSACTION_STATUS_PENDING", paymentType: ["PIX", "BOLETO"] } })
    .filter(({ expiration }) => !expiration || expiration > now);
  const hanging = hangingCharges(context.store).filter(({ orgId }) => orgId === context.orgId);
  const paying = new Set([...promised.filter(({ paid }) => paid), ...hanging].map(({ originId }) => originId));
  const coded = new Set(promised.filter(({ paymentType }) => paymentType === "PIX").map(({ originId }) => originId));
  const carts = [...new Set([...promised, ...hanging].map((charge) => charge.originId ?? ""))].flatMap((originId) => {
    const cart = originId !== ownId ? orders(context).find(originId) : undefined;
    return cart?.tipo === "cart" ? cart : [];
  });
  const {
    sure = [],
    code = [],
    boleto = [],
  } = Object.groupBy(carts, (cart) =>
    paying.has(cart.id) || isCustomers(context, cart) ? "sure" : coded.has(cart.id) ? "code" : "boleto",
  );
  const held = neededFor(context, sure);
  for (const kept of [keptByGuests(context, code, "PIX"), keptByGuests(context, boleto, "BOLETO")])
    for (const [id, quantity] of kept) held.set(id, (held.get(id) ?? 0) + quantity);
  return held;
}

/** The reservation may end at any moment, so say so. */
const HELD = "Outra pessoa está pagando a última unidade agora.";

/** Missing quantities of a cart, by line. */
export function shortages(
  context: Context,
  { allowOutOfStockOrders }: EcommerceJson,
  { id, produtos = [] }: PedidoJson,
): Map<string, string> {
  const short = new Map<string, string>();
  if (allowOutOfStockOrders) return short;
  const taken = new Map<string, number>();
  const held = heldByOthers(context, id);
  for (const line of produtos) {
    const product = context.records(ProdutoSchema).find(productIdOf(line));
    if (!product) continue;
    const parts = partsInStock(context, product, Number(line.quantidade ?? 0));
    let [left, isHeld] = [Infinity, true];
    for (const { produtoId, quantidade } of parts) {
      const there = freeOf(context, produtoId) - (taken.get(produtoId) ?? 0);
      const free = there - (held.get(produtoId) ?? 0);
      isHeld &&= there >= quantidade;
      if (free < quantidade)
        left = Math.min(left, Math.max(0, Math.floor((free * Number(line.quantidade)) / quantidade)));
      taken.set(produtoId, (taken.get(produtoId) ?? 0) + quantidade);
    }
    if (left !== Infinity)
      short.set(line.id!, left ? `Só ${left === 1 ? "resta 1" : `restam ${left}`}.` : isHeld ? HELD : "Esgotado.");
  }
  return short;
}

/** Message for the buyer on the first missing item. */
export function shortageText({ produtos = [] }: PedidoJson, short: Map<string, string>): string {
  const line = produtos.find(({ id }) => short.has(id!));
  const reason = line && short.get(line.id!)!;
  return reason
    ? `${line.nome}: ${reason.toLowerCase()} ${reason === HELD ? "Tente de novo em instantes." : "Volte ao carrinho para ajustar."}`
    : "";
}

export function demandStock(context: Context, store: EcommerceJson, cart: PedidoJson): void {
  const text = shortageText(cart, shortages(context, store, cart));
  if (text) throw new Refusal(409, "ESTOQUE_INSUFICIENTE", text);
}

// --- Lines

export interface Wanted {
  itemId: string;
  itemType: string;
  quantity: number;
  variationProductId?: string;
}

const cleanQuantity = (quantity: unknown): number => {
  const count = Number(quantity);
  if (!(count > 0) || count > MOST_PIECES) throw invalid("Informe uma quantidade maior que zero.", "quantity");
  return count;
};

/** Adds an item to the cart, of which as many have to be there: see `demandStock`. Each size and colour has a line of its own. */
export function withUnchecked(
  context: Context,
  store: EcommerceJson,
  cart: PedidoJson,
  { itemId, itemType, quantity, variationProductId = "" }: Wanted,
): PedidoJson {
  const count = cleanQuantity(quantity);
  const isService = itemType === "service";
  const item = readItem(context, store, isService ? "service" : "product", itemId);
  if (!item) throw notFound("Este item não está mais à venda.");
  const variation = item.variations?.find(({ productId }) => productId === variationProductId);
  if (item.variations?.length && !variation) throw invalid("Escolha uma opção antes de comprar.", "variationProductId");
  if (!(variation ?? item).available) throw new Refusal(409, "ESTOQUE_INSUFICIENTE", `${item.nome} está esgotado.`);
  if ((cart.produtos?.length ?? 0) + (cart.servicos?.length ?? 0) >= MOST_LINES)
    throw invalid(`Um carrinho tem até ${MOST_LINES} itens diferentes.`);
  if (isService) {
    const known = cart.servicos?.find(({ servicoId }) => servicoId === itemId);
    if (known)
      return {
        ...cart,
        servicos: cart.servicos!.map((line) =>
          line === known ? { ...line, quantidade: Number(line.quantidade) + count } : line,
        ),
      };
    const line = serviceLine(context, cart, { id: newId(), servicoId: itemId, quantidade: count });
    return { ...cart, servicos: [...(cart.servicos ?? []), line] };
  }
  const known = cart.produtos?.find(
    (line) => line.produtoId === itemId && (line.variationProductId ?? "") === (variation?.productId ?? ""),
  );
  const produtos = known
    ? cart.produtos!.map((line) => (line === known ? { ...line, quantidade: Number(line.quantidade) + count } : line))
    : [
        ...(cart.produtos ?? []),
        productLine(context, cart, {
          id: newId(),
          produtoId: itemId,
          variationProductId: variation?.productId,
          quantidade: count,
          color: variation?.color,
          size: variation?.size,
          nome: variation ? `${item.nome} ${variation.displayName}`.slice(0, 300) : item.nome,
          imagemUrl: item.primaryMedia?.url,
        }),
      ];
  return { ...cart, produtos };
}

/** Adds an item of which as many are there. */
export function withItem(context: Context, store: EcommerceJson, cart: PedidoJson, wanted: Wanted): PedidoJson {
  const next = withUnchecked(context, store, cart, wanted);
  const line = next.produtos?.find((one) => !cart.produtos?.includes(one));
  const short = line && shortages(context, store, next).get(line.id!);
  if (short) throw new Refusal(409, "ESTOQUE_INSUFICIENTE", `${line.nome}: ${short.toLowerCase()}`);
  return next;
}

/** Whether the id is that of the line, or of its product. */
const isLine = (line: Line, itemId: string): boolean =>
  line.id === itemId ||
  ("variationProductId" in line && line.variationProductId === itemId) ||
  ("produtoId" in line && line.produtoId === itemId) ||
  ("servicoId" in line && line.servicoId === itemId);

function changeLine(
  cart: PedidoJson,
  { itemId, itemType }: Pick<Wanted, "itemId" | "itemType">,
  quantityOf: (line: Line) => number,
): PedidoJson {
  const lines: readonly Line[] = (itemType === "service" ? cart.servicos : cart.produtos) ?? [];
  const line = lines.find(({ id }) => id === itemId) ?? lines.find((one) => isLine(one, itemId));
  // The line was removed already.
  if (!line) return cart;
  const quantidade = quantityOf(line);
  const next =
    quantidade > 0
      ? lines.map((one) => (one === line ? { ...one, quantidade } : one))
      : lines.filter((one) => one !== line);
  return itemType === "service"
    ? { ...cart, servicos: next as PedidoServicoJson[] }
    : { ...cart, produtos: next as PedidoProdutoJson[] };
}

export const withoutItem = (
  cart: PedidoJson,
  wanted: Pick<Wanted, "itemId" | "itemType">,
  removeAll: boolean,
): PedidoJson => changeLine(cart, wanted, ({ quantidade }) => (removeAll ? 0 : Number(quantidade) - 1));

export function withQuantity(
  context: Context,
  store: EcommerceJson,
  cart: PedidoJson,
  { quantity, ...wanted }: Wanted,
): PedidoJson {
  const count = cleanQuantity(quantity);
  const next = changeLine(cart, wanted, () => count);
  const line = next.produtos?.find((one) => isLine(one, wanted.itemId));
  const was = cart.produtos?.find((one) => isLine(one, wanted.itemId));
  // Reducing a quantity is always allowed, even if there is not enough of it.
  const short = line && count > Number(was?.quantidade) ? shortages(context, store, next).get(line.id!) : undefined;
  if (short) throw new Refusal(409, "ESTOQUE_INSUFICIENTE", short);
  return next;
}

// --- Public data of a cart

export function publicLines(
  order: PedidoJson,
  short = new Map<string, string>(),
): Pick<CartJson, "produtos" | "servicos"> {
  const produtos = (order.produtos ?? []).map(
    ({
      id,
      produtoId,
      variationProductId,
      nome,
      codigo,
      quantidade,
      valorUnitario,
      valorUnitarioOriginal,
      valorSubtotal,
      descontoValor,
      valorTotal,
      color,
      size,
      imagemUrl,
    }): CartLineJson => ({
      id,
      produtoId,
      variationProductId,
      nome,
      codigo,
      quantidade,
      valorUnitario,
      valorUnitarioOriginal,
      valorSubtotal,
      descontoValor,
      valorTotal,
      color,
      size,
      imageUrl: imagemUrl,
      warning: short.get(id!),
    }),
  );
  const servicos = (order.servicos ?? []).map(
    ({
      id,
      servicoId,
      servicoNome,
      codigo,
      quantidade,
      valorUnitario,
      valorUnitarioOriginal,
      subtotal,
      descontoValor,
      total,
    }): CartLineJson => ({
      id,
      servicoId,
      nome: servicoNome,
      codigo,
      quantidade,
      valorUnitario,
      valorUnitarioOriginal,
      valorSubtotal: subtotal,
      descontoValor,
      valorTotal: total,
    }),
  );
  return { produtos, servicos };
}

export function publicCart(context: Context, store: EcommerceJson, cart: PedidoJson): CartJson {
  // For a closed cart answer only its state.
  if (cart.situacao !== "PENDENTE") return pick(cart, ["id", "situacao"]);
  return {
    ...pick(cart, [
      "id",
      "numero",
      "situacao",
      "descontoValor",
      "valorSubtotal",
      "valorFrete",
      "valorTotal",
      "cupomCodigo",
      "revisao",
    ]),
    ...publicLines(cart, shortages(context, store, cart)),
  };
}

export const isBelowLeast = ({ checkout }: EcommerceJson, { valorSubtotal }: PedidoJson): boolean =>
  toCents(valorSubtotal) < toCents(checkout?.minimumOrder);
