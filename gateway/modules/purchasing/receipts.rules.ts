/** Receipts of orders: counts the goods, adds them to stock, and expects their note. */
import {
  PurchaseOrderService,
  type PurchaseOrderItemJson,
  type PurchaseOrderJson,
  type ReceiptItemJson,
  type ReceiptJson,
} from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { fromCents, lineTotal, proportion, sum, toCents } from "../../../src/core/money/money.ts";
import { cleanKey, parseChaveAcesso } from "../../../src/modules/nfe/shared/accessKey.ts";
import {
  AWAITED,
  exactQuantity,
  noteNumber,
  openQuantity,
  stockedAs,
} from "../../../src/modules/purchasing/shared/orderRules.ts";
import { sourcesWhere } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { expectNote, linkedTo } from "../nfe/shared/incoming.ts";
import { notes } from "../nfe/shared/notes.ts";
import { keepLastPrice, recallLastPrices } from "../products/shared/change.ts";
import { ownCode } from "../products/shared/find.ts";
import {
  bringsNotesLater,
  freeRest,
  keyOfReceipt,
  maybeNoted,
  receiveGoods,
  receiveRest,
  withoutReceipt,
  withoutRest,
} from "./deliveries.ts";
import { demandConsent } from "./orderApproval.ts";
import { changePurchaseOrder, orderLabel, purchaseOrders, quantitiesOnOrder, settledOrder } from "./shared/orders.ts";

/**
 * A product may have got variations since it was ordered. Of its item, the quantity that has come becomes an item of the named variation; the rest
 * stays open.
 */
function withVariations(
  context: Context,
  order: PurchaseOrderJson,
  lines: readonly ReceiptItemJson[] = [],
): { order: PurchaseOrderJson; lines: ReceiptItemJson[] } {
  // Reassigned after each split, so that a second line for the same item divides what the first
  // one left.
  let items = order.items ?? [];
  const named = lines.map(({ variationProductId = "", ...line }): ReceiptItemJson => {
    const item = items.find(({ id }) => id === line.itemId);
    // Drops `variationProductId` from a line that needs no split. On a stored line it thus marks
    // that this receipt made the split, which `withoutVariations` relies on. An unknown item
    // passes through here and is refused in `countedLines`.
    if (!variationProductId || !item || item.variationProductId === variationProductId) return line;
    const product = context.records(ProdutoSchema).find(variationProductId);
    // An item that already is a variation cannot become another one, and the named product must be
    // a variation of the very product ordered.
    if (item.variationProductId || !product || product.variation?.parentId !== item.productId)
      throw invalid(`A variação informada não é de ${item.productName}.`, "items");
    // Takes no more than is still open. If 12 come of 10 open, the new item gets 10 while the line
    // keeps 12, so the surplus still shows in the check for excess.
    const quantity = Math.min(line.quantity ?? 0, openQuantity(item));
    const rest = exactQuantity(item.quantity! - quantity);
    // Of 10 ordered with 4 arriving, the old item stays with 6 and a new one gets 4. If nothing is
    // left over, the item itself turns into the variation and keeps its id. `receivedQuantity`
    // starts at 0, as the caller adds the line's quantity afterwards.
    const own: PurchaseOrderItemJson = {
      ...item,
      id: rest ? newId() : item.id,
      variationProductId,
      productCode: ownCode(product),
      productName: product.nome,
      quantity,
      receivedQuantity: 0,
    };
    items = items.flatMap((one) => (one === item ? [...(rest ? [{ ...item, quantity: rest }] : []), own] : one));
    // The line must follow the goods to the new item, or its quantity would be counted on the
    // rest.
    return { ...line, itemId: own.id, variationProductId };
  });
  return { order: { ...order, items }, lines: named };
}

