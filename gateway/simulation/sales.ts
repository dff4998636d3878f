/** What people do with sales, for steps of several areas: the calls, and what it means on paper. */
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { round } from "../../src/core/money/money.ts";
import { newId } from "../core/records.ts";
import { priceOf, reais, TAXES, type Deal, type Line, type Who } from "./paper.ts";
import { NotNow, type Choice } from "./story.ts";
import {
  COMPANY,
  customers,
  perTown,
  productIds,
  products,
  staff,
  type Colleague,
  type Customer,
  type Product,
  type ProductId,
  type Sale,
  type Town,
  type Way,
} from "./town.ts";

export const cents = (amount = 0): number => Math.round(amount * 100);

/** The first amount that a text names. */
export const amountIn = (text = ""): number => Number(/R\$\s*([\d.,]+\d)/.exec(text)?.[1]?.replace(/\D/g, "") ?? 0);

export interface Wish {
  by: Colleague;
  customer: Customer | "stranger";
  lines: Line[];
  isDelivered?: boolean;
}

/** Prices that were changed, in cents. */
export const newPrices = perTown(() => new Map<string, number>());
export const priceToday = (town: Town, product: string): number =>
  newPrices(town).get(product) ?? products[product as ProductId].price;

/** Now and then somebody gets a better price. */
export function drawLine(choice: Choice, town: Town): Line {
  const product = choice.one(productIds);
  const { unit } = products[product];
  const price = priceToday(town, product);
  const quantity = choice.number(1, 5) + (unit === "KG" ? choice.one([0, 0.5, 0.345]) : 0);
  return { product, quantity, price: choice.one([price, price, price, Math.round(price * 0.9)]) };
}

