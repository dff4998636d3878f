/** Somebody may do far more often what honest colleagues do as well. */
import { afterAll, expect, it, vi } from "vitest";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { startOf, today } from "../src/core/money/days.ts";
import { addDays } from "../src/core/money/dueDates.ts";
import { inboxOf } from "./core/notifications.ts";
import { tellWeek } from "./core/weekWord.ts";
import { Habits } from "./modules/orders/habits.ts";
import { Tabs } from "./modules/orders/tabs.ts";
import { takenOut } from "./modules/orders/shared/seenTotals.ts";
import { PaidLess } from "./modules/orders/paidLess.ts";
import { restsLeft } from "./modules/titles/shared/restsLeft.ts";
import { unheardCredit } from "./modules/titles/shared/unheardCredit.ts";
import { openShop } from "./gainsShop.ts";

/**
 * The tests below share this one shop, so its people, payment methods and messages outlive the
 * test that made them. Many tests therefore fake dates a different stretch ahead, from 30 to 1000
 * days, so that their weeks don't run into one another.
 */
const { shop, boss, hire, note, post, sell } = await openShop();
afterAll(() => shop.close());

it("what leaves a sale counts for who has taken it out, though the next customer's goods take its place", () => {
  const produtos = [
    { id: "1", produtoId: "oil", quantidade: 3, valorUnitario: 95 },
    { id: "2", produtoId: "wine", quantidade: 2, valorUnitario: 100 },
  ];
  const rest = { produtos: [produtos[0]!] };
  // The first argument is the sale as it now stands, the second as it was. The wine is gone, so
  // eva has taken out 2 × 100 = 200. The other way round wine is only added, and the result has no
  // entry for her, not even one of 0.
  expect(takenOut(rest, { produtos }, "eva")).toEqual({ eva: 200 });
  expect(takenOut({ produtos }, rest, "eva")).toEqual({});
});

it("nobody is conspicuous by who comes while he works, nor by customers who change their minds", () => {
  // `add` takes a kind, a name, the amount in question and the amount it is measured against, both
  // in cents. Ana's ten sales lose 90.00 of 1,000.00, or 9%, and Ivo's nothing; that distance is
  // too small for a line.
  const habits = new Habits();
  for (let sale = 0; sale < 10; sale++) {
    habits.add("left", "Ana", 9_00, 100_00);
    habits.add("left", "Ivo", 0, 100_00);
  }
  expect(habits.lines(boss, note)).toEqual([]);
  // Nor does somebody hide what he does by typing a few thousand too much, or by trifles.
  for (const more of [Array<number>(2).fill(206_700_00), Array<number>(12).fill(4_90)]) {
    const others = new Habits();
    // Nine sales of 379.60 make 3,416.40, or 68% of the 5,000.00 added below with nothing in
    // question; Ivo's 3 × 189.80 = 569.40 are 11%. Ana has to stand out whether two slips of
    // 206,700.00 or twelve trifles of 4.90 are mixed in.
    for (const part of [...Array<number>(9).fill(379_60), ...more]) others.add("cancelled", "Ana", part);
    for (let slip = 0; slip < 3; slip++) others.add("cancelled", "Ivo", 189_80);
    for (const name of ["Ana", "Ivo"]) others.add("cancelled", name, 0, 5_000_00);
    expect(others.lines(boss, () => {})).toEqual([
      expect.stringMatching(/^Vendas canceladas ou esvaziadas logo depois de digitadas: Ana/),
    ]);
  }
});

