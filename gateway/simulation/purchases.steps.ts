/** What the company buys: the supplier issues his note, Ana accepts it, and pays his bills. */
import type { PurchaseOrderJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { reais } from "./paper.ts";
import { billsOf, costForPrice, creditsOf, paidFor, purchases, type Purchase } from "./purchases.ts";
import { cents, isMissed, priceToday } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { CNPJ, COMPANY, productIds, products, SUPPLIER, type ProductId, type Town } from "./town.ts";

/**
 * One address serves both the shop on the supplier's note and the farmer on the company's.
 */
const place = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
  endCidadeCod: "3106200",
};
const taxes = { manual: true, icms: { origem: "0", cst: "102" }, pis: { cst: "49" }, cofins: { cst: "49" } };
const DAY = 86_400_000;

/**
 * Books an accepted note: the debt, the goods at the same value, and the cost of one piece with
 * its share of the freight. 3 boxes of 12 at 1000 cents with 1230 of freight make 4230 owed and
 * 117.5 a piece. The newest arrival replaces the product's earlier cost.
 */
const arrive = (town: Town, purchase: Purchase) => {
  const { boxes, each, product } = purchase;
  town.paper.owe(COMPANY, SUPPLIER, paidFor(purchase), "goods", purchase);
  town.paper.carry(SUPPLIER, "shop", product, boxes * each, purchase, paidFor(purchase));
  costForPrice(town).set(product, paidFor(purchase) / (boxes * each));
};
/**
 * Only the id is read, so a fetched note and a noted purchase both fit. The day is passed only
 * when a purchase is accepted again for its first day.
 */
const accept = (town: Town, { id }: { id?: string }, entradaDataHoraAceite?: string) =>
  town.call("Ana", "POST", "/nfe-entrada/aceitar", {
    ...{ id, entradaDataHoraAceite },
    naturezaOperacao: "Compra para revenda",
    entradaAplicaCalculoVendaCusto: true,
  });

/**
 * What is drawn before there is a note. Prices are in cents: `price` is for a box, and `freight`
 * for the whole delivery.
 */
type Goods = Pick<Purchase, "product" | "boxes" | "each" | "price" | "freight">;
const goodsText = ({ product, boxes, each, price, freight }: Goods) =>
  `${boxes} boxes at ${reais(price)}, each with ${each} ${products[product].unit} of ${products[product].name}${freight ? `, and ${reais(freight)} of freight` : ""}`;

/** The supplier issues his note, and it is fetched. */
async function fetchNote(town: Town, { product, boxes, each, price, freight }: Goods): Promise<NfeJson> {
  const total = boxes * price + freight;
  // The second bill takes the odd cent: 1001 is split into 500 and 501, so both together are the
  // total again.
  const half = Math.floor(total / 2);
  const { nfe } = await town.call<{ nfe: NfeJson }>("Pedro", "POST", "/nfe", {
    nfe: {
      pessoa: { nome: "Loja", cpfCnpj: CNPJ, ...place },
      naturezaOperacao: "VENDA",
      valorFrete: freight / 100,
      produtos: [
        {
          ...{ codigo: `${product}-${each}`, produtoNomeNfe: products[product].name, un: "CX" },
          ...{ quantidade: boxes, valorUnitario: price / 100, ncm: "04069020", cfop: "5102", impostos: taxes },
        },
      ],
    },
  });
  for (const [index, valor] of [half, total - half].entries()) {
    // The bills fall due 10 and 20 days from now.
    const vencimento = new Date(Date.now() + (index + 1) * 10 * DAY).toISOString();
    await town.call("Pedro", "POST", "/nfe/duplicatas", {
      nfeId: nfe.id,
      duplicata: { valor: valor / 100, vencimento },
    });
  }
  // The bills are added before the note is issued. Its key comes with the answer, and by this key
  // Ana imports the note into the company.
  const { nfe: sent } = await town.call<{ nfe: NfeJson }>("Pedro", "POST", `/nfe/${nfe.id}/emitir`);
  const { nfe: note } = await town.call<{ nfe: NfeJson }>("Ana", "POST", "/nfe-entrada/importa-pela-chave", {
    chave: sent.chave,
  });
  // This is the note as the company has it, so its id is the one for Ana's later calls, and not
  // that of Pedro's `nfe`.
  return note;
}

