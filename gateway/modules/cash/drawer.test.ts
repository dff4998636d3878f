/*
 * Runs the cash drawer through whole days of work: people sell, open, count, transfer and cancel
 * in a test shop, and the resulting differences, balances and explanations are compared with
 * expected figures. The examples are data in three lists, and one runner at the end gives each of
 * them a shop of its own, so the steps of one never see the money of another. Within an example
 * the order of the calls is the point: whether a closing still waits or was already accepted when
 * the next thing happens often decides the result. A second table varies just the moment at which
 * the opening balance is typed and expects the same final figures each time.
 */
import "../../core/zone.ts";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, expect, it } from "vitest";
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { FechamentoCaixaSchema } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { sum } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { outcome } from "../../core/testCompanies.ts";
import { accountOf } from "./shared/accounts.ts";
import { balanceOf } from "./shared/balances.ts";
import { recount } from "./shared/counted.ts";
import { postMovement } from "./shared/movements.ts";
import { TILL_SURPLUS } from "./shared/standardChart.ts";
import { makeShops, type Shop } from "./testShop.ts";

/**
 * The helpers of a shop take amounts in units of the currency, so 45 is 45.00, while postMovement
 * and balanceOf work in cents. Examples that mix both write the cents as 200_00.
 */
const { makeShop, call, close } = makeShops();
afterAll(close);

/**
 * What the steps resolve to is compared with stands as a whole, so the order of the returned array
 * must match it. Without ownTills the shop is made without separate drawers, unless the runner
 * sets the flag for the whole list.
 */
interface Example {
  name: string;
  ownTills?: boolean;
  steps: (shop: Shop) => Promise<unknown>;
  stands: unknown;
}

/**
 * These examples run with the flag as they give it, so people share one drawer except where an
 * example sets ownTills itself.
 */
const shared: Example[] = [
  {
    name: "expects of the next count what stayed in the drawer, and makes no income of it",
    steps: async ({ sell, count, accept, inSafe, inSales, found }) => {
      sell("ana", 45);
      await accept(await count("ana", 45), "stays");
      sell("ana", 45);
      // The comma expression accepts the closing and then hands the same object on, so the
      // difference read here is the one the count returned: 45 that stayed and 45 sold make 90,
      // and 90 were counted. All 90 end in the safe, and nothing is left over in the sales
      // account.
      const { diferenca } = await count("ana", 90).then(async (closing) => (await accept(closing, "safe"), closing));
      return [diferenca, inSafe(), inSales(), found()];
    },
    stands: [0, 90, 0, 0],
  },
  {
    name: "shows what is missing of the money that stayed",
    // The second count is measured against 45 that stayed plus 45 sold. With 70 counted, 70 - 90
    // gives -20.
    steps: async ({ sell, count, accept }) => {
      sell("ana", 45);
      await accept(await count("ana", 45), "stays");
      sell("ana", 45);
      return (await count("ana", 70)).diferenca;
    },
    stands: -20,
  },
  {
    name: "gives a colleague's sale back out of the own drawer if it holds enough with what was counted before",
    ownTills: true,
    // Lia has 10 since her count and 20 in a closing that still waits, which together cover the 15
    // of the cancelled sale. The 10 go first, so her open turn must hold 0, and the other 5 come
    // out of the counted money. Ana's drawer keeps its 15 though the sale was hers.
    steps: async ({ sell, count, cancel, mustHold }) => {
      sell("lia", 20);
      await count("lia", 20);
      const sale = sell("ana", 15);
      sell("lia", 10);
      cancel("lia", sale);
      return [mustHold("ana"), mustHold("lia")];
    },
    stands: [15, 0],
  },
  {
    name: "takes change out of a closing that waits",
    // The opening takes 150 of the 500 that wait, so accepting the first closing may book only 350
    // into the safe. The second count has 150 + 30 = 180 and brings the rest: 350 + 180 = 530,
    // just what was sold. Booking 500 first would count the change twice.
    steps: async ({ sell, count, accept, open, inSafe }) => {
      sell("ana", 500);
      const first = await count("ana", 500);
      await open("ana", 150);
      sell("ana", 30);
      const second = await count("ana", 180);
      await accept(first, "safe");
      const before = inSafe();
      await accept(second, "safe");
      return [second.diferenca, before, inSafe() - before];
    },
    stands: [0, 350, 180],
  },
  ...(
    [
      ["all of it is still there", 500, 530, [0, 0, 530]],
      ["all of it is still there, and something is missing", 500, 520, [-10, 0, 520]],
      ["a part of it is still there", 150, 180, [0, 350, 180]],
      ["nothing of it is there", 0, 30, [0, 500, 30]],
    ] as const
  ).map(([what, deAntes, counted, stands]): Example => ({
    name: `asks who counts a till that nobody opened for the money that waits: ${what}`,
    // In each row deAntes is how much of the waiting 500 was still in the drawer, and the count is
    // compared with that plus the 30 sold. With 500 still there and 520 counted, 520 - 530 gives
    // -10. Acceptance of the first closing books 500 less deAntes, so nothing at all in that row,
    // and the second brings its full 520.
    steps: async ({ sell, count, accept, inSafe }) => {
      sell("ana", 500);
      const first = await count("ana", 500);
      sell("ana", 30);
      // A count that doesn't say what became of the waiting money has to be refused with this
      // question. The same count is then repeated with the answer, so the refusal must not stand
      // in the way of a second try.
      expect(await outcome(count("ana", counted))).toContain(
        "O fechamento nº 1 ainda espera a conferência. Quanto desse dinheiro ficou na gaveta?",
      );
      const second = await count("ana", counted, { deAntes });
      await accept(first, "safe");
      const before = inSafe();
      await accept(second, "safe");
      return [second.diferenca, before, inSafe() - before];
    },
    stands,
  })),
  {
    name: "expects what an accepted closing left there, also when the next turn has begun",
    // The sale of 30 begins the next turn before the decision on the first closing falls.
    // Accepting it with the money left in place must still reach that turn: 500 + 30 = 530.
    steps: async ({ sell, count, accept, mustHold }) => {
      sell("ana", 500);
      const first = await count("ana", 500);
      sell("ana", 30);
      await accept(first, "stays");
      return mustHold();
    },
    stands: 530,
  },
  {
    name: "expects nothing that the opening has said lies elsewhere",
    // By opening with 150 Ana says that the other 350 of the waiting 500 are not in the drawer.
    // Accepting the closing as "stays" must not bring them back, so 150 + 650 = 800 is expected.
    // The later transfer of 350 then moves that other money and leaves the 800 alone.
    steps: async ({ sell, count, accept, open, transfer, mustHold, inSafe }) => {
      sell("ana", 500);
      const first = await count("ana", 500);
      await open("ana", 150);
      sell("ana", 650);
      await accept(first, "stays");
      const before = mustHold();
      await transfer("ana", 350);
      return [before, mustHold(), inSafe()];
    },
    stands: [800, 800, 350],
  },
  ...[70, 100].map((counted): Example => ({
    name: `names what the opening did not find, unless it was there after all: ${counted} counted`,
    // Of the 80 that stayed the opening finds 50, so 30 are lacking before any sale. With 20 sold,
    // a count of 70 has no difference of its own but names the 30; a count of 100 shows that they
    // were there after all, and the lack falls to 0.
    steps: async ({ sell, count, accept, open }) => {
      sell("ana", 80);
      await accept(await count("ana", 80), "stays");
      await open("ana", 50);
      sell("ana", 20);
      const { diferenca, faltouNaAbertura } = await count("ana", counted);
      return [diferenca, faltouNaAbertura];
    },
    stands: [0, 100 - counted],
  })),
  {
    name: "finds surplus money once",
    // The first count finds 95 - 90 = 5 too much. Once accepted, the drawer starts from what was
    // counted and not from what was expected, so the next count is compared with 95 + 10 = 105.
    steps: async ({ sell, count, accept }) => {
      sell("ana", 90);
      const first = await count("ana", 95);
      await accept(first, "stays");
      sell("ana", 10);
      return [first.diferenca, (await count("ana", 105)).diferenca];
    },
    stands: [5, 0],
  },
  {
    name: "expects nothing that was carried away while no turn was open",
    // The 500 leave after the closing was accepted and before a sale begins the next turn. That
    // turn must start from what was left, which is nothing, and so expects the 30 alone.
    steps: async ({ sell, count, accept, transfer, mustHold }) => {
      sell("ana", 500);
      await accept(await count("ana", 500), "stays");
      await transfer("ana", 500);
      sell("ana", 30);
      return mustHold();
    },
    stands: 30,
  },
  {
    name: "withdraws no money that was carried away while its closing waited",
    // Of the 600 counted, 500 are already in the safe when the closing is accepted. Acceptance may
    // move only the remaining 100: moving 600 would leave 1100 in the safe and the sales account
    // at -500.
    steps: async ({ sell, count, accept, transfer, inSafe, inSales }) => {
      sell("ana", 600);
      const closing = await count("ana", 600);
      await transfer("ana", 500);
      await accept(closing, "safe");
      return [inSafe(), inSales()];
    },
    stands: [600, 0],
  },
  {
    name: "makes no income of the opening balance of another account in which the drawer's cash stands",
    // The payment method sends cash to an account other than the usual one, so the drawer has to
    // be compared with that account. Its opening balance of 300 and the 200 posted explain the 500
    // counted, and nothing is left to be booked as a surplus.
    steps: async ({ people: { ana }, count, accept, found }) => {
      const caixa = { nome: "Caixinha", tipo: "TIPO_CAIXA_DINHEIRO", tipoMoeda: "BRL", saldoInicial: 300 };
      const { id } = (await call<{ caixa: CaixaJson }>(ana, "POST", "/caixas", { caixa })).caixa;
      ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", caixaId: id });
      postMovement(ana, { account: id, amount: 200_00, source: "PEDIDO", sourceId: "1", key: "1" });
      const closing = await count("ana", 500);
      await accept(closing, "stays");
      return [closing.diferenca, balanceOf(ana, id!), found()];
    },
    stands: [0, 500_00, 0],
  },
  {
    name: "misses nothing after a wrong opening balance is corrected, though the first count had found a coin too much",
    // The true opening money is 300, and the first count of 501 is 1 above 300 + 200. After the
    // 501 went to the safe, the correction from 3000 to 300 must not disturb the books. Opening
    // with 300 from the safe leaves 501 - 300 = 201 there, and the count of 300 has no difference.
    steps: async ({ people: { ana }, safe, sell, open, count, accept, inSafe }) => {
      const { id } = accountOf(ana);
      const type = (saldoInicial: number) =>
        call(ana, "PUT", `/caixas/${id}`, { id, caixa: { saldoInicial }, updateMask: { paths: ["saldoInicial"] } });
      await type(3000);
      await open("ana", 300);
      sell("ana", 200);
      await accept(await count("ana", 501), "safe");
      await type(300);
      await open("ana", 300, { caixaId: safe });
      return [(await count("ana", 300)).diferenca, inSafe()];
    },
    stands: [0, 201],
  },
  {
    name: "withdraws from the account in which the drawer's cash stands",
    // Cash stands in the second account here, so acceptance has to empty that one. Were the usual
    // sales account debited instead, it would end at -100 and the other would keep its 100.
    steps: async ({ people: { ana }, count, accept, inSafe, inSales }) => {
      const other = ana.records(CaixaSchema).create({ nome: "Caixa 2", tipoMoeda: "BRL" }).id!;
      ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", caixaId: other });
      postMovement(ana, { account: other, amount: 100_00, source: "PEDIDO", sourceId: "1", key: "1" });
      await accept(await count("ana", 100), "safe");
      return [inSafe(), inSales(), balanceOf(ana, other)];
    },
    stands: [100, 0, 0],
  },
];

