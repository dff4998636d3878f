/** The online store: customers buy on its pages, and pay at once or later. */
import type { CheckoutDataJson, CheckoutPaymentResponseJson } from "#schema/ecommerce/checkout_pb.js";
import type { CartJson } from "#schema/ecommerce/store_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { newStore } from "../../src/modules/store/shared/model.ts";
import { priceOf, reais, type Line } from "./paper.ts";
import { payCode } from "./pay.ts";
import { cents, closeSale, linesText, priceToday, taxesOf } from "./sales.ts";
import { step, type Choice } from "./story.ts";
import { COMPANY, customers, ORG, perTown, productIds, products, type Customer, type Sale, type Town } from "./town.ts";

/** Where the store delivers, and what that costs in cents. */
const zone = { id: "minas", name: "Minas Gerais", cepFrom: "30000000", cepTo: "39999999" };
const FREIGHT = 1290;
const niece = {
  cep: "32010050",
  endereco: "Rua da Sobrinha",
  numero: "12",
  bairro: "Centro",
  cidade: "Contagem",
  uf: "MG",
};

const opened = perTown(() => ({ isOpen: false }));

async function open(town: Town): Promise<void> {
  if (opened(town).isOpen) return;
  const ecommerce = {
    ...newStore(),
    storeSlug: "emporio",
    storeInfo: { storeName: "Empório" },
    paymentMode: "PAYMENT_MODE_BOTH",
    delivery: { deliveryType: "DELIVERY_TYPE_BOTH", zones: [{ ...zone, fee: FREIGHT / 100, days: 2 }] },
  };
  await town.call("Ana", "POST", "/ecommerce", { ecommerce });
  const desconto = { nome: "Dez", tipo: "TIPO_DESCONTO_CUPOM", descontoPercentual: 10, todosOsItens: true };
  await town.call("Ana", "POST", "/descontos", { desconto: { ...desconto, coupon: { code: "DEZ" } } });
  opened(town).isOpen = true;
}

/** What a line costs with a coupon over 10 %. */
const withCoupon = (line: Line): Line => {
  const total = priceOf([line]);
  return { ...line, price: (total - Math.round(total / 10)) / line.quantity, isSettled: true };
};

interface Wanted {
  customer: Customer;
  lines: Line[];
  hasCoupon: boolean;
  /** Whether the goods go to somebody else's address. */
  isPresent?: boolean;
}

function drawWanted(choice: Choice, town: Town): Wanted {
  const product = choice.one(productIds.filter((id) => products[id].unit === "UN"));
  const line = { product, quantity: choice.number(1, 4), price: priceToday(town, product) };
  const customer = choice.one(Object.keys(customers) as Customer[]);
  // Paper splits no cent when one of several pieces comes back.
  const hasCoupon = choice.one([false, false, line.price % 10 === 0]);
  return { customer, hasCoupon, lines: [hasCoupon ? withCoupon(line) : line] };
}
const wantedText = ({ customer, lines, hasCoupon }: Wanted) =>
  `${customer} orders ${linesText(lines)} in the online store${hasCoupon ? ", with a coupon" : ""}`;

/** What somebody wants to buy, and the Pix code or boleto that he holds for it. */
interface Order extends Wanted {
  cart: string;
  code: string;
  asked: number;
}

const ask = <T>(town: Town, customer: Customer, verb: string, path: string, body: object = {}) =>
  town.call<T>("stranger", verb, `/public/${path}`, { deviceId: `dev_1_${customer.toLowerCase()}`, ...body });

async function order(town: Town, wanted: Wanted, way: "pix" | "boleto"): Promise<Order> {
  const { customer, lines, hasCoupon, isPresent } = wanted;
  await open(town);
  let cart: CartJson = {};
  for (const { product: itemId, quantity } of lines)
    ({ cart } = await ask<{ cart: CartJson }>(town, customer, "POST", "loja/emporio/cart/add", {
      cartId: cart.id,
      itemId,
      itemType: "product",
      quantity,
    }));
  const page = `checkout/${ORG}/${cart.id}`;
  const { cpfCnpj } = customers[customer];
  // Beside the form, in which he has just begun to type.
  if (hasCoupon) await ask(town, customer, "POST", `${page}/coupon`, { code: "DEZ", cpfCnpj });
  const typed = {
    pessoa: {
      nome: customer,
      cpfCnpj,
      email: `${customer.toLowerCase()}@cliente.example`,
      telefone: "31999990000",
    },
    delivery: isPresent ? { type: "delivery", address: niece, shipping: { id: zone.id } } : { type: "pickup" },
  };
  const { pedido } = await ask<CheckoutDataJson>(town, customer, "POST", `${page}/progress`, typed);
  const asked = cents(pedido!.valorTotal);
  const { transactionId } = await ask<CheckoutPaymentResponseJson>(town, customer, "POST", `${page}/${way}`, {
    ...typed,
    formaPagamentoId: way,
    expectedValue: pedido!.valorTotal,
  });
  town.paper.ask(customer, "the online store", asked, priceOf(lines) + (isPresent ? FREIGHT : 0));
  town.tell(`The store asks for ${reais(asked)}.`);
  return { ...wanted, cart: cart.id!, code: transactionId!, asked };
}

