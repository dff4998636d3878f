/**
 * Goods arrive with a receipt of their order and with the supplier's note, in any order, but enter stock once: the second adds only what the
 * first has not. They are matched by the note's access key, or by its number and the supplier's document.
 */
import { isDeepStrictEqual } from "node:util";
import type {
  PurchaseOrderJson,
  PurchaseOrderStatusJson,
  ReceiptItemJson,
  ReceiptJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { quantityText, unitPriceText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { round, sum } from "../../../src/core/money/money.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween } from "../../../src/core/money/dueDates.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { isUnsold } from "../../../src/modules/nfe/shared/codes.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import {
  AWAITED,
  DRAFT,
  exactQuantity,
  noteNumber,
  openQuantity,
  stockedAs,
  withTotals,
} from "../../../src/modules/purchasing/shared/orderRules.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { between, fold } from "../../core/filter.ts";
import { newId } from "../../core/records.ts";
import { stockLines } from "../nfe/shared/acceptance.ts";
import { notes } from "../nfe/shared/notes.ts";
import { costsOf, documentOf as documentOfNote, followDeliveries } from "../nfe/shared/stock.ts";
import {
  Amounts,
  amountsOf,
  asNoted,
  costWith,
  divide,
  meantBy,
  stillThere,
  takeVariations,
  whenExpected,
  type Came,
} from "../stock/shared/cameBefore.ts";
import { foundEarlier, keepCounted } from "../stock/shared/countedBefore.ts";
import { inParts } from "../stock/shared/kits.ts";
import { returnEntered } from "../stock/shared/returnEntered.ts";
import { moveStock, recostStock, reverseStock, type StockDocument, type StockLine } from "../stock/shared/moveStock.ts";
import { needsConsent } from "./orderApproval.ts";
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
  if (receipt.items?.some(({ noted }) => noted?.some(({ nfeId }) => nfeId === id))) return true;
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

const receiptsOf = (orders: readonly PurchaseOrderJson[]): Arrival[] =>
  orders
    .flatMap((order) => (order.receipts ?? []).map((receipt) => ({ order, receipt })))
    .toSorted((a, b) => a.receipt.createdAt!.localeCompare(b.receipt.createdAt!));

/** Receipts of the latest orders to a supplier. */
const receiptsFrom = (context: Context, vendorId?: string): Arrival[] =>
  vendorId
    ? receiptsOf(
        purchaseOrders(context).list({
          match: { vendorId },
          orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
          limit: 200,
        }),
      )
    : [];

/** Receipts with a note's key or number, or whose goods have come with it. */
function receiptsNaming(context: Context, { id = "", chave = "", numero, pessoa }: NfeJson): Arrival[] {
  const byTaxId = Number(numero) && pessoa?.cpfCnpj ? `${onlyCpfCnpj(pessoa.cpfCnpj)} ${numero}` : "";
  const keys = [id, chave, byTaxId, ofNumber(Number(numero ?? 0))].filter(Boolean);
  const ids = new Set(keys.flatMap((key) => ordersWith(context, key)));
  return receiptsOf([...ids].flatMap((one) => purchaseOrders(context).find(one) ?? []));
}

/** Receipts of a note, the oldest first. */
const arrivalsOf = (context: Context, note: NfeJson): Arrival[] =>
  receiptsNaming(context, note).filter((arrival) => isReceiptOf(context, note, arrival) === true);

/** Other receipts that may be about the note's goods. */
function doubtfulOf(context: Context, note: NfeJson): Arrival[] {
  const isOpen = (arrival: Arrival) =>
    !isReceiptOf(context, note, arrival) && !arrival.receipt.fromNote && arrival.receipt.createdAt! >= whenExpected();
  return [
    ...receiptsNaming(context, note).filter((arrival) => isReceiptOf(context, note, arrival) === "perhaps"),
    ...receiptsFrom(context, note.pessoa?.id).filter(isOpen),
  ];
}

const ordersWith = ({ store, orgId }: Context, key: string) =>
  (store.get(KIND, orgId, key)?.data.orders ?? []) as string[];

function remember(context: Context, { id = "" }: PurchaseOrderJson, keys: readonly string[]): void {
  for (const key of keys.filter(Boolean)) {
    const orders = [...new Set([...ordersWith(context, key), id])];
    context.store.put(KIND, context.orgId, { id: key, data: { orders } });
  }
}

/** The notes of a receipt in this state: those that have brought its goods, or else the one that it names. */
function notesOf(context: Context, { order, receipt }: Arrival, situacao: "ACEITA" | "PENDENTE"): NfeJson[] {
  const named = (receipt.items ?? []).flatMap(({ noted = [] }) => noted.map(({ nfeId = "" }) => nfeId));
  const linked = [...new Set([...named, receipt.nfeId ?? ""])].flatMap((id) => notes(context).find(id) ?? []);
  const found = linked.filter((note) => note.situacao === situacao);
  const chave = cleanKey(receipt.invoiceKey);
  const numero = noteNumber(receipt.invoiceNumber);
  const match = chave ? { chave } : numero ? { numero } : undefined;
  if (found.length || !match) return found;
  return notes(context)
    .list({ match: { tipo: "nfeentrada", situacao, ...match }, limit: 0 })
    .filter((note) => isReceiptOf(context, note, { order, receipt }) === true);
}

const acceptedNote = (context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): NfeJson | undefined =>
  notesOf(context, { order, receipt }, "ACEITA")[0];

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
const receivedAs = (order: PurchaseOrderJson, line: ReceiptItemJson) => stockedAs(itemOf(order, line));

const inWords = (context: Context, id: string, quantity: number) => {
  const { nome, un } = context.records(ProdutoSchema).find(id) ?? {};
  return `${nome ?? "Produto excluído"}: ${quantityText(quantity)} ${un ?? ""}`.trim();
};

/** What the notes that were accepted later tell of an item's cost. */
const notedCost = ({ noted = [] }: ReceiptItemJson) =>
  costWith(noted.map(({ quantity, unitCost }) => ({ quantity, cost: unitCost })));

const lineIdOf = ({ id }: ReceiptJson, { itemId }: ReceiptItemJson) => `${id} ${itemId}`;

/** Stock entries of a receipt. Their cost is the order's price, unless a note has the real one. */
const linesOf = (
  order: PurchaseOrderJson,
  receipt: ReceiptJson,
  costOf: (line: ReceiptItemJson) => number | undefined = notedCost,
): StockLine[] => {
  // Spread the order's freight, charges and discount over the goods.
  const { subtotalAmount = 0, totalAmount = 0 } = withTotals(order);
  const share = subtotalAmount > 0 ? totalAmount / subtotalAmount : 1;
  return (receipt.items ?? []).map((line) => {
    const { productId = "", variationProductId, unitPrice = 0 } = itemOf(order, line);
    return {
      lineId: lineIdOf(receipt, line),
      produtoId: productId,
      variationProductId: variationProductId || undefined,
      quantidade: line.stockedQuantity ?? 0,
      valorUnitario: costOf(line) || unitPrice,
      custoUnitario: costOf(line) || round(unitPrice * share, 6),
      batch: line.batch,
      serial: line.serial,
    };
  });
};

const inPartsOf = (context: Context, order: PurchaseOrderJson, lines: readonly StockLine[]): StockLine[] =>
  lines.flatMap((line) => inParts(context, documentOf(order), line));

function stock(context: Context, order: PurchaseOrderJson, lines: readonly StockLine[]): ReturnType<typeof moveStock> {
  return moveStock(context, documentOf(order), inPartsOf(context, order, lines));
}

/** Corrects what the goods of these receipts have cost, by the notes that they name now. */
function recost(context: Context, arrivals: readonly Arrival[]): void {
  const lines = arrivals.flatMap(({ order: { id = "" }, receipt }) => {
    const order = purchaseOrders(context).get(id);
    const own = order.receipts!.filter((one) => one.id === receipt.id).flatMap((one) => linesOf(order, one));
    return inPartsOf(context, order, own).map((line) => ({ ...line, document: documentOf(order) }));
  });
  recostStock(context, lines);
}

/** What a receipt has counted of a note's goods: all of them, unless others have come with it too. */
const countedFor = ({ id }: NfeJson, { order, receipt }: Arrival): Came[] =>
  (receipt.items ?? []).map((line) => ({
    productId: receivedAs(order, line),
    quantity: line.noted?.find(({ nfeId }) => nfeId === id)?.quantity ?? line.quantity ?? 0,
  }));

/** What a note has brought, as whoever receives it calls it: its goods may have been put right since. */
function broughtBy(
  context: Context,
  note: NfeJson,
  order: PurchaseOrderJson,
  { items = [] }: ReceiptJson,
): StockLine[] {
  const counted = items.map((line): StockLine => ({
    lineId: line.itemId!,
    produtoId: receivedAs(order, line),
    quantidade: line.quantity ?? 0,
  }));
  return stockLines(note).flatMap((line) => {
    const came = { productId: productIdOf(line), quantity: line.quantidade };
    return asNoted(context, counted, came, documentOfNote(note), line.lineId).map(({ productId, quantity }) => ({
      ...line,
      ...{ variationProductId: productId, quantidade: quantity },
    }));
  });
}

/**
 * The accepted notes with which the goods of a receipt have come: the one that it names, and those of the same supplier and day whose goods it has as
 * well. One truck may bring several notes, and people write down one of them.
 */
function notesBehind(context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): NfeJson[] {
  const own = acceptedNote(context, order, receipt);
  const { id, pessoa, dataHoraEmissao } = own ?? {};
  if (!own || !pessoa?.cpfCnpj || !dataHoraEmissao) return own ? [own] : [];
  const day = dayOf(dataHoraEmissao);
  const open = new Amounts();
  for (const line of receipt.items ?? [])
    if (itemOf(order, line)) open.add(receivedAs(order, line), line.quantity ?? 0);
  for (const [product, quantity] of amountsOf(stockLines(own))) open.take(product, quantity);
  const others = notes(context).list({
    match: { tipo: "nfeentrada", situacao: "ACEITA", "pessoa.cpfCnpj": pessoa.cpfCnpj },
    conditions: between("dataHoraEmissao", startOf(day), startOf(addDays(day, 1))),
  });
  const beside = others.filter((note) => {
    const brought = [...amountsOf(stockLines(note))];
    const isHere = brought.length > 0 && brought.every(([product, quantity]) => (open.get(product) ?? 0) >= quantity);
    if (note.id === id || !isHere) return false;
    for (const [product, quantity] of brought) open.take(product, quantity);
    return true;
  });
  return [own, ...beside];
}

/** What a note has brought, and how much of it no receipt has counted. */
interface Brought {
  note: NfeJson;
  lines: StockLine[];
  rest: Amounts;
}

/** Adds the goods of a receipt to stock, except those that notes have brought already, which are listed in `told`. */
export function receiveGoods(
  context: Context,
  order: PurchaseOrderJson,
  receipt: ReceiptJson,
  countedBefore?: boolean,
): { receipt: ReceiptJson; brought: Brought[]; told: string[] } {
  const gone = receipt.items?.find((line) => !context.records(ProdutoSchema).find(receivedAs(order, line)));
  if (gone)
    throw invalid(
      `${gone.productName} foi excluído do cadastro. Restaure o produto para receber a mercadoria.`,
      "items",
    );
  const brought = notesBehind(context, order, receipt).map((note): Brought => {
    const lines = broughtBy(context, note, order, receipt);
    // Subtract what earlier receipts of the same note have counted.
    const earlier = arrivalsOf(context, note).flatMap((arrival) => countedFor(note, arrival));
    return { note, lines, rest: amountsOf(divide(context, lines, earlier).rest) };
  });
  const told: string[] = [];
  const noted = (receipt.items ?? []).map((line) => {
    let open = line.quantity ?? 0;
    return brought.flatMap(({ note, rest }) => {
      const quantity = rest.take(receivedAs(order, line), open);
      open = exactQuantity(open - quantity);
      if (!quantity) return [];
      told.push(`${inWords(context, receivedAs(order, line), quantity)} já no estoque pela nota ${note.numero}.`);
      return { nfeId: note.id, quantity };
    });
  });
  const items = (receipt.items ?? []).map((line, index) => {
    const { quantity = 0 } = line;
    const known = new Map(noted[index]!.map((one) => [one.nfeId, one.quantity]));
    let open = [...known.values()].reduce((left, there) => exactQuantity(left - there), quantity);
    const { nome, un } = context.records(ProdutoSchema).find(receivedAs(order, line)) ?? {};
    for (const { note, rest } of brought)
      for (const [id, amount] of takeVariations(context, rest, receivedAs(order, line), open)) {
        open = exactQuantity(open - amount);
        known.set(note.id, exactQuantity((known.get(note.id) ?? 0) + amount));
        told.push(
          `${inWords(context, id, amount)} já no estoque pela nota ${note.numero}, e aqui ${nome}. Acerte as variações em "Ajustar estoque".`,
        );
      }
    const { unit } = itemOf(order, line);
    if (unit && un && unit.toUpperCase() !== un)
      told.push(
        `${nome} foi pedido em ${unit} e agora é contado em ${un}: entraram ${quantityText(quantity)} ${un}. Confira o estoque.`,
      );
    return {
      ...line,
      noted: Array.from(known, ([nfeId, there]) => ({ nfeId, quantity: there })),
      stockedQuantity: open,
    };
  });
  const received = { ...receipt, items };
  const costs = costsOf(brought.flatMap(({ lines }) => lines));
  const moved = stock(
    context,
    order,
    linesOf(order, received, (line) => costs.get(receivedAs(order, line))),
  );
  // What came in the morning is registered in the evening, when somebody has counted it.
  const countId = foundEarlier(context, moved, "já contou estas mercadorias?", countedBefore);
  if (countId) keepCounted(context, countId, moved);
  const keys = [cleanKey(receipt.invoiceKey), ofNumber(noteNumber(receipt.invoiceNumber))];
  remember(context, order, [...keys, ...brought.slice(1).map(({ note }) => note.id!)]);
  return { receipt: { ...received, countId }, brought, told };
}

/** Whoever counts a delivery may not know that its note was accepted before him. */
const LATELY_DAYS = 7;

/**
 * Names accepted notes that have just brought the goods of a receipt which names none of them, and that nobody has counted. Where a delivery that was
 * counted has followed such a note as soon before, they come in turns.
 */
export function maybeNoted(context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): string[] {
  const amounts = (of: PurchaseOrderJson, { items = [] }: ReceiptJson) => {
    const sums = new Amounts();
    for (const line of items) sums.add(receivedAs(of, line), line.quantity ?? 0);
    return new Map(sums);
  };
  const counted = amounts(order, receipt);
  const alike = receiptsFrom(context, order.vendorId)
    .filter((one) => one.receipt.id !== receipt.id && isDeepStrictEqual(amounts(one.order, one.receipt), counted))
    .map((one) => ({ ...one.receipt, day: dayOf(one.receipt.createdAt!) }));
  const noted = alike.filter(({ fromNote }) => fromNote);
  /** Days since the latest of these notes. */
  const since = (at: string) => {
    const before = noted.findLast(({ createdAt = "" }) => createdAt < at);
    return before ? daysBetween(before.day, dayOf(at)) : Infinity;
  };
  const days = since(new Date().toISOString());
  const isUsual = alike.some(({ fromNote, createdAt = "" }) => !fromNote && since(createdAt) <= days);
  return (isUsual ? [] : noted)
    .filter(({ day }) => day >= addDays(today(), -LATELY_DAYS))
    .map(
      ({ invoiceNumber }) =>
        `Estas quantidades também já entraram no estoque pela nota ${invoiceNumber}. Se é a mesma entrega, desfaça este recebimento e registre-o com o número dela.`,
    );
}

/** Whether the supplier's note has come for the last goods from him that were counted without one: its bill comes by itself. */
export function bringsNotesLater(context: Context, { vendorId }: PurchaseOrderJson, { id }: ReceiptJson): boolean {
  const last = receiptsFrom(context, vendorId).findLast(
    ({ receipt }) =>
      receipt.id !== id && !receipt.fromNote && !cleanKey(receipt.invoiceKey) && !noteNumber(receipt.invoiceNumber),
  );
  return Boolean(last?.receipt.items?.some(({ noted }) => noted?.length));
}

/** The order without one of its receipts. Nothing else changes for one that nobody has counted, but its note has brought. */
export function withoutRest(order: PurchaseOrderJson, { id, items = [] }: ReceiptJson): PurchaseOrderJson {
  const receipts = order.receipts!.filter((receipt) => receipt.id !== id);
  const left = withReceived({ ...order, receipts }, items, -1);
  if (receipts.length || !AWAITED.includes(left.status!)) return left;
  return {
    ...left,
    status: order.confirmationDate ? "PURCHASE_ORDER_STATUS_CONFIRMED" : "PURCHASE_ORDER_STATUS_ISSUED",
  };
}

/**
 * Whoever counts what a note has brought knows for which order it is: what was assigned without him is free again. Answers these receipts, and the
 * order without its own.
 */
export function freeRest(
  context: Context,
  order: PurchaseOrderJson,
  receipt: ReceiptJson,
): { order: PurchaseOrderJson; freed: Arrival[] } {
  const freed = notesBehind(context, order, receipt)
    .flatMap((note) => arrivalsOf(context, note))
    .filter((arrival) => arrival.receipt.fromNote);
  for (const { order: other, receipt: rest } of freed)
    changePurchaseOrder(context, other.id, (stored) => withoutRest(stored, rest), { version: false });
  return { order: freed.length ? purchaseOrders(context).get(order.id!) : order, freed };
}

/** Removes the last receipt from an order, and its goods from stock. */
export function withoutReceipt(context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): PurchaseOrderJson {
  const note = acceptedNote(context, order, receipt);
  if (note) throw invalid(`A nota ${note.numero} foi aceita com estas mercadorias. Desfaça antes o aceite dela.`);
  const document = documentOf(order);
  const lines = linesOf(order, receipt).flatMap((line) => inParts(context, document, line));
  const ids = lines.map(({ lineId }) => lineId);
  if (receipt.countId) keepCounted(context, receipt.countId, reverseStock(context, document, ids));
  else returnEntered(context, document, "O recebimento não pode ser desfeito", ids);
  return withoutRest(order, receipt);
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

/** Orders in these states to whoever has issued the note, the oldest first. */
const ordersTo = (context: Context, { pessoa }: NfeJson, status: PurchaseOrderStatusJson[]): PurchaseOrderJson[] =>
  purchaseOrders(context)
    .list({ match: { status }, orderBy: [{ fieldName: "number" }], limit: 0 })
    .filter(({ vendorId, vendorTaxId }) =>
      Boolean(
        pessoa &&
        ((vendorId && vendorId === pessoa.id) ||
          (vendorTaxId && onlyCpfCnpj(vendorTaxId) === onlyCpfCnpj(pessoa.cpfCnpj))),
      ),
    );

const GIVEN_UP: PurchaseOrderStatusJson[] = ["PURCHASE_ORDER_STATUS_CANCELED", "PURCHASE_ORDER_STATUS_CLOSED"];
/** What comes later was hardly meant by the former order. */
const LATE_DAYS = 60;

/** Whoever takes the goods in need not know that a colleague has given them up, and may have bought them elsewhere. */
function tellGivenUp(context: Context, note: NfeJson, left: Amounts): string[] {
  const issued = note.dataHoraEmissao ? dayOf(note.dataHoraEmissao) : today();
  return ordersTo(context, note, GIVEN_UP)
    .filter(
      ({ issueDate }) => issueDate && dayOf(issueDate) <= issued && dayOf(issueDate) >= addDays(issued, -LATE_DAYS),
    )
    .flatMap((order) => {
      const names = order.items!.flatMap((item) =>
        openQuantity(item) && (left.get(stockedAs(item)) ?? 0) > 0 ? (item.productName ?? "") : [],
      );
      const { cancelReason, closeReason } = order;
      return names.length
        ? `${orderLabel(order)}, com ${someOf(names)}, foi ${cancelReason ? "cancelado" : "encerrado"} (${cancelReason || closeReason}), e a mercadoria veio assim mesmo. Se a empresa não a quer mais, devolva-a ao fornecedor.`
        : [];
    });
}

/**
 * Open orders of this supplier get what has come with his note: nobody needs to say so, and suggestions expect no second time what is there. The one
 * that asks for just these goods is first, then the oldest. Whoever counts the goods for another order corrects that.
 */
function receiveOrdered(context: Context, note: NfeJson, left: Amounts): string[] {
  const { numero, dataHoraEmissao } = note;
  for (const item of note.produtos ?? [])
    if (isUnsold(item) || (item.naturezaOperacao || note.naturezaOperacao) === "Bonificação")
      left.take(productIdOf(item), stockQuantity(item));
  if (![...left.values()].some((quantity) => quantity > 0)) return [];
  const waiting = ordersTo(context, note, AWAITED);
  const expects = (order: PurchaseOrderJson) =>
    order.items!.some((item) => openQuantity(item) > 0 && (left.get(stockedAs(item)) ?? 0) > 0);
  const fulfilled = waiting.filter(expects);
  const isAsked = ({ items = [] }: PurchaseOrderJson) =>
    items.every((item) => !openQuantity(item) || openQuantity(item) === left.get(stockedAs(item)));
  // What was ordered after the note had been issued comes with another one.
  const issued = dataHoraEmissao ? dayOf(dataHoraEmissao) : today();
  const orders = fulfilled
    .filter(({ issueDate }) => !issueDate || dayOf(issueDate) <= issued)
    .toSorted((a, b) => Number(isAsked(b)) - Number(isAsked(a)));
  const received = receiveRest(context, note, left, orders);
  // Many print their order, or read it out by phone, and never issue it here: just its goods tell that it was sent.
  const drafts = needsConsent(context) ? [] : ordersTo(context, note, [DRAFT]);
  const sent = drafts.findLast((order) => dayOf(order.createdAt!) <= issued && expects(order) && isAsked(order));
  if (sent) {
    const status = "PURCHASE_ORDER_STATUS_ISSUED";
    changePurchaseOrder(context, sent.id, (order) => ({ ...order, status, issueDate: order.createdAt }));
    received.push(...receiveRest(context, note, left, [sent]));
  }
  // Nothing that was expected has come: say so, because purchase suggestions go on expecting it.
  if (!fulfilled.length && !sent && waiting.length)
    return [
      `Nada do que se espera deste fornecedor (pedido de compra ${waiting.map(({ number }) => number).join(", ")}) veio nesta nota. Se ela traz outros produtos no lugar, encerre o pedido.`,
    ];
  const other =
    fulfilled.length > 1 ? ` Se são de outro pedido, registre nele o recebimento com a nota ${numero}.` : "";
  return received.flatMap((order) => [
    `Mercadorias desta nota contadas como recebidas no ${orderLabel(order).toLowerCase()}.${other}`,
    ...dearer(context, order, note),
  ]);
}

/** Assigns goods of a note that nobody has counted to orders which still expect them. Answers those that got some. */
export function receiveRest(
  context: Context,
  note: NfeJson,
  left: Amounts,
  orders: readonly PurchaseOrderJson[],
): PurchaseOrderJson[] {
  const fulfilled: PurchaseOrderJson[] = [];
  for (const id of new Set(orders.map((order) => order.id))) {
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
      withReceived({ ...order, receipts: [...(order.receipts ?? []), receipt] }, lines, 1),
      { version: false },
    );
    remember(context, order, [note.id ?? ""]);
    fulfilled.push(order);
  }
  return fulfilled;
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

/** What no note has brought yet of a receipt. */
const goodsOf = (
  context: Context,
  lines: readonly StockLine[],
  { order, receipt }: Arrival,
): (Came & { itemId?: string })[] =>
  (receipt.items ?? []).flatMap(({ noted = [], ...line }) => {
    const came = {
      itemId: line.itemId,
      productId: receivedAs(order, line),
      quantity: noted.reduce((left, one) => exactQuantity(left - one.quantity!), line.quantity ?? 0),
      batch: line.batch,
      isRest: noted.length > 0,
    };
    return asNoted(context, lines, came, documentOf(order), lineIdOf(receipt, line));
  });

/**
 * What of a receipt may have come with another note than the one that it names: whoever received the goods had none, has written another number, such
 * as that of a delivery slip, or one of several. What the named one will bring is its own.
 */
function looseGoods(context: Context, lines: readonly StockLine[], arrival: Arrival): ReturnType<typeof goodsOf> {
  const { invoiceKey, items = [] } = arrival.receipt;
  const [waiting] = notesOf(context, arrival, "PENDENTE");
  const isUnknown = waiting
    ? waiting.produtos?.some(({ produtoId }) => !produtoId)
    : cleanKey(invoiceKey) && !items.some(({ noted }) => noted?.length);
  if (isUnknown) return [];
  const own = amountsOf(waiting ? stockLines(waiting) : []);
  return goodsOf(context, lines, arrival).map((came) => {
    const taken = own.take(came.productId, came.quantity);
    return { ...came, quantity: exactQuantity(came.quantity - taken), isRest: came.isRest || taken > 0 };
  });
}

/** Remembers how much of each receipt has come with the note, and its final cost, which the note has. */
function noteGoods(
  context: Context,
  { id: nfeId = "" }: NfeJson,
  arrivals: readonly Arrival[],
  counted: readonly StockLine[],
): void {
  const left = amountsOf(counted);
  const costs = costsOf(counted);
  for (const arrival of arrivals) {
    const taken = goodsOf(context, counted, arrival).map(({ itemId, productId, quantity }) => ({
      itemId,
      own: { nfeId, quantity: left.take(productId, quantity), unitCost: costs.get(productId) },
    }));
    remember(context, arrival.order, [nfeId]);
    changeReceipt(context, arrival, (line) => {
      const noted = taken.flatMap(({ itemId, own }) => (itemId === line.itemId && own.quantity ? own : []));
      return noted.length ? { ...line, noted: [...(line.noted ?? []), ...noted] } : line;
    });
  }
}

function changeReceipt(
  context: Context,
  { order: { id = "" }, receipt }: Arrival,
  change: (line: ReceiptItemJson) => ReceiptItemJson,
): void {
  const order = purchaseOrders(context).get(id);
  const receipts = order.receipts!.map((one) =>
    one.id === receipt.id ? { ...one, items: one.items?.map(change) } : one,
  );
  purchaseOrders(context).update(id, { ...order, receipts }, { version: false });
}

/** The line once a note is not accepted any more. What notes had brought before the receipt stands first, and comes with the receipt from now on. */
function withoutNote(line: ReceiptItemJson, { id }: NfeJson): ReceiptItemJson {
  const { quantity = 0, stockedQuantity = 0, noted = [] } = line;
  // Older receipts don't tell which note has brought what.
  if (!noted.length) return { ...line, stockedQuantity: quantity };
  const place = noted.findIndex(({ nfeId }) => nfeId === id);
  const before = noted.slice(0, place).reduce((total, one) => total + one.quantity!, 0);
  const isBrought = place >= 0 && exactQuantity(quantity - stockedQuantity - before) > 0;
  return {
    ...line,
    noted: noted.filter(({ nfeId }) => nfeId !== id),
    ...(isBrought && { stockedQuantity: exactQuantity(stockedQuantity + noted[place]!.quantity!) }),
  };
}

followDeliveries({
  turn: "receipts",
  entering(context, note, lines, isSame) {
    const sure = arrivalsOf(context, note);
    const came = sure.flatMap((arrival) => goodsOf(context, lines, arrival));
    const open = divide(context, lines, came).rest;
    const doubtful =
      isSame === false || !open.some(({ quantidade }) => quantidade > 0) ? [] : doubtfulOf(context, note);
    const deliveries = doubtful.map((arrival) => ({
      ...arrival,
      name: String(arrival.order.number),
      createdAt: arrival.receipt.createdAt,
      goods: looseGoods(context, open, arrival),
    }));
    const known = stillThere(context, note, deliveries);
    const { meant: asked, names, areMany } = meantBy(context, open, known);
    const by = areMany ? "pelos pedidos" : "pelo pedido";
    if (asked.length && !isSame)
      throw new Refusal(409, "MESMA_ENTREGA", `Estas mercadorias já entraram ${by} de compra ${names}?`);
    const arrivals: Arrival[] = [...sure, ...asked];
    const numbers = new Set(arrivals.map(({ order }) => order.number));
    const { there: counted, rest } = divide(context, lines, [...came, ...asked.flatMap(({ goods }) => goods)]);
    const there = amountsOf(counted);
    noteGoods(context, note, arrivals, counted);
    recost(context, arrivals);
    const told = [...there].map(
      ([id, quantity]) =>
        `${inWords(context, id, quantity)} já no estoque pelo recebimento do pedido de compra ${[...numbers].join(", ")}.`,
    );
    const uncounted = amountsOf(rest);
    for (const [id, quantity] of uncounted)
      if (quantity > 0 && there.has(id))
        told.push(
          `${inWords(context, id, quantity)} a mais na nota do que foi contado no recebimento, e agora também no estoque. O que não veio, devolva ao fornecedor por nota.`,
        );
    const orders = new Map(arrivals.map(({ order }) => [order.id, order]));
    receiveRest(context, note, uncounted, [...orders.values()]);
    told.push(...[...orders.values()].flatMap((order) => dearer(context, order, note)));
    told.push(...receiveOrdered(context, note, uncounted), ...tellGivenUp(context, note, uncounted));
    return { lines: rest, told };
  },
  left(context, note) {
    const arrivals = arrivalsOf(context, note);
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
        const items = receipt.items!.map((line) => withoutNote(line, note));
        const taken = items.filter(
          ({ stockedQuantity }, index) => stockedQuantity !== receipt.items![index]!.stockedQuantity,
        );
        stock(context, order, linesOf(order, { ...receipt, items: taken }));
        return { ...receipt, items };
      });
      purchaseOrders(context).update(id, { ...order, receipts }, { version: false });
    }
    recost(context, arrivals);
  },
});