/** The shop counts pieces, and not boxes. Answers the item's id. */
async function countInPieces(town: Town, { id: nfeId, produtos }: NfeJson, { product, each }: Goods): Promise<string> {
  // The first item is enough, as `fetchNote` puts just one on the note.
  const [item] = produtos!;
  // The factor turns boxes into stock: 3 boxes with 12 each are counted as 36 pieces.
  const produto = { ...item, produtoId: product, conversaoUn: products[product].unit, conversaoFator: each };
  await town.call("Ana", "PUT", `/nfe-entrada/produtos/${item!.id}`, { nfeId, id: item!.id, produto });
  return item!.id!;
}

export const buy = step<Goods>({
  weight: 3,
  draw: (choice, town) => {
    // A silent town has no products to choose from here.
    const product = choice.one(town.isSilent ? [] : productIds);
    const each = choice.one([1, 12, 5]);
    // Rounded to whole cents for a box, about the usual cost, a tenth above it or 7 percent below.
    const price = Math.round(products[product].cost * each * choice.one([1, 1.1, 0.93]));
    const boxes = choice.number(1, 20);
    // Goods that cost more than they are sold for would get another price.
    const mostFreight = boxes * (priceToday(town, product) * each - price);
    // Freight must stay below the whole margin. If 12 pieces sell for 1200 cents and the box costs
    // 1000, 10 boxes leave 2000, and 1230 is possible; 5 boxes leave 1000, and only 0 is. Without
    // a margin not even 0 passes, and the list is empty.
    return {
      product,
      boxes,
      each,
      price,
      freight: choice.one([0, 0, 1230].filter((freight) => freight < mostFreight)),
    };
  },
  says: (goods) => `Pedro sells the company ${goodsText(goods)}. Ana accepts his note.`,
  take: async (goods, town) => {
    const note = await fetchNote(town, goods);
    const item = await countInPieces(town, note, goods);
    // The item has to be tied to the product and its pieces before acceptance, so that the goods
    // come in as pieces and not as boxes.
    await accept(town, note);
    const purchase: Purchase = {
      id: note.id!,
      key: note.chave!,
      item,
      ...goods,
      back: 0,
      since: new Date().toISOString(),
    };
    // Only purchases in this list can be sent back or undone later. `since` keeps the first day
    // for an acceptance that is repeated.
    purchases(town).push(purchase);
    arrive(town, purchase);
  },
});

/** One delivery for two orders: Ana counts what is for the first one, and accepts the note before the rest is counted. */
export const buyByOrders = step<Goods & { first: number }>({
  weight: 2,
  draw: (choice, town) => {
    const goods = buy.draw(choice, town);
    const pieces = goods.boxes * goods.each;
    // Both orders get at least one piece: 24 pieces allow 1 to 23 for the first. A single piece
    // can't be split, and leaves nothing to choose.
    return { ...goods, first: choice.number(1, choice.one(pieces > 1 ? [pieces - 1] : [])) };
  },
  says: ({ first, ...goods }) =>
    `Pedro brings ${goodsText(goods)}. Ana counts ${first} of them for an order, accepts his note, and counts the rest for another order.`,
  take: async ({ first, ...goods }, town) => {
    const note = await fetchNote(town, goods);
    await countInPieces(town, note, goods);
    const { product, each, boxes, price } = goods;
    const { id: vendorId, nome: vendorName, cpfCnpj: vendorTaxId } = note.pessoa!;
    const ask = async (path: string, body = {}) =>
      (await town.call<{ purchaseOrder: PurchaseOrderJson }>("Ana", "POST", `/purchase-orders${path}`, body))
        .purchaseOrder;
    // Places and issues an order for the whole delivery, but receives only `quantity` of it. It
    // answers a function that closes the order, so the caller decides when the rest is given up.
    const receive = async (quantity: number) => {
      // The order counts pieces, so the price of a box is divided: 1200 cents for 12 pieces make 1
      // each.
      const items = [{ productId: product, quantity: boxes * each, unitPrice: price / each / 100 }];
      const { id } = await ask("", { purchaseOrder: { vendorId, vendorName, vendorTaxId, items } });
      const order = await ask(`/${id}/issue`);
      const counted = [{ itemId: order.items![0]!.id, quantity }];
      await ask(`/${id}/receipt`, { receipt: { invoiceNumber: String(note.numero), items: counted } });
      return () => ask(`/${id}/close`, { reason: "O resto não vem" });
    };
    // The order of these calls is the point of the step: one receipt comes before acceptance and
    // one after it, and both orders are still open until everything is counted. With 24 pieces and
    // 10 counted first, the second order gets 14.
    const closeFirst = await receive(first);
    await accept(town, note);
    const closeSecond = await receive(boxes * each - first);
    await closeFirst();
    await closeSecond();
    // Two receipts, but one delivery: debt and goods are booked once. The purchase is not added to
    // `purchases`, so it is never drawn for sending back or undoing.
    arrive(town, { id: note.id!, key: note.chave!, item: "", ...goods, back: 0, since: new Date().toISOString() });
  },
});

