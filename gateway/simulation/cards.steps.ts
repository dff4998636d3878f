import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { step } from "./story.ts";
import { COMPANY, customers, type Card, type Customer } from "./town.ts";

/** "2027-02-01". */
const dayOf = (moment: Date): string =>
  [moment.getFullYear(), moment.getMonth() + 1, moment.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");

/** Cents for one year. */
const YEARLY = 18000;

export const beginCard = step<{ holder: Customer }>({
  weight: 1,
  draw: (choice) => ({ holder: choice.one(Object.keys(customers) as Customer[]) }),
  says: ({ holder }) => `Ana begins a membership card for ${holder}, for 180.00 a year.`,
  take: async ({ holder }, town) => {
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_CONTRACTSALES",
        pessoa: { id: customers[holder].id, nome: holder },
        servicos: [{ servicoId: "plan", quantidade: 1 }],
      },
    });
    town.cards.push({ id: pedido.id!, holder, begun: dayOf(new Date()) });
  },
});

export const payCard = step<{ card: Card }>({
  weight: 2,
  draw: (choice, town) => ({ card: choice.one(town.cards.filter(({ validUntil }) => !validUntil)) }),
  says: ({ card }, town) => `${card.holder} pays the card that was begun ${town.cards.indexOf(card) + 1}. by Pix.`,
  take: async ({ card }, town) => {
    const paid = town.cards.filter(({ holder, validUntil }) => holder === card.holder && validUntil);
    await town.call("Ana", "POST", `/pedidos/${card.id}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: YEARLY / 100 }],
    });
    // One year from today, or from the end of the last paid one that still runs.
    const begin = [dayOf(new Date()), ...paid.map(({ validUntil }) => validUntil!)].toSorted().at(-1)!;
    card.validUntil = `${Number(begin.slice(0, 4)) + 1}${begin.slice(4)}`;
    town.paper.owe(card.holder, COMPANY, YEARLY, "membership card", card);
    town.paper.pay(card.holder, "bank", YEARLY, "Ana", card);
  },
});
