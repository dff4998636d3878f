/** The online store: customers buy on its pages, and pay at once. */
import type { CheckoutDataJson, CheckoutPaymentResponseJson } from "#schema/ecommerce/checkout_pb.js";
import type { CartJson } from "#schema/ecommerce/store_pb.js";
import { newStore } from "../../src/modules/store/shared/model.ts";
import { priceOf, reais, type Line } from "./paper.ts";
import { cents, closeSale, linesText, priceToday } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY, customers, ORG, perTown, productIds, products, type Customer, type Sale, type Town } from "./town.ts";

const opened = perTown(() => ({ isOpen: false }));

async function open(town: Town): Promise<void> {
  if (opened(town).isOpen) return;
  const ecommerce = {
    ...newStore(),
    storeSlug: "emporio",
    storeInfo: { storeName: "Empório" },
    paymentMode: "PAYMENT_MODE_BOTH",
    delivery: { deliveryType: "DELIVERY_TYPE_BOTH" },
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

export const buyOnline = step<{ customer: Customer; lines: Line[]; hasCoupon: boolean }>({
  weight: 3,
  draw: (choice, town) => {
    const product = choice.one(productIds.filter((id) => products[id].unit === "UN"));
    const line = { product, quantity: choice.number(1, 4), price: priceToday(town, product) };
    const customer = choice.one(Object.keys(customers) as Customer[]);
    const hasCoupon = choice.one([false, false, true]);
    return { customer, hasCoupon, lines: [hasCoupon ? withCoupon(line) : line] };
  },
  says: ({ customer, lines, hasCoupon }) =>
    `${customer} orders ${linesText(lines)} in the online store${hasCoupon ? ", with a coupon" : ""}, and pays by Pix.`,
  take: async ({ customer, lines, hasCoupon }, town) => {
    await open(town);
    const deviceId = `dev_1_${customer.toLowerCase()}`;
    const ask = <T>(verb: string, path: string, body: object) =>
      town.call<T>("stranger", verb, `/public/${path}`, { deviceId, ...body });
    let cart: CartJson = {};
    for (const { product: itemId, quantity } of lines)
      ({ cart } = await ask<{ cart: CartJson }>("POST", "loja/emporio/cart/add", {
        cartId: cart.id,
        itemId,
        itemType: "product",
        quantity,
      }));
    if (hasCoupon) await ask("POST", "loja/emporio/coupon/validate", { cartId: cart.id, code: "DEZ" });
    const page = `checkout/${ORG}/${cart.id}`;
    const { pedido: shown } = await ask<CheckoutDataJson>("GET", page, {});
    const { transactionId } = await ask<CheckoutPaymentResponseJson>("POST", `${page}/pix`, {
      pessoa: {
        nome: customer,
        cpfCnpj: customers[customer].cpfCnpj,
        email: `${customer.toLowerCase()}@cliente.example`,
        telefone: "31999990000",
      },
      delivery: { type: "pickup" },
      formaPagamentoId: "pix",
    });
    await town.call("stranger", "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
    const { pedido } = await ask<CheckoutDataJson>("GET", page, {});
    const sale: Sale = { id: pedido!.id!, customer, seller: "", lines };
    const asked = cents(shown!.valorTotal);
    town.sales.push(sale);
    town.paper.ask(customer, "the online store", asked, priceOf(lines));
    town.paper.owe(customer, COMPANY, priceOf(lines), "goods", sale);
    for (const { product, quantity } of lines) town.paper.carry("shop", customer, product, quantity, sale);
    town.paper.pay(customer, "bank", asked, "office", sale);
    town.tell(`The store asks for ${reais(asked)}.`);
    town.settled.add(sale);
    closeSale(town, sale);
  },
});