/** Forgets the variations that an undone receipt has named: it may have been undone because another one had come. */
function withoutVariations(
  context: Context,
  order: PurchaseOrderJson,
  { items: lines }: ReceiptJson,
): PurchaseOrderJson {
  let items = order.items ?? [];
  for (const { itemId, variationProductId } of lines ?? []) {
    const own = items.find(({ id }) => id === itemId);
    const product = context.records(ProdutoSchema).find(own?.productId ?? "");
    // Lines that split nothing are passed over, and so is an item whose parent product no longer
    // exists.
    if (!variationProductId || !own || !product) continue;
    // The rest is recognized by product and price, not by id. If it is found, 6 and 4 become 10
    // again; if not, the item itself turns back into the plain product.
    const rest = items.find(
      (one) => one.productId === own.productId && !one.variationProductId && one.unitPrice === own.unitPrice,
    );
    const whole: PurchaseOrderItemJson = rest
      ? { ...rest, quantity: exactQuantity(rest.quantity! + own.quantity!) }
      : { ...own, variationProductId: "", productCode: ownCode(product), productName: product.nome };
    // Puts the joined item where the rest stood and removes the split one.
    items = items.flatMap((one) => (one === (rest ?? own) ? [whole] : one === own ? [] : [one]));
  }
  return { ...order, items };
}

/** The counted quantities, one line for each item. */
function countedLines(
  { items: ordered = [] }: PurchaseOrderJson,
  lines: readonly ReceiptItemJson[] = [],
): ReceiptItemJson[] {
  const counted = new Map<string, ReceiptItemJson>();
  for (const line of lines) {
    const { itemId = "", quantity = 0 } = line;
    // Zero means not counted, so a form may send all items of the order.
    if (!quantity) continue;
    const item = ordered.find(({ id }) => id === itemId);
    if (!item) throw invalid("O recebimento traz um item que não está no pedido.", "items");
    // Callers look up a single line per item, so a second one would be lost without notice.
    if (counted.has(itemId)) throw invalid(`${item.productName} aparece duas vezes no recebimento.`, "items");
    // Product and name are taken from the order, whatever the request says.
    counted.set(itemId, {
      ...line,
      quantity: exactQuantity(quantity),
      productId: item.productId,
      productName: item.productName,
    });
  }
  if (!counted.size) throw invalid("Informe a quantidade recebida de ao menos um item.", "items");
  return [...counted.values()];
}

/**
 * Returns one text for the items that got more than was ordered, or an empty string if there are
 * none, which the caller takes as no excess. With 10 KG ordered and 12 received, the text names
 * both quantities.
 */
function excessOf(items: readonly PurchaseOrderItemJson[]): string {
  const over = items.filter(({ quantity = 0, receivedQuantity = 0 }) => exactQuantity(receivedQuantity - quantity) > 0);
  return over
    .map(
      ({ productName, quantity, receivedQuantity, unit }) =>
        `${productName}: pedido ${quantityText(quantity)} ${unit}, recebido ${quantityText(receivedQuantity)} ${unit}`,
    )
    .join("; ");
}

/** Checks the note's key or number, by which the supplier's note later finds the receipt, so that nothing enters stock twice. */
function demandInvoice({
  invoiceKey = "",
  invoiceNumber = "",
}: ReceiptJson): Pick<ReceiptJson, "invoiceKey" | "invoiceNumber"> {
  // The key may be left out, but one that is given must be valid.
  const key = cleanKey(invoiceKey);
  if (key && !isValidAccessKey(key))
    throw invalid("A chave de acesso não confere. Verifique os 44 caracteres.", "invoiceKey");
  // A number that was typed takes precedence over the one contained in the key.
  const number = invoiceNumber.trim() || String(parseChaveAcesso(key)?.numero ?? "");
  if (!number)
    throw invalid(
      'Informe o número ou a chave da nota do fornecedor. Se não houver nota, escreva "S/N" no número.',
      "invoiceNumber",
    );
  return { invoiceKey: key, invoiceNumber: number };
}

/** Uses the order's prices as last purchase prices, until the note has the real ones. */
function keepLastPrices(context: Context, { items = [] }: PurchaseOrderJson, lines: readonly ReceiptItemJson[]): void {
  for (const { itemId } of lines) {
    const item = items.find(({ id }) => id === itemId)!;
    // Keeps the price under the product that goes into stock, which `undoReceipt` needs in the
    // same form to take it back.
    keepLastPrice(context, stockedAs(item), item.unitPrice);
  }
}

