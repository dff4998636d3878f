/** Payment pages that customers open by a link, and their banks. */
import type { TransactionJson } from "#schema/checkout/checkout_pb.js";
import { reais } from "./paper.ts";
import { cents, closeSale, openSales, saleText } from "./sales.ts";
import { step } from "./story.ts";
import type { Sale } from "./town.ts";

export const chooseBoleto = step<{ sale: Sale }>({
  weight: 2,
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
    const boleto = transactionList.find(({ status }) => status === "TRANSACTION_STATUS_PENDING")!;
    town.boletos.set(sale, { id: boleto.id!, asked: cents(boleto.value) });
    town.paper.ask(
      sale.customer,
      `the boleto of ${saleText(town, sale)}`,
      cents(boleto.value),
      town.paper.owes(sale.customer, sale),
    );
  },
});

/** His bank takes the money, or says that this boleto can no longer be paid. */
export const payBoleto = step<{ sale: Sale }>({
  weight: 5,
  draw: (choice, town) => ({ sale: choice.one([...town.boletos.keys()]) }),
  says: ({ sale }, town) => `${sale.customer} pays the boleto of ${saleText(town, sale)} at the bank.`,
  take: async ({ sale }, town) => {
    const { id, asked } = town.boletos.get(sale)!;
    town.boletos.delete(sale);
    if (!(await town.tries(town.call("stranger", "POST", "/public/banco-pix", { id, action: "pay" })))) return;
    town.paper.pay(sale.customer, "bank", asked, "bank", sale);
    town.tell(`The bank takes ${reais(asked)}.`);
    closeSale(town, sale);
  },
});
