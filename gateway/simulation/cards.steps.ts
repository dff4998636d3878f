/*
 * Takes membership cards through their life: they are begun, paid, renewed, made cheaper and
 * cancelled. A step first changes the order in the system, then notes the same in `town.cards`
 * and, where money moves, on paper. Three marks tell how a card stands: `validUntil` comes with
 * the payment, `renews` points to the card before it, and `isCancelled` takes it out of later
 * draws. Prices are kept in cents and sent divided by 100.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import { COMPANY, customers, type Card, type Customer, type Town } from "./town.ts";

/** "2027-02-01". */
const dayOf = (moment: Date): string =>
  [moment.getFullYear(), moment.getMonth() + 1, moment.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** Cents for one year. */
const YEARLY = 18000;

export const beginCard = step<{ holder: Customer; discount: number }>({
  weight: 6,
  draw: (choice) => ({
    holder: choice.one(Object.keys(customers) as Customer[]),
    discount: choice.one([0, 0, 0, 8000]),
  }),
  says: ({ holder, discount }) =>
    `Ana begins a membership card for ${holder}, for 180.00 a year${discount ? `, less ${reais(discount)}` : ""}.`,
  take: async ({ holder, discount }, town) => {
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACTSALES",
        pessoa: { id: customers[holder].id, nome: holder },
        servicos: [{ servicoId: "plan", quantidade: 1 }],
        descontoValor: discount / 100,
      },
    });
    // A discount of 8000 gives a price of 18000 - 8000 = 10000 cents. It stays with this card; a
    // renewal starts from the full price again.
    town.cards.push({ id: pedido.id!, holder, begun: dayOf(new Date()), price: YEARLY - discount });
  },
});

/**
 * Counts from 1 over all cards, cancelled ones too, so that a card keeps its number for good.
 */
const nameOf = (card: Card, town: Town) => `the card that was begun ${town.cards.indexOf(card) + 1}.`;
const standing = (town: Town) => town.cards.filter(({ isCancelled }) => !isCancelled);

export const payCard = step<{ card: Card }>({
  weight: 2,
  draw: (choice, town) => ({ card: choice.one(standing(town).filter(({ validUntil }) => !validUntil)) }),
  says: ({ card }, town) => `${card.holder} pays ${nameOf(card, town)} by Pix.`,
  take: async ({ card }, town) => {
    // The holder's other cards that are paid and stand. This one has no last day yet, so it can't
    // be among them.
    const paid = standing(town).filter(({ holder, validUntil }) => holder === card.holder && validUntil);
    await town.call("Ana", "POST", `/pedidos/${card.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: card.price / 100 }],
    });
    // One year from today, or from the end of the last paid one that still runs.
    const begin = [dayOf(new Date()), ...paid.map(({ validUntil }) => validUntil!)].toSorted().at(-1)!;
    // Days in this form sort as text, so the last one is the latest. If today is 2027-02-17 and
    // another card is paid until 2028-02-01, this one runs until 2029-02-01.
    card.validUntil = `${Number(begin.slice(0, 4)) + 1}${begin.slice(4)}`;
    town.paper.owe(card.holder, COMPANY, card.price, "membership card", card);
    town.paper.pay(card.holder, "bank", card.price, "Ana", card);
  },
});

export const renewCard = step<{ card: Card }>({
  weight: 15,
  draw: (choice, town) => {
    // A card has at most one standing renewal. Once that is cancelled, the card can be renewed
    // again.
    const isRenewed = (card: Card) => standing(town).some(({ renews }) => renews === card);
    return { card: choice.one(standing(town).filter((card) => card.validUntil && !isRenewed(card))) };
  },
  says: ({ card }, town) => `Ana renews ${nameOf(card, town)} at the usual price.`,
  take: async ({ card }, town) => {
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", `/pedidos/${card.id}/clone`, {
      useCurrentPrices: true,
    });
    // `renews` lets `cancelCard` find the unpaid renewal that has to go too.
    town.cards.push({ id: pedido.id!, holder: card.holder, begun: dayOf(new Date()), price: YEARLY, renews: card });
  },
});

/** What a card costs less once it was paid. */
const OFF = 5000;

/** Who has paid too much gets it back: the payment is entered anew, and the bank tells only what has gone back. */
export const lowerCard = step<{ card: Card }>({
  hasHappened: true,
  weight: 1,
  // The full price leaves out cards with a discount and those that were lowered before, so a card
  // is lowered once at most.
  draw: (choice, town) => ({
    card: choice.one(standing(town).filter(({ validUntil, price }) => validUntil && price === YEARLY)),
  }),
  says: ({ card }, town) => `Ana gives ${card.holder} ${reais(OFF)} back for ${nameOf(card, town)}.`,
  take: async ({ card }, town) => {
    const path = `/pedidos/${card.id}`;
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", path);
    const paid = pedido.pagamentos!.find(({ situacao }) => situacao === "EFETIVADO")!;
    // The whole payment of 180.00 is cancelled and (18000 - 5000) / 100 = 130.00 is entered in its
    // place.
    await town.call("Ana", "POST", `${path}/payments/${paid.id}/cancel`, { reason: "Pagou a mais" });
    await town.call("Ana", "PUT", path, {
      ...{ pedido: { descontoValor: OFF / 100 }, updateMask: { paths: ["descontoValor"] } },
    });
    await town.call("Ana", "POST", `${path}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: (YEARLY - OFF) / 100 }],
    });
    card.price = YEARLY - OFF;
    // On paper only the difference moves: the debt shrinks by the same 5000 cents that the bank
    // gives back.
    town.paper.owe(card.holder, COMPANY, -OFF, "a part of the card", card);
    town.paper.pay("bank", card.holder, OFF, "Ana", card);
  },
});

/** A card goes together with its unpaid renewal. While a paid one waits for its end, it has to stay. */
export const cancelCard = step<{ card: Card }>({
  weight: 1,
  draw: (choice, town) => ({ card: choice.one(standing(town)) }),
  says: ({ card }, town) => `Ana cancels ${nameOf(card, town)}.`,
  take: async ({ card }, town) => {
    const { holder, price, validUntil = "" } = card;
    // An unpaid card has "" here, so any paid card of the holder counts as later. That is why the
    // check below also asks whether this one was paid.
    const isFollowed = standing(town).some((one) => one.holder === holder && (one.validUntil ?? "") > validUntil);
    const isDone = await town.tries(town.call("Ana", "POST", `/pedidos/${card.id}/cancel`, { reason: "Engano" }));
    // With paid cards until 2028-02-01 and 2029-02-01, the system has to refuse to cancel the
    // first and agree for the second. Any other answer fails the step.
    if (isDone === Boolean(validUntil && isFollowed)) throw new Error("Only the last paid card can be cancelled.");
    if (!isDone) return;
    // Only standing cards are gone through, so a card that was cancelled earlier is never set back
    // to false.
    for (const one of standing(town)) one.isCancelled = one === card || (one.renews === card && !one.validUntil);
    // Nobody has paid for this card, so there is no debt or money to take back.
    if (!validUntil) return;
    card.validUntil = undefined;
    town.paper.owe(holder, COMPANY, -price, "cancelled card", card);
    town.paper.pay("bank", holder, price, "Ana", card);
  },
});