/** Nobody has ordered these goods, and they stay where they are. */
export const disownNote = step<Goods>({
  weight: 1,
  draw: (choice, town) => buy.draw(choice, town),
  says: (goods) => `Pedro's note on ${goodsText(goods)} is a mistake, and Ana disowns it at the authority.`,
  // Neither debt nor goods are booked on paper. The step fails if the system still lets Ana accept
  // the note.
  take: async (goods, town) => {
    const note = await fetchNote(town, goods);
    await town.call("Ana", "POST", `/nfe-entrada/${note.id}/desconhecer`);
    if (await town.tries(accept(town, note))) throw new Error("A note can be accepted after it was disowned.");
  },
});

/** Who writes no notes himself, such as a farmer, gets one of the company. */
export const buyFromFarmer = step<{ product: ProductId; quantity: number; price: number }>({
  weight: 1,
  draw: (choice, town) => {
    const product = choice.one(town.isSilent ? [] : productIds);
    // This price is for one piece, unlike the price of a box in `Goods`.
    const price = Math.round(products[product].cost * choice.one([1, 1.2, 0.8]));
    return { product, quantity: choice.number(1, 200), price };
  },
  says: ({ product, quantity, price }) =>
    `Ana takes ${quantity} ${products[product].unit} of ${products[product].name} from a farmer, by a note of her own, at ${reais(price)}.`,
  take: async ({ product, quantity, price }, town) => {
    const { nfe } = await town.call<{ nfe: NfeJson }>("Ana", "POST", "/nfe", {
      nfe: {
        ...{ tipoOperacao: "e", naturezaOperacao: "COMPRA" },
        pessoa: { nome: "Sítio Alegre", cpfCnpj: "11144477735", ...place },
        produtos: [{ produtoId: product, quantidade: quantity, valorUnitario: price / 100, cfop: "1102" }],
      },
    });
    await town.call("Ana", "POST", `/nfe/${nfe.id}/emitir`);
    // The goods come in at their value, 10 pieces at 250 as 2500 cents, but no debt to the
    // supplier is booked, and `costForPrice` stays as it was.
    town.paper.carry("farmer", "shop", product, quantity, undefined, quantity * price);
  },
});

/**
 * Purchases whose acceptance holds at the moment; one that is accepted again is back among them.
 */
const standing = (town: Town) => purchases(town).filter(({ isUndone }) => !isUndone);
const text = ({ boxes, product }: Purchase) => `the ${boxes} boxes of ${products[product].name}`;

export const payBillOfSupplier = step<{ isLess?: boolean }>({
  weight: 3,
  draw: (choice, town) => {
    // The chosen purchase is not used: `take` pays the bill that is due first, whichever purchase
    // it belongs to.
    choice.one(standing(town));
    return { isLess: choice.one([false, true]) };
  },
  says: ({ isLess }) =>
    `Ana pays the supplier's next bill by Pix, ${isLess ? "less what he owes for returned goods" : "whatever he owes for returned goods"}.`,
  take: async ({ isLess = false }, town) => {
    const [bill] = await billsOf(town);
    // A purchase may stand while its bills are already paid.
    if (!bill) throw new NotNow();
    const credits = isLess ? await creditsOf(town) : [];
    // Credits are taken off one after the other, and never below zero: a bill of 1000 with credits
    // of 300 and 900 leaves 700, then 0. Without `isLess` the whole bill is left.
    const left = credits.reduce((rest, { divida }) => Math.max(0, rest - cents(divida)), cents(bill.divida));
    // The full debt is sent as the payment in both cases; `withdrawnBefore` tells the system
    // whether credits come off first.
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      id: bill.id,
      tipo: "pag",
      pagamento: { formaPagamentoId: "pix", valor: bill.divida },
      withdrawnBefore: isLess,
    });
    // When the credits cover the whole bill, nothing leaves the bank.
    if (left) town.paper.pay("bank", SUPPLIER, left, "Ana");
    town.tell(`He gets ${reais(left)}.`);
  },
});