/** Creates the incoming note for one or several receipts, with its share of the order's freight, charges and discount. */
function noteOfReceipts(context: Context, order: PurchaseOrderJson, receipts: readonly ReceiptJson[]): string {
  // The last receipt is the one just entered, so its key and number apply to the whole note.
  const { invoiceKey, invoiceNumber } = receipts.at(-1)!;
  const items = receipts.flatMap((receipt) => receipt.items ?? []);
  const numero = noteNumber(invoiceNumber);
  if (!invoiceKey && !numero)
    throw invalid("Para gerar a nota de entrada, informe o número ou a chave da nota.", "invoiceNumber");
  // Expects the order as `withVariations` returned it, because lines may refer to items that were
  // split off just now.
  const produtos = items.map((line) => {
    const { productId, variationProductId, productCode, productName, unit, unitPrice } = order.items!.find(
      ({ id }) => id === line.itemId,
    )!;
    const item = {
      id: newId(),
      produtoId: productId,
      variationProductId,
      produtoNome: productName,
      produtoNomeNfe: productName,
      codigo: productCode,
      un: unit,
      conversaoUn: unit,
      quantidade: line.quantity,
      valorUnitario: unitPrice,
    };
    const product = context.records(ProdutoSchema).find(productId!);
    // A product that has been deleted does not stop the note; its line goes in without a link.
    return product
      ? { ...linkedTo(context, item, product, "Vinculado pelo pedido de compra"), produtoNome: productName }
      : item;
  });
  const goods = sum(produtos.map(({ valorUnitario, quantidade }) => fromCents(lineTotal(valorUnitario, quantidade))));
  // Shares an amount by the value of the goods received: with 250 of a subtotal of 1000, a freight
  // of 30 gives 7.50. Without a subtotal the share is 0, which avoids dividing by zero.
  const part = (whole?: number) =>
    order.subtotalAmount ? fromCents(proportion(toCents(whole), goods, order.subtotalAmount)) : 0;
  const note = expectNote(context, {
    chave: invoiceKey,
    numero,
    produtos,
    pessoa: {
      id: order.vendorId,
      nome: order.vendorName,
      cpfCnpj: onlyCpfCnpj(order.vendorTaxId),
      ie: order.vendorStateRegistration,
      telefone: order.vendorPhone,
      email: order.vendorEmail,
      endCep: order.vendorZipCode,
      endEndereco: order.vendorAddress,
      endNumero: order.vendorAddressNumber,
      endBairro: order.vendorNeighborhood,
      endCidade: order.vendorCity,
      endCidadeCod: order.vendorCityCode,
      endUf: order.vendorState,
    },
    valorFrete: part(order.freightAmount),
    valorSeguro: part(order.insuranceAmount),
    valorOutrasDespesas: part(order.otherAmount),
    descontoValor: part(order.discountAmount),
  });
  return note.id!;
}

/** Refuses if a colleague has entered a receipt meanwhile, which may be for the same delivery. */
function demandNothingNew({ receipts = [] }: PurchaseOrderJson, known = receipts.length): void {
  // `known` is the number of receipts that the user saw. If he saw 1 and there are 2 by now, the
  // request is refused with what the latest one brought. A caller that sends no number passes.
  const latest = receipts.at(-1);
  if (!latest || known >= receipts.length) return;
  const what = latest.items!.map(({ productName, quantity }) => `${productName}: ${quantityText(quantity)}`).join(", ");
  const text = `${latest.userName} registrou um recebimento deste pedido agora há pouco (${what}). Confira o que ainda falta.`;
  throw new Refusal(409, "RECEIPT_MEANWHILE", text);
}

/** Whether the receipt's note still exists. */
const hasNote = (context: Context, { nfeId = "" }: ReceiptJson) => Boolean(nfeId && notes(context).find(nfeId));

function demandAwaited(order: PurchaseOrderJson): void {
  if (AWAITED.includes(order.status!)) return;
  const isDraft = order.status === "PURCHASE_ORDER_STATUS_DRAFT";
  throw invalid(
    isDraft ? "Emita o pedido antes de registrar recebimentos." : `${orderLabel(order)} não espera mais mercadorias.`,
  );
}

