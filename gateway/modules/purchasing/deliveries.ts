/**
 * Goods arrive with a receipt of their order and with the supplier's note, in any order, but enter stock once: the second adds only what the
 * first has not. They are matched by the note's access key, or by its number and the supplier's document.
 */
import type {
  PurchaseOrderJson,
  ReceiptItemJson,
  ReceiptJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type BatchInfoJson } from "#schema/produto/produto_pb.js";
import { quantityText, unitPriceText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { round, sum } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import {
  AWAITED,
  exactQuantity,
  noteNumber,
  openQuantity,
  stockedAs,
  withTotals,
} from "../../../src/modules/purchasing/shared/orderRules.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { newId } from "../../core/records.ts";
import { stockLines } from "../nfe/shared/acceptance.ts";
import { notes } from "../nfe/shared/notes.ts";
import { costsOf, followDeliveries } from "../nfe/shared/stock.ts";
import { inParts } from "../stock/shared/kits.ts";
import { returnEntered } from "../stock/shared/returnEntered.ts";
import { moveStock, recostStock, type StockDocument, type StockLine } from "../stock/shared/moveStock.ts";
import { changePurchaseOrder, orderLabel, purchaseOrders } from "./shared/orders.ts";

const RECEIVED = "PURCHASE_ORDER_STATUS_RECEIVED";

/** Index of orders by the note of their receipts. */
const KIND = "gateway.Delivery";

/** Use the supplier's current document, which may have been added after the order. */
const taxIdOf = (context: Context, { vendorTaxId, vendorId = "" }: PurchaseOrderJson) =>
  onlyCpfCnpj(vendorTaxId || context.records(PersonSchema).find(vendorId)?.cpfCnpj);

const ofNumber = (number: number) => (number ? `nota ${number}` : "");

/** Key by which receipts of the same note are found. */
export const keyOfReceipt = (context: Context, order: PurchaseOrderJson, { invoiceKey, invoiceNumber }: ReceiptJson) =>
  cleanKey(invoiceKey) ||
  (noteNumber(invoiceNumber) ? `${taxIdOf(context, order) || order.vendorName} ${noteNumber(invoiceNumber)}` : "");

export interface Arrival {
  order: PurchaseOrderJson;
  receipt: ReceiptJson;
}

/** Whether a receipt belongs to the note. If the supplier is not certain, number and goods can only suggest it. */
function isReceiptOf(
  context: Context,
  { id, chave = "", numero = 0, pessoa = {}, produtos = [] }: NfeJson,
  { order, receipt }: Arrival,
): boolean | "perhaps" {
  if (receipt.nfeId && receipt.nfeId === id) return true;
  const key = cleanKey(receipt.invoiceKey);
  if (key && chave) return key === chave;
  if (!Number(numero) || noteNumber(receipt.invoiceNumber) !== Number(numero)) return false;
  const taxId = taxIdOf(context, order);
  if (taxId) return taxId === onlyCpfCnpj(pessoa.cpfCnpj);
  const goods = new Set(produtos.map(productIdOf));
  if (!receipt.items?.some((line) => goods.has(receivedAs(order, line)))) return false;
  const [ordered, sent] = [fold(order.vendorName ?? ""), fold(pessoa.nome ?? "")];
  const isNamed = Boolean(ordered && sent) && (sent.startsWith(ordered) || ordered.startsWith(sent));
  return (order.vendorId && order.vendorId === pessoa.id) || isNamed || "perhaps";
}

/** Receipts of a note, the oldest first. Uncertain ones count only if a user has confirmed them. */
function arrivalsOf(context: Context, note: NfeJson, isSame?: boolean): Arrival[] {
  const { store, orgId } = context;
  const byTaxId =
    Number(note.numero) && note.pessoa?.cpfCnpj ? `${onlyCpfCnpj(note.pessoa.cpfCnpj)} ${note.numero}` : "";
  const keys = [note.chave ?? "", byTaxId, ofNumber(Number(note.numero ?? 0))].filter(Boolean);
  const ids = new Set(keys.flatMap((key) => (store.get(KIND, orgId, key)?.data.orders ?? []) as string[]));
  const arrivals = [...ids]
    .flatMap((id) => purchaseOrders(context).find(id) ?? [])
    .flatMap((order) =>
      (order.receipts ?? []).map((receipt) => ({
        arrival: { order, receipt },
        fits: isReceiptOf(context, note, { order, receipt }),
      })),
    );
  const doubtful = arrivals.filter(({ fits }) => fits === "perhaps");
  if (doubtful.length && isSame === undefined) {
    const numbers = [...new Set(doubtful.map(({ arrival }) => arrival.order.number))].join(", ");
    throw new Refusal(409, "MESMA_ENTREGA", `Estas mercadorias já entraram pelo pedido de compra ${numbers}?`);
  }
  return arrivals
    .flatMap(({ arrival, fits }) => (fits === true || (fits && isSame) ? arrival : []))
    .toSorted((a, b) => a.receipt.createdAt!.localeCompare(b.receipt.createdAt!));
}

function remember(
  { store, orgId }: Context,
  order: PurchaseOrderJson,
  { invoiceKey, invoiceNumber }: ReceiptJson,
): void {
  for (const key of [cleanKey(invoiceKey), ofNumber(noteNumber(invoiceNumber))].filter(Boolean)) {
    const known = (store.get(KIND, orgId, key)?.data.orders ?? []) as string[];
    store.put(KIND, orgId, { id: key, data: { orders: [...new Set([...known, order.id!])] } });
  }
}

/** The accepted note of a receipt. `orPerhaps` includes one that a user may have confirmed as the same delivery. */
function acceptedNote(
  context: Context,
  order: PurchaseOrderJson,
  receipt: ReceiptJson,
  orPerhaps = false,
): NfeJson | undefined {
  const chave = cleanKey(receipt.invoiceKey);
  const numero = noteNumber(receipt.invoiceNumber);
  const match = chave ? { chave } : numero ? { numero } : undefined;
  const found = match
    ? notes(context).list({ match: { tipo: "nfeentrada", situacao: "ACEITA", ...match }, limit: 0 })
    : [];
  return found.find((note) => {
    const fits = isReceiptOf(context, note, { order, receipt });
    return fits === true || (orPerhaps && fits);
  });
}

const documentOf = ({ id = "", number, vendorId, vendorName }: PurchaseOrderJson): StockDocument => ({
  origem: "COMPRA",
  origemId: id,
  origemNumero: String(number),
  referencia: orderLabel({ number }),
  pessoaId: vendorId,
  pessoaNome: vendorName,
});

const itemOf = ({ items = [] }: PurchaseOrderJson, { itemId }: ReceiptItemJson) =>
  items.find(({ id }) => id === itemId)!;
const receivedAs = (order: PurchaseOrderJson, line: ReceiptItemJson) =>
  itemOf(order, line).variationProductId || line.productId!;

/** Quantities by product, from which others are subtracted. */
class Amounts extends Map<string, number> {
  add(id: string, quantity: number): void {
    this.set(id, exactQuantity((this.get(id) ?? 0) + quantity));
  }

  /** Subtracts up to the available quantity; answers how much it was. */
  take(id: string, quantity: number): number {
    const taken = Math.max(0, Math.min(this.get(id) ?? 0, quantity));
    this.add(id, -taken);
    return taken;
  }
}

/**
 * Takes goods from other variations of the product: people count sizes and colours, while many suppliers write one line for all. Answers which, and
 * how much of each.
 */
function takeVariations(context: Context, amounts: Amounts, id: string, quantity: number): [string, number][] {
  const parentOf = (one: string) => context.records(ProdutoSchema).find(one)?.variation?.parentId;
  const parentId = quantity > 0 && parentOf(id);
  if (!parentId) return [];
  let left = quantity;
  return [...amounts.keys()].flatMap((other): [string, number][] => {
    const taken = parentOf(other) === parentId ? amounts.take(other, left) : 0;
    left = exactQuantity(left - taken);
    return taken ? [[other, taken]] : [];
  });
}

const inWords = (context: Context, id: string, quantity: number) => {
  const { nome, un } = context.records(ProdutoSchema).find(id) ?? {};
  return `${nome ?? "Produto excluído"}: ${quantityText(quantity)} ${un ?? ""}`.trim();
};

/** Stock entries of a receipt. Their cost is the order's price, unless a note has the real one. */
const linesOf = (
  order: PurchaseOrderJson,
  { id, items = [] }: ReceiptJson,
  costs?: ReadonlyMap<string, number>,
): StockLine[] => {
  // Spread the order's freight, charges and discount over the goods.
  const { subtotalAmount = 0, totalAmount = 0 } = withTotals(order);
  const share = subtotalAmount > 0 ? totalAmount / subtotalAmount : 1;
  return items.map((line) => {
    const { productId = "", variationProductId, unitPrice = 0 } = itemOf(order, line);
    return {
      lineId: `${id} ${line.itemId}`,
      produtoId: productId,
      variationProductId: variationProductId || undefined,
      quantidade: line.stockedQuantity ?? 0,
      valorUnitario: costs?.get(receivedAs(order, line)) || unitPrice,
      custoUnitario: costs?.get(receivedAs(order, line)) || round(unitPrice * share, 6),
      batch: line.batch,
      serial: line.serial,
    };
  });
};

const inPartsOf = (context: Context, order: PurchaseOrderJson, lines: readonly StockLine[]): StockLine[] =>
  lines.flatMap((line) => inParts(context, documentOf(order), line));

function stock(context: Context, order: PurchaseOrderJson, lines: readonly StockLine[]): void {
  moveStock(context, documentOf(order), inPartsOf(context, order, lines));
}

/** Corrects what the goods of these receipts have cost. */
function recost(context: Context, arrivals: readonly Arrival[], costs?: ReadonlyMap<string, number>): void {
  const lines = arrivals.flatMap(({ order, receipt }) =>
    inPartsOf(context, order, linesOf(order, receipt, costs)).map((line) => ({ ...line, document: documentOf(order) })),
  );
  recostStock(context, lines.reverse());
}

/** Adds the goods of a receipt to stock, except those that its note has brought already, which are listed in `told`. */
export function receiveGoods(
  context: Context,
  order: PurchaseOrderJson,
  receipt: ReceiptJson,
): { receipt: ReceiptJson; note?: NfeJson; told: string[]; rest: Amounts } {
  const gone = receipt.items?.find((line) => !context.records(ProdutoSchema).find(receivedAs(order, line)));
  if (gone)
    throw invalid(
      `${gone.productName} foi excluído do cadastro. Restaure o produto para receber a mercadoria.`,
      "items",
    );
  const note = acceptedNote(context, order, receipt);
  const brought = new Amounts();
  const lines = note ? stockLines(note) : [];
  for (const line of lines) brought.add(productIdOf(line), line.quantidade);
  // Subtract what earlier receipts of the same note have counted.
  for (const arrival of note ? arrivalsOf(context, note, false) : []) {
    for (const line of arrival.receipt.items ?? []) brought.take(receivedAs(arrival.order, line), line.quantity ?? 0);
  }
  const told: string[] = [];
  const known = (receipt.items ?? []).map((line) => brought.take(receivedAs(order, line), line.quantity ?? 0));
  const items = (receipt.items ?? []).map((line, index) => {
    const { quantity = 0 } = line;
    const there = known[index]!;
    if (there)
      told.push(`${inWords(context, receivedAs(order, line), there)} já no estoque pela nota ${note!.numero}.`);
    const others = takeVariations(context, brought, receivedAs(order, line), exactQuantity(quantity - there));
    const { nome: counted } = context.records(ProdutoSchema).find(receivedAs(order, line)) ?? {};
    for (const [id, amount] of others)
      told.push(
        `${inWords(context, id, amount)} já no estoque pela nota ${note!.numero}, e aqui ${counted}. Acerte as variações em "Ajustar estoque".`,
      );
    const { unit } = itemOf(order, line);
    const { nome, un } = context.records(ProdutoSchema).find(receivedAs(order, line)) ?? {};
    if (unit && un && unit.toUpperCase() !== un)
      told.push(
        `${nome} foi pedido em ${unit} e agora é contado em ${un}: entraram ${quantityText(quantity)} ${un}. Confira o estoque.`,
      );
    const otherwise = others.reduce((total, [, amount]) => total + amount, 0);
    return { ...line, stockedQuantity: exactQuantity(quantity - there - otherwise) };
  });
  const received = { ...receipt, items };
  stock(context, order, linesOf(order, received, costsOf(lines)));
  remember(context, order, receipt);
  return { receipt: received, note, told, rest: brought };
}

/** The order without a receipt that nobody has counted, but its note has brought. */
const withoutRest = (order: PurchaseOrderJson, { id, items = [] }: ReceiptJson): PurchaseOrderJson =>
  withReceived({ ...order, receipts: order.receipts!.filter((receipt) => receipt.id !== id) }, items, -1);

/**
 * Whoever counts what a note has brought knows for which order it is: what was assigned without him is free again. Answers these receipts, and the
 * order without its own.
 */
export function freeRest(
  context: Context,
  order: PurchaseOrderJson,
  receipt: ReceiptJson,
): { order: PurchaseOrderJson; freed: Arrival[] } {
  const note = acceptedNote(context, order, receipt);
  const freed = note ? arrivalsOf(context, note, false).filter((arrival) => arrival.receipt.fromNote) : [];
  for (const { order: other, receipt: rest } of freed)
    changePurchaseOrder(context, other.id, (stored) => withoutRest(stored, rest), { version: false });
  return { order: freed.length ? purchaseOrders(context).get(order.id!) : order, freed };
}

/** Removes the last receipt from an order, and its goods from stock. */
export function withoutReceipt(context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): PurchaseOrderJson {
  const note = acceptedNote(context, order, receipt, true);
  if (note) throw invalid(`A nota ${note.numero} foi aceita com estas mercadorias. Desfaça antes o aceite dela.`);
  const document = documentOf(order);
  const lines = linesOf(order, receipt).flatMap((line) => inParts(context, document, line));
  returnEntered(
    context,
    document,
    "O recebimento não pode ser desfeito",
    lines.map(({ lineId }) => lineId),
  );
  const receipts = order.receipts!.filter(({ id }) => id !== receipt.id);
  const left = withReceived({ ...order, receipts }, receipt.items ?? [], -1);
  if (receipts.length || !AWAITED.includes(left.status!)) return left;
  return {
    ...left,
    status: order.confirmationDate ? "PURCHASE_ORDER_STATUS_CONFIRMED" : "PURCHASE_ORDER_STATUS_ISSUED",
  };
}

/** Lists items whose price in the note is higher than agreed. Freight and taxes are compared separately. */
function dearer(context: Context, order: PurchaseOrderJson, { produtos = [] }: NfeJson): string[] {
  return order.items!.flatMap((item) => {
    const id = stockedAs(item);
    const own = produtos.filter((one) => productIdOf(one) === id);
    const quantity = own.reduce((total, one) => total + stockQuantity(one), 0);
    const asked = quantity > 0 ? sum(own.map(({ total }) => total)) / quantity : 0;
    // Ignore differences from rounding a price per box.
    if (!item.unitPrice || asked <= item.unitPrice * 1.01) return [];
    const { nome } = context.records(ProdutoSchema).find(id) ?? {};
    return `${nome ?? item.productName} custa ${unitPriceText(asked)} por ${item.unit} nesta nota, e ${unitPriceText(item.unitPrice)} no ${orderLabel(order).toLowerCase()}.`;
  });
}

/** Open orders with goods of this supplier. Notes rarely name their order, so only the receipt tells which one is fulfilled. */
function waitingFor(context: Context, note: NfeJson, lines: readonly StockLine[]): string[] {
  const { pessoa, numero } = note;
  const arrived = new Set(lines.filter(({ quantidade }) => quantidade > 0).map(productIdOf));
  const isOfVendor = ({ vendorId, vendorTaxId }: PurchaseOrderJson) =>
    Boolean(
      pessoa &&
      ((vendorId && vendorId === pessoa.id) ||
        (vendorTaxId && onlyCpfCnpj(vendorTaxId) === onlyCpfCnpj(pessoa.cpfCnpj))),
    );
  const waiting = arrived.size
    ? purchaseOrders(context)
        .list({ match: { status: AWAITED } })
        .filter(isOfVendor)
    : [];
  const fulfilled = waiting.filter((order) =>
    order.items!.some((item) => openQuantity(item) > 0 && arrived.has(stockedAs(item))),
  );
  // Nothing that was expected has come: say so, because purchase suggestions go on expecting it.
  if (!fulfilled.length && waiting.length)
    return [
      `Nada do que se espera deste fornecedor (pedido de compra ${waiting.map(({ number }) => number).join(", ")}) veio nesta nota. Se ela traz outros produtos no lugar, encerre o pedido.`,
    ];
  return fulfilled.flatMap((order) => [
    `${orderLabel(order)} ainda espera mercadorias desta nota. Se são dele, registre nele o recebimento com a nota ${numero}: elas não entram outra vez no estoque.`,
    ...dearer(context, order, note),
  ]);
}

/** Assigns goods of a note beyond its receipts to the same orders, which still expect them. */
export function receiveRest(context: Context, note: NfeJson, left: Amounts, arrivals: readonly Arrival[]): void {
  for (const id of new Set(arrivals.map(({ order }) => order.id))) {
    const order = purchaseOrders(context).get(id!);
    const lines = AWAITED.includes(order.status!)
      ? order.items!.flatMap((item): ReceiptItemJson[] => {
          const quantity = left.take(stockedAs(item), openQuantity(item));
          return quantity
            ? [
                {
                  itemId: item.id,
                  productId: item.productId,
                  productName: item.productName,
                  quantity,
                  stockedQuantity: 0,
                },
              ]
            : [];
        })
      : [];
    if (!lines.length) continue;
    const { user } = context.caller;
    const now = new Date().toISOString();
    const receipt: ReceiptJson = {
      id: newId(),
      fromNote: true,
      nfeId: note.id,
      invoiceNumber: String(note.numero ?? ""),
      invoiceKey: note.chave,
      receiptDate: now,
      createdAt: now,
      userId: user?.id,
      userName: user?.name ?? "Sistema",
      items: lines,
    };
    purchaseOrders(context).update(
      order.id!,
      withReceived({ ...order, receipts: [...order.receipts!, receipt] }, lines, 1),
      { version: false },
    );
  }
}

/** Adds received quantities to an order, or subtracts them. */
function withReceived(order: PurchaseOrderJson, lines: readonly ReceiptItemJson[], sign: 1 | -1): PurchaseOrderJson {
  const items = order.items!.map((item) => {
    const quantity = lines.reduce((sum, line) => (line.itemId === item.id ? sum + line.quantity! : sum), 0);
    return quantity
      ? { ...item, receivedQuantity: Math.max(0, exactQuantity((item.receivedQuantity ?? 0) + sign * quantity)) }
      : item;
  });
  const isOpen = items.some((item) => openQuantity(item) > 0);
  const isFollowed = AWAITED.includes(order.status!) || order.status === RECEIVED;
  return { ...order, items, status: isFollowed ? (isOpen ? "PURCHASE_ORDER_STATUS_PARTIAL" : RECEIVED) : order.status };
}

followDeliveries({
  entering(context, note, lines, isSame) {
    const arrived = new Amounts();
    /** Quantities by product and batch. */
    const inBatches = new Amounts();
    const batchKey = (id: string, batch?: BatchInfoJson) => `${id} ${batch?.batchNumber?.toLowerCase() ?? ""}`;
    const numbers = new Set<string>();
    const arrivals = arrivalsOf(context, note, isSame);
    for (const { order, receipt } of arrivals) {
      numbers.add(String(order.number));
      for (const line of receipt.items ?? []) {
        arrived.add(receivedAs(order, line), line.quantity ?? 0);
        if (line.batch) inBatches.add(batchKey(receivedAs(order, line), line.batch), line.quantity ?? 0);
      }
    }
    const there = new Amounts();
    // Match goods of the same batch first, then the rest.
    const ofBatch = lines.map((line) =>
      arrived.take(productIdOf(line), inBatches.take(batchKey(productIdOf(line), line.batch), line.quantidade)),
    );
    const taken = lines.map((line, index) => ({
      ...line,
      quantidade: exactQuantity(ofBatch[index]! + arrived.take(productIdOf(line), line.quantidade - ofBatch[index]!)),
    }));
    const asOthers = lines.map((line, index) =>
      takeVariations(
        context,
        arrived,
        productIdOf(line),
        exactQuantity(line.quantidade - taken[index]!.quantidade),
      ).map(([variationProductId, quantidade]) => ({ ...line, variationProductId, quantidade })),
    );
    const counted = taken.map((line, index) => [line, ...asOthers[index]!]);
    for (const line of counted.flat()) if (line.quantidade) there.add(productIdOf(line), line.quantidade);
    const rest = lines.map((line, index) => ({
      ...line,
      quantidade: exactQuantity(counted[index]!.reduce((left, one) => left - one.quantidade, line.quantidade)),
    }));
    // Use the final cost, which the note has.
    const costs = costsOf(counted.flat());
    recost(context, arrivals, costs);
    const told = [...there].map(
      ([id, quantity]) =>
        `${inWords(context, id, quantity)} já no estoque pelo recebimento do pedido de compra ${[...numbers].join(", ")}.`,
    );
    const uncounted = new Amounts();
    for (const line of rest) uncounted.add(productIdOf(line), line.quantidade);
    for (const [id, quantity] of uncounted)
      if (quantity > 0 && there.has(id))
        told.push(
          `${inWords(context, id, quantity)} a mais na nota do que foi contado no recebimento, e agora também no estoque. O que não veio, devolva ao fornecedor por nota.`,
        );
    receiveRest(context, note, uncounted, arrivals);
    const orders = new Map(arrivals.map(({ order }) => [order.id, order]));
    told.push(...[...orders.values()].flatMap((order) => dearer(context, order, note)));
    return { lines: rest, told: [...told, ...waitingFor(context, note, rest)] };
  },
  left(context, note) {
    const arrivals = arrivalsOf(context, note, true);
    for (const {
      order: { id = "" },
      receipt: arrived,
    } of arrivals) {
      // Read the order again, since several receipts of the note may belong to it.
      const order = purchaseOrders(context).get(id);
      if (arrived.fromNote) {
        purchaseOrders(context).update(id, withoutRest(order, arrived), { version: false });
        continue;
      }
      const receipts = order.receipts!.map((receipt) => {
        if (receipt.id !== arrived.id) return receipt;
        const lacking = receipt.items!.filter(({ stockedQuantity, quantity }) => stockedQuantity !== quantity);
        const whole = (items: readonly ReceiptItemJson[]): ReceiptJson => ({
          ...receipt,
          items: items.map((line) => ({ ...line, stockedQuantity: line.quantity })),
        });
        stock(context, order, linesOf(order, whole(lacking)));
        return whole(receipt.items!);
      });
      purchaseOrders(context).update(id, { ...order, receipts }, { version: false });
    }
    recost(context, arrivals);
  },
});
