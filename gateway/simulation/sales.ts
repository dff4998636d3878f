/** What people do with sales, for steps of several areas: the calls, and what it means on paper. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { priceOf, reais, type Line } from "./paper.ts";
import { NotNow, type Choice } from "./story.ts";
import {
  COMPANY,
  customers,
  productIds,
  products,
  staff,
  type Colleague,
  type Customer,
  type Product,
  type ProductId,
  type Sale,
  type Seller,
  type Town,
  type Way,
} from "./town.ts";

export const cents = (amount = 0): number => Math.round(amount * 100);

export interface Wish {
  by: Colleague;
  customer: Customer | "stranger";
  lines: Line[];
  isDelivered?: boolean;
}

export function drawWish(choice: Choice): Wish {
  return {
    by: choice.one(["Bruna", "Lia"] as const),
    customer: choice.one(["stranger", ...(Object.keys(customers) as Customer[])]),
    lines: Array.from({ length: choice.number(1, 2) }, () => {
      const product = choice.one(productIds);
      return { product, quantity: choice.number(1, 5), price: products[product].price };
    }),
  };
}

export const linesText = (lines: readonly Line[]): string =>
  lines
    .map(({ product, quantity, price }) => {
      const { name, unit } = products[product as ProductId];
      return `${quantity} ${unit} of ${name} at ${reais(price)}`;
    })
    .join(" and ");
export const saleText = (town: Town, sale: Sale): string => `sale ${town.sales.indexOf(sale) + 1}`;

/** Enters a sale that is not paid yet. */
export async function enterSale(town: Town, { by, customer, lines, isDelivered }: Wish): Promise<Sale> {
  const pessoa = customer === "stranger" ? undefined : { id: customers[customer].id, nome: customer };
  const produtos = lines.map(({ product, quantity, price }) => ({
    produtoId: product,
    quantidade: quantity,
    // Only what somebody has typed: otherwise the system knows its price.
    ...(price !== products[product as ProductId].price && { valorUnitario: price / 100 }),
  }));
  const { pedido } = await town.call<{ pedido: PedidoJson }>(by, "POST", "/pedidos", {
    pedido: { tipo: "ped", pessoa, produtos },
  });
  const sale: Sale = { id: pedido.id!, customer, seller: by === "Ana" ? "" : by, lines, isDelivered };
  town.sales.push(sale);
  town.paper.owe(customer, COMPANY, priceOf(lines), "goods", sale);
  for (const { product, quantity } of isDelivered ? [] : lines)
    town.paper.carry("shop", customer, product, quantity, sale);
  return sale;
}

export const readSale = async (town: Town, { id }: Sale): Promise<PedidoJson> =>
  (await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`)).pedido;

const isOnCredit = (way: Way) => way === "credit" || way === "monthly";

export const isClosed = (town: Town, sale: Sale): boolean => town.closed.has(sale);
export const openSales = (town: Town): Sale[] => town.sales.filter((sale) => !isClosed(town, sale));

/** What a seller gets for goods: his share of each line, half a cent up. */
export const shareOf = (seller: Seller, lines: readonly Line[]): number =>
  lines.reduce((sum, line) => sum + Math.round((priceOf([line]) * staff[seller].rate) / 100), 0);

/** Where money that is paid in this way lies afterwards. */
export const placeOf = (way: Way, by: Colleague): string =>
  way === "pix" || way === "boleto" ? "bank" : `drawer ${by}`;

/** The customer pays what "Receber" asks for, and the sale is closed. */
export async function receive(town: Town, sale: Sale, way: Way, by: Colleague): Promise<void> {
  const { divida = 0 } = await readSale(town, sale);
  const asked = cents(divida);
  if (asked <= 0) throw new NotNow();
  town.paper.ask(sale.customer, `“Receber” of ${saleText(town, sale)}`, asked, town.paper.owes(sale.customer, sale));
  town.tell(`${sale.customer} is asked for ${reais(asked)}.`);
  await town.call(by, "POST", `/pedidos/${sale.id}/payments`, {
    payments: [{ formaPagamentoId: way, valorPago: divida }],
  });
  if (isOnCredit(way)) town.signed.push({ by, cents: asked });
  else {
    town.paper.pay(sale.customer, placeOf(way, by), asked, by, sale);
    town.settled.add(sale);
  }
  if (way === "monthly") town.onAccount.add(sale);
  closeSale(town, sale);
}

/** The sale is over, and its seller has earned his share. */
export function closeSale(town: Town, sale: Sale): void {
  town.closed.add(sale);
  if (sale.seller) town.paper.owe(COMPANY, sale.seller, shareOf(sale.seller, sale.lines), "commission", sale);
}

/** Open debts, as the office finds them. */
export const openTitles = (town: Town, match: Record<string, string>): Promise<ContasJson[]> =>
  town.list("/contas/list", { situacao: "PENDENTE", ...match });

/** What a valid note adds to the price: the tax of what the goods will be worth in the next shop, less the own one. */
export const taxesOf = (lines: readonly Line[]): number =>
  lines.reduce((sum, { product, quantity, price }) => {
    const own = Math.round(quantity * price);
    const { substituted }: Product = products[product as ProductId];
    return substituted ? sum + Math.round(own * 1.4 * 0.18) - Math.round(own * 0.18) : sum;
  }, 0);

/** How many pieces of the first line are still to be delivered. */
export const toDeliver = (town: Town, sale: Sale): number =>
  sale.lines[0]!.quantity - town.paper.carried("truck", sale.customer, sale);

/** Somebody pays what he owes for several sales: the oldest first. */
export function payOldest(town: Town, customer: Customer, to: string, amount: number, by: Colleague): void {
  let left = amount;
  for (const sale of town.sales) {
    const part = Math.min(left, Math.max(0, town.paper.owes(customer, sale)));
    town.paper.pay(customer, to, part, by, sale);
    left -= part;
  }
  town.paper.pay(customer, to, left, by);
}
