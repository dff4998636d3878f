/** Offers that customers accept by their link, and discounts that a colleague has to release. */
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { DocumentoPublicoJson } from "#schema/pedido/public_pb.js";
import { Context } from "../core/context.ts";
import { documentToken } from "../modules/orders/shared/documentLinks.ts";
import { priceOf, reais, type Deal } from "./paper.ts";
import { cents, changeLines, drawWish, linesText, openSales, readSale, saleText, typedPrice } from "./sales.ts";
import { quotes, type Quote } from "./quotes.ts";
import { step } from "./story.ts";
import { COMPANY, customers, ORG, perTown, type Customer, type Sale, type Seller, type Town } from "./town.ts";

const textOf = ({ customer, lines }: Quote) => `the quote of ${linesText(lines)} for ${customer}`;

const linkTo = async (town: Town, deal: Deal) =>
  `/public/pedidos/documento/${documentToken(new Context(town.store, { orgId: ORG }), await readSale(town, deal))}`;

export const offer = step<Omit<Quote, "id" | "number">>({
  weight: 3,
  draw: (choice, town) => {
    const { lines } = drawWish(choice, town);
    return { customer: choice.one(Object.keys(customers) as Customer[]), seller: choice.one(["Bruna", "Lia"]), lines };
  },
  says: ({ customer, seller, lines }) => `${seller} offers ${customer} ${linesText(lines)}.`,
  take: async ({ customer, seller, lines }, town) => {
    const produtos = lines.map((line) => ({
      produtoId: line.product,
      quantidade: line.quantity,
      ...typedPrice(town, line),
    }));
    const { pedido } = await town.call<{ pedido: PedidoJson }>(seller, "POST", "/pedidos", {
      pedido: { tipo: "orc", pessoa: { id: customers[customer].id, nome: customer }, produtos },
    });
    quotes(town).push({ id: pedido.id!, number: pedido.numero!, customer, seller, lines });
  },
});

/** He may press the button twice. */
export const acceptQuote = step<{ quote: Quote }>({
  weight: 4,
  draw: (choice, town) => ({
    quote: choice.one(quotes(town).filter(({ isAccepted, isSold }) => !isAccepted && !isSold)),
  }),
  says: ({ quote }) => `${quote.customer} opens the link to ${textOf(quote)}, and accepts it.`,
  take: async ({ quote }, town) => {
    const path = await linkTo(town, quote);
    const { documento } = await town.call<{ documento: DocumentoPublicoJson }>("stranger", "GET", path);
    town.paper.ask(quote.customer, textOf(quote), cents(documento.valorTotal), priceOf(quote.lines));
    const answer = { resposta: "RESPOSTA_CLIENTE_APROVADO", nome: quote.customer, versao: documento.versao };
    for (let times = 0; times < 2; times++) await town.call("stranger", "POST", `${path}/resposta`, answer);
    quote.isAccepted = true;
  },
});

export const sellQuote = step<{ quote: Quote }>({
  weight: 5,
  draw: (choice, town) => ({
    quote: choice.one(quotes(town).filter(({ isAccepted, isSold }) => isAccepted && !isSold)),
  }),
  says: ({ quote }) => `Ana makes an order of ${textOf(quote)}.`,
  take: async ({ quote }, town) => {
    const { customer, seller, lines } = quote;
    const { pedido } = await town.call<{ pedido: PedidoJson }>(
      "Ana",
      "POST",
      `/pedidos/${quote.id}/generate-from-orcamento`,
      { type: "TIPO_MOVIMENTACAO_PEDIDO" },
    );
    const sale: Sale = { id: pedido.id!, customer, seller, lines };
    town.sales.push(sale);
    town.paper.owe(customer, COMPANY, priceOf(lines), "goods", sale);
    for (const { product, quantity } of lines) town.paper.carry("shop", customer, product, quantity, sale);
    quote.isSold = true;
  },
});

