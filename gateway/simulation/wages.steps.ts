/** Who works here gets a part of his wage when he asks for it, and the rest at its end. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { OperacaoCaixaResponseJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { Refusal } from "../core/errors.ts";
import { importLines, launchLine } from "./bank.ts";
import { readStatement } from "./bank.steps.ts";
import { reais } from "./paper.ts";
import { amountIn, openTitles, UNSAID, untold } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { centres, COMPANY, perTown, WAGES, workers, type Colleague, type Town, type Worker } from "./town.ts";

const DAY = 86_400_000;
const names = Object.keys(workers) as Worker[];

const places = { planoContaId: WAGES, centroCustoId: centres[0] };

/** A bill for somebody who works here. */
const enter = async (town: Town, to: Worker, descricao: string, cents: number): Promise<ContasJson> => {
  const contas = { tipo: "pag", descricao, valor: cents / 100, pessoaId: workers[to].id, pessoaNome: to, ...places };
  const bill = { ...contas, vencimento: new Date().toISOString() };
  return (await town.call<{ contas: ContasJson }>("Ana", "POST", "/contas", { contas: bill })).contas;
};

const pay = (town: Town, { id, valor }: ContasJson, withdrawnBefore?: boolean) =>
  town.call("Ana", "POST", "/contas/add-pagamento", {
    ...{ id, tipo: "pag", pagamento: { formaPagamentoId: "pix", valor }, withdrawnBefore },
  });

/** When everybody has got his last wage. */
const paidAt = perTown(() => new Map<Worker, number>());
const notPaidFor = (town: Town, days: number): Worker[] =>
  names.filter((name) => Date.now() - (paidAt(town).get(name) ?? 0) > days * DAY);

type Hand = "till" | "bank" | "bill";

/** Nobody asks for more on the day on which he was paid. */
export const giveAdvance = step<{ to: Worker; cents: number; hand: Hand; by: Colleague }>({
  weight: 3,
  draw: (choice, town) => {
    const by = choice.one(["Bruna", "Lia"] as const);
    const [bank, drawer] = ["bank", `drawer ${by}`].map((place) => Math.floor(town.paper.lies(place) / 100));
    const hand = choice.one(
      (["till", "bank", "bill"] as const).filter((one) => (one === "till" ? drawer! : bank!) > 0),
    );
    return {
      to: choice.one(notPaidFor(town, 1)),
      cents: 100 * choice.number(1, Math.min(20, hand === "till" ? drawer! : bank!)),
      hand,
      by,
    };
  },
  says: ({ to, cents, hand, by }) =>
    `${to} asks for ${reais(cents)} of his wage, and gets them ${{ till: `out of the drawer of ${by}`, bank: "by Pix, which Ana enters", bill: "as a bill, which Ana pays by Pix" }[hand]}.`,
  take: async ({ to, cents, hand, by }, town) => {
    const descricao = `Vale ${to}`;
    if (hand === "till") {
      const withdrawal = { valor: cents / 100, motivo: descricao };
      const { movimentoCaixa } = await town.call<OperacaoCaixaResponseJson>(
        by,
        "POST",
        "/fechamento-caixa/sangria",
        withdrawal,
      );
      await town.call("Ana", "POST", "/movimento-caixa/batch-update", { origemIds: [movimentoCaixa!.id], ...places });
      town.payOut(by, to, cents);
      return;
    }
    const movement = { caixa: "bank", descricao, valor: -cents / 100, operacao: "d", tipoPagamento: "PIX", ...places };
    if (hand === "bank") await town.call("Ana", "POST", "/movimento-caixa", { movimentoCaixa: movement });
    else await pay(town, await enter(town, to, descricao, cents), false);
    town.paper.pay("bank", to, cents, "Ana");
  },
});

/** She takes off it what the system names, and sends the rest. */
export const payWage = step<{ to: Worker }>({
  hasHappened: true,
  weight: 2,
  draw: (choice, town) => {
    const inBank = town.paper.lies("bank");
    return { to: choice.one(notPaidFor(town, 2).filter((name) => inBank >= workers[name].wage)) };
  },
  says: ({ to }) => `Ana enters the wage of ${to}, ${reais(workers[to].wage)}, and pays it by Pix.`,
  take: async ({ to }, town) => {
    const { wage } = workers[to];
    const bill = await enter(town, to, `Salário ${to}`, wage);
    town.paper.owe(COMPANY, to, wage, "wage");
    const owed = Math.max(0, -town.paper.owes(to));
    let sent: number = wage;
    try {
      await pay(town, bill);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      town.tell(`She is asked: “${error.message}”`);
      sent = amountIn(/pagar agora .*/.exec(error.message)?.[0]);
      await pay(town, bill, true);
    }
    paidAt(town).set(to, Date.now());
    town.paper.ask(to, "his wage", sent, owed);
    town.paper.pay("bank", to, sent, "Ana");
  },
});

/** He gets the rest by the bank's app, and she agrees to what the system finds for that line. */
export const sendWage = step<{ to: Worker }>({
  hasHappened: true,
  weight: 2,
  draw: payWage.draw,
  says: ({ to }) => `Ana enters the wage of ${to}, ${reais(workers[to].wage)}, and sends him what he hasn't got yet.`,
  take: async ({ to }, town) => {
    if (untold(town).length) await readStatement.take({}, town);
    const { wage } = workers[to];
    const rest = wage - town.paper.owes(to);
    if (rest <= 0) throw new NotNow();
    const { id = "" } = await enter(town, to, `Salário ${to}`, wage);
    town.paper.owe(COMPANY, to, wage, "wage");
    const text = `PIX ENVIADO ${to.toUpperCase()} ${town.paper.money.length}`;
    await importLines(town, [{ day: dayOf(new Date()), text, cents: -rest }]);
    await launchLine(town, text);
    const [open] = await openTitles(town, { tipo: "pag", id });
    if (open) throw new Error(`${reais(Math.round(100 * open.divida!))} of his wage are still owed.`);
    paidAt(town).set(to, Date.now());
    town.paper.pay("bank", to, rest, UNSAID);
    town.toldByBank = town.paper.money.length;
  },
});
