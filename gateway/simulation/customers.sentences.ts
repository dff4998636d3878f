/*
 * Holds the system's view of customers against the paper: what they owe, what they were asked for,
 * and what their letters are worth. Debts and letters are fetched afresh for each comparison and
 * summed in cents.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { TAXES } from "./paper.ts";
import { cents, isHisOwn, lettersOf, lettersOnPaper, openTitles, paidTwice, saleText } from "./sales.ts";
import { sentence } from "./story.ts";
import { customers, type Customer, type Sale, type Town } from "./town.ts";

/**
 * Each amount becomes cents before it is added, so no fractions of decimal sums pile up.
 */
const total = <T>(list: readonly T[], amountOf: (one: T) => number | undefined): number =>
  list.reduce((sum, one) => sum + cents(amountOf(one)), 0);

const everybody = Object.keys(customers) as Customer[];
/**
 * A debt may stand in an open title or still in a pending sale, so both are added. Contract months
 * are of another `tipo` and stay out; the paper, too, writes one down only when it is paid.
 */
const debtsOf = async (town: Town, name: Customer) => {
  const { id } = customers[name];
  const titles = (await openTitles(town, { tipo: "rec", pessoaId: id })).filter(isHisOwn);
  const sales = await town.list<PedidoJson>("/pedidos/list", { "pessoa.id": id, situacao: "PENDENTE", tipo: "ped" });
  return total(titles, ({ divida }) => divida) + total(sales, ({ divida }) => divida);
};
const inLetters = async (town: Town, name: Customer) => total(await lettersOf(town, name), ({ saldo }) => saldo);

export const whatCustomersOwe = sentence(
  "A customer's debts less his letters are the price of what he bought and keeps, less what he has paid",
  async (town, compare) => {
    // With 30.00 open and a letter of 10.00, both sides should say 2000.
    for (const name of everybody)
      compare(`${name} owes`, town.paper.owes(name), (await debtsOf(town, name)) - (await inLetters(town, name)));
  },
);

export const askedAsOwed = sentence("Everybody is asked for what he owes, wherever he is asked", (town, compare) => {
  for (const { who, by, cents: asked, owed } of town.paper.asked) compare(`${who}, asked by ${by}`, owed, asked);
});

export const paidAsAsked = sentence(
  "Whoever has paid what he was asked for owes nothing for it",
  async (town, compare) => {
    for (const sale of town.settled) {
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${sale.id}`);
      const titles = (await openTitles(town, { tipo: "rec", origemId: sale.id })).filter(isHisOwn);
      // Looks in both places again, as a sale may show no debt itself while a title that came from
      // it is open.
      compare(`open of ${saleText(town, sale)}`, 0, cents(pedido.divida) + total(titles, ({ divida }) => divida));
    }
  },
);

/**
 * Taxes of a note stand beside letters and instalments: those of a later note are a debt, and those of a cancelled one a letter
 * that waits for the next note.
 */
const hasTaxesBeside = (town: Town, name: Customer) =>
  town.paper.promises.some(
    ({ from, why, deal }) =>
      from === name && why === TAXES && (town.returns.has(deal as Sale) || !town.notes.has(deal as Sale)),
  );

export const lettersArePaid = sentence(
  "Letters hold what customers have paid for goods that came back, and nothing for what was never paid",
  async (town, compare) => {
    // These customers are left out altogether, because `inLetters` gives one sum for each and
    // cannot tell one letter from another.
    for (const name of everybody.filter((one) => !hasTaxesBeside(town, one) && !paidTwice(town).has(one)))
      compare(`letters of ${name}`, lettersOnPaper(town, name), await inLetters(town, name));
  },
);