// Checks, stock, note and order change in one transaction. The callback works out the new order,
// `changePurchaseOrder` stores it, and only then is the rest of a note assigned to other receipts.
rule(
  PurchaseOrderService.method.registerReceipt,
  ({ purchaseOrderId, receipt = {}, generateNfeEntrada, acceptExcess, knownReceipts, countedBefore }, context) =>
    context.transaction(() => {
      const avisos: string[] = [];
      // Set inside the callback but called after the order is stored: a change that it made to
      // this order earlier would be overwritten by the callback's result.
      let assignRest: (() => void) | undefined;
      const { id = "" } = changePurchaseOrder(context, purchaseOrderId, (known) => {
        // Comes before anything is changed, and looks at the order as loaded, since `freeRest` may
        // return it with other receipts.
        demandNothingNew(known, knownReceipts);
        const { order: stored, freed } = freeRest(context, known, receipt);
        const earlier = stored.receipts ?? [];
        demandAwaited(stored);
        // Must run before the lines are counted, so that they already point to the items split off
        // for their variations.
        const { order, lines: named } = withVariations(context, stored, receipt.items);
        const lines = countedLines(order, named);
        const invoice = demandInvoice(receipt);
        const items = order.items!.map((item) => {
          const line = lines.find(({ itemId }) => itemId === item.id);
          return line ? { ...item, receivedQuantity: exactQuantity(item.receivedQuantity! + line.quantity!) } : item;
        });
        // Looks just at the items of this receipt, so that a surplus accepted earlier on another
        // item is not asked about again.
        const excess = excessOf(items.filter(({ id }) => lines.some(({ itemId }) => itemId === id)));
        if (excess && !acceptExcess)
          throw new Refusal(409, "MORE_THAN_ORDERED", `Chegou mais do que foi pedido. ${excess}.`);
        // Consent is asked for the order as it would cost with the surplus: for 10 ordered and 12
        // received, with 12. The raised quantities serve this check alone; the stored item keeps
        // its 10.
        if (excess)
          demandConsent(
            context,
            settledOrder({
              ...order,
              items: items.map((item) => ({ ...item, quantity: Math.max(item.quantity!, item.receivedQuantity!) })),
            }),
          );

        const { user } = context.caller;
        const now = new Date().toISOString();
        const entered: ReceiptJson = {
          id: newId(),
          receiptDate: receipt.receiptDate ?? now,
          notes: receipt.notes,
          ...invoice,
          items: lines,
          createdAt: now,
          userId: user?.id,
          userName: user?.name ?? "Sistema",
        };
        // What gets stored is `kept`, the receipt as `receiveGoods` returns it, not `entered`. The
        // first note brought, if any, becomes the receipt's note.
        const { receipt: kept, brought, told } = receiveGoods(context, order, entered, countedBefore);
        const note = brought[0]?.note;
        avisos.push(...told);
        // Bills come with the supplier's note: where there is none, nobody would be reminded to pay him.
        if (!invoice.invoiceKey && !noteNumber(invoice.invoiceNumber) && !bringsNotesLater(context, order, kept))
          avisos.push(
            `Sem nota, nenhuma conta a pagar é criada. Lance em Contas a pagar o que se deve a ${order.vendorName || "quem entregou"}.`,
          );
        assignRest = () => {
          for (const one of brought) {
            // Receipts that `freeRest` has released are passed on with the note they belonged to,
            // so that its rest can be assigned anew.
            const others = freed.filter(({ receipt: own }) => own.nfeId === one.note.id);
            receiveRest(
              context,
              one.note,
              one.rest,
              others.map((arrival) => arrival.order),
            );
          }
        };
        // Without a note the order's prices are the best known, and the user is told if the goods
        // may already have come with one.
        if (!note) {
          keepLastPrices(context, order, lines);
          avisos.push(...maybeNoted(context, order, kept));
        }
        // Include earlier receipts of the same note that have none yet.
        const together =
          generateNfeEntrada && !note
            ? [
                ...earlier.filter(
                  (other) =>
                    !hasNote(context, other) &&
                    keyOfReceipt(context, order, other) === keyOfReceipt(context, order, kept),
                ),
                kept,
              ]
            : [kept];
        // A note that exists already takes precedence, so `generateNfeEntrada` does not create a
        // second one for the same goods.
        const nfeId = note?.id ?? (generateNfeEntrada ? noteOfReceipts(context, order, together) : "");
        // Receipts are matched by object identity, so `together` must hold the very objects from
        // `earlier` and `kept`. The status considers all items: with 4 of 10 received the order is
        // partial, even if another item is complete.
        return {
          ...order,
          items,
          receipts: [...earlier, kept].map((one) => (together.includes(one) ? { ...one, nfeId } : one)),
          status: items.some((item) => openQuantity(item) > 0)
            ? "PURCHASE_ORDER_STATUS_PARTIAL"
            : "PURCHASE_ORDER_STATUS_RECEIVED",
        };
      });
      assignRest?.();
      // Read again, because assigning the rest may have changed the order after it was stored.
      return { purchaseOrder: purchaseOrders(context).get(id), avisos };
    }),
);