/**
 * The runner sets ownTills for the whole of this list. The examples are about whose drawer an
 * amount belongs to, which a shared drawer could not show.
 */
const own: Example[] = [
  ...(
    [
      ["the one who lacks it", false],
      ["the one who has it", false],
      ["the one who lacks it", true],
      ["the one who has it", true],
    ] as const
  ).map(([first, lancaFalta]): Example => ({
    name: `makes no income of cash that was handed to a colleague, if ${first} is accepted first, ${lancaFalta ? "as a loss" : "to be explained"}`,
    // Lia lacks 60 and Rui has 140 - 80 = 60 too much. Whichever closing is decided on first, the
    // two must explain each other: -60 on hers and 60 on his, no loss booked on either, and the
    // full 140 in the safe. With lancaFalta a loss may be booked before the counterpart is
    // accepted, so it has to be taken back then.
    steps: async ({ people, sell, count, accept, inSafe, inSales, closing }) => {
      sell("lia", 60);
      sell("rui", 80);
      const [lia, rui] = [await count("lia", 0), await count("rui", 140)];
      for (const one of first === "the one who has it" ? [rui, lia] : [lia, rui])
        await accept(one, "safe", { lancaFalta });
      // Adjustments that carry an account of the chart are the ones that would show as income or
      // expense, so their sum must be 0. Adjustments without one are left out of this figure.
      const earned = people.ana.records(MovimentoCaixaSchema).sum("valor", {
        match: { source: "ACERTO" },
        conditions: [{ fieldName: "planoContaId", operator: "NOT_NULL" }],
      });
      // The closings are read anew, since the objects that count returned know nothing of what
      // acceptance has written since.
      const both = [await closing(lia.id), await closing(rui.id)];
      const notes = both.flatMap(({ explicacoes, faltaLancada = 0 }) => [explicacoes?.[0]?.valor, faltaLancada]);
      return [inSafe(), inSales(), inSales("OUTROS"), earned, notes];
    },
    stands: [140, 0, 0, 0, [-60, 0, 60, 0]],
  })),
  ...([false, true] as const).map((lancaFalta): Example => ({
    name: `makes no income of cash that the count before had missed, ${lancaFalta ? "as a loss" : "to be explained"}`,
    // The first count lacks 120 - 245 = -125. The second is compared with 120 + 30 = 150 and finds
    // 125 too much, which is the same money turning up. Booked as income it would leave a result
    // that nobody earned, also where the lack had been entered as a loss.
    steps: async ({ people, sell, count, accept, inSales }) => {
      sell("lia", 245);
      // She types today's cash alone.
      await accept(await count("lia", 120), "stays", { lancaFalta });
      sell("lia", 30);
      await accept(await count("lia", 275), "stays");
      const earned = people.ana.records(MovimentoCaixaSchema).sum("valor", {
        match: { source: "ACERTO" },
        conditions: [{ fieldName: "planoContaId", operator: "NOT_NULL" }],
      });
      return [inSales(), inSales("OUTROS"), earned];
    },
    stands: [275, 0, 0],
  })),
  {
    name: "misses nothing in drawers whose cash was carried away together",
    // The 140 carried away are the 60 of one drawer and the 80 of the other, taken in a single
    // transfer by somebody else. Lia then opens with 0, and neither the opening nor the count of
    // 10 may report her 60 as missing.
    steps: async ({ sell, open, count, accept, transfer, inSafe, inSales }) => {
      sell("lia", 60);
      sell("rui", 80);
      for (const one of [await count("lia", 60), await count("rui", 80)]) await accept(one, "stays");
      await transfer("ana", 140);
      await open("lia", 0);
      sell("lia", 10);
      const { diferenca, faltouNaAbertura } = await count("lia", 10);
      return [inSafe(), inSales(), diferenca, faltouNaAbertura ?? 0];
    },
    stands: [140, 10, 0, 0],
  },
  {
    name: "leaves a payment to the till that took it, where somebody without one corrects how it was paid",
    // Ana enters the payment again under the same sale, now as cash. It has to land in Lia's
    // drawer, where it was first taken: her count of 30 fits, and no turn is begun for Ana.
    steps: async ({ sell, cancel, count, hasTurn }) => {
      cancel("ana", sell("lia", 30, "CARTAO DEBITO", "sale"));
      sell("ana", 30, "DINHEIRO", "sale");
      return [(await count("lia", 30)).diferenca, hasTurn("ana")];
    },
    stands: [0, false],
  },
  {
    name: "misses no cash with which colleagues have opened their drawers",
    // The 20 and 40 with which the others open are Ana's 60, so her count of 0 lacks money that
    // lies in their drawers. The lack is explained in full though lancaFalta asks for a loss, and
    // the safe receives 0 + 20 + 50 = 70.
    steps: async ({ people, sell, open, count, accept, inSafe, inSales, closing }) => {
      sell("ana", 60);
      await open("lia", 20);
      await open("rui", 40);
      sell("rui", 10);
      for (const one of [await count("ana", 0), await count("lia", 20), await count("rui", 50)])
        await accept(one, "safe", { lancaFalta: true });
      // Ana's closing is the first one counted in the loop, so it bears number 1.
      const [first] = people.ana.records(FechamentoCaixaSchema).list({ match: { numero: 1 } });
      return [inSafe(), inSales(), inSales("OUTROS"), (await closing(first.id)).explicacoes?.map(({ valor }) => valor)];
    },
    stands: [70, 0, 0, [-60]],
  },
  ...(
    [
      ["waits", undefined, 137, [0, 0, 172]],
      ["waits, and a part of it is change", undefined, 100, [0, 37, 172]],
      ["was accepted and stayed", "stays", 137, [0, 0, 172]],
      ["was accepted and booked into the safe", "safe", 137, [0, 0, 172]],
      ["waits, and nobody opens the till", undefined, 137, [0, 0, 172], true],
    ] as const
  ).map(([state, to, change, stands, isUnopened]): Example => ({
    name: `counts cash once where the next shift takes over the drawer: its closing ${state}`,
    // The stands are the evening's difference, what the morning's closing brings to the safe, and
    // the total of safe and sales account. With 100 taken over as change, the morning brings 137 -
    // 100 = 37. In each row the total must be 137 + 35 = 172, whichever shift's closing books it.
    steps: async ({ sell, open, count, accept, inSafe, inSales }) => {
      sell("lia", 137);
      const morning = await count("lia", 137);
      if (to) await accept(morning, to);
      if (!isUnopened) await open("rui", change);
      sell("rui", 35);
      const evening = await count("rui", change + 35);
      if (!to) await accept(morning, "safe");
      // Only a morning closing that has waited until now has an amount to show here. Where it was
      // accepted earlier the safe may already hold the 137, so the figure is set to 0.
      const kept = to ? 0 : inSafe();
      await accept(evening, "safe");
      return [evening.diferenca, kept, inSafe() + inSales()];
    },
    stands,
  })),
  ...([undefined, "stays"] as const).map((to): Example => ({
    name: `counts cash once where two cashiers change places at noon: their closings ${to ? "were accepted" : "wait"}`,
    // Each cashier opens with what the other has counted, 195 and 200, so no drawer's own former
    // amount fits its new one. The pairs must be matched across the two drawers, and all four
    // closings together may bring only 200 + 195 = 395 into the safe.
    steps: async ({ sell, open, count, accept, inSales, inSafe }) => {
      sell("lia", 200);
      sell("rui", 195);
      const counts = [await count("lia", 200), await count("rui", 195)];
      if (to) for (const one of counts) await accept(one, to);
      await open("lia", 195);
      await open("rui", 200);
      const evening = [await count("lia", 195), await count("rui", 200)];
      for (const one of to ? evening : [...counts, ...evening]) await accept(one, "safe");
      return [inSafe(), inSales()];
    },
    stands: [395, 0],
  })),
  {
    name: "opens with what the shift before has counted, while the own closing waits in the office",
    // Rui opens with 161, which is Lia's count and not a part of his own 359. Read as a part of
    // his, it would leave only 198 for the safe when his closing is accepted; the full 359 must
    // arrive.
    steps: async ({ sell, open, count, accept, inSafe }) => {
      sell("rui", 359);
      const waits = await count("rui", 359);
      sell("lia", 161);
      await count("lia", 161);
      await open("rui", 161);
      await accept(waits, "safe");
      return [(await count("rui", 161)).diferenca, inSafe()];
    },
    stands: [0, 359],
  },
  {
    name: "takes no change from a colleague who has worked at the same time, and says how to tell one's own",
    // Rui has only the 10 he sold, so the withdrawal of 60 is refused with a hint to name his
    // change at the opening. Once he has opened with 300, it goes through and 10 + 300 - 60 = 250
    // are counted. Lia's 300 are other money, though the amount is equal, and reach the safe
    // undiminished.
    steps: async ({ people: { rui }, sell, open, count, accept, inSafe }) => {
      sell("rui", 10);
      // The pause keeps the two first sales apart in time, so it is certain that Rui was at work
      // before Lia began.
      await pause(100);
      sell("lia", 300);
      const waits = await count("lia", 300);
      const withdrawn = () => outcome(call(rui, "POST", "/fechamento-caixa/sangria", { valor: 60 }));
      const told = (await withdrawn()).includes('informe-o antes em "Abrir caixa"');
      await open("rui", 300);
      await accept(waits, "safe");
      return [told, await withdrawn(), (await count("rui", 250)).diferenca, inSafe()];
    },
    stands: [true, "done", 0, 300],
  },
  {
    name: "finds the change that the evening's shift has left, though its closing was booked into the safe as a whole",
    // Rui's 350 are the 300 that stayed plus his 50, and acceptance books them all into the safe.
    // Lia's count of 230 shows that 200 of them were left as change: 200 + 30 has no difference.
    // The total stays 350 + 30 = 380, so the change must come back out of the books of the safe.
    steps: async ({ sell, count, accept, inSafe, inSales }) => {
      sell("lia", 100);
      await accept(await count("lia", 300), "stays");
      sell("rui", 50);
      await accept(await count("rui", 350), "safe");
      sell("lia", 30);
      return [(await count("lia", 230)).diferenca, inSafe() + inSales()];
    },
    stands: [0, 380],
  },
  ...(["before", "after"] as const).map((when): Example => ({
    name: `finds a part of the opening balance in each drawer, typed ${when} their first counts`,
    // The balance of 350 lies in two drawers: Lia's 230 are 80 in cash sales plus 150, and Rui's
    // 270 are 70 plus 200. Neither count alone accounts for it. The sales account must end with
    // 230 + 270 = 500, and the surplus account with nothing, even if it was credited before the
    // balance was typed.
    steps: async ({ people: { ana }, sell, count, accept, inSales }) => {
      const { id } = accountOf(ana);
      const updateMask = { paths: ["saldoInicial"] };
      const type = () => call(ana, "PUT", `/caixas/${id}`, { id, caixa: { saldoInicial: 350 }, updateMask });
      if (when === "before") await type();
      // One of her sales was paid by Pix.
      for (const amount of [80, 50]) sell("lia", amount);
      sell("rui", 70);
      const lia = await count("lia", 230, { pix: 50 });
      for (const closing of [lia, await count("rui", 270)]) await accept(closing, "stays");
      if (when === "after") await type();
      const income = ana.records(MovimentoCaixaSchema).sum("valor", { match: { planoContaNome: TILL_SURPLUS } });
      return [inSales(), income];
    },
    stands: [500, 0],
  })),
  {
    name: "counts cash once where two shifts hand the drawer to each other, day after day",
    steps: async ({ sell, open, count, accept, inSafe, inSales, found }) => {
      sell("lia", 100);
      for (const who of ["lia", "rui", "lia", "rui"] as const) {
        // Lia's first round has no opening, because her sale of 100 has already begun the turn and
        // the safe is empty. From then on the 100 comes out of what the round before has booked,
        // and only 100 + 4 x 30 = 220 can exist at the end.
        if (who !== "lia" || inSafe()) await open(who, 100);
        sell(who, 30);
        await accept(await count(who, 130), "safe");
      }
      return [inSafe() + inSales(), found()];
    },
    stands: [220, 0],
  },
  {
    name: "explains what a count of cash alone had lacked by the expense that is entered late",
    // The count names cash alone, so the 900 in other kinds must not be taken for missing; only
    // 140 - 200 = -60 is. The expense entered afterwards accounts for those 60 and may not be
    // deducted again from the 140 that stayed.
    steps: async ({ sell, pay, count, accept, found, mustHold }) => {
      sell("lia", 200);
      for (const type of ["CREDIARIO", "PIX", "CARTAO DEBITO"]) sell("lia", 300, type);
      await accept(await count("lia", 140), "stays");
      const lacked = found();
      await pay("lia", 60);
      return [lacked, found(), mustHold("lia")];
    },
    stands: [-60, 0, 140],
  },
  {
    name: "misses the money of a count again, and in no other drawer, when the late expense is deleted",
    // Ana enters the expense, but it explains what Lia's closing had lacked. Deleting it has to
    // undo just that: the loss of 60 returns to the books, while Ana's drawer keeps its own 10 and
    // Lia's open turn expects nothing.
    steps: async ({ people, sell, pay, count, accept, found, mustHold }) => {
      sell("lia", 200);
      await accept(await count("lia", 140), "safe", { lancaFalta: true });
      const { id } = await pay("ana", 60);
      const explained = found();
      sell("ana", 10);
      await call(people.ana, "DELETE", `/movimento-caixa/${id}`);
      return [explained, found(), mustHold("lia"), mustHold("ana")];
    },
    stands: [0, -60, 0, 10],
  },
  {
    name: "misses no cash of a cashier from which the owner has paid, who has taken nothing but Pix himself",
    // Ana's 143 are Pix, so she has no cash from which 180 could have been paid. The refund comes
    // out of the drawer that took the sale, and Lia is expected to hold 215 - 180 = 35.
    steps: async ({ sell, takeBack, count, mustHold }) => {
      sell("ana", 143, "PIX");
      sell("lia", 215, "DINHEIRO", "sale");
      takeBack("ana", 180, "sale");
      return [mustHold("ana"), (await count("lia", 35)).diferenca];
    },
    stands: [0, 0],
  },
  {
    name: "misses no cash of one of two cashiers from which the owner has paid, who has taken nothing but Pix himself",
    // Rui's drawer could have paid the 180 as well. It still has to come from Lia's, so that both
    // counts fit: 35 for her and the untouched 300 for him.
    steps: async ({ sell, takeBack, count, mustHold }) => {
      sell("ana", 143, "PIX");
      sell("rui", 300);
      sell("lia", 215, "DINHEIRO", "sale");
      takeBack("ana", 180, "sale");
      return [mustHold("ana"), (await count("lia", 35)).diferenca, (await count("rui", 300)).diferenca];
    },
    stands: [0, 0, 0],
  },
  ...(["PIX", "DINHEIRO"] as const).map((taken): Example => ({
    name: `misses no cash of a cashier whose sale the owner has cancelled, who has taken too little himself: 20 in ${taken}`,
    // With 20 in cash Ana's drawer cannot have given back 215. The whole amount is taken from
    // Lia's, and none of it from the 20, which would otherwise fall to 0 and leave 20 missing at
    // Lia's count.
    steps: async ({ sell, cancel, count, mustHold }) => {
      sell("ana", 20, taken);
      cancel("ana", sell("lia", 215));
      return [mustHold("ana"), (await count("lia", 0)).diferenca];
    },
    stands: [taken === "PIX" ? 0 : 20, 0],
  })),
  {
    name: "offers each cashier what lies in her own drawer",
    steps: async ({ sell, count, accept, offered }) => {
      sell("lia", 100);
      sell("rui", 60);
      await accept(await count("lia", 100), "stays");
      await accept(await count("rui", 60), "stays");
      return [await offered("lia"), await offered("rui")];
    },
    stands: [100, 60],
  },
  {
    name: "names what somebody else has paid from a drawer, and misses nothing there",
    steps: async ({ people, sell, pay, count, hasTurn }) => {
      const { ana } = people;
      sell("lia", 200);
      await pay("ana", 60);
      // Lia's context is replaced by one with the role of a cashier before she counts, so the
      // count is made by somebody other than the one who entered the bill. That is what sends Ana
      // the notice.
      const orgs = { [ana.orgId]: memberOf(ana.orgId, "cashier") };
      people.lia = new Context(ana.store, { orgId: ana.orgId, user: { ...people.lia.user, orgs } });
      // Her count of 140 fits once the 60 are taken off her 200, and the closing names who entered
      // them. The title of the notice is compared with its white space made plain, because
      // formatted money may contain a space that does not break.
      const { diferenca, saidasDeOutros } = await count("lia", 140);
      return [
        diferenca,
        saidasDeOutros?.map(({ userName, valor, descricao }) => [userName, valor, descricao]),
        hasTurn("ana"),
        // She could have paid it from her purse.
        inboxOf(ana, ana.user.id!).map(({ title }) => title?.replace(/\s/g, " ")),
      ];
    },
    stands: [
      0,
      [["ana", 60, "Verduras"]],
      false,
      ["lia: R$ 60,00 em contas que outros pagaram, e que saíram da gaveta contada hoje"],
    ],
  },
  {
    name: "still knows what somebody else has paid from a drawer when its closing is compared anew after the next one",
    // Ana's count of 60 had settled that Rui's 40 came from her drawer and not from Lia's.
    // Comparing the closing anew after a later turn must keep that: otherwise 60 would be held
    // against 100 and lack 40.
    steps: async ({ people, sell, pay, count, closing }) => {
      sell("lia", 100);
      sell("ana", 100);
      await pay("rui", 40);
      const { id, turnoId = "" } = await count("ana", 60);
      sell("ana", 10);
      await count("ana", 10, { deAntes: 0 });
      recount(people.ana, turnoId);
      return (await closing(id)).diferenca;
    },
    stands: 0,
  },
  {
    name: "misses once what somebody else had paid from a drawer, if that is deleted after the count",
    // While the payment stands, 100 - 40 = 60 fits the count. Once it is deleted the closing is
    // compared with 100 again and lacks 40, once and not a second time for the undone payment.
    steps: async ({ people, sell, pay, count, closing }) => {
      sell("lia", 100);
      sell("ana", 100);
      const { id } = await pay("rui", 40);
      const counted = await count("ana", 60);
      await call(people.rui, "DELETE", `/movimento-caixa/${id}`);
      return [counted.diferenca, (await closing(counted.id)).diferenca];
    },
    stands: [0, -40],
  },
  {
    name: "decides anew who had paid from which drawer when a count is rejected",
    // The first count of 60 ties the payment of 40 to Ana's drawer. Rejecting it must loosen that
    // tie, because her new count of 100 shows that she paid nothing, and the 40 then fit Lia's 100
    // - 60.
    steps: async ({ sell, pay, count, reject }) => {
      sell("lia", 100);
      sell("ana", 100);
      await pay("rui", 40);
      await reject(await count("ana", 60));
      return [(await count("ana", 100)).diferenca, (await count("lia", 60)).diferenca];
    },
    stands: [0, 0],
  },
  ...[110, 60].map((counted): Example => ({
    name: `says anew whether cash was there that an opening had not found, when a count is rejected: ${counted} counted`,
    // The opening finds 50 of the 100 that stayed, and the rejected count of 110 had shown the
    // other 50 to be there. The next count must not inherit that: 110 confirms it, while 60 leaves
    // 50 missing at the opening, each time without a difference of its own.
    steps: async ({ sell, open, count, accept, reject }) => {
      sell("ana", 100);
      await accept(await count("ana", 100), "stays");
      await open("ana", 50);
      sell("ana", 10);
      await reject(await count("ana", 110));
      const { diferenca, faltouNaAbertura } = await count("ana", counted);
      return [diferenca, faltouNaAbertura];
    },
    stands: [0, 110 - counted],
  })),
  {
    name: "misses no Pix that was cancelled, if its slip is taken out of the count",
    // The slip of a cancelled Pix may be counted or left out, and neither is a difference. After
    // the counted 40 are set to 0, the closing must not go on expecting them.
    steps: async ({ people, sell, cancel, count, closing }) => {
      cancel("ana", sell("ana", 40, "PIX"));
      const { id, diferenca } = await count("ana", 0, { pix: 40 });
      const change = { apuracao: { informado: 0 }, updateMask: { paths: ["informado"] } };
      await call(people.ana, "PUT", "/fechamento-caixa/apuracao", { fechamentoCaixaId: id, id: "PIX", ...change });
      return [diferenca, (await closing(id)).diferenca];
    },
    stands: [0, 0],
  },
  {
    name: "takes no Pix that is too much for a refund that was cancelled",
    // The refund was cancelled, so 100 in Pix is what remains, and the counted 150 are 50 too
    // much. A cancelled refund is no reason for that surplus, though the amounts are equal.
    steps: async ({ people, sell, cancel, count }) => {
      sell("ana", 100, "PIX");
      const refund = { source: "DEVOLUCAO", sourceId: "refund", key: "refund", tipoPagamento: "PIX" } as const;
      cancel("ana", postMovement(people.ana, { ...refund, amount: -50_00 }));
      return (await count("ana", 0, { pix: 150 })).diferenca;
    },
    stands: 50,
  },
  ...[140, 130].map((counted): Example => ({
    name: `finds out by the count from which of two drawers somebody has paid: ${counted} counted`,
    // Either drawer could have paid Ana's 60. Rui's count of the full 300 rules his out, so Lia's
    // is compared with 200 - 60 = 140, and 130 lacks 10. The order of the counts matters here.
    steps: async ({ sell, pay, count }) => {
      sell("lia", 200);
      sell("rui", 300);
      await pay("ana", 60);
      return [(await count("rui", 300)).diferenca, (await count("lia", counted)).diferenca];
    },
    stands: [0, counted - 140],
  })),
  {
    name: "withdraws no counted money that somebody has paid out since",
    // The 60 are paid while the closing still waits, so they come out of the 200 already counted.
    // Acceptance brings 140 into the safe; the full 200 would leave the sales account at -60.
    steps: async ({ sell, pay, count, accept, inSafe, inSales }) => {
      sell("lia", 200);
      const closing = await count("lia", 200);
      await pay("ana", 60);
      await accept(closing, "safe");
      return [inSafe(), inSales()];
    },
    stands: [140, 0],
  },
  {
    name: "gives back counted money that waits, and opens no till for whoever cancels",
    steps: async ({ sell, cancel, count, accept, inSafe, inSales, hasTurn }) => {
      const sold = sell("rui", 40);
      const closing = await count("rui", 40);
      cancel("ana", sold);
      await accept(closing, "safe");
      return [inSafe(), inSales(), hasTurn("ana")];
    },
    stands: [0, 0, false],
  },
  ...(["accepted", "waiting"] as const).flatMap((state) =>
    [{ pix: 29.58 }, {}].map((slips): Example => ({
      name: `misses no cash where a part of a counted payment came by Pix, ${slips.pix ? "as the slips say" : "which nobody had seen"}, and its closing is ${state}`,
      // The counted sale of 129.58 was really 100 in cash and 29.58 by Pix. Replacing its payment
      // may therefore take nothing from the 12 sold since, nor add the 100 to the new turn. The
      // result must be the same whether acceptance came before or after the replacement.
      steps: async ({ sell, cancel, count, accept, mustHold, inSafe, inSales }) => {
        const sold = sell("rui", 129.58, "DINHEIRO", "sale");
        const closing = await count("rui", 100, slips);
        if (state === "accepted") await accept(closing, "safe");
        sell("rui", 12);
        cancel("rui", sold);
        sell("rui", 100, "DINHEIRO", "sale");
        sell("rui", 29.58, "PIX", "sale");
        if (state === "waiting") await accept(closing, "safe");
        return [mustHold("rui"), inSafe(), inSales()];
      },
      stands: [12, 100, 12],
    })),
  ),
  ...[0, 12].map((since): Example => ({
    name: `leaves counted cash to its acceptance where its payment is entered again as it was, with ${since} in the till`,
    // Cancelling the payment and entering it again cancel each other out, so the counted 100 still
    // wait for acceptance and the open turn keeps exactly what was sold since. With 0 sold since,
    // the new entry must not make the drawer expect the 100 anew.
    steps: async ({ sell, cancel, count, accept, mustHold, inSafe }) => {
      const sold = sell("rui", 100, "DINHEIRO", "sale");
      const closing = await count("rui", 100);
      if (since) sell("rui", since);
      cancel("rui", sold);
      sell("rui", 100, "DINHEIRO", "sale");
      await accept(closing, "safe");
      return [mustHold("rui"), inSafe()];
    },
    stands: [since, 100],
  })),
  {
    name: "tells why counted cash has left also where one of two equal payouts was undone",
    steps: async ({ sell, cancel, count, closing }) => {
      const sold = ["first", "second"].map((sale) => sell("rui", 50, "DINHEIRO", sale));
      const counted = await count("rui", 100);
      for (const one of sold) cancel("rui", one);
      // The reasons are kept as one text, joined by semicolons. Both cancellations give one each;
      // after the second sale is paid again, one must remain although the two payouts had the same
      // amount.
      const reasons = async () => (await closing(counted.id)).saidasDepois?.split("; ");
      const before = await reasons();
      sell("rui", 50, "DINHEIRO", "second");
      return [before?.length, await reasons()];
    },
    stands: [2, [expect.stringContaining("Estorno") as string]],
  },
  {
    name: "moves no cash where a cancelled payment is entered again by somebody else",
    // Ana gives back 40 from her own drawer, which falls to 60 while Rui's keeps its 80. When Rui
    // enters the payment again it reverses her payout and goes back to her, so both end where they
    // were. Put into his drawer it would give 60 and 120.
    steps: async ({ sell, cancel, mustHold }) => {
      sell("ana", 100);
      sell("rui", 40);
      const sold = sell("rui", 40, "DINHEIRO", "sale");
      cancel("ana", sold);
      const between = [mustHold("ana"), mustHold("rui")];
      sell("rui", 40, "DINHEIRO", "sale");
      return [between, mustHold("ana"), mustHold("rui")];
    },
    stands: [[60, 80], 100, 80],
  },
  {
    name: "takes what somebody pays out from her own drawer, whoever had done and undone it before",
    // Ana's payout was undone, so nothing ties the new one to her drawer. It comes from Rui's, 100
    // - 40 = 60, though both were made for the same sale.
    steps: async ({ sell, takeBack, cancel, mustHold }) => {
      for (const one of ["ana", "rui"] as const) sell(one, 100);
      cancel("ana", takeBack("ana", 40, "sale"));
      takeBack("rui", 40, "sale");
      return [mustHold("ana"), mustHold("rui")];
    },
    stands: [100, 60],
  },
  {
    name: "puts what a colleague had taken and given back into the drawer of whoever takes it now, also as her first cash",
    // Rui's 40 came in and went out of his own drawer, so nothing of it is left to restore there.
    // The new payment counts as Ana's, and must do so even though she had no turn before it.
    steps: async ({ sell, cancel, mustHold }) => {
      cancel("rui", sell("rui", 40, "DINHEIRO", "sale"));
      sell("ana", 40, "DINHEIRO", "sale");
      return [mustHold("ana"), mustHold("rui")];
    },
    stands: [40, 0],
  },
  ...[false, true].map((hasTill): Example => ({
    name: `moves no cash where a return is cancelled and finished again, by an owner ${hasTill ? "with" : "without"} a till`,
    // The return of 38.90 lies in a closing that was accepted with 100 - 38.90 = 61.10. Its
    // cancellation by Ana and its repetition by Rui balance out, so neither Rui's 50 nor Ana's 100
    // may change, and an owner without a till must not get one.
    steps: async ({ sell, takeBack, cancel, count, accept, mustHold, hasTurn }) => {
      sell("rui", 100);
      const back = takeBack("rui", 38.9, "sale");
      await accept(await count("rui", 61.1), "safe");
      sell("rui", 50);
      if (hasTill) sell("ana", 100);
      cancel("ana", back);
      takeBack("rui", 38.9, "sale");
      return [mustHold("rui"), mustHold("ana"), hasTurn("ana")];
    },
    stands: [50, hasTill ? 100 : 0, hasTill],
  })),
];

