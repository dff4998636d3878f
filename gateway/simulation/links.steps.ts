/** Payment pages that customers open by a link, and their banks. */
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { mailsTo } from "../core/outbox.ts";
import { reais } from "./paper.ts";
import { amountIn, cents, closeSale, openSales, openTitles, saleText } from "./sales.ts";
import { codeOnPage, payCode } from "./pay.ts";
import { NotNow, step } from "./story.ts";
import { perTown, type Customer, type Payment, type Sale } from "./town.ts";

/**
 * The boleto waits in `town.boletos`, keyed by its sale, until `payBoleto` takes it out. What the
 * page asks is set beside what the paper says the customer owes.
 */
export const chooseBoleto = step<{ sale: Sale }>({
  weight: 2,
  // A sale that already has an entry in `town.boletos` is not drawn, so one way to pay per sale is
  // pending at a time.
  draw: (choice, town) => ({
    sale: choice.one(openSales(town).filter((sale) => sale.customer !== "stranger" && !town.boletos.has(sale))),
  }),
  says: ({ sale }, town) => `${sale.customer} opens the payment page of ${saleText(town, sale)} and chooses a boleto.`,
  take: async ({ sale }, town) => {
    await town.call("Ana", "POST", "/checkout/boleto", { paymentMethodId: "boleto", originId: sale.id });
    const { transactionList = [] } = await town.call<{ transactionList: TransactionJson[] }>(
      "Ana",
      "GET",
      `/checkout/documento/${sale.id}`,
    );
    // The answer to the order above is not used: the boleto is read back from the sale's
    // transactions by its pending state. If none is pending, the next line throws.
    const boleto = transactionList.find(({ status }) => status === "TRANSACTION_STATUS_PENDING")!;
    // `asked` is the page's own sum in cents, and it is what `payBoleto` books later.
    town.boletos.set(sale, { id: boleto.id!, asked: cents(boleto.value) });
    town.paper.ask(
      sale.customer,
      `the boleto of ${saleText(town, sale)}`,
      cents(boleto.value),
      town.paper.owes(sale.customer, sale),
    );
  },
});

/** Or a Pix, whose code he keeps for later. */
export const choosePix = step<{ sale: Sale }>({
  weight: 3,
  // Sharing the draw keeps a sale from having a boleto and a Pix code at once.
  draw: (choice, town) => chooseBoleto.draw(choice, town),
  says: ({ sale }, town) => `${sale.customer} opens the payment page of ${saleText(town, sale)} and chooses Pix.`,
  take: async ({ sale }, town) => {
    const owed = town.paper.owes(sale.customer, sale);
    // The cast holds because the shared draw leaves strangers out.
    town.boletos.set(sale, await codeOnPage(town, sale.customer as Customer, sale.id, owed));
  },
});

/** His bank takes the money, or says that this boleto can no longer be paid. */
export const payBoleto = step<{ sale: Sale }>({
  weight: 5,
  draw: (choice, town) => ({ sale: choice.one([...town.boletos.keys()]) }),
  says: ({ sale }, town) => `${sale.customer} pays the boleto or code of ${saleText(town, sale)} at the bank.`,
  take: async ({ sale }, town) => {
    const { id, asked } = town.boletos.get(sale)!;
    // The entry goes before the bank is asked, so a refused code is forgotten too, and the sale
    // may choose a way to pay again if it is still open.
    town.boletos.delete(sale);
    // After a refusal neither the paper nor the sale changes.
    if (!(await town.tries(payCode(town, id)))) return;
    town.paper.pay(sale.customer, "bank", asked, "bank", sale);
    town.tell(`The bank takes ${reais(asked)}.`);
    closeSale(town, sale);
  },
});

/** Pix codes of debts, from the pages that reminders name. */
const codes = perTown((): { sale: Sale; code: string }[] => []);

export const remind = step<{ payment: Payment }>({
  weight: 4,
  draw: (choice, town) => ({
    payment: choice.one(
      [...town.payments].filter(({ sale, way }) => way === "credit" && town.paper.owes(sale.customer, sale) > 0),
    ),
  }),
  says: ({ payment: { sale } }, town) =>
    `Ana reminds ${sale.customer} by mail of the first part of ${saleText(town, sale)}, and the page is opened.`,
  take: async ({ payment: { id, sale } }, town) => {
    // Titles of a payment are found by its id and the number of the part: payment `p7` has its
    // first part at `p7-1`. If that title is no longer open, the step stops before any mail is
    // sent.
    const [title] = await openTitles(town, { tipo: "rec", origemId: `${id}-1` });
    if (!title) throw new NotNow();
    // The address is made from the title's id, so its mailbox holds reminders of this title alone.
    const email = `${title.id}@cliente.example`;
    const known = mailsTo(town.store, email).length;
    const { contasList = [] } = await town.call<{ contasList?: ContasJson[] }>(
      "Ana",
      "POST",
      "/contas/send-payment-link",
      {
        ...{ ids: [title.id], channel: "email", email },
      },
    );
    const letters = mailsTo(town.store, email);
    // Exactly one letter must be new: with 2 known before, 3 pass, while 2 or 4 throw.
    if (letters.length !== known + 1) throw new Error(`The reminder was sent ${letters.length - known} times.`);
    // The key in the link is enough to open the page, which a stranger does on the next line.
    const key = /conta=(\w+)/.exec(contasList[0]!.checkoutUrl!)![1];
    const page = await town.call<{ pix: string; valor: string }>("stranger", "GET", `/public/cobranca/${key}`);
    town.paper.ask(sale.customer, "a reminder, beside its page", amountIn(letters[0]!.text), amountIn(page.valor));
    codes(town).push({ sale, code: page.pix });
  },
});

/** The bank says how much it has taken, if the code still counts. */
export const payByReminder = step<{ place: number }>({
  weight: 6,
  draw: (choice, town) => ({ place: choice.one([...codes(town).keys()]) }),
  says: ({ place }, town) => {
    const { sale } = codes(town)[place]!;
    return `${sale.customer} pays ${saleText(town, sale)} with the code of a reminder.`;
  },
  take: async ({ place }, town) => {
    // Removing the code first means that it is paid once at most. Later codes move down by one, so
    // `place` holds only until here.
    const [{ sale, code }] = codes(town).splice(place, 1) as [{ sale: Sale; code: string }];
    const { mensagem } = await town.call<{ mensagem: string }>("stranger", "POST", "/public/banco", { codigo: code });
    // The sum is read from the bank's message and not from the paper.
    town.paper.pay(sale.customer, "bank", amountIn(mensagem), "bank", sale);
    town.tell(mensagem);
  },
});
