/*
 * Settles or reshapes debts: those of customers, the sellers' commissions and the company's own
 * bills. Draws go by the paper, while the amounts paid on titles mostly come from the system, so a
 * step may find fewer open titles than the paper led it to expect. After the API calls the same
 * payments go onto the paper, where the sentences look for differences. The monthly invoice and
 * joined debts only change how a debt is asked for, and pay nothing.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { FaturaResponseJson } from "#schema/convenio/convenio_pb.js";
import { reais } from "./paper.ts";
import { cents, isHisOwn, joined, openTitles, payOldest, placeOf, saleText } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import {
  customers,
  staff,
  type Colleague,
  type Customer,
  type Payment,
  type Sale,
  type Seller,
  type Way,
} from "./town.ts";

/** The customer pays all that is found under his name: at the office, or at a till. */
export const receiveDebts = step<{ customer: Customer; way: Way; by: Colleague }>({
  weight: 5,
  // Ana can always be chosen, whoever holds the slips, so there is somebody to pay for each
  // customer with a debt.
  draw: (choice, town) => {
    const customer = choice.one((Object.keys(customers) as Customer[]).filter((name) => town.paper.owes(name) > 0));
    // Whoever has his signed slip in her own till gives it back to him. All works are Rita's.
    const hasSlip = (by: Colleague) =>
      town.signed.some((slip) => slip.by === by && ((slip.sale as Sale).customer ?? "Rita") === customer);
    const able = (["Bruna", "Lia"] as const).filter((by) => !hasSlip(by));
    return { customer, way: choice.one(["cash", "pix"]), by: choice.one(["Ana", ...able]) };
  },
  says: ({ customer, way, by }) => `${customer} pays ${by} all open debts, ${way === "cash" ? "in cash" : "by Pix"}.`,
  take: async ({ customer, way, by }, town) => {
    const titles = (await openTitles(town, { tipo: "rec", pessoaId: customers[customer].id })).filter(isHisOwn);
    // Each title is paid in full by a payment of its own, and goes onto the paper at once. Without
    // open titles nothing is paid and no till is opened.
    for (const { id, divida = 0 } of titles) {
      await town.call(by, "POST", "/contas/add-pagamento", {
        id,
        tipo: "rec",
        pagamento: { formaPagamentoId: way, valor: divida },
      });
      // Cash counts in Ana's till as in the others, and a seller's Pix in hers.
      const isCounted = way === "cash" || by !== "Ana";
      if (isCounted) town.openTills.add(by);
      // What the office gets by Pix is in no till's count.
      payOldest(town, customer, placeOf(way, by), cents(divida), isCounted ? by : "office");
      town.tell(`${customer} pays ${reais(cents(divida))}.`);
    }
  },
});

/** What was bought during the month becomes one invoice. */
export const monthlyInvoice = step<{ customer: Customer }>({
  weight: 1,
  draw: () => ({ customer: "Joana" }),
  says: ({ customer }) => `Closing day: Ana invoices what ${customer} has bought on account.`,
  take: async ({ customer }, town) => {
    const { valor = 0 } = await town.call<FaturaResponseJson>(
      "Ana",
      "POST",
      `/convenios-frota/${customers[customer].id}/fatura`,
    );
    // On the closing day itself, the night has invoiced already what was bought before it.
    const invoices = await openTitles(town, { tipo: "rec", pessoaId: customers[customer].id, origem: "FATURA" });
    // Titles seen at an earlier closing are still in the list if they are unpaid; `town.invoices`
    // remembers them, so that only new ones count.
    const asked = invoices.filter(({ id }) => !town.invoices.has(id!));
    for (const { id } of asked) town.invoices.add(id!);
    // If the call had nothing left to invoice, `valor` is 0, and the night's new invoices are
    // summed instead: one of 45.00 gives 4500. The two are never added, which could count an
    // invoice twice.
    const sent = cents(valor) || asked.reduce((sum, one) => sum + cents(one.valorAberto), 0);
    town.tell(`The invoice asks for ${reais(sent)}.`);
    // A sale that was overpaid counts as nothing and does not lower the others: 20.00 and -5.00
    // make 20.00. The sum has to be taken before the set is cleared for the next month.
    const owed = [...town.onAccount].reduce((sum, sale) => sum + Math.max(0, town.paper.owes(customer, sale)), 0);
    town.onAccount.clear();
    town.paper.ask(customer, "the monthly invoice", sent, owed);
  },
});