/** A cart has become a sale. */
function sell(town: Town, { customer, lines, isPresent }: Order, id: string): Sale {
  const sentTo = { street: niece.endereco, freight: FREIGHT };
  const sale: Sale = { id, customer, seller: "", lines, ...(isPresent && { isDelivered: true, sentTo }) };
  town.sales.push(sale);
  town.paper.owe(customer, COMPANY, priceOf(lines), "goods", sale);
  town.paper.owe(customer, COMPANY, sale.sentTo?.freight ?? 0, "freight", sale);
  for (const { product, quantity } of isPresent ? [] : lines)
    town.paper.carry("shop", customer, product, quantity, sale);
  return sale;
}

async function pay(town: Town, made: Order): Promise<void> {
  const { customer, cart, code, asked } = made;
  await payCode(town, code);
  const { pedido } = await ask<CheckoutDataJson>(town, customer, "GET", `checkout/${ORG}/${cart}`);
  const sale = sell(town, made, pedido!.id!);
  town.paper.pay(customer, "bank", asked, "office", sale);
  town.settled.add(sale);
  closeSale(town, sale);
}

export const buyOnline = step<Wanted>({
  weight: 3,
  draw: drawWanted,
  says: (wanted) => `${wantedText(wanted)}, and pays by Pix.`,
  take: async (wanted, town) => pay(town, await order(town, wanted, "pix")),
});

/** A present: João brings it to another address. */
export const sendPresent = step<Wanted>({
  weight: 2,
  draw: (choice, town) => {
    const wanted = drawWanted(choice, town);
    // Freight is taxed like the goods, and taxes that a note adds to it are not worked out on paper.
    return { ...wanted, lines: choice.one(taxesOf(wanted.lines) ? [] : [wanted.lines]), isPresent: true };
  },
  says: (wanted) => `${wantedText(wanted)} for his niece in another town, and pays by Pix.`,
  take: async (wanted, town) => pay(town, await order(town, wanted, "pix")),
});

/** Orders whose buyers have not paid yet. */
const unpaid = perTown((): Order[] => []);

export const orderOnline = step<Wanted & { way: "pix" | "boleto" }>({
  weight: 3,
  draw: (choice, town) => ({ ...drawWanted(choice, town), way: choice.one(["boleto", "pix"]) }),
  says: ({ way, ...wanted }) =>
    `${wantedText(wanted)}, and keeps the ${way === "pix" ? "Pix code" : "boleto"} for later.`,
  take: async ({ way, ...wanted }, town) => void unpaid(town).push(await order(town, wanted, way)),
});

const orderText = ({ customer, lines }: Order) => `${customer}'s order of ${linesText(lines)}`;

/** The bank takes what the store had asked for, or says that nobody can pay this any more. */
export const payOrderLater = step<{ made: Order }>({
  weight: 6,
  draw: (choice, town) => ({ made: choice.one(unpaid(town)) }),
  says: ({ made }) => `The bank is to pay for ${orderText(made)}.`,
  take: async ({ made }, town) => {
    unpaid(town).splice(unpaid(town).indexOf(made), 1);
    await pay(town, made);
    town.tell(`The bank takes ${reais(made.asked)}.`);
  },
});

/** Ana sees a cart that was left unpaid. If she makes a sale of it, the code in the buyer's hands pays that one. */
export const lookAfterCart = step<{ made: Order; isEnded: boolean }>({
  weight: 5,
  draw: (choice, town) => {
    const made = choice.one(unpaid(town));
    // Once his code has ended, the sale costs what it costs today.
    const isAsSeen = made.lines.every(({ product, price }) => price === priceToday(town, product));
    // A coupon would count for what is added to the sale as well.
    return { made, isEnded: choice.one(made.hasCoupon || !isAsSeen ? [true] : [false, true]) };
  },
  says: ({ made, isEnded }) => `Ana ${isEnded ? "cancels" : "makes a sale of"} ${orderText(made)}.`,
  take: async ({ made, isEnded }, town) => {
    const { cart, code, asked } = made;
    if (isEnded) {
      await town.call("Ana", "POST", `/pedidos/${cart}/cancel`, { reason: "Cliente desistiu" });
      unpaid(town).splice(unpaid(town).indexOf(made), 1);
      if (await town.tries(payCode(town, code))) throw new Error("The bank takes money for a cancelled cart.");
      return;
    }
    const { order: sold } = await town.call<{ order: PedidoJson }>("Ana", "POST", "/cart/convert-to-order", {
      cartId: cart,
    });
    unpaid(town).splice(unpaid(town).indexOf(made), 1);
    town.boletos.set(sell(town, made, sold.id!), { id: code, asked });
  },
});