/**
 * Here a closing was wrong because something was typed wrongly or too late. Whether it still waits
 * decides how it is put right: a waiting one is compared anew, an accepted one keeps its
 * differences and gets explanations.
 */
const corrections: Example[] = [
  ...[false, true].map((isLoss): Example => ({
    name: `finds that a count had missed money already which is entered late, ${isLoss ? "after it was accepted as a loss" : "while it waits"}`,
    // A waiting closing simply loses its lack of 60 once the bill is entered, and needs no
    // explanation. One accepted as a loss keeps its difference of -60 and gains one explanation,
    // which brings the booked loss back to 0. The first figure stays -60 both times, as it is read
    // from what the count returned.
    steps: async ({ sell, count, accept, pay, closing, inSafe, inSales, found, mustHold }) => {
      sell("ana", 200);
      const counted = await count("ana", 140);
      if (isLoss) await accept(counted, "safe", { lancaFalta: true });
      const before = found();
      await pay("ana", 60);
      if (!isLoss) await accept(counted, "safe");
      const { diferenca, explicacoes } = await closing(counted.id);
      return [counted.diferenca, before, diferenca, explicacoes?.length, found(), inSafe(), inSales(), mustHold()];
    },
    stands: isLoss ? [-60, -60, -60, 1, 0, 140, 0, 0] : [-60, 0, 0, 0, 0, 140, 0, 0],
  })),
  {
    name: "finds the day after that a count had missed what was paid then, though some coins were missing as well",
    steps: async ({ sell, count, accept, people, closing, found, mustHold }) => {
      const then = new Date(Date.now() - 86_400_000).toISOString();
      sell("ana", 200);
      const counted = await count("ana", 135);
      await accept(counted, "safe", { lancaFalta: true });
      const records = people.ana.records(FechamentoCaixaSchema);
      // The end of the count is moved to a day ago, the time that the bill also bears. The bill
      // thereby belongs to the counted day: of the 65 missing it explains 60, and -5 remains as
      // found.
      records.update(counted.id!, { ...records.get(counted.id!), dataHoraFinal: then });
      const paid = { source: "TITULO", sourceId: "7", key: "7", descricao: "Vale", createdAt: then } as const;
      postMovement(people.ana, { ...paid, amount: -6000 });
      return [(await closing(counted.id)).explicacoes?.map(({ valor }) => valor), found(), mustHold()];
    },
    stands: [[-60], -5, 0],
  },
  {
    name: "finds it in the drawer that had lacked it, and in none whose Pix had been typed as cash",
    ownTills: true,
    steps: async ({ sell, count, accept, people, closing }) => {
      const then = new Date(Date.now() - 86_400_000).toISOString();
      const records = people.ana.records(FechamentoCaixaSchema);
      const ids: string[] = [];
      for (const [by, cash, pix] of [
        ["lia", 0, 90],
        ["ana", 62, 0],
      ] as const) {
        // Lia's 90 were typed as cash and counted as Pix, so her lack of cash has its match in the
        // same closing. Ana lacks 62 - 100 = -38 with nothing to match it. The bill of 38 entered
        // by Lia must therefore explain Ana's closing, not that of the person who entered it.
        sell(by, by === "ana" ? 100 : 90);
        const { id = "" } = await count(by, cash, { pix });
        await accept(await closing(id), "safe", { lancaFalta: true });
        // The push gives back the new length, so the closings end one and two minutes after the
        // bill was paid. Both could have lacked it by their times, and only the differences can
        // tell them apart.
        const at = new Date(Date.parse(then) + 60_000 * ids.push(id)).toISOString();
        records.update(id, { ...records.get(id), dataHoraFinal: at });
      }
      const paid = { source: "TITULO", sourceId: "7", key: "7", descricao: "Verduras", createdAt: then } as const;
      postMovement(people.lia, { ...paid, amount: -3800 });
      return ids.map((id) => records.get(id).explicacoes?.map(({ valor }) => valor));
    },
    stands: [[], [-38]],
  },
  {
    name: "expects no cash in a drawer because a payment of a counted day was a mistake, which no drawer had lacked",
    // The count of 200 lacked nothing, so the bill of 60 from two days ago had come out of no
    // drawer. Its cancellation therefore brings no cash back, and today's 30 stay 30 and do not
    // become 90.
    steps: async ({ sell, cancel, count, accept, people, mustHold }) => {
      sell("ana", 200);
      await accept(await count("ana", 200), "safe");
      sell("ana", 30);
      const createdAt = new Date(Date.now() - 2 * 86_400_000).toISOString();
      const paid = { source: "TITULO", sourceId: "8", key: "8", descricao: "Vale", createdAt } as const;
      cancel("ana", postMovement(people.ana, { ...paid, amount: -6000 }));
      return mustHold();
    },
    stands: 30,
  },
  ...[false, true].map((isAccepted): Example => ({
    name: `corrects a card that was typed as cash, in a closing that ${isAccepted ? "was accepted" : "waits"}`,
    steps: async ({ sell, cancel, count, accept, closing, inSales, inSafe, mustHold, found }) => {
      sell("ana", 200);
      const sold = sell("ana", 119.8, "DINHEIRO", "41");
      const counted = await count("ana", 200, { cartaoDebito: 119.8 });
      if (isAccepted) await accept(counted, "safe");
      sell("ana", 50);
      cancel("ana", sold);
      sell("ana", 119.8, "CARTAO DEBITO", "41");
      // The closing is read before a waiting one is accepted, so the figures show what the
      // correction alone has done. While it waits both kinds are compared anew and come to 0; once
      // accepted, the -119.80 in cash and 119.80 on the card remain and are explained by equal
      // amounts.
      const { apuracoes, explicacoes } = await closing(counted.id);
      if (!isAccepted) await accept(counted, "safe");
      return [
        apuracoes?.map(({ diferenca }) => diferenca),
        explicacoes?.map(({ valor }) => valor),
        inSales("CARTAO DEBITO"),
        inSafe(),
        mustHold(),
        found(),
      ];
    },
    stands: isAccepted ? [[-119.8, 119.8], [-119.8, 119.8], 119.8, 200, 50, 0] : [[0, 0], [], 119.8, 200, 50, 0],
  })),
  {
    name: "takes back the surplus of cash that was typed as a card",
    // Expected were 200 in cash and 119.80 by card, and counted were 319.80 in cash. The surplus
    // goes back to 0 when the payment is entered as cash, and since the money is in the safe
    // already, the open turn may not expect it again.
    steps: async ({ sell, cancel, count, accept, inSales, inSafe, found, mustHold }) => {
      sell("ana", 200);
      const sold = sell("ana", 119.8, "CARTAO DEBITO", "41");
      await accept(await count("ana", 319.8), "safe");
      const before = found();
      cancel("ana", sold);
      sell("ana", 119.8, "DINHEIRO", "41");
      return [before, found(), inSafe(), inSales("CARTAO DEBITO"), mustHold()];
    },
    stands: [119.8, 0, 319.8, 0, 0],
  },
  {
    name: "leaves unexplained what the correction of a payment does not explain",
    // Cash lacks 195 - 260 = -65 while Pix has 60 too much. The correction accounts for 60 of it,
    // so 5 must stay open rather than vanish with the rest.
    steps: async ({ sell, cancel, count, accept, inSales, mustHold }) => {
      sell("ana", 200);
      const sold = sell("ana", 60, "DINHEIRO", "9");
      await accept(await count("ana", 195, { pix: 60 }), "safe");
      cancel("ana", sold);
      sell("ana", 60, "PIX", "9");
      return [inSales("OUTROS"), inSales("PIX"), inSales(), mustHold()];
    },
    stands: [5, 60, 0, 0],
  },
  {
    name: "gives a Pix back, though the count had found another sale that was typed as Pix",
    // The count had swapped the two kinds: 90.17 in cash, and 5 by Pix. Those 5 are the only Pix
    // left in the books, and cancelling that sale must bring them to 0, not be set off against the
    // 90.17 that were missed.
    steps: async ({ sell, cancel, count, accept, inSales }) => {
      sell("ana", 90.17, "PIX");
      const sold = sell("ana", 5, "PIX");
      await accept(await count("ana", 90.17, { pix: 5 }), "safe");
      cancel("ana", sold);
      return inSales("PIX");
    },
    stands: 0,
  },
  {
    name: "finds the wrong change that cash had hidden which was typed as Pix",
    // At the count the cash seemed 12.50 too much, 212.50 against 200. With the 82.50 entered as
    // cash, 282.50 should have been there, so 70 were lacking all along. The safe keeps what was
    // counted, and the 70 appear as unexplained.
    steps: async ({ sell, cancel, count, accept, inSafe, inSales, mustHold }) => {
      sell("ana", 200);
      const sold = sell("ana", 82.5, "PIX", "9");
      await accept(await count("ana", 212.5), "safe");
      cancel("ana", sold);
      sell("ana", 82.5, "DINHEIRO", "9");
      return [inSafe(), inSales(), inSales("PIX"), inSales("OUTROS"), mustHold()];
    },
    stands: [212.5, 0, 0, 70, 0],
  },
  {
    name: "expects no cash twice of a sale whose counted payment had been typed too low",
    // The 9 too much at the count, 69 against 60, are explained by the higher amount entered now.
    // All 69 are in the safe, so today's drawer must hold its 30 and neither 9 nor 69 more.
    steps: async ({ sell, cancel, count, accept, inSafe, found, mustHold }) => {
      const sold = sell("ana", 60, "DINHEIRO", "9");
      await accept(await count("ana", 69), "safe");
      sell("ana", 30);
      cancel("ana", sold);
      sell("ana", 69, "DINHEIRO", "9");
      return [inSafe(), found(), mustHold()];
    },
    stands: [69, 0, 30],
  },
  {
    name: "takes a late bill off the loss, and not off what was typed as another kind",
    // Cash lacks 140 - 290 = -150, of which 90 turned up as Pix and 60 are a loss. The late bill
    // of 60 has to cancel the loss and leave the shift between the kinds as it is.
    steps: async ({ people, sell, pay, count, accept }) => {
      people.ana.records(PlanoContaSchema).create({ codigo: "1", nome: TILL_SURPLUS, tipo: "R" });
      sell("ana", 290);
      await accept(await count("ana", 140, { pix: 90 }), "safe", { lancaFalta: true });
      await pay("ana", 60);
      const booked = people.ana.records(MovimentoCaixaSchema).list({ match: { source: "ACERTO" } });
      // Adjustments without an account of the chart only move money from one kind to another, so
      // they must add up to 0. If the bill were set off against one side of the 90, this sum would
      // show it.
      return sum(booked.filter(({ planoContaId }) => !planoContaId).map(({ valor }) => valor));
    },
    stands: 0,
  },
  {
    name: "takes back a loss that a sale by mistake had caused",
    steps: async ({ sell, cancel, count, accept, found, mustHold }) => {
      sell("ana", 200);
      const sold = sell("ana", 80);
      await accept(await count("ana", 200), "safe", { lancaFalta: true });
      const before = found();
      sell("ana", 30);
      cancel("ana", sold);
      return [before, found(), mustHold()];
    },
    stands: [-80, 0, 30],
  },
  {
    name: "takes what a customer gets back from today's drawer, whatever else the count had missed",
    // The count lacked 5, which is not the amount given back, so the refund of 80 is a real
    // payout: 100 - 80 = 20 remain in today's drawer. The 5 stay unexplained.
    steps: async ({ sell, cancel, count, accept, inSales, mustHold }) => {
      const sold = sell("ana", 80);
      sell("ana", 20);
      await accept(await count("ana", 95), "safe");
      sell("ana", 100);
      cancel("ana", sold);
      return [mustHold(), inSales("OUTROS")];
    },
    stands: [20, 5],
  },
  {
    name: "takes from the safe what an empty drawer has paid out, and makes no income of it",
    // The drawer had 30 and paid 120, so 90 must have come from the money already in the safe: 200
    // - 90 = 110. Neither a difference nor income may arise from it, and the check of the books
    // must find no fault with the closings.
    steps: async ({ people, sell, pay, count, accept, inSafe, inSales, found, mustHold }) => {
      sell("ana", 200);
      await accept(await count("ana", 200), "safe");
      sell("ana", 30);
      await pay("ana", 120);
      await accept(await count("ana", 0), "safe");
      const faults = moneyFaults(people.ana).filter((fault) => fault.startsWith("Closing"));
      return [inSafe(), inSales(), found(), mustHold(), faults];
    },
    stands: [110, 0, 0, 0, []],
  },
  {
    name: "takes from the safe what the drawer never had, also if the day's own cash still lies in it",
    // The 86.40 are paid while the drawer is empty, before the 12.50 come in, so these cannot have
    // paid for it. The count finds them whole, and the safe ends at 200 - 86.40 + 12.50 = 126.10.
    steps: async ({ sell, pay, count, accept, inSafe, inSales, found, mustHold }) => {
      sell("ana", 200);
      await accept(await count("ana", 200), "safe");
      await pay("ana", 86.4);
      sell("ana", 12.5);
      await accept(await count("ana", 12.5), "safe");
      return [inSafe(), inSales(), found(), mustHold()];
    },
    stands: [126.1, 0, 0, 0],
  },
  {
    name: "makes no new money of the change that stayed overnight in a drawer whose closing was accepted",
    steps: async ({ sell, open, count, accept, inSafe, inSales, found }) => {
      sell("ana", 164);
      await accept(await count("ana", 164), "safe");
      await open("ana", 150);
      sell("ana", 9);
      await accept(await count("ana", 159), "safe");
      // Nobody opens the till on the next day.
      sell("ana", 12);
      // Nobody has said that 150 stayed in the drawer, but 162 counted against 12 sold fit just
      // that. The 150 come back out of the safe: 164 + 9 - 150 = 23 there and 162 in the sales
      // account, together the 185 that were sold.
      const { diferenca } = await count("ana", 162);
      return [diferenca, inSafe(), inSales(), found()];
    },
    stands: [0, 23, 162, 0],
  },
  {
    name: "brings change that stayed overnight back once, though its count was rejected and says more then",
    // The rejected count of 170 had brought the overnight 150 back to go with the 20 sold. The new
    // count of 320 finds 150 beyond that, which must show as a difference and not draw a second
    // 150 from the safe: 500 - 150 = 350 stay there.
    steps: async ({ sell, open, count, accept, reject, inSafe, inSales, mustHold }) => {
      sell("ana", 500);
      await accept(await count("ana", 500), "safe");
      await open("ana", 150);
      await accept(await count("ana", 150), "safe");
      sell("ana", 20);
      await reject(await count("ana", 170));
      const { diferenca } = await count("ana", 320);
      return [diferenca, inSafe(), inSales(), mustHold()];
    },
    stands: [150, 350, 170, 0],
  },
  {
    name: "takes no cash out of the safe's books for a sale that is entered after its count",
    // The second count has 148 against 100 sold, because the sale of 48 is entered only
    // afterwards. The empty third count then lacks what the second had too much. The two cancel
    // out, and the safe keeps 249 + 148 = 397.
    steps: async ({ sell, count, accept, inSafe, inSales, found }) => {
      sell("ana", 249);
      await accept(await count("ana", 249), "safe");
      sell("ana", 100);
      await accept(await count("ana", 148), "safe");
      sell("ana", 48);
      await accept(await count("ana", 0), "safe");
      return [inSafe(), inSales(), found()];
    },
    stands: [397, 0, 0],
  },
  {
    name: "misses the money again when the payment that explained it is taken back too",
    // The lack of cash stays explained, since the sale that was typed as cash is gone. The card's
    // surplus of 119.80 loses its explanation together with the second payment, so it remains in
    // the books of the card.
    steps: async ({ sell, cancel, count, accept, closing, inSales, mustHold }) => {
      const sold = sell("ana", 119.8, "DINHEIRO", "41");
      const counted = await count("ana", 0, { cartaoDebito: 119.8 });
      await accept(counted, "safe");
      cancel("ana", sold);
      cancel("ana", sell("ana", 119.8, "CARTAO DEBITO", "41"));
      const { explicacoes } = await closing(counted.id);
      return [explicacoes?.map(({ valor }) => valor), inSales("CARTAO DEBITO"), mustHold()];
    },
    stands: [[-119.8], 119.8, 0],
  },
  {
    name: "takes a bill from the drawer once that the cashier has withdrawn and the owner has entered as paid",
    // The same 80 are deducted twice, as a withdrawal and as a paid bill, so 40 would be expected.
    // The count of 120 finds 80 more, which is the duplicate and no income: the safe gets 120 and
    // found ends at 0.
    steps: async ({ people, sell, count, accept, inSafe, inSales, found }) => {
      sell("ana", 200);
      await call(people.ana, "POST", "/fechamento-caixa/sangria", { valor: 80, motivo: "Bebidas" });
      const bill = { source: "TITULO", sourceId: "drinks", key: "drinks", tipoPagamento: "DINHEIRO" } as const;
      postMovement(people.ana, { ...bill, amount: -8000, descricao: "Pagamento da conta nº 1" });
      const closing = await count("ana", 120);
      await accept(closing, "safe");
      return [closing.diferenca, inSafe(), inSales(), found()];
    },
    stands: [80, 120, 0, 0],
  },
  {
    name: "makes no income of a card sale that was typed as cash on a day on which another one was typed twice",
    // Cash lacks 111.50, and the card shows 111.50 against 52.46, so the two differences are not
    // equal and offset as in a simple mix-up. Once the one sale is moved to the card and the
    // duplicate is cancelled, everything fits, and the adjustments must sum to 0.
    steps: async ({ people, sell, cancel, count, accept, inSales }) => {
      const sold = sell("ana", 111.5, "DINHEIRO", "57");
      const twice = sell("ana", 52.46, "CARTAO DEBITO");
      await accept(await count("ana", 0, { cartaoDebito: 111.5 }), "safe", { lancaFalta: true });
      cancel("ana", sold);
      sell("ana", 111.5, "CARTAO DEBITO", "57");
      cancel("ana", twice);
      const found = people.ana.records(MovimentoCaixaSchema).sum("valor", { match: { source: "ACERTO" } });
      return [inSales("CARTAO DEBITO"), inSales(), found];
    },
    stands: [111.5, 0, 0],
  },
];