it("who takes items off sales is conspicuous where these are paid in cash, and others hardly ever", () => {
  // Ana and Ivo have the same 4,000.00 in both kinds, and only Ivo takes off 60.00 a time. His
  // share in cash can thus be compared both with hers and with his own share where nobody paid in
  // cash.
  const linesOf = (inCash: number, otherwise: number) => {
    const habits = new Habits();
    // The cast to "leftInCash" below only satisfies the parameter type; at run time `kind` is
    // still either of these two keys.
    for (const [kind, times] of Object.entries({ leftInCash: inCash, leftOtherwise: otherwise })) {
      for (const name of ["Ana", "Ivo"]) habits.add(kind as "leftInCash", name, 0, 4_000_00);
      for (let sale = 0; sale < times; sale++) habits.add(kind as "leftInCash", "Ivo", 60_00);
    }
    return habits.lines(boss, () => {});
  };
  // Nor does a clumsy colleague gain anything by it.
  const clumsy = new Habits();
  // Ivo loses 20 × 60.00 of 20 × 200.00, which is 30%, both in general and in sales not paid in
  // cash. Ana loses nothing, yet the difference alone names nobody, since it is as large where
  // there was no cash to keep.
  for (const kind of ["left", "leftOtherwise"] as const)
    for (const name of ["Ana", "Ivo"])
      for (let sale = 0; sale < 20; sale++) clumsy.add(kind, name, name === "Ivo" ? 60_00 : 0, 200_00);
  expect(clumsy.lines(boss, () => {})).toEqual([]);
  // Some customers have too little cash with them.
  expect([...linesOf(9, 9), ...linesOf(30, 9)]).toEqual([]);
  // 9 × 60.00 = 540.00 of 4,000.00 is 13.5%, shown as 14%. The same nine stay untold above once
  // nine other sales have lost as much, and so do 30 in cash (45%) beside nine others.
  expect(linesOf(9, 0)).toEqual([
    expect.stringMatching(/^Itens tirados de vendas pagas em dinheiro, .*: Ivo .* \(14% /),
  ]);
});

it("who keeps each sale's cash in another way does none of them often, but all of them together", () => {
  const linesOf = (times: Partial<Record<"leftInCash" | "leftOfSeveral" | "cancelled" | "copied", number>>) => {
    const habits = new Habits();
    // Both start with 60.00 taken off in cash, and with 5,000.00 to measure against in three
    // kinds. "leftOfSeveral" and "copied" get no such amount of their own.
    for (const kind of ["leftInCash", "leftOtherwise", "cancelled"] as const)
      for (const name of ["Ana", "Ivo"]) habits.add(kind, name, kind === "leftInCash" ? 60_00 : 0, 5_000_00);
    for (const [kind, count] of Object.entries(times))
      for (let sale = 0; sale < count; sale++) habits.add(kind as "copied", "Ivo", 300_00);
    return habits.lines(boss, () => {});
  };
  // Ivo has 60.00 + 6 × 300.00 = 1,860.00. The 19% shows that this is measured against 10,000.00,
  // not against the 15,000.00 that the three kinds would make together.
  expect(linesOf({ leftInCash: 2, leftOfSeveral: 1, cancelled: 2, copied: 1 })).toEqual([
    expect.stringMatching(
      /^Vendas diminuídas, .*, ao todo: Ivo R\$\s1.860,00 \(19% do que vendeu ou recebeu\), Ana R\$\s60,00 /,
    ),
  ]);
  expect(linesOf({ cancelled: 3 })).toEqual([]);
  // Eight cancelled sales are enough for a line of their own kind, and the line for the sum then
  // stays away, so that the same amounts aren't told twice. Three are too few for either.
  expect(linesOf({ cancelled: 8 })).toEqual([expect.stringMatching(/^Vendas canceladas /)]);
});

it("who takes items off sales that are paid in part, or joined of two, and hardly ever off others is conspicuous: who has gone may have paid", async () => {
  const gil = hire("Gil", "cashier");
  // The second argument fixes the id as "pix". The test about Lea further down pays with that id
  // too, without creating the method itself.
  boss.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "pix");
  const start = Date.now() + 80_000_000;
  for (let hour = 0; hour < 9; hour++) {
    // Only Date is faked, so real timers go on running while requests are awaited. The faked clock
    // stands still until it is set again, which makes the steps of a minute below exact.
    vi.useFakeTimers({ toFake: ["Date"], now: start + hour * 3_600_000 });
    await sell(gil, {}, "pix");
    const payments = [{ formaPagamentoId: "pix", valorPago: 689 }];
    const enter = async (quantidade: number): Promise<PedidoJson> => {
      const produtos = [{ produtoId: "grinder", quantidade }];
      return (await post<{ pedido: PedidoJson }>(gil, "/pedidos", { pedido: { tipo: "ped", produtos } })).pedido;
    };
    // Odd hours join two sales of 689.00, and a minute later one of the two items goes before
    // anything is paid. Even hours pay 689.00 of 1,378.00 and then lower the quantity from 2 to 1.
    // Either way 689.00 leaves the sale.
    if (hour % 2) {
      const ids = [await enter(1), await enter(1)].map(({ id }) => id!);
      const { pedido } = await post<{ pedido: PedidoJson }>(gil, "/pedidos/mescla", { ids, tipo: "ped" });
      vi.setSystemTime(Date.now() + 60_000);
      await post(gil, `/pedidos/${pedido.id}/produtos/${pedido.produtos![0]!.id}`, {}, "DELETE");
      await post(gil, `/pedidos/${pedido.id}/payments`, { payments });
      continue;
    }
    const pedido = await enter(2);
    await post(gil, `/pedidos/${pedido.id}/payments`, { payments });
    vi.setSystemTime(Date.now() + 60_000);
    const product = { ...pedido.produtos![0], quantidade: 1 };
    await post(gil, `/pedidos/${pedido.id}/produtos/${product.id}`, { product }, "PUT");
  }
  // Nor does anybody miss what was taken out of a sale that stays open and empty, or takes the next customer's goods.
  for (let hour = 0; hour < 6; hour++) {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const { pedido } = await post<{ pedido: PedidoJson }>(gil, "/pedidos", { pedido: { tipo: "ped", produtos } });
    await post(gil, `/pedidos/${pedido.id}/produtos/${pedido.produtos![0]!.id}`, {}, "DELETE");
    // Three of the six emptied sales stay open like this; the other three take new goods six
    // minutes later and are paid. Both sorts count as emptied.
    if (hour % 2) continue;
    vi.setSystemTime(Date.now() + 6 * 60_000);
    await post(gil, `/pedidos/${pedido.id}/produtos`, { product: produtos[0] });
    const payments = [{ formaPagamentoId: "pix", valorPago: 689 }];
    await post(gil, `/pedidos/${pedido.id}/payments`, { payments });
  }
  // Six days after the start, the week that is told still holds what was done above.
  vi.setSystemTime(start + 6 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const word = inboxOf(boss, "loja.admin").at(-1)?.body;
  // Nine hours at 689.00 make 6,201.00, and the six emptied sales 4,134.00. The flag `m` lets ^
  // match at the start of any line, because one message carries several.
  expect(word).toMatch(/^Itens tirados de vendas juntadas ou pagas aos poucos, .*: Gil R\$\s6.201,00 /m);
  expect(word).toMatch(/^Vendas canceladas ou esvaziadas logo depois de digitadas: Gil R\$\s4\.134,00 /m);
});

it("a salesman who is seldom at the till isn't held by what he receives there against a cashier", async () => {
  const [lea, rui] = [hire("Lea", "cashier"), hire("Rui", "cashier")];
  const enter = async (quantidade: number) => {
    const produtos = [{ produtoId: "grinder", quantidade }];
    return (await post<{ pedido: PedidoJson }>(lea, "/pedidos", { pedido: { tipo: "ped", produtos } })).pedido.id!;
  };
  const start = Date.now() + 30 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  const payments = [{ formaPagamentoId: "pix", valorPago: 689 * 400 }];
  // Lea has entered this order of 400 × 689 = 275,600.00, though Rui receives it. Her seven
  // cancelled sales, 4,823.00, are more than twice the 2,067.00 that she receives herself, but
  // under 2% of what she has entered in paid sales.
  await post(rui, `/pedidos/${await enter(400)}/payments`, { payments });
  for (let sale = 0; sale < 3; sale++) await sell(lea, {}, "pix");
  for (let sale = 0; sale < 7; sale++) await post(lea, `/pedidos/${await enter(1)}/cancel`, { reason: "Desistiu" });
  vi.setSystemTime(start + 6 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  // With no message at all the body falls back to "", which passes as well: what matters is that
  // Lea isn't named.
  expect(inboxOf(boss, "loja.admin").at(-1)?.body ?? "").not.toMatch(/Lea/);
});

it("whose customers pay less in cash than by card is named only once that is more than before", () => {
  const start = Date.now() + 400 * 86_400_000;
  // PaidLess is new each week, so what was usual before can't come from the object; it has to be
  // kept by way of `boss` and `note`. Weeks must therefore run in order of time.
  const week = (number: number, isKept: boolean): string[] => {
    vi.useFakeTimers({ toFake: ["Date"], now: start + number * 7 * 86_400_000 });
    const paidLess = new PaidLess();
    // Children pay the small cup in cash.
    for (let cup = 0; cup < 120; cup++)
      for (const name of ["Ana", "Ivo"]) {
        // Of 60 cups in cash 40 are small: 40 × 15 + 20 × 29 = 1,180. By card 20 are small: 1,460.
        // Cash thus brings 19% less in an honest week. When Ivo types all his cash cups as small,
        // they make 900, which is 38% less.
        const [kind, isSmall] = cup % 2 ? (["cash", cup % 3 > 0] as const) : (["card", cup % 3 > 1] as const);
        const size = isSmall || (isKept && kind === "cash" && name === "Ivo") ? [300, 15] : [700, 29];
        paidLess.add(name, kind, { produtos: [{ nome: `Açaí ${size[0]} ml`, quantidade: 1, valorTotal: size[1] }] });
      }
    const lines = paidLess.lines(boss, note);
    vi.useRealTimers();
    return lines;
  };
  expect([...week(0, false), ...week(1, false)]).toEqual([]);
  // One week could be chance.
  expect([...week(2, true), ...week(3, true)]).toEqual([
    expect.stringMatching(/^Recebido a menos em dinheiro .*, por Açaí .*: Ivo .* \(38%, antes 19%\), Ana /),
  ]);
});

it("who types a little less of each kind of meat is missed by all of them together", () => {
  const start = Date.now() + 1000 * 86_400_000;
  const told = (isKept: boolean): string[] =>
    Array.from({ length: 7 }, (_, number) => {
      // The run with kept money starts 20 weeks after the other one, so that its seven weeks don't
      // fall on the same dates in the shared shop.
      vi.useFakeTimers({ toFake: ["Date"], now: start + (number + (isKept ? 20 : 0)) * 7 * 86_400_000 });
      const paidLess = new PaidLess();
      for (const name of ["Ana", "Ivo"])
        for (const nome of ["Alcatra", "Cupim", "Fraldinha", "Lombo", "Maminha", "Patinho"])
          for (let bag = 0; bag < 12; bag++) {
            const kind = bag % 2 ? "cash" : "card";
            const isLess = isKept && name === "Ivo" && kind === "cash" && number > 3;
            // Bags 0 and 1 weigh 0.4 kg, bags 2 and 3 0.7 kg, and so on, one of each pair by card
            // and one in cash. Both sides are equal, hence "antes 0%", until the factor 0.65 takes
            // 35% off Ivo's cash bags from the fifth week on.
            const quantidade = (0.4 + (bag >> 1) * 0.3) * (isLess ? 0.65 : 1);
            paidLess.add(name, kind, { produtos: [{ nome, un: "KG", quantidade, valorTotal: quantidade * 50 }] });
          }
      const lines = paidLess.lines(boss, note);
      vi.useRealTimers();
      return lines;
    }).flat();
  expect(told(false)).toEqual([]);
  expect(told(true)).toEqual([expect.stringMatching(/ por todos os produtos: Ivo .* \(35%, antes 0%\), Ana /)]);
});

it("strangers who are put together in one offer are missed after some weeks, but no family that pays in cash for once", () => {
  const start = Date.now() + 800 * 86_400_000;
  const words = Array.from({ length: 9 }, (_, number) => {
    vi.useFakeTimers({ toFake: ["Date"], now: start + number * 7 * 86_400_000 });
    const paidLess = new PaidLess();
    const sellShirts = (name: string, kind: "cash" | "card", times: number, quantidade = 1, valorTotal = 120) => {
      for (let sale = 0; sale < times; sale++)
        paidLess.add(name, kind, { produtos: [{ nome: "Camisa", un: "UN", quantidade, valorTotal }] });
    };
    for (const name of ["Ana", "Ivo"]) {
      // In the last four weeks Ivo still hands out 48 shirts for cash, but types 9 single ones and
      // 13 offers of three: 9 + 39 = 48. That is 4,200 instead of 5,760. In week 3 both colleagues
      // have six real offers paid in cash, which must not be told.
      const isKept = name === "Ivo" && number > 4;
      sellShirts(name, "card", 30);
      sellShirts(name, number === 3 ? "cash" : "card", 6, 3, 240);
      sellShirts(name, "cash", isKept ? 9 : 48);
      sellShirts(name, "cash", isKept ? 13 : 0, 3, 240);
    }
    const lines = paidLess.lines(boss, note);
    vi.useRealTimers();
    return lines;
  });
  expect(words.flat()).toEqual([expect.stringMatching(/em dinheiro .* em [24] semanas, por Camisa: Ivo /)]);
});

it("nobody keeps cash because dressmakers take more cloth on credit than others pay by the metre", () => {
  const start = Date.now() + 600 * 86_400_000;
  const week = (number: number): string[] => {
    vi.useFakeTimers({ toFake: ["Date"], now: start + number * 7 * 86_400_000 });
    const paidLess = new PaidLess();
    // Credit comes in under "card" as Pix does, so only `tipoPagamento` tells them apart. Taken
    // together, card sales would average 7 metres against 2 in cash, and Rute would seem to keep
    // money.
    const sellCloth = (kind: "cash" | "card", tipoPagamento: string, metres: number) =>
      paidLess.add("Rute", kind, {
        pagamentos: [{ situacao: "EFETIVADO", tipoPagamento }],
        produtos: [{ nome: "Tricoline", un: "MT", quantidade: metres, valorTotal: metres * 30 }],
      });
    for (let sale = 0; sale < 10; sale++) {
      sellCloth("cash", "DINHEIRO", 2);
      sellCloth("card", "PIX", 2);
      if (number) sellCloth("card", "CREDIARIO", 12);
    }
    const lines = paidLess.lines(boss, note);
    vi.useRealTimers();
    return lines;
  };
  expect([...week(0), ...week(1)]).toEqual([]);
});

it("colleagues differ: the same one is conspicuous again after six weeks, with twice as much, or once that has added up", () => {
  const start = Date.now() + 500 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  const linesAfter = (days: number, times: number): number => {
    vi.setSystemTime(start + days * 86_400_000);
    const habits = new Habits();
    for (let slip = 0; slip < times; slip++) habits.add("cancelled", "Rui", 100_00);
    for (const name of ["Rui", "Eva"]) habits.add("cancelled", name, 0, 2_000_00);
    return habits.lines(boss, note).length;
  };
  // The order of the calls matters, as each builds on what was told before. 600.00 is told, a week
  // later not again; 1,300.00 is more than twice as much; day 56 is six weeks after day 14. Then
  // 900.00 is too little more, until a second 900.00 joins it.
  const told = [linesAfter(0, 6), linesAfter(7, 6), linesAfter(14, 13), linesAfter(56, 6)];
  told.push(linesAfter(63, 9), linesAfter(70, 9));
  vi.useRealTimers();
  expect(told).toEqual([1, 0, 1, 1, 0, 1]);
});

it("who is alone at the till is held against a fixed part, and what is too seldom for a week against four of them", () => {
  const start = Date.now() + 700 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"] });
  const linesOf = (week: number, times: number, sold: Record<string, number>) => {
    vi.setSystemTime(start + 7 * week * 86_400_000);
    const habits = new Habits();
    for (let slip = 0; slip < times; slip++) habits.add("cancelled", "Tina", 100_00);
    for (const [name, cents] of Object.entries(sold)) habits.add("cancelled", name, 0, cents);
    return habits.lines(boss, note).map((line) => line.replace(/\s/g, " "));
  };
  // Alone at the till, Tina has no colleague to be compared with. 600.00 of 20,000.00 is 3% and
  // passes; of 8,000.00 it is 7.5%, told as 8%.
  expect(linesOf(0, 6, { Tina: 20_000_00 })).toEqual([]);
  expect(linesOf(10, 6, { Tina: 8_000_00 })).toEqual([
    "Vendas canceladas ou esvaziadas logo depois de digitadas: Tina R$ 600,00 (8% do vendido)",
  ]);
  const both = { Tina: 2_000_00, Ugo: 2_000_00 };
  // 300.00 a week brings no line in the first two weeks, though Ugo has nothing cancelled. The
  // third makes 900.00 within four weeks, and that is told once.
  expect([20, 21, 22].flatMap((week) => linesOf(week, 3, both))).toEqual([
    expect.stringMatching(/^Vendas canceladas .* em quatro semanas: Tina R\$ 900,00/),
  ]);
  vi.useRealTimers();
});

it("goods on the account of who hears nothing of it count once they are long due, unless he pays now and then", () => {
  const day = (date: string) => `${date}T03:00:00Z`;
  const owe = (name: string, email = "", paidLately = "") => {
    const { id: pessoaId } = boss.records(PersonSchema).create({ name, contacts: email ? [{ email }] : [] });
    const debt = { tipo: "rec", origem: "PEDIDO", pessoaId, userId: "eva", valor: 120, valorAberto: 120 } as const;
    const titles = boss.records(ContasSchema);
    titles.create({ ...debt, situacao: "PENDENTE", vencimento: day("2027-03-10") });
    if (paidLately)
      titles.create({
        ...debt,
        situacao: "QUITADO",
        valorAberto: 0,
        vencimento: day("2027-02-10"),
        ultimoPagamentoEm: paidLately,
      });
  };
  owe("Firma parada");
  owe("Firma com e-mail", "firma@x.example");
  owe("Firma atrasada", "", day("2027-02-20"));
  const due = unheardCredit(boss, day("2027-03-22"), day("2027-03-29"));
  // Amounts go in as 120 and come out in cents. Three firms give two entries, one of them with
  // nothing unpaid; they are sorted because their order doesn't matter here.
  expect(due.map(({ unpaid }) => unpaid).toSorted()).toEqual([0, 120_00]);
});

it("who leaves the interest of late customers open, though they bring all the rest in cash, is named beside colleagues", async () => {
  const [tomas, vera] = [hire("Tomás", "cashier"), hire("Vera", "cashier")];
  // After 40 days 300.00 has grown by a fine of 6.00 and by 40/30 × 6% = 24.00 of interest. Vera's
  // 330 settles that in full, while Tomás stops at 300.00 in two payments and leaves 30.00 open,
  // nine times over: 270.00.
  const terms = { multaPercentual: 2, jurosMesPercentual: 6, vencimento: startOf(addDays(today(), -40)) };
  for (let number = 0; number < 9; number++) {
    for (const [by, ...paid] of [
      [tomas, 299.99, 0.01],
      [vera, 330],
    ] as const) {
      const { id } = boss.records(ContasSchema).create({ tipo: "rec", situacao: "PENDENTE", valor: 300, ...terms });
      for (const valor of paid)
        await post(by, "/contas/add-pagamento", { id, pagamento: { valor, formaPagamentoId: "cash" } });
    }
  }
  const habits = new Habits();
  const [from, until] = [startOf(today()), startOf(addDays(today(), 1))];
  for (const { userId, asked, left } of restsLeft(boss, from, until)) habits.add("rests", userId, left, asked);
  expect(habits.lines(boss, () => {})).toEqual([expect.stringMatching(/^Restos em aberto .*: tomás R\$.270,00/)]);
});

it("who writes clearly more than before on the tabs of regulars is named, where these hear of no purchase", () => {
  const [own, other] = [hire("Nilza"), hire("Otto")].map(({ user }) => user.id!);
  const people = boss.records(PersonSchema);
  const [unheard, heard] = [[], [{ email: "ana@x.example" }]].map(
    (contacts) => people.create({ name: "Ana", contacts }).id,
  );
  const monday = Date.parse("2027-05-03T12:00:00-03:00");
  // Nilza writes 6 × 100 = 600 a week, then 6 × 250 = 1,500 for the Ana without contacts. Otto
  // rises as much, but for the Ana with an e-mail, and stays at 100 a day for the other. The
  // second week at 1,500 isn't told again.
  const lines = [100, 100, 100, 100, 250, 250].map((each, week) => {
    const tabs = new Tabs(boss, () => true);
    const buy = (userId: string, id: string | undefined, valorPago: number, at: number) =>
      tabs.add({
        dataHoraFechamento: new Date(at).toISOString(),
        pessoa: { id },
        pagamentos: [{ situacao: "EFETIVADO", tipoPagamento: "CREDIARIO", userId, valorPago }],
      });
    const start = monday + week * 7 * 86_400_000;
    for (let workday = 0; workday < 6; workday++) {
      const at = start + workday * 86_400_000;
      buy(own!, unheard, each, at);
      buy(other!, unheard, 100, at);
      buy(other!, heard, each, at);
    }
    vi.useFakeTimers({ now: start + 7 * 86_400_000, toFake: ["Date"] });
    // `join` turns a week without lines into "", so the result keeps one place for each of the six
    // weeks.
    return tabs.lines(note).join();
  });
  vi.useRealTimers();
  expect(lines.map((line) => line.replaceAll("\u00a0", " "))).toEqual([
    "",
    "",
    "",
    "",
    "Vendas a prazo a clientes que não recebem aviso da compra: Nilza R$ 1.500,00 (antes R$ 600,00 por semana)",
    "",
  ]);
});