/** Undoes a wrong receipt, so that it can be entered again. */
rule(PurchaseOrderService.method.undoReceipt, ({ purchaseOrderId, receiptId }, context) => ({
  purchaseOrder: changePurchaseOrder(context, purchaseOrderId, (order) => {
    // If there is no such receipt, the callback returns the same object, by which
    // `changePurchaseOrder` knows that there is nothing to store.
    const receipt = order.receipts?.find(({ id }) => id === receiptId);
    // Undone already, by a call whose answer was lost.
    if (!receipt) return order;
    if (receipt !== order.receipts!.at(-1))
      throw invalid("Só o último recebimento pode ser desfeito. Abra o pedido de novo.", "receiptId");
    // Its goods came with their note, and stay.
    if (receipt.fromNote) return withoutRest(order, receipt);
    const left = withoutReceipt(context, order, receipt);
    // A note made from the receipt must be deleted first; the supplier's own may stay.
    if (notes(context).find(receipt.nfeId ?? "")?.entradaSemXml)
      throw invalid(`Este recebimento gerou a nota de entrada ${receipt.invoiceNumber}. Exclua-a antes.`);
    // Looked up while the items split off for variations still exist, as the receipt's lines refer
    // to their ids.
    const bought = (receipt.items ?? []).map(({ itemId }) => order.items!.find(({ id }) => id === itemId)!);
    recallLastPrices(
      context,
      bought.map((item) => [stockedAs(item), item.unitPrice]),
    );
    // Comes last, since it may remove items to which the receipt's lines point.
    return withoutVariations(context, left, receipt);
  }),
}));

// --- Purchases of a product

const PAGE = 50;

rule(PurchaseOrderService.method.productPurchases, ({ productId = "", page = 1 }, context) => {
  const { variations = {} } = context.records(ProdutoSchema).get(productId);
  // Stock entries are kept under the variation that was bought, so its parent shows the purchases
  // of all of them. Variations without an id are dropped.
  const family = [productId, ...Object.values(variations).flatMap(({ id }) => id || [])];
  // Fetches 51 rows for a page of 50, just to learn whether more follow. Page 3 skips 100 rows; a
  // page below 1 is read as the first.
  const found = context.records(MovimentoEstoqueSchema).list({
    match: {
      produtoId: family,
      origem: sourcesWhere("isPurchase"),
      tipo: "ENTRADA",
      estornoDeId: "",
      estornadoPorId: "",
    },
    // Leave out entries without a supplier, such as found goods.
    conditions: [{ fieldName: "pessoaId", operator: "NOT_NULL" }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: PAGE + 1,
    skip: PAGE * (Math.max(page, 1) - 1),
  });
  // Counts issued orders but not drafts. Quantities are kept by variation, so they are added up
  // over the family below.
  const onOrder = quantitiesOnOrder(context);
  return {
    purchases: found
      .slice(0, PAGE)
      .map(
        ({
          id,
          createdAt,
          pessoaNome,
          origem,
          origemNumero,
          referencia,
          produtoNome,
          un,
          quantidade,
          custoUnitario,
        }) => ({
          id,
          date: createdAt,
          vendorName: pessoaNome,
          document: origem === "NFE_ENTRADA" ? `NF-e ${origemNumero}` : referencia,
          productName: produtoNome,
          unit: un,
          quantity: quantidade,
          unitPrice: custoUnitario,
          totalAmount: fromCents(lineTotal(custoUnitario, quantidade)),
        }),
      ),
    hasMore: found.length > PAGE,
    onOrder: exactQuantity(family.reduce((total, id) => total + (onOrder.get(id) ?? 0), 0)),
  };
});