export const payCommissions = step<{ seller: Seller }>({
  weight: 2,
  // Below zero means that the company owes her: commissions are written down as its debt to the
  // seller.
  draw: (choice, town) => ({
    seller: choice.one((["Bruna", "Lia"] as const).filter((name) => town.paper.owes(name) < 0)),
  }),
  says: ({ seller }) => `Ana pays ${seller} her open commissions by Pix.`,
  take: async ({ seller }, town) => {
    const titles = await openTitles(town, { tipo: "pag", pessoaId: staff[seller].id });
    // The paper shows a commission, but the system may have no open title for it yet.
    if (!titles.length) throw new NotNow();
    for (const { id, divida = 0 } of titles) {
      await town.call("Ana", "POST", "/contas/add-pagamento", {
        id,
        tipo: "pag",
        pagamento: { formaPagamentoId: "pix", valor: divida },
      });
      town.paper.pay("bank", seller, cents(divida), "Ana");
      town.tell(`She gets ${reais(cents(divida))}.`);
    }
  },
});

/** Power, rent: a bill is entered, and paid from the bank. */
export const payPowerBill = step<{ amount: number }>({
  weight: 3,
  draw: (choice, town) => {
    // Whole units only, and never more than the bank holds: 123.45 allows bills of up to 123.00.
    // Below 1.00 there is no bill at all.
    const most = Math.floor(town.paper.lies("bank") / 100);
    if (most < 1) throw new NotNow();
    return { amount: 100 * choice.number(1, most) };
  },
  says: ({ amount }) => `Ana enters a bill of ${reais(amount)} for power and pays it from the bank.`,
  take: async ({ amount }, town) => {
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", {
      contas: { tipo: "pag", descricao: "Energia", valor: amount / 100, vencimento: new Date().toISOString() },
    });
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      id: contas.id,
      tipo: "pag",
      pagamento: { formaPagamentoId: "pix", valor: amount / 100 },
    });
    town.paper.pay("bank", "power company", amount, "Ana");
  },
});

/** A customer pays some of what he has got on credit. */
export const payPartOfDebt = step<{ payment: Payment }>({
  weight: 4,
  // More than 15.00 must be open on the sale, so after these 5.00 over 10.00 remain, and this step
  // never settles it.
  draw: (choice, town) => ({
    payment: choice.one(
      [...town.payments].filter(({ sale, way }) => way === "credit" && town.paper.owes(sale.customer, sale) > 1500),
    ),
  }),
  says: ({ payment: { sale } }, town) => `${sale.customer} pays 5.00 of his debt for ${saleText(town, sale)} by Pix.`,
  take: async ({ payment: { id: payment, sale } }, town) => {
    // Only the title named after the payment with "-1" is looked for: payment "abc" needs "abc-1".
    // If that is no longer open, others are not tried.
    const [title] = await openTitles(town, { tipo: "rec", origemId: `${payment}-1` });
    if (!title) throw new NotNow();
    await town.call("Ana", "POST", "/contas/add-pagamento", {
      id: title.id,
      tipo: "rec",
      pagamento: { formaPagamentoId: "pix", valor: 5 },
    });
    // The API takes 5 as whole units, the paper 500 as cents.
    town.paper.pay(sale.customer, "bank", 500, "office", sale);
  },
});

/** All open debts of somebody become one, or new instalments of the same sum. */
export const joinDebts = step<{ customer: Customer; parts: number }>({
  weight: 8,
  // Needs two signed slips or more whose sales are still open on paper; one debt alone has nothing
  // to be joined with.
  draw: (choice, town) => ({
    customer: choice.one(
      (Object.keys(customers) as Customer[]).filter(
        (name) => town.signed.filter(({ sale }) => town.paper.owes(name, sale) > 0).length > 1,
      ),
    ),
    parts: choice.one([0, 3]),
  }),
  says: ({ customer, parts }) =>
    `Ana makes ${parts ? `${parts} new instalments` : "one debt"} of all that ${customer} owes.`,
  take: async ({ customer, parts }, town) => {
    const open = (await openTitles(town, { tipo: "rec", pessoaId: customers[customer].id })).filter(isHisOwn);
    // The draw went by the slips, but the merge works on titles, and some of those may be gone.
    if (open.length < 2) throw new NotNow();
    // With 0 parts the spread adds nothing, so neither `parcelas` nor a due date is sent, and one
    // debt comes out of it.
    await town.call("Ana", "POST", "/contas/mescla", {
      ids: open.map(({ id }) => id),
      ...(parts && { parcelas: parts, vencimento: new Date().toISOString() }),
    });
    // A sale signed for more than once is taken once, and those already paid are left out. Each
    // sale is then mapped to the same list, so that any of them leads to all the others it was
    // joined with.
    const sales = [...new Set(town.signed.map(({ sale }) => sale))].filter((one) => town.paper.owes(customer, one) > 0);
    for (const sale of sales) joined(town).set(sale, sales);
    // It has its own day now, and waits for no invoice.
    for (const sale of town.onAccount) if (sale.customer === customer) town.onAccount.delete(sale);
  },
});