/** More than sellers may give: Ana decides. */
export const askForDiscount = step<{ sale: Sale; place: number; by: Seller; isGranted: boolean }>({
  weight: 3,
  draw: (choice, town) => {
    const sale = choice.one(openSales(town).filter(({ isDelivered }) => !isDelivered));
    const place = choice.number(0, sale.lines.length - 1);
    choice.one(sale.lines[place]!.isSettled ? [] : [sale]);
    return { sale, place, by: choice.one(["Bruna", "Lia"]), isGranted: choice.one([true, false]) };
  },
  says: ({ sale, place, by, isGranted }, town) =>
    `${by} asks for half the price of ${linesText([sale.lines[place]!])} in ${saleText(town, sale)}, and Ana ${isGranted ? "agrees" : "refuses"}.`,
  take: async ({ sale, place, by, isGranted }, town) => {
    const line = sale.lines[place]!;
    const off = Math.floor(priceOf([line]) / 2);
    const { produtos = [], liberacao } = await readSale(town, sale);
    const known = produtos[place]!;
    const price = (priceOf([line]) - off) / line.quantity;
    const settle = () => {
      changeLines(town, sale, sale.lines.with(place, { ...line, price, isSettled: true }));
      town.tell(`It costs ${reais(off)} less.`);
    };
    const change = () =>
      town.call(by, "PUT", `/pedidos/${sale.id}/produtos/${known.id}`, {
        ...{ product: { ...known, descontoValor: off / 100 }, known },
      });
    if (await town.tries(change())) {
      // What she has agreed to for an item that has left the sale holds for another of its kind.
      const isAgreed = liberacao?.linhas?.some(({ id }) => !produtos.some((one) => one.id === id));
      if (!isAgreed) throw new Error("Nobody was asked for it.");
      settle();
      return;
    }
    const type = "vendas.pedido.desconto_pedido";
    const { approval } = await town.call<{ approval: ApprovalJson }>(by, "POST", "/approvals", {
      approval: { type, recordId: sale.id, text: "Cliente antigo", scope: {} },
    });
    await town.call("Ana", "POST", `/approvals/${approval.id}/decide`, { approved: isGranted });
    if (!isGranted) {
      if (await town.tries(change())) throw new Error("Ana has refused it.");
      return;
    }
    await change();
    settle();
  },
});

/** Links to sales, and to whom they were sent. */
interface Sent {
  sale: Sale;
  customer: string;
  path: string;
  at: number;
}
/** So long a link is valid. */
const VALID = 30 * 86_400_000;
const sent = perTown((): Sent[] => []);

export const sendDocument = step<{ sale: Sale }>({
  weight: 3,
  draw: (choice, town) => ({ sale: choice.one(openSales(town).filter(({ customer }) => customer !== "stranger")) }),
  says: ({ sale }, town) => `${sale.customer} gets the link to ${saleText(town, sale)}.`,
  take: async ({ sale }, town) => {
    const path = await linkTo(town, sale);
    sent(town).push({ sale, customer: sale.customer, path, at: Date.now() });
  },
});

/** What was for somebody else after all, he reads no longer. */
export const openDocument = step<{ link: Sent }>({
  hasHappened: true,
  weight: 5,
  draw: (choice, town) => {
    const open = openSales(town);
    // A sale that came back to its first customer has another link.
    const isBack = ({ sale, customer }: Sent) =>
      sale.customer === customer &&
      town.paper.promises.some(({ deal, why }) => deal === sale && why === "for somebody else");
    const isValid = ({ at }: Sent) => Date.now() - at < VALID;
    return { link: choice.one(sent(town).filter((one) => open.includes(one.sale) && isValid(one) && !isBack(one))) };
  },
  says: ({ link: { sale, customer } }, town) => `${customer} opens the link to ${saleText(town, sale)}.`,
  take: async ({ link: { sale, customer, path } }, town) => {
    const open = town.call<{ documento: DocumentoPublicoJson }>("stranger", "GET", path);
    if (sale.customer !== customer) {
      if (await town.tries(open)) throw new Error(`${customer} reads what ${sale.customer} buys.`);
      return;
    }
    const { faltaPagar, valorTotal } = (await open).documento;
    const owed = town.paper.owes(customer, sale);
    town.paper.ask(customer, `the link to ${saleText(town, sale)}`, cents(faltaPagar || valorTotal), owed);
  },
});