export function drawWish(choice: Choice, town: Town): Wish {
  const isDelivered = choice.number(0, 4) === 4;
  const lines = Array.from({ length: isDelivered ? 1 : choice.number(1, 2) }, () => drawLine(choice, town));
  return {
    by: choice.one(["Bruna", "Lia"]),
    customer: choice.one(["stranger", ...(Object.keys(customers) as Customer[])]),
    lines: isDelivered ? lines.map((line) => ({ ...line, quantity: Math.ceil(line.quantity) })) : lines,
    isDelivered,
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

/** Only a price that somebody has typed is sent: otherwise the system knows it. */
export const typedPrice = (town: Town, { product, price }: Line): { valorUnitario?: number } =>
  price === priceToday(town, product) ? {} : { valorUnitario: price / 100 };

/** An open sale has other lines now: what they cost and what the customer has follow. */
export function changeLines(town: Town, sale: Sale, lines: Line[]): void {
  const { customer, lines: before } = sale;
  town.paper.owe(customer, COMPANY, priceOf(lines) - priceOf(before), "changed lines", sale);
  for (const { product, quantity } of before) town.paper.carry(customer, "shop", product, quantity, sale);
  for (const { product, quantity } of lines) town.paper.carry("shop", customer, product, quantity, sale);
  sale.lines = lines;
  // What he had paid before is enough for the rest.
  if (!town.paper.owes(customer, sale)) closeSale(town, sale);
}

/** Enters a sale that is not paid yet. */
export async function enterSale(town: Town, { by, customer, lines, isDelivered }: Wish): Promise<Sale> {
  const pessoa = customer === "stranger" ? undefined : { id: customers[customer].id, nome: customer };
  const produtos = lines.map((line) => ({
    produtoId: line.product,
    quantidade: line.quantity,
    ...typedPrice(town, line),
  }));
  const { pedido } = await town.call<{ pedido: PedidoJson }>(by, "POST", "/pedidos", {
    pedido: {
      ...{ tipo: "ped", pessoa, produtos },
      ...(isDelivered && { delivery: { deliveryMethod: "DELIVERY_METHOD_STANDARD" } }),
    },
  });
  const seller = by === "Ana" ? "" : by;
  const sale: Sale = { id: pedido.id!, soldAt: Date.now(), customer, seller, lines, isDelivered };
  town.sales.push(sale);
  town.paper.owe(customer, COMPANY, priceOf(lines), "goods", sale);
  for (const { product, quantity } of isDelivered ? [] : lines)
    town.paper.carry("shop", customer, product, quantity, sale);
  return sale;
}

export const readSale = async (town: Town, { id }: Deal): Promise<PedidoJson> =>
  (await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`)).pedido;

const isOnCredit = (way: Way) => way === "credit" || way === "monthly";

export const isClosed = (town: Town, sale: Sale): boolean => town.closed.has(sale);
export const openSales = (town: Town): Sale[] =>
  town.sales.filter((sale) => !isClosed(town, sale) && !town.cancelled.has(sale));

/** What the seller of a sale gets for goods: her share of each line, half a cent up. */
export const shareOf = ({ seller, rate, lines }: Sale, some: readonly Line[] = lines): number =>
  seller ? some.reduce((sum, line) => sum + Math.round((priceOf([line]) * (rate ?? staff[seller].rate)) / 100), 0) : 0;

/** Where money that is paid in this way lies afterwards. */
export const placeOf = (way: Way, by: Colleague): string =>
  (({ pix: "bank", boleto: "bank", card: "acquirer" }) as Partial<Record<Way, string>>)[way] ?? `drawer ${by}`;

/** The customer pays what "Receber" asks for, and the sale is closed. */
export async function receive(town: Town, sale: Sale, way: Way, by: Colleague, instalments = 1): Promise<void> {
  const { divida = 0 } = await readSale(town, sale);
  const asked = cents(divida);
  if (asked <= 0) throw new NotNow();
  town.paper.ask(sale.customer, `“Receber” of ${saleText(town, sale)}`, asked, town.paper.owes(sale.customer, sale));
  town.tell(`${sale.customer} is asked for ${reais(asked)}.`);
  const id = newId();
  await town.call(by, "POST", `/pedidos/${sale.id}/payments`, {
    payments: [
      { id, formaPagamentoId: way, valorPago: divida, ...(instalments > 1 && { numeroParcelas: instalments }) },
    ],
  });
  town.payments.add({ id, sale, way, by, cents: asked, lines: town.paper.money.length });
  if (isOnCredit(way)) town.signed.push({ by, cents: asked, sale });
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
  sale.taxed = town.paper.taxes(sale);
  if (sale.seller) town.paper.owe(COMPANY, sale.seller, shareOf(sale), "commission", sale);
}

/** What an acquirer owes is no debt of the customer. */
export const isHisOwn = ({ tipoPagamento = "" }: ContasJson): boolean => !tipoPagamento.startsWith("CARTAO");

/** Open debts, as the office finds them. */
export const openTitles = (town: Town, match: Record<string, string>): Promise<ContasJson[]> =>
  town.list("/contas/list", { situacao: "PENDENTE", ...match });

/** What a valid note adds to the price: the tax of what the goods will be worth in the next shop, less the own one. */
export const taxesOf = (lines: readonly Line[]): number =>
  lines.reduce((sum, { product, quantity, price }) => {
    const own = Math.round(quantity * price);
    const { substituted }: Product = products[product as ProductId];
    return substituted ? sum + Math.round(Math.round(own * 1.4) * 0.18) - Math.round(own * 0.18) : sum;
  }, 0);

/** A note is cancelled, and with it whatever it has added to the price of each sale that it bears. */
export function endNote(town: Town, sale: Sale): void {
  const note = town.notes.get(sale);
  for (const [one, id] of [...town.notes]) {
    if (id !== note) continue;
    town.notes.delete(one);
    town.paper.owe(one.customer, COMPANY, -town.paper.taxes(one), TAXES, one);
  }
}

/** What the customer has not brought back. */
export const keptLines = (town: Town, sale: Sale): Line[] => {
  const back = town.returns.get(sale);
  if (!back || back.isOver) return sale.lines;
  return sale.lines.flatMap((line) => {
    const given = { ...line, quantity: back.lines.get(line)?.quantity ?? 0 };
    const quantity = line.quantity - given.quantity;
    // Of an odd cent, what came back has taken its share.
    return quantity > 0 ? { ...line, quantity, price: (priceOf([line]) - priceOf([given])) / quantity } : [];
  });
};

/** How many pieces of the first line are still to be delivered. */
export const toDeliver = (town: Town, sale: Sale): number =>
  sale.lines[0]!.quantity - town.paper.carried("truck", sale.customer, sale);

/** Somebody pays what he owes for several sales: the oldest first. */
export function payOldest(town: Town, customer: Customer, to: string, amount: number, by: Who): void {
  let left = amount;
  // Open sales are paid one by one, at the till.
  for (const sale of town.closed) {
    const part = Math.min(left, Math.max(0, town.paper.owes(customer, sale)));
    town.paper.pay(customer, to, part, by, sale);
    left -= part;
  }
  town.paper.pay(customer, to, left, by);
}

/** The letters of credit that somebody can still spend, as the till offers them. */
export const lettersOf = (town: Town, name: Customer): Promise<CartaCreditoJson[]> =>
  town.list("/cartas-credito/list", { "pessoa.id": customers[name].id, situacao: "ABERTA" });

const surplus = (town: Town, customer: Customer, deal: Deal) => Math.max(0, -town.paper.owes(customer, deal));
/** What the company owes somebody for goods that he had paid and brought back: his letters hold it. */
export const lettersOnPaper = (town: Town, customer: Customer): number =>
  town.sales.reduce((sum, sale) => sum + surplus(town, customer, sale), 0);

/** Sales whose debts have become one. */
export const joined = perTown(() => new Map<Deal, readonly Deal[]>());

/** What somebody had paid for goods that came back first comes off the debt that their sale's has become a part of. */
export function payJoined(town: Town, customer: Customer, sale: Sale): void {
  for (const other of joined(town).get(sale) ?? []) {
    const part = Math.min(surplus(town, customer, sale), Math.max(0, town.paper.owes(customer, other)));
    town.paper.owe(customer, COMPANY, part, "comes off the joined debt", sale);
    town.paper.owe(customer, COMPANY, -part, "paid with what came back", other);
  }
}

/** Who may have paid a part of his debt twice: he has a letter for that, beside what he still owes. */
export const paidTwice = perTown(() => new Set<Sale["customer"]>());

/** What letters have paid, and for which deals they had been given. */
const spent = perTown((): { earlier?: Deal; sale: Sale; cents: number }[] => []);

/** What somebody was owed for earlier deals pays this one: first what the letter was given for, a return or a note's taxes. */
export function spendLetters(town: Town, customer: Customer, sale: Sale, amount: number, reasonId?: string): void {
  let left = amount;
  const deals = town.paper.promises.flatMap(({ from, deal }) => (from === customer && deal ? deal : []));
  const own = deals.filter((deal) => [deal.id, town.returns.get(deal as Sale)?.id].includes(reasonId));
  // Who has paid several debts at once may have a letter that belongs to none of them alone.
  for (const earlier of new Set([...own, ...deals, undefined])) {
    const part = earlier ? Math.min(left, surplus(town, customer, earlier)) : left;
    town.paper.owe(customer, COMPANY, part, "spent letter", earlier);
    town.paper.owe(customer, COMPANY, -part, "paid with a letter", sale);
    spent(town).push({ earlier, sale, cents: part });
    left -= part;
  }
}

/** The sale is cancelled: his letters hold again what they had paid for it. */
export function refillLetters(town: Town, sale: Sale): void {
  for (const { earlier, cents: part } of spent(town).filter((one) => one.sale === sale)) {
    town.paper.owe(sale.customer, COMPANY, -part, "in the letter again", earlier);
    town.paper.owe(sale.customer, COMPANY, part, "in the letter again", sale);
  }
}

interface BankLine {
  day: string;
  text: string;
  cents: number;
}

const toldAs = (money: Town["paper"]["money"]): BankLine[] =>
  money.flatMap(({ from, to, cents, at, by }) => {
    const day = dayOf(new Date(at));
    // Only boletos and payment pages are paid at the bank itself.
    if (to === "bank") return { day, text: `${by === "bank" ? "COBRANCA" : "PIX"} DE ${from}`, cents };
    return from === "bank" ? { day, text: `PARA ${to}`, cents: -cents } : [];
  });

/** What came to the bank or left it since its last statement. */
export const untold = (town: Town): BankLine[] => toldAs(town.paper.money.slice(town.toldByBank));

/** Who has carried cash and written nothing of it: its line has come by itself. */
export const UNSAID = "nobody who writes";

/** Its statement since then. Banks tell whole days, so what was told today already stands there again. */
export function statement(town: Town): BankLine[] {
  const days = new Set(untold(town).map(({ day }) => day));
  const isOwn = ({ from, to, by }: Town["paper"]["money"][number]) =>
    [from, to].includes("bank's own") || by === UNSAID;
  return toldAs(town.paper.money.filter((line) => !isOwn(line))).filter(({ day }) => days.has(day));
}

/** Whether a count has missed some of it. What is said not to have come after all explains that, and is not lost. */
export const isMissed = (town: Town, product: string): boolean =>
  town.paper.goods.some((line) => line.to === "lost" && line.product === product);

/** What lies in the shop and waits for no truck. */
export function freeStock(town: Town, product: ProductId): number {
  const waiting = town.sales
    .filter((sale) => sale.isDelivered && !town.cancelled.has(sale))
    .flatMap((sale) =>
      sale.lines
        .filter((line) => line.product === product)
        .map(({ quantity }) => quantity - town.paper.carried("truck", sale.customer, sale, product)),
    );
  return round(town.paper.has("shop", product) - waiting.reduce((sum, quantity) => sum + quantity, 0), 6);
}
