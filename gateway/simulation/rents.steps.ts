/** The company lets the flat upstairs. Who pays late pays more, whichever way he pays. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { dayOf, startOf } from "../../src/core/money/days.ts";
import { dayAfter } from "./contracts.ts";
import { reais } from "./paper.ts";
import { openRents, RENT, rents, rentToday, TENANT, tenant, type Rent } from "./rents.ts";
import { amountIn, cents } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY } from "./town.ts";

export const billRent = step<{ days: number }>({
  weight: 2,
  draw: (choice) => ({ days: choice.number(0, 5) }),
  says: ({ days }) => `Ana bills the tenant ${reais(RENT)}, due in ${days} days.`,
  take: async ({ days }, town) => {
    const due = dayAfter(dayOf(new Date()), days);
    const { id: pessoaId } = await tenant(town);
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", {
      contas: {
        ...{
          tipo: "rec",
          descricao: "Aluguel",
          pessoaId,
          pessoaNome: TENANT,
          valor: RENT / 100,
          vencimento: startOf(due),
        },
        ...{ multaPercentual: 2, jurosMesPercentual: 3 },
      },
    });
    const rent = { id: contas.id!, due };
    rents(town).push(rent);
    town.paper.owe(TENANT, COMPANY, RENT, "rent", rent);
  },
});

export const payRent = step<{ rent: Rent; isAtBank: boolean }>({
  weight: 4,
  draw: (choice, town) => ({ rent: choice.one(openRents(town)), isAtBank: choice.one([false, true]) }),
  says: ({ rent, isAtBank }) =>
    `The tenant pays the rent due on ${rent.due} ${isAtBank ? "by its link" : "in the office"}.`,
  take: async ({ rent, isAtBank }, town) => {
    const owed = rentToday(rent);
    const request = { ids: [rent.id], channel: "email", email: "portaria@cliente.example" };
    const { contasList = [] } = await town.call<{ contasList?: ContasJson[] }>(
      "Ana",
      "POST",
      "/contas/send-payment-link",
      request,
    );
    const key = /conta=(\w+)/.exec(contasList[0]!.checkoutUrl!)![1];
    const page = await town.call<{ pix: string; valor: string }>("stranger", "GET", `/public/cobranca/${key}`);
    const { contas } = await town.call<{ contas: ContasJson }>("Ana", "GET", `/contas/${rent.id}`);
    town.paper.ask(TENANT, "the link", amountIn(page.valor), owed);
    town.paper.ask(TENANT, "the office", cents(contas.divida), owed);
    if (isAtBank) await town.call("stranger", "POST", "/public/banco", { codigo: page.pix });
    else
      await town.call("Ana", "POST", "/contas/add-pagamento", {
        ...{ id: rent.id, tipo: "rec", pagamento: { formaPagamentoId: "pix", valor: contas.divida } },
      });
    rent.paidOn = dayOf(new Date());
    town.paper.owe(TENANT, COMPANY, owed - RENT, "fine and interest", rent);
    town.paper.pay(TENANT, "bank", owed, isAtBank ? "bank" : "office", rent);
  },
});
