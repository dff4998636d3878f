/**
 * Goods come with a receipt of their order and with the supplier's note, in any order, and enter stock once: whichever is
 * second brings only what the first has not brought. Both know each other by the note's access key, or by its number and
 * the supplier's CPF or CNPJ.
 */
import type { PurchaseOrderJson, ReceiptItemJson, ReceiptJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { ProdutoSchema, type BatchInfoJson } from "#schema/produto/produto_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { round } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { AWAITED, exactQuantity, noteNumber, openQuantity } from "../../../src/modules/purchasing/shared/orderRules.ts";
import type { Context } from "../../core/context.ts";
import { stockLines } from "../nfe/shared/acceptance.ts";
import { notes } from "../nfe/shared/notes.ts";
import { followDeliveries } from "../nfe/shared/stock.ts";
import { inParts } from "../stock/shared/kits.ts";
import { moveStock, recostStock, type StockDocument, type StockLine } from "../stock/shared/moveStock.ts";
import { orderLabel, purchaseOrders } from "./shared/orders.ts";

/** Which orders have receipts of a note. */
const KIND = "gateway.Delivery";

const byNumber = (cpfCnpj: string | undefined, number: number) => (number && cpfCnpj ? `${onlyCpfCnpj(cpfCnpj)} ${number}` : "");
/** By this a receipt and its note find each other; receipts of one note have the same. */
export const keyOfReceipt = ({ vendorTaxId }: PurchaseOrderJson, { invoiceKey, invoiceNumber }: ReceiptJson) =>
  cleanKey(invoiceKey) || byNumber(vendorTaxId, noteNumber(invoiceNumber));
const keysOfNote = ({ chave, numero, pessoa }: NfeJson) => [chave ?? "", byNumber(pessoa?.cpfCnpj, Number(numero ?? 0))].filter(Boolean);

interface Arrival {
  order: PurchaseOrderJson;
  receipt: ReceiptJson;
}

function arrivalsOf(context: Context, note: NfeJson): Arrival[] {
  const { store, orgId } = context;
  const keys = keysOfNote(note);
  const ids = new Set(keys.flatMap((key) => (store.get(KIND, orgId, key)?.data.orders ?? []) as string[]));
  const orders = [...ids].flatMap((id) => purchaseOrders(context).find(id) ?? []);
  return orders
    .flatMap((order) => (order.receipts ?? []).filter((receipt) => keys.includes(keyOfReceipt(order, receipt))).map((receipt) => ({ order, receipt })))
    .toSorted((a, b) => a.receipt.createdAt!.localeCompare(b.receipt.createdAt!));
}

function remember({ store, orgId }: Context, order: PurchaseOrderJson, receipt: ReceiptJson): void {
  const key = keyOfReceipt(order, receipt);
  if (!key) return;
  const known = (store.get(KIND, orgId, key)?.data.orders ?? []) as string[];
  store.put(KIND, orgId, { id: key, data: { orders: [...new Set([...known, order.id!])] } });
}

function acceptedNote(context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): NfeJson | undefined {
  const chave = cleanKey(receipt.invoiceKey);
  const numero = noteNumber(receipt.invoiceNumber);
  const match = chave ? { chave } : numero && order.vendorTaxId ? { numero, "pessoa.cpfCnpj": onlyCpfCnpj(order.vendorTaxId) } : undefined;
  return match && notes(context).first({ match: { tipo: "nfeentrada", situacao: "ACEITA", ...match } });
}

const documentOf = ({ id = "", number, vendorId, vendorName }: PurchaseOrderJson): StockDocument => ({
  origem: "COMPRA", origemId: id, origemNumero: String(number), referencia: orderLabel({ number }), pessoaId: vendorId, pessoaNome: vendorName,
});

const itemOf = ({ items = [] }: PurchaseOrderJson, { itemId }: ReceiptItemJson) => items.find(({ id }) => id === itemId)!;
const stockedAs = (order: PurchaseOrderJson, line: ReceiptItemJson) => itemOf(order, line).variationProductId || line.productId!;

/** Quantities by product, from which others are taken one after the other. */
class Amounts extends Map<string, number> {
  add(id: string, quantity: number): void {
    this.set(id, exactQuantity((this.get(id) ?? 0) + quantity));
  }

  /** As much of the quantity as there is. */
  take(id: string, quantity: number): number {
    const taken = Math.max(0, Math.min(this.get(id) ?? 0, quantity));
    this.add(id, -taken);
    return taken;
  }
}

const inWords = (context: Context, id: string, quantity: number) => {
  const { nome, un } = context.records(ProdutoSchema).find(id) ?? {};
  return `${nome ?? "Produto excluído"}: ${quantityText(quantity)} ${un ?? ""}`.trim();
};

/** What a receipt brings into stock, by its lines in `stockedQuantity`, at the order's prices where no note tells the cost. */
const linesOf = (order: PurchaseOrderJson, { id, items = [] }: ReceiptJson, costs?: ReadonlyMap<string, number>): StockLine[] =>
  items.map((line) => {
    const { productId = "", variationProductId, unitPrice = 0 } = itemOf(order, line);
    return {
      lineId: `${id} ${line.itemId}`, produtoId: productId, variationProductId: variationProductId || undefined, quantidade: line.stockedQuantity ?? 0,
      custoUnitario: costs?.get(stockedAs(order, line)) || unitPrice, batch: line.batch, serial: line.serial,
    };
  });

/** Moves the lines, or tells what they have cost. */
function stock(context: Context, order: PurchaseOrderJson, lines: readonly StockLine[], change: typeof moveStock | typeof recostStock = moveStock): void {
  const document = documentOf(order);
  change(context, document, lines.flatMap((line) => inParts(context, document, line)));
}

/** What a unit of each product costs in these lines: a note may have bags of 25 kg and, cheaper, of 50. */
function costsOf(lines: readonly StockLine[]): Map<string, number> {
  const byProduct = Map.groupBy(lines.filter(({ quantidade }) => quantidade > 0), (line) => line.variationProductId || line.produtoId);
  const total = (own: readonly StockLine[], valueOf: (line: StockLine) => number) => own.reduce((sum, line) => sum + valueOf(line), 0);
  return new Map([...byProduct].map(([id, own]) => [id, round(total(own, ({ quantidade, custoUnitario = 0 }) => quantidade * custoUnitario) / total(own, ({ quantidade }) => quantidade), 6)]));
}

/** Brings the goods of a new receipt into stock, but for those that its note has brought already; `told` says which. */
export function receiveGoods(context: Context, order: PurchaseOrderJson, receipt: ReceiptJson): { receipt: ReceiptJson; note?: NfeJson; told: string[] } {
  const note = acceptedNote(context, order, receipt);
  const brought = new Amounts();
  const lines = note ? stockLines(note) : [];
  for (const line of lines) brought.add(line.variationProductId || line.produtoId, line.quantidade);
  // What earlier receipts of the same note have counted is not there a second time.
  for (const arrival of note ? arrivalsOf(context, note) : []) {
    for (const line of arrival.receipt.items ?? []) brought.take(stockedAs(arrival.order, line), line.quantity ?? 0);
  }
  const told: string[] = [];
  const items = (receipt.items ?? []).map((line) => {
    const { quantity = 0 } = line;
    const there = brought.take(stockedAs(order, line), quantity);
    if (there) told.push(`${inWords(context, stockedAs(order, line), there)} já no estoque pela nota ${note!.numero}.`);
    return { ...line, stockedQuantity: exactQuantity(quantity - there) };
  });
  const received = { ...receipt, items };
  stock(context, order, linesOf(order, received, costsOf(lines)));
  remember(context, order, receipt);
  return { receipt: received, note, told };
}

/** Orders that wait for such goods of this supplier. Which of them the note fulfils, only the receipt tells: few notes name their order. */
function waitingFor(context: Context, { pessoa, numero }: NfeJson, lines: readonly StockLine[]): string[] {
  const arrived = new Set(lines.filter(({ quantidade }) => quantidade > 0).map((line) => line.variationProductId || line.produtoId));
  const isOfVendor = ({ vendorId, vendorTaxId }: PurchaseOrderJson) =>
    Boolean(pessoa && ((vendorId && vendorId === pessoa.id) || (vendorTaxId && onlyCpfCnpj(vendorTaxId) === onlyCpfCnpj(pessoa.cpfCnpj))));
  return purchaseOrders(context)
    .list({ match: { status: AWAITED } })
    .filter((order) => isOfVendor(order) && order.items!.some((item) => openQuantity(item) > 0 && arrived.has(item.variationProductId || item.productId!)))
    .map((order) => `${orderLabel(order)} ainda espera mercadorias desta nota. Se são dele, registre nele o recebimento com a nota ${numero}: elas não entram outra vez no estoque.`);
}

followDeliveries({
  entering(context, note, lines) {
    const arrived = new Amounts();
    /** The same by product and batch. */
    const inBatches = new Amounts();
    const batchKey = (id: string, batch?: BatchInfoJson) => `${id} ${batch?.batchNumber?.toLowerCase() ?? ""}`;
    const numbers = new Set<string>();
    const arrivals = arrivalsOf(context, note);
    for (const { order, receipt } of arrivals) {
      numbers.add(String(order.number));
      for (const line of receipt.items ?? []) {
        arrived.add(stockedAs(order, line), line.quantity ?? 0);
        if (line.batch) inBatches.add(batchKey(stockedAs(order, line), line.batch), line.quantity ?? 0);
      }
    }
    const there = new Amounts();
    const idOf = (line: StockLine) => line.variationProductId || line.produtoId;
    // Goods of the same batch are the same goods; only what is left is taken off the others.
    const ofBatch = lines.map((line) => arrived.take(idOf(line), inBatches.take(batchKey(idOf(line), line.batch), line.quantidade)));
    const taken = lines.map((line, index) => ({ ...line, quantidade: exactQuantity(ofBatch[index]! + arrived.take(idOf(line), line.quantidade - ofBatch[index]!)) }));
    for (const line of taken) if (line.quantidade) there.add(idOf(line), line.quantidade);
    const rest = lines.map((line, index) => ({ ...line, quantidade: exactQuantity(line.quantidade - taken[index]!.quantidade) }));
    // The note knows what the goods cost in the end.
    const costs = costsOf(taken);
    for (const { order, receipt } of arrivals) stock(context, order, linesOf(order, receipt, costs), recostStock);
    const told = [...there].map(([id, quantity]) => `${inWords(context, id, quantity)} já no estoque pelo recebimento do pedido de compra ${[...numbers].join(", ")}.`);
    return { lines: rest, told: [...told, ...waitingFor(context, note, rest)] };
  },
  left(context, note) {
    for (const { order: { id = "" }, receipt: { id: receiptId } } of arrivalsOf(context, note)) {
      // Read anew: several receipts of the note may belong to one order.
      const order = purchaseOrders(context).get(id);
      const receipts = order.receipts!.map((receipt) => {
        if (receipt.id !== receiptId) return receipt;
        const lacking = receipt.items!.filter(({ stockedQuantity, quantity }) => stockedQuantity !== quantity);
        const whole = (items: readonly ReceiptItemJson[]): ReceiptJson => ({ ...receipt, items: items.map((line) => ({ ...line, stockedQuantity: line.quantity })) });
        stock(context, order, linesOf(order, whole(lacking)));
        stock(context, order, linesOf(order, receipt), recostStock);
        return whole(receipt.items!);
      });
      purchaseOrders(context).update(id, { ...order, receipts }, { version: false });
    }
  },
});