// The index makes the name of each shop unique. It is counted over the joined lists, so the order
// in which they are joined matters to nothing but these names.
it.each(
  [...shared, ...corrections, ...own.map((example) => ({ ...example, ownTills: true }))].map((example, index) => ({
    ...example,
    index,
  })),
)("$name", async ({ steps, stands, ownTills, index }) => {
  expect(await steps(makeShop(`loja${index}`, ownTills))).toEqual(stands);
});

/** The owner types how much cash there was before the first sale; Ana has never counted more than what really lies there. */
const whenTyped: Record<string, (shop: Shop, type: (amount?: number) => Promise<unknown>) => Promise<unknown>> = {
  "before the first sale": async ({ sell, count, accept }, type) => {
    // Called without an amount, type enters the true 300. Every entry of this table has to leave
    // 500 in the drawer in fact, since the common ending counts 510 after one more sale of 10.
    await type();
    sell("ana", 200);
    await accept(await count("ana", 500), "stays");
  },
  "after the first sale": async ({ sell, count, accept }, type) => {
    sell("ana", 200);
    await type();
    await accept(await count("ana", 500), "stays");
  },
  "while the first closing waits": async ({ sell, count, accept }, type) => {
    sell("ana", 200);
    const closing = await count("ana", 500);
    await type();
    await accept(closing, "stays");
  },
  "after the first closing was accepted": async ({ sell, count, accept }, type) => {
    sell("ana", 200);
    await accept(await count("ana", 500), "stays");
    await type();
  },
  "after a first closing of cash alone": async ({ sell, count, accept }, type) => {
    sell("ana", 200);
    sell("ana", 900, "CREDIARIO");
    sell("ana", 800, "CARTAO DEBITO");
    await accept(await count("ana", 500), "stays");
    await type();
  },
  "after a closing that left Pix to the bank": async ({ people: { ana }, sell, count, accept }, type) => {
    sell("ana", 200);
    sell("ana", 900, "PIX");
    await accept(await count("ana", 500), "stays");
    await type();
    // The count did not name the Pix of 900, and typing the balance afterwards must not bring it
    // down: the opening money explains cash, and no other kind.
    expect(ana.records(MovimentoCaixaSchema).sum("valor", { match: { tipoPagamento: "PIX" } })).toBe(900);
  },
  "after the till was opened with it": async ({ open, sell, count, accept }, type) => {
    await open("ana", 300);
    await type();
    sell("ana", 200);
    await accept(await count("ana", 500), "stays");
  },
  "wrongly, and corrected after the first closing": async ({ open, sell, count, accept }, type) => {
    // The balance is ten times too high while the till is opened and counted. The correction must
    // leave the 300 of the opening in place and neither add them again nor keep any of the surplus
    // of 2700.
    await type(3000);
    await open("ana", 300);
    sell("ana", 200);
    await accept(await count("ana", 500), "stays");
    await type();
  },
  "wrongly and taken back": async ({ open, sell }, type) => {
    await open("ana", 300);
    await type(3000);
    await type();
    // The explicit 0 does not fall back on the default of 300. The balance ends at nothing, so the
    // 300 stated at the opening are the only source of that money, and they must survive the three
    // changes.
    await type(0);
    sell("ana", 200);
  },
};

it.each(
  Object.entries(whenTyped).flatMap(([when, steps]) => [false, true].map((ownTills) => ({ when, steps, ownTills }))),
)(
  "counts the opening balance of the till once, typed $when (own drawers: $ownTills)",
  async ({ when, steps, ownTills }) => {
    const shop = makeShop(`saldo ${when} ${ownTills}`, ownTills);
    const { ana } = shop.people;
    const { id } = accountOf(ana);
    const updateMask = { paths: ["saldoInicial"] };
    await steps(shop, (saldoInicial = 300) =>
      call(ana, "PUT", `/caixas/${id}`, { id, caixa: { saldoInicial }, updateMask }),
    );
    // Whatever came before, 300 + 200 + 10 = 510 must now be expected. The difference shows
    // whether the drawer counts the opening money once, the sales account whether the books do,
    // and the surplus account whether any of it was left standing as income.
    shop.sell("ana", 10);
    const { diferenca } = await shop.count("ana", 510);
    const income = ana.records(MovimentoCaixaSchema).sum("valor", { match: { planoContaNome: TILL_SURPLUS } });
    expect([diferenca, shop.inSales(), income]).toEqual([0, 510, 0]);
  },
);