/** Some of the goods are not good: they go back with the company's note, and are no longer owed. */
export const sendBack = step<{ purchase: Purchase; boxes: number }>({
  weight: 2,
  draw: (choice, town) => {
    const purchase = choice.one(town.isSilent ? [] : standing(town).filter(({ boxes, back }) => boxes > back));
    // Earlier returns count: of 10 boxes with 4 already back, 1 to 6 can go.
    return { purchase, boxes: choice.number(1, purchase.boxes - purchase.back) };
  },
  says: ({ purchase, boxes }) => `Ana sends ${boxes} of ${text(purchase)} back to the supplier.`,
  take: async ({ purchase, boxes }, town) => {
    const { id, item, product, each, price } = purchase;
    const { nfe } = await town.call<{ nfe: NfeJson }>("Ana", "POST", "/nfe-entrada/gerar-devolucao", {
      ...{ ids: [id], force: true },
      itensADevolver: [{ id: item, un: "CX", quantidadeDevolver: boxes }],
    });
    await town.call("Ana", "POST", `/nfe/${nfe.id}/emitir`);
    purchase.back += boxes;
    town.returnNotes.push(boxes * price);
    // Only the price of the boxes comes off, and the freight stays owed: 2 boxes at 1000 cents
    // lower the debt by 2000. If the bill was paid before, the supplier now owes this.
    town.paper.owe(COMPANY, SUPPLIER, -boxes * price, "goods that went back", purchase);
    // Stock is kept in pieces, so 2 boxes with 12 each take 24 from the shop.
    town.paper.carry("shop", SUPPLIER, product, boxes * each, purchase);
  },
});

/** The note was accepted by mistake. Whether it counts again afterwards is up to Ana. */
export const undoAcceptance = step<{ purchase: Purchase; isAcceptedAgain: boolean; hasOldDay?: boolean }>({
  weight: 1,
  draw: (choice, town) => {
    // Purchases with returned boxes are left out, since `take` reverses the whole debt and all
    // pieces.
    const purchase = choice.one(standing(town).filter((one) => !one.back));
    // A product for which `isMissed` holds is accepted again in any case.
    const isAcceptedAgain = choice.one([true, false]) || isMissed(town, purchase.product);
    return { purchase, isAcceptedAgain, hasOldDay: choice.one([false, true]) };
  },
  says: ({ purchase, isAcceptedAgain, hasOldDay }) =>
    `Ana takes back that she has accepted ${text(purchase)}${isAcceptedAgain ? `, and accepts them again${hasOldDay ? " for the same day" : ""}` : ""}.`,
  take: async ({ purchase, isAcceptedAgain, hasOldDay }, town) => {
    const { boxes, each, product } = purchase;
    await town.call("Ana", "POST", `/nfe-entrada/${purchase.id}/desfazer-aceite`);
    purchase.isUndone = true;
    // The opposite of `arrive`: cost, debt and goods are all taken back, with the same amounts.
    // Without its entry the product is passed over by the sentence on costs until goods arrive
    // again.
    costForPrice(town).delete(product);
    town.paper.owe(COMPANY, SUPPLIER, -paidFor(purchase), "not accepted", purchase);
    town.paper.carry("shop", SUPPLIER, product, boxes * each, purchase, paidFor(purchase));
    if (!isAcceptedAgain) return;
    // `since` is not changed here, so it stays the day of the first acceptance however often this
    // is repeated.
    await accept(town, purchase, hasOldDay ? purchase.since : undefined);
    purchase.isUndone = false;
    // Books everything anew, so after undoing and accepting again the purchase counts once.
    arrive(town, purchase);
  },
});
