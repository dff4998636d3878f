/** A driver is paid from the till, and the bill for it is entered days later. */
import "../../../core/zone.ts";
import { afterAll, expect, it, vi } from "vitest";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { AddPagamentoResponseJson } from "#schema/contas/operations_pb.js";
import type { DreJson } from "#schema/financial/financial_pb.js";
import type { OperacaoCaixaResponseJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { moneyFaults } from "../../../checkMoney.ts";
import { newId } from "../../../core/records.ts";
import { outcome } from "../../../core/testCompanies.ts";
import { isStanding, postMovement } from "../../cash/shared/movements.ts";
import { makeShops } from "../../cash/testShop.ts";
import { makeTitles } from "./titles.ts";

/**
 * Each test opens a shop under a name of its own, so that its sums can be written out in full: its
 * safe starts at nothing and may fall below it, which is why many expected balances are simply the
 * negative of what was paid.
 */
const { makeShop, call, close } = makeShops();
afterAll(close);

// The sale of 200 is split before the bill is paid: 139.20 leaves by the withdrawal and the
// counted 60.80 goes into the safe. After that neither place may change when the bill is settled.
it("pays a bill once whose cash had left the till before", async () => {
  const shop = makeShop("drinks");
  const { ana, lia } = shop.people;
  shop.sell("lia", 200);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 139.2, motivo: "Bebidas" });
  await shop.accept(await shop.count("lia", 60.8), "safe");
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  // The key serves as origemId and as key of the title, so "first" and "second" are two bills that
  // agree in amount and words. That likeness is the point: one withdrawal must not settle both.
  const bill = (key: string) =>
    makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: key }, [
      { key, descricao: "Cerveja", valor: 139.2 },
    ])[0]!.id;
  // The payment names no caixaId here, unlike in most tests below. What is spread from more lands
  // beside pagamento, since withdrawnBefore belongs to the request and not to the payment.
  const pay = (id: string | undefined, more = {}) =>
    call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", {
      id,
      pagamento: { formaPagamentoId, valor: 139.2 },
      ...more,
    });

  const id = bill("first");
  // The first try carries no withdrawnBefore and is answered with a question instead of being
  // booked. outcome turns either end into a text that can be compared: "done" where the payment
  // went through, else the words of the question.
  expect(await outcome(pay(id))).toMatch(/139,20 saíram do caixa/);
  // With true the caller says that the money had gone before, so the bill is settled without
  // moving it again. With false, as in later tests, he says that it was for something else, and
  // the full amount is paid.
  const paid = await pay(id, { withdrawnBefore: true });
  expect(paid.contas!.situacao).toBe("QUITADO");
  // 200 less 139.20 is 60.80, all of it in the safe since the count. Had the payment taken cash
  // once more, one of the two places would be 139.20 lower.
  expect([shop.inSafe(), shop.inSales()]).toEqual([60.8, 0]);
  // Taken back, its cash is as far away as before.
  await call(ana, "POST", "/contas/delete-pagamento", { id, pagamentoId: paid.pagamento!.id });
  // Deleting such a payment must not put 139.20 into the safe or the drawer, as it never took them
  // from there. mustHold is checked too, or the cashier would be asked for cash that isn't in her
  // drawer.
  expect([shop.inSafe(), shop.inSales(), shop.mustHold()]).toEqual([60.8, 0, 0]);
  // The question comes again because the deletion has set the withdrawal free. Answering it a
  // second time must leave the same three balances as the first time.
  expect(await outcome(pay(id))).toMatch(/139,20 saíram do caixa/);
  await pay(id, { withdrawnBefore: true });
  expect([shop.inSafe(), shop.inSales(), shop.mustHold()]).toEqual([60.8, 0, 0]);
  // The withdrawal has paid that bill, and no other. Neither has what the owner takes home each evening.
  shop.sell("lia", 339.2);
  // 339.20 less 200 leaves exactly 139.20 in the drawer, the price of the second bill. So it can
  // be paid in cash once, and a payment that moves nothing would show at once.
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 200, motivo: "Retirada" });
  // No withdrawnBefore is given, yet nothing is asked: the earlier 139.20 is used up by the first
  // bill, and the 200 taken home doesn't count. The drawer then falls from 139.20 to 0, so this
  // bill did cost cash.
  expect((await pay(bill("second"))).contas!.situacao).toBe("QUITADO");
  expect(shop.inSales()).toBe(0);
});

// Here the sum taken out equals no single bill. What is tested is that several bills may share one
// withdrawal, and that change which was put back lowers what the withdrawal was worth.
it("pays the market's paper notes with the round sum that was taken out of the safe for them", async () => {
  const shop = makeShop("greens");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  // The operation "d" takes money out of the safe and "c" puts it in. The same description is used
  // for both, so that the change can be seen to belong to the purchase.
  const type = (operacao: string, valor: number) =>
    call(ana, "POST", "/movimento-caixa", {
      movimentoCaixa: { caixa: shop.safe, valor, operacao, tipoPagamento: "DINHEIRO", descricao: "Ceasa" },
    });
  // The amount is the origemId too, so bills of different amounts have different origins. The safe
  // is named as the account: a payment that did move money would show in inSafe.
  const pay = (valor: number, more = {}) => {
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: `${valor}` }, [
      { key: "1", descricao: "Tomate", valor },
    ]);
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor };
    return call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento, ...more });
  };
  await type("d", 500);
  // A bill of 320 is asked about although 500 was taken: for a round sum it is enough that the
  // bill fits into it.
  expect(await outcome(pay(320))).toMatch(/500,00 saíram da conta Cofre/);
  const { contas, pagamento } = await pay(320, { withdrawnBefore: true });
  await pay(150, { withdrawnBefore: true });
  // 320 and 150 make 470 of the 500 that had left. The safe stays at -500, neither -970 for paying
  // twice nor -470 for giving back the rest.
  expect(shop.inSafe()).toBe(-500);
  await call(ana, "POST", "/contas/delete-pagamento", { id: contas!.id, pagamentoId: pagamento!.id });
  // Taking back the 320 gives the safe nothing, for the 500 are still gone. Only the tie between
  // the bill and the withdrawal is undone.
  expect(shop.inSafe()).toBe(-500);
  // What is left of it was for something else.
  expect((await pay(2)).contas!.situacao).toBe("QUITADO");
  // The change that was entered is no income, also where there were several notes.
  await type("d", 400);
  // 400 out and 128.80 back make 271.20, just the bill that follows. The two entries have to be
  // read as one purchase before the amounts agree.
  await type("c", 128.8);
  await pay(271.2, { withdrawnBefore: true });
  await type("d", 2000);
  // 2000 less 270 is 1730, which is 780 + 540 + 410. This time the change has to be reconciled
  // with three bills that are paid one after the other, not with one.
  await type("c", 270);
  for (const valor of [780, 540, 410]) {
    // Each of the three is asked about before it is paid, so the first or second payment must not
    // close the withdrawal while a part of it is still unaccounted for.
    expect(await outcome(pay(valor))).toMatch(/saíram da conta Cofre/);
    await pay(valor, { withdrawnBefore: true });
  }
  const standing = ana.records(MovimentoCaixaSchema).list().filter(isStanding);
  // The safe has lost 500, then 2 for the small bill that was really paid, then 271.20: together
  // 773.20. The last purchase adds 1730. No standing movement above zero may remain, or the 128.80
  // and the 270 of change would count as income.
  expect([shop.inSafe(), standing.filter(({ valor }) => Number(valor) > 0)]).toEqual([-773.2 - 1730, []]);
});

// The answer to the first question decides about the next days: a "no" for the same customer and
// amount is remembered, while a "yes" must not silence the question, because the next bill would
// then be paid twice.
it("asks once whether the same sum of each day was for the same bill of each day, and each time where it was", async () => {
  const shop = makeShop("bakery");
  const { ana } = shop.people;
  const start = Date.now();
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  const pay = (pessoaId: string, valor: number, key: string, withdrawnBefore?: boolean) => {
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: pessoaId + key }, [
      { key, descricao: "Do dia", pessoaId, valor },
    ]);
    const request = { id: bill!.id, pagamento: { formaPagamentoId, valor }, withdrawnBefore };
    // The answer is cut to 14 characters, just the length of MESMO_DINHEIRO, so that the code
    // remains and the words after it, which hold sums, drop out. "done" is shorter and stays
    // whole.
    return outcome(call(ana, "POST", "/contas/add-pagamento", request)).then((answer) => answer.slice(0, 14));
  };
  // Each day pays a bill first and takes out the same sum afterwards, so what a payment meets is
  // the cash of the day before. told collects the answer to the first try of each day.
  const live = async (pessoaId: string, valor: number, isSame: boolean) => {
    const told: string[] = [];
    for (const day of [1, 2, 3, 4]) {
      vi.setSystemTime(start + day * 86_400_000);
      // Nothing is paid on the first day, when no cash has left yet. Four days therefore give
      // three answers.
      if (day > 1) told.push(await pay(pessoaId, valor, `${day}`));
      // Where the question came, it is answered on a further bill with "+" in its key. After a
      // "done" there is nothing to answer, and this line is skipped.
      if (told.at(-1) === "MESMO_DINHEIRO") await pay(pessoaId, valor, `${day}+`, isSame);
      // One minute later the cash is taken, so that it is plainly younger than the payment of the
      // same day and can be meant for the next one alone.
      vi.setSystemTime(Date.now() + 60_000);
      const movimentoCaixa = {
        caixa: shop.safe,
        valor,
        operacao: "d",
        tipoPagamento: "DINHEIRO",
        descricao: pessoaId,
      };
      await call(ana, "POST", "/movimento-caixa", { movimentoCaixa });
    }
    return told;
  };
  // Only Date is faked. Real timers go on running, so the awaited calls can finish while the test
  // moves the calendar by hand.
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  try {
    expect(await live("snack", 50, false)).toEqual(["MESMO_DINHEIRO", "done", "done"]);
    // The clock goes back to the first day for the baker, in the same shop. His sum of 70 differs
    // from the 50 of the snacks, so the entries of one run can't answer for the other.
    expect(await live("baker", 70, true)).toEqual(["MESMO_DINHEIRO", "MESMO_DINHEIRO", "MESMO_DINHEIRO"]);
  } finally {
    // The real clock returns even if an expectation fails; otherwise the tests after this one
    // would start on a shifted date.
    vi.useRealTimers();
  }
});

// Two bills of the same person and amount differ in nothing but their due date, so the date alone
// must tell which of them the cash was for.
it("last week's cash for a helper has paid last week, and not the week that is paid now", async () => {
  const shop = makeShop("laundry");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const pessoaId = ana.records(PersonSchema).create({ name: "Neide Alves", tags: [{ value: "employee" }] }).id!;
  const start = Date.now();
  const weeks = [0, 7].map((day) => new Date(start + day * 86_400_000).toISOString());
  // Both weeks come from one origin and are told apart by their key, "0" and "1". The first falls
  // due on the day the cash is taken, the second seven days later.
  const wages = makeTitles(
    ana,
    { tipo: "pag", origem: "TITULO", origemId: "weeks" },
    weeks.map((vencimento, place) => ({
      ...{ key: `${place}`, descricao: "Semana", pessoaId, pessoaNome: "Neide Alves", valor: 350, vencimento },
    })),
  );
  const pay = (id?: string) =>
    outcome(call(ana, "POST", "/contas/add-pagamento", { id, pagamento: { formaPagamentoId, valor: 350 } }));
  const taken = { caixa: shop.safe, valor: 350, operacao: "d", tipoPagamento: "DINHEIRO", descricao: "Neide" };
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  try {
    await call(ana, "POST", "/movimento-caixa", { movimentoCaixa: taken });
    vi.setSystemTime(start + 7 * 86_400_000);
    // The cash left on the day this week fell due, so it is asked about, though the payment is by
    // Pix and the withdrawal was in cash. The question is left unanswered, which leaves the bill
    // open and the cash unassigned.
    expect(await pay(wages[0]!.id)).toMatch(/350,00 saíram da conta Cofre/);
    // The same 350 are still free at this moment, yet the second week must go through without a
    // question.
    expect(await pay(wages[1]!.id)).toBe("done");
  } finally {
    vi.useRealTimers();
  }
});

// Two cases in which the drawer could be expected to hold too much or too little: change that came
// back before the bill was tied to the cash, and a tie that is made and undone after the drawer
// was counted.
it("misses nothing in the drawer after change came back, or a payment with last month's cash was a mistake", async () => {
  const shop = makeShop("ice");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }).id!;
  const pay = async (valor: number) => {
    const [{ id } = {}] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: `${valor}` }, [
      { key: "1", descricao: "Gelo", valor },
    ]);
    const pagamento = { formaPagamentoId, valor };
    const request = { id, pagamento, withdrawnBefore: true };
    const paid = await call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", request);
    // These two members are just what delete-pagamento wants as its request, so the result of pay
    // can be handed to it as it stands.
    return { id, pagamentoId: paid.pagamento!.id };
  };
  shop.sell("lia", 300);
  await shop.pay("ana", 100, { tipoPagamento: "DINHEIRO" });
  await shop.pay("ana", 12, { tipoPagamento: "DINHEIRO", operacao: "c" });
  await pay(88);
  // 300 less 100 plus 12 of change is 212. The bill of 88 is the difference of 100 and 12 and
  // settles both entries, without making the drawer owe 88 more or 12 less.
  expect([shop.mustHold(), shop.inSales()]).toEqual([212, 212]);
  // The count is accepted with "stays", so the 212 remain in the drawer and don't move to the safe
  // as in the first test. The next 60 come out of them.
  await shop.accept(await shop.count("lia", 212), "stays");
  await shop.pay("ana", 60, { tipoPagamento: "DINHEIRO" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 86_400_000 });
  // The payment is awaited first, then deleted with its own ids. It is made a day after the cash
  // left, so both steps touch money that was taken on an earlier day.
  await call(ana, "POST", "/contas/delete-pagamento", await pay(60));
  vi.useRealTimers();
  // 212 less the 60 that really left is 152. Neither the payment nor its deletion may change this:
  // 212 would mean that the deletion had brought cash back, 92 that it was taken twice.
  expect([shop.mustHold(), shop.inSales()]).toEqual([152, 152]);
});

// Advances reach the books by different ways, and all of them have to be found for the same
// person. Once they have come off one wage they are used up, which the second wage at the end
// shows.
it("takes off a wage what was given in advance of it, and off no later one", async () => {
  const shop = makeShop("bread");
  const { ana } = shop.people;
  const pix = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "9", nome: "Salários", tipo: "D" }).id!;
  const [pessoaNome, pessoaId] = ["Rute Lins", ana.records(PersonSchema).create({ name: "Rute Lins" }).id];
  const bill = (descricao: string, valor: number, more = {}) =>
    makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: descricao }, [
      { key: "1", descricao, valor, pessoaId, pessoaNome, planoContaId, ...more },
    ])[0]!.id!;
  const pay = (id: string, valor: number, more = {}) =>
    call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", {
      id,
      pagamento: { formaPagamentoId: pix, caixaId: shop.safe, valor },
      ...more,
    });
  // In three ways: by a bill of its own, by Pix without one, and from the till.
  await pay(bill("Vale Rute", 300), 300);
  const movimentoCaixa = {
    caixa: shop.safe,
    valor: 150,
    operacao: "d",
    tipoPagamento: "PIX",
    descricao: "Vale da Rute",
  };
  // This movement has no person and no bill. Only its description, "Vale da Rute", says whose
  // advance it is.
  await call(ana, "POST", "/movimento-caixa", { movimentoCaixa });
  shop.sell("lia", 200);
  await call(shop.people.lia, "POST", "/fechamento-caixa/sangria", { valor: 50, motivo: "Adiantamento Rute" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 86_400_000 });
  const wage = bill("Salário Rute", 2000);
  // 300, 150 and 50 make 500, and 2000 less 500 is 1500. In these patterns \s stands between R$
  // and the figure because it also matches a space that doesn't break, as currency formats put
  // there.
  expect(await outcome(pay(wage, 2000))).toMatch(/Rute Lins já recebeu .*300,00.*150,00.*50,00.* agora R\$\s1\.500,00/);
  // Paid with others of his bills, they come off all.
  const ids = [wage, bill("Horas extras", 600, { planoContaId: "" })];
  const together = { ids, formaPagamentoId: pix, caixaId: shop.safe, tipo: "pag" };
  // 2000 and 600 less 500 is 2100. As a dot matches no line break, the pattern also demands that
  // the whole question is one line and ends with the sum to be paid.
  expect(await outcome(call(ana, "POST", "/contas/faturamento-conjunto", together))).toMatch(
    /^[^\n]+das 2 contas.*2\.100,00\?$/,
  );
  await call(ana, "POST", "/contas/faturamento-conjunto", { ...together, withdrawnBefore: true });
  // The safe gave 300 and 150 before, 450 in all; the 50 came out of the till and are missing here
  // for that reason. The two bills then cost 2100 together, written as 1500 and 600.
  expect([shop.inSafe(), moneyFaults(ana)]).toEqual([-450 - 1500 - 600, []]);
  vi.setSystemTime(Date.now() + 20 * 86_400_000);
  // The next wage is paid without withdrawnBefore and no question comes, so the 500 were taken off
  // once and are not found again.
  expect((await pay(bill("Salário Rute, o próximo", 2000), 2000)).contas!.situacao).toBe("QUITADO");
  vi.useRealTimers();
});

// The word for an advance also stands in names of payments that are none for this wage. The bills
// below mix such words on purpose, and the 300 of "Vale Ivo" is the one sum that may come off.
it("takes the first half of a 13th salary off no wage and no second half, and what was given beside it off the wage alone", async () => {
  const shop = makeShop("december");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "7", nome: "Salários", tipo: "D" }).id!;
  const [pessoaNome, pessoaId] = ["Ivo Reis", ana.records(PersonSchema).create({ name: "Ivo Reis" }).id];
  const pay = (descricao: string, valor: number) => {
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: descricao }, [
      { key: "1", descricao, valor, pessoaId, pessoaNome, planoContaId },
    ]);
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor };
    return outcome(call(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento }));
  };
  // Date.now() is read before the clock is set anew, so after the first call it gives the faked
  // time. The days therefore add up from call to call.
  const days = (count: number) => vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + count * 86_400_000 });
  const told = [await pay("13º salário, 1ª parcela (adiantamento)", 1000)];
  // This he spends for the company.
  postMovement(ana, {
    ...{ account: shop.safe, amount: -200_00, source: "MANUAL", sourceId: "1", key: "1", tipoPagamento: "PIX" },
    ...{ descricao: "Adiantamento viagem Ivo", planoContaId: "viagens", planoContaNome: "Viagens e estadias" },
  });
  days(5);
  // Two sums called "adiantamento" lie before this wage: 1000 of the 13th salary and 200 for a
  // journey booked as travel cost. Neither may be asked about.
  told.push(await pay("Salário de novembro", 2000));
  days(5);
  told.push(await pay("Vale Ivo", 300));
  days(10);
  // By now the 300 are open too. They belong to the wage, so neither the second half nor the
  // holiday pay may claim them, although the latter has the word "salário" in its name.
  told.push(await pay("Décimo terceiro, 2ª parcela", 900), await pay("Férias (folha de julho) + 1/3 do salário", 2700));
  expect(told).toEqual(Array(5).fill("done"));
  // These bills contain a wage beside something else, so the 300 do come off: 4700 less 300 is
  // 4400. Each question is left unanswered, so the advance stays open for the next bill of the
  // test.
  for (const whole of ["Salário/férias", "Salário (com vale-transporte)"])
    expect(await pay(whole, 4700)).toMatch(/recebeu R\$\s300,00 em .*agora R\$\s4\.400,00/);
  expect(await pay("Rescisão, com férias e 13º", 5000)).toMatch(/recebeu R\$\s300,00 em .*agora R\$\s4\.700,00/);
  days(15);
  // The name begins with "Vale" like an advance, but it is the bus fare. Had it been taken for
  // one, the wage below would be asked about 487.20 and not about 300.
  expect(await pay("Vale-transporte", 187.2)).toBe("done");
  expect(await pay("Salário de dezembro", 2000)).toMatch(/recebeu R\$\s300,00 em .*agora R\$\s1\.700,00/);
  vi.useRealTimers();
});

// A bank line bears no person and no purpose, only the bank's words in capitals and without
// accents. It has to be matched to "Jéssica Moura" by name, and its amount and date must tell the
// rest.
it("takes off a wage what was sent for it by bank since the last one, though nobody has said what it was for", async () => {
  const shop = makeShop("soap");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Jéssica Moura" });
  // The amount is given in whole reais and posted in cents with a minus, as money that leaves.
  // more comes last, so it can replace the description or add an account of the plan.
  const sent = (ago: number, amount: number, more = {}) =>
    postMovement(ana, {
      ...{ account: shop.safe, amount: -amount * 100, source: "EXTRATO", sourceId: newId(), key: newId() },
      ...{ createdAt: new Date(Date.now() - ago * 86_400_000).toISOString(), tipoPagamento: "TRANSFERENCIA BANCARIA" },
      ...{ descricao: "PIX ENVIADO JESSICA MOURA", ...more },
    });
  // Last month's wage, the advance, what is known to be for something else, a namesake's, and for the bus.
  const { id: planoContaId } = ana.records(PlanoContaSchema).create({ codigo: "8", nome: "Uniformes", tipo: "D" });
  // Five sums lie before the wage, and each but the 300 has another reason to be left out. Adding
  // any of them would change the 1500 that is expected below.
  sent(31, 700);
  sent(21, 300);
  sent(12, 190, { planoContaId });
  sent(9, 245, { descricao: "PIX ENVIADO JESSICA LIMA" });
  sent(8, 40);
  const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: "wage" }, [
    { key: "1", descricao: "Salário", valor: 1800, pessoaId, pessoaNome: "Jéssica Moura" },
  ]);
  const pay = (more = {}) =>
    outcome(
      call(ana, "POST", "/contas/add-pagamento", {
        id: bill!.id,
        pagamento: { formaPagamentoId, caixaId: shop.safe, valor: 1800 },
        ...more,
      }),
    );
  // The pattern allows no comma between "em" and the full stop, so just one date may be named.
  // 1800 less the 300 of that date is 1500.
  expect(await pay()).toMatch(/já recebeu R\$\s300,00 em [^,]+\. Descontar .* agora R\$\s1\.500,00/);
  expect([await pay({ withdrawnBefore: true }), shop.inSafe()]).toEqual(["done", -700 - 300 - 190 - 245 - 40 - 1500]);
});

// Twenty commissions of 20 are open for each person, 400 in all. The cases differ in what was sent
// before and whether a bank line has already paid one of them.
it("takes off a technician's commissions what he was sent before them, or beyond those that were open then", async () => {
  const shop = makeShop("pests");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "6", nome: "Comissões", tipo: "D" }).id!;
  const dayAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const told: string[] = [];
  for (const [pessoaNome, sent] of [
    // Beyond what was paid by the same line, before all of them, and a wage that is sent each month.
    ["Rui Matos", [[19, 85, "line"]]],
    ["Caio Brito", [[30, 200]]],
    [
      "Ivo Sales",
      [
        [5, 380, "line"],
        [35, 380],
      ],
    ],
    ["Gil Prado", [[10, 12]]],
  ] as const) {
    const { id: pessoaId } = ana.records(PersonSchema).create({ name: pessoaNome });
    // Each commission gets an origin of its own and is a separate bill, as if it came from twenty
    // different services. The sum sent therefore equals no single one of them.
    const ids = Array.from({ length: 20 }, (_, place) => {
      const commission = { descricao: "Comissão de serviços", valor: 20, pessoaId, pessoaNome, planoContaId };
      return makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [
        { key: `${place}`, ...commission },
      ])[0]!.id!;
    });
    for (const [days, amount, line] of sent) {
      const [dataHora, sourceId] = [dayAgo(days), newId()];
      // The payment's id is built from the same sourceId that the movement below bears, which ties
      // both to one line of the statement. The payment covers 20, and the movement holds what the
      // line had beyond it.
      const pagamento = { id: `extrato-${sourceId}`, valor: 20, dataHora, formaPagamentoId, caixaId: shop.safe };
      // pop takes the paid commission out of ids, so the joint payment below gets the 19 that are
      // open. withdrawnBefore is false so that no question can stop this step of the preparation.
      if (line) await call(ana, "POST", "/contas/add-pagamento", { id: ids.pop(), pagamento, withdrawnBefore: false });
      postMovement(ana, {
        ...{
          account: shop.safe,
          amount: -amount * 100,
          source: "EXTRATO",
          sourceId,
          key: newId(),
          createdAt: dataHora,
        },
        ...{ descricao: `PIX ENVIADO ${pessoaNome.toUpperCase()}`, ...(line && { planoContaId }) },
      });
    }
    const together = { ids, tipo: "pag", formaPagamentoId, caixaId: shop.safe };
    told.push(await outcome(call(ana, "POST", "/contas/faturamento-conjunto", together)));
  }
  // Rui has 19 open, 380, less 85 is 295. Caio has 20 open, 400, less 200 is 200. Ivo got 380 a
  // month apart twice, which is read as a wage, and the 12 of Gil are less than one commission:
  // neither is asked.
  expect(told).toEqual([
    expect.stringMatching(/recebeu R\$\s85,00 em .*agora R\$\s295,00/),
    expect.stringMatching(/recebeu R\$\s200,00 em .*agora R\$\s200,00/),
    "done",
    "done",
  ]);
});

// It runs for cash and for Pix, because the way in which the sum left must make no difference to
// whether it is recognised.
it.each(["DINHEIRO", "PIX"])("one sum in %s may have been for all of a seller's commissions", async (tipoPagamento) => {
  const shop = makeShop(`shares-${tipoPagamento}`);
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Bia Franco" });
  // 13.60, 19.20 and 7.20 make exactly 40. None of the three equals the sum that was sent, so only
  // the bills taken together reveal it.
  const ids = [13.6, 19.2, 7.2].map((valor) => {
    const commission = { key: "1", descricao: "Comissão de produtos", valor, pessoaId, pessoaNome: "Bia Franco" };
    return makeTitles(ana, { tipo: "pag", origem: "COMISSAO", origemId: newId() }, [commission])[0]!.id!;
  });
  const spent = { operacao: "d", tipoPagamento, descricao: "Bia comissões de setembro" };
  await call(ana, "POST", "/movimento-caixa", { movimentoCaixa: { ...spent, caixa: shop.safe, valor: 40 } });
  const pay = (withdrawnBefore?: boolean) =>
    outcome(
      call(ana, "POST", "/contas/faturamento-conjunto", {
        ...{ ids, tipo: "pag", formaPagamentoId, caixaId: shop.safe, withdrawnBefore },
      }),
    );
  // Since nothing is left to pay, the question ends otherwise than where a rest remains: it offers
  // to settle the bills without paying anything more.
  expect(await pay()).toMatch(/Bia Franco já recebeu R\$\s40,00 .* sem pagar mais nada/);
  // The safe stays at -40, the sum that had left before. At -80 the commissions would have been
  // paid twice.
  expect([await pay(true), shop.inSafe()]).toEqual(["done", -40]);
});

// The 200 sent as commission must come off once, whether the wage and the commission are paid in
// one go or the wage goes first.
it("commissions that are paid with the wage, or after it, cost less what was sent for them before", async () => {
  const shop = makeShop("both");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const createdAt = new Date(Date.now() - 10 * 86_400_000).toISOString();
  for (const isAtOnce of [true, false]) {
    const pessoaNome = isAtOnce ? "Rui Matos" : "Caio Brito";
    const his = { pessoaNome, pessoaId: ana.records(PersonSchema).create({ name: pessoaNome }).id };
    const [wage, commission] = [
      ["ENTRADA", "Salário", 1500] as const,
      ["COMISSAO", "Comissão de vendas", 600] as const,
    ].map(([origem, descricao, valor]) => {
      const bill = { key: "1", descricao, valor, ...his };
      return makeTitles(ana, { tipo: "pag", origem, origemId: newId() }, [bill])[0]!.id!;
    });
    const sent = { account: shop.safe, amount: -200_00, source: "MANUAL", tipoPagamento: "PIX", createdAt } as const;
    postMovement(ana, { ...sent, ...his, sourceId: newId(), key: newId(), descricao: "Comissão" });
    // The balance is read after the 200 have left, so the difference below holds nothing but what
    // the bills themselves cost.
    const before = shop.inSafe();
    // The first round makes one request with both bills, the second makes two with one bill each.
    // Each request says withdrawnBefore, so the wage that is paid alone also gets the chance to
    // use up the 200.
    for (const ids of isAtOnce ? [[wage, commission]] : [[wage], [commission]]) {
      const bills = { ids, tipo: "pag", formaPagamentoId, caixaId: shop.safe, withdrawnBefore: true };
      await call(ana, "POST", "/contas/faturamento-conjunto", bills);
    }
    // 1500 and 600 less 200 is 1900 both times. 2100 would mean that the commission's advance was
    // lost, 1700 that it was taken off twice.
    expect(shop.inSafe() - before).toBe(-1900);
  }
});

// In December a sum without a stated purpose is doubtful. The two people differ in whether
// November had an equal one, which makes it a habit of each month.
it("takes what was sent in December for no advance, unless as much was sent in November: it may be the 13th salary", async () => {
  const shop = makeShop("xmas");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  // The date is fixed, since the result depends on the month. Both the November and the December
  // sums then lie in the past when the wage is paid.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2027-12-29T12:00:00Z") });
  const told: string[] = [];
  for (const [name, sent] of [
    ["Caio Braga", { "2027-11-30": 900, "2027-12-20": 780 }],
    ["Davi Nunes", { "2027-11-19": 800, "2027-12-20": 800 }],
  ] as const) {
    const { id: pessoaId } = ana.records(PersonSchema).create({ name });
    for (const [day, amount] of Object.entries(sent))
      postMovement(ana, {
        ...{ account: shop.safe, amount: -amount * 100, source: "EXTRATO", sourceId: newId(), key: newId() },
        ...{ createdAt: `${day}T15:00:00Z`, descricao: `PIX ENVIADO ${name.toUpperCase()}` },
      });
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
      { key: "1", descricao: "Salário", valor: 1800, pessoaId, pessoaNome: name },
    ]);
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor: 1800 };
    told.push(await outcome(call(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento })));
  }
  vi.useRealTimers();
  // Caio's 780 has no equal in November and is let pass. Davi got 800 in both months, so that of
  // 20/12 comes off: 1800 less 800 is 1000. November's 800 is not added, or 200 would be left.
  expect(told).toEqual(["done", expect.stringMatching(/recebeu R\$\s800,00 em 20\/12.*agora R\$\s1\.000,00/)]);
});

// Holiday pay is handed out before the days it is for, so a fixed wage entered in full afterwards
// pays them a second time. 2666.67 is the wage of 2000 and a third of it; the question is about
// the 2000.
it("asks about a fixed wage of the month in which somebody was on holiday, for which he was paid before", async () => {
  const shop = makeShop("sun");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const [pessoaNome, pessoaId] = ["Nina Sá", ana.records(PersonSchema).create({ name: "Nina Sá" }).id];
  const told: string[] = [];
  // Bills are paid in the order of their dates, each seeing those before it. A fourth member
  // stands only where a question is expected and is the answer to it.
  for (const [day, descricao, valor, answer] of [
    ["2027-06-05", "Salário", 2000],
    ["2027-06-28", "Férias", 2666.67],
    ["2027-07-05", "Salário", 2000],
    ["2027-08-05", "Salário", 2000, true],
    ["2027-09-06", "Salário", 2000],
    // Ten days of these were sold, and worked.
    ["2027-09-29", "Férias", 2666.67],
    ["2027-10-05", "Salário", 2000],
    ["2027-11-05", "Salário", 666.67],
  ] as const) {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(`${day}T13:00:00Z`) });
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
      { key: "1", descricao, valor, vencimento: `${day}T12:00:00Z`, pessoaId, pessoaNome },
    ]);
    const request = { id: bill!.id, pagamento: { formaPagamentoId, caixaId: shop.safe, valor } };
    told.push(await outcome(call(ana, "POST", "/contas/add-pagamento", request)));
    // The first try has only asked. The second sends the same bill with the answer, and it is then
    // settled although the whole wage is covered and no money moves.
    if (answer) await call(ana, "POST", "/contas/add-pagamento", { ...request, withdrawnBefore: answer });
    if (answer) expect(ana.records(ContasSchema).get(bill!.id!).situacao).toBe("QUITADO");
  }
  vi.useRealTimers();
  const done = Array(3).fill("done");
  // The question comes in August and names the holiday pay of 28/06, not in July, whose payment on
  // the 5th is let pass. In November 666.67 is a third of the wage, already entered without the
  // days that were paid before.
  expect(told).toEqual([
    ...done,
    expect.stringMatching(/2\.000,00 em 28\/06.*Férias, com o salário de julho.*sem pagar mais nada/),
    "done",
    ...done,
  ]);
  // Five full wages were entered but four were paid, since that of August cost nothing. Both
  // holiday payments and the short wage left the safe in full.
  expect(shop.inSafe()).toBe(-4 * 2000 - 2 * 2666.67 - 666.67);
});

// One sum shortly before a bill looks like an advance for it, while equal sums at regular
// distances look like pay for other work. The three people differ in this rhythm alone.
it("takes off a hired driver's bill what was sent him before the trip, but nothing of a helper's money of each week", async () => {
  const shop = makeShop("trips");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const pays = async (name: string, cpfCnpj: string, sent: [ago: number, amount: number][], valor: number) => {
    const { id: pessoaId } = ana.records(PersonSchema).create({ name, cpfCnpj });
    for (const [ago, amount] of sent)
      postMovement(ana, {
        ...{ account: shop.safe, amount: -amount * 100, source: "EXTRATO", sourceId: newId(), key: newId() },
        ...{ createdAt: new Date(Date.now() - ago * 86_400_000).toISOString(), descricao: `PIX ENVIADO ${name}` },
        tipoPagamento: "TRANSFERENCIA BANCARIA",
      });
    const typed = { descricao: "Frete", valor, pessoaId, pessoaNome: name, vencimento: new Date().toISOString() };
    // The bill is typed in by way of the endpoint, unlike those that makeTitles puts in directly,
    // and falls due today. The sums were sent before it existed.
    const { contas } = await call<{ contas: ContasJson }>(ana, "POST", "/contas", { tipo: "pag", contas: typed });
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor };
    return outcome(call(ana, "POST", "/contas/add-pagamento", { id: contas.id, pagamento }));
  };
  // Osmar got one sum of 700 three days ago, and nothing shows it to be a habit: 1500 less 700 is
  // 800.
  expect(await pays("Osmar Dias", "39053344705", [[3, 700]], 1500)).toMatch(
    /já recebeu R\$\s700,00 .* agora R\$\s800,00/,
  );
  const weekly: [number, number][] = [1, 8, 15].map((ago) => [ago, 150]);
  // 150 a week ran for three weeks, the last of it yesterday. Taken as advances they would cut the
  // bill of 900 by up to 450.
  expect(await pays("Tico Alves", "52998224725", weekly, 900)).toBe("done");
  // A gardener gets as much each month, whatever else he does.
  expect(
    await pays(
      "Raul Pires",
      "11144477735",
      [3, 33].map((ago) => [ago, 200]),
      900,
    ),
  ).toBe("done");
});

// What came back has to be set against the sum it belongs to before anything comes off the wage.
// Each person shows one way in which this matching could go wrong.
it("takes off no advance that came back, nor travel money of which the change came back", async () => {
  const shop = makeShop("journeys");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  // The amounts bear their sign: minus is handed out, plus came back. They are posted in the order
  // given, the first nine days ago and each further one a day later, so a return is younger than
  // its advance.
  const pays = async (name: string, ...moved: [amount: number, descricao: string][]) => {
    const { id: pessoaId } = ana.records(PersonSchema).create({ name });
    for (const [place, [amount, descricao]] of moved.entries())
      postMovement(ana, {
        ...{ account: shop.safe, amount: amount * 100, source: "MANUAL", sourceId: newId(), key: newId(), descricao },
        ...{ createdAt: new Date(Date.now() - (9 - place) * 86_400_000).toISOString(), tipoPagamento: "PIX" },
        ...(!descricao.startsWith("PIX") && { pessoaId }),
      });
    const typed = {
      descricao: "Salário",
      valor: 3000,
      pessoaId,
      pessoaNome: name,
      vencimento: new Date().toISOString(),
    };
    const { contas } = await call<{ contas: ContasJson }>(ana, "POST", "/contas", { tipo: "pag", contas: typed });
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor: 3000 };
    return outcome(call(ana, "POST", "/contas/add-pagamento", { id: contas.id, pagamento }));
  };
  // 500 given and 500 returned leave nothing to take off, although the return names neither Rui
  // nor an advance: it is tied to him by pessoaId.
  expect(await pays("Rui Costa", [-500, "Adiantamento Rui"], [500, "Devolvido, viagem cancelada"])).toBe("done");
  // 370 of the journey's money was not returned, but the change shows that it was spent on the
  // way. Compare the next person, where the same pattern was for a private matter and 399 of 400
  // comes off.
  expect(await pays("Paulo Lopes", [-400, "Adiantamento viagem Paulo"], [30, "Troco viagem Paulo"])).toBe("done");
  // Ana has typed this herself.
  const own = pays("Ana Reis", [-400, "Adiantamento dentista Ana"], [1, "Troco dentista Ana"]);
  expect(await own).toMatch(/já recebeu R\$\s399,00/);
  const rest = pays(
    "Carlos Melo",
    [-300, "Adiantamento Carlos"],
    [-200, "Vale Carlos"],
    [200, "Devolução vale Carlos"],
  );
  // The 200 cancel the "Vale" of 200 and leave the other 300 untouched. The pattern allows a
  // single date, so the cancelled one may not be named either.
  expect(await rest).toMatch(/já recebeu R\$\s300,00 em [^,]+\. Descontar/);
  // Neither a customer with the same first name nor a part of his wage's advance settles it.
  const mira = pays("Mira Melo", [-300, "Vale Mira"], [300, "PIX RECEBIDO MIRA SOUZA LIMA"]);
  // The 300 came from a Mira Souza Lima. As the description begins with PIX, the helper gives the
  // movement no pessoaId, and the shared first name must not be enough to settle the advance.
  expect(await mira).toMatch(/já recebeu R\$\s300,00/);
  const noel = pays("Noel Reis", [-500, "Adiantamento salário Noel"], [100, "Devolução adiantamento salário Noel"]);
  // A return of 100 lowers the advance of 500 to 400. It doesn't turn it into spent travel money,
  // since its words say that it was for the wage.
  expect(await noel).toMatch(/já recebeu R\$\s400,00/);
});

// Enzo's 1200 is already the wage less the advance of 800, and Iara's 2000 is the wage in full.
// The amounts can't tell that at first, but the answer to the first question can.
it("asks once about the advance of each month, where the wage is entered without it", async () => {
  const shop = makeShop("halves");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "6", nome: "Salários", tipo: "D" }).id!;
  const told: string[][] = [];
  for (const [pessoaNome, valor, answer] of [
    ["Enzo Paz", 1200, false],
    ["Iara Luz", 2000, true],
  ] as const) {
    const pessoaId = ana.records(PersonSchema).create({ name: pessoaNome }).id;
    const pay = async (descricao: string, amount: number) => {
      const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
        { key: "1", descricao, valor: amount, pessoaId, pessoaNome, planoContaId },
      ]);
      const request = { id: bill!.id, pagamento: { formaPagamentoId, caixaId: shop.safe, valor: amount } };
      const said = await outcome(call(ana, "POST", "/contas/add-pagamento", request));
      // The same bill is sent again with the person's answer, so each month ends with a paid bill
      // whichever way it was asked. Without this the next month would meet open bills and no
      // remembered answer.
      if (said !== "done") await call(ana, "POST", "/contas/add-pagamento", { ...request, withdrawnBefore: answer });
      return said === "done" ? "paid" : "asked";
    };
    const answers: string[] = [];
    for (const _ of ["July", "August", "September"]) {
      // An advance is paid after 15 days and the wage 15 days later, so each round takes 30 days.
      // The clock isn't reset between the two people: Iara's months follow Enzo's.
      vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 15 * 86_400_000 });
      await pay("Adiantamento salarial", 800);
      vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 15 * 86_400_000 });
      answers.push(await pay("Salário", valor));
    }
    told.push(answers);
  }
  vi.useRealTimers();
  // A "no" holds for the next months, as the same wage after the same advance is now known to be
  // net. A "yes" is asked for anew each time, because there money must be held back again.
  expect(told).toEqual([
    ["asked", "paid", "paid"],
    ["asked", "asked", "asked"],
  ]);
});

// September has a wage of 1500 without an advance. Seen alone, its equal amount in October could
// look like the usual net pay, but August shows that 1500 is the sum before the 200 come off.
it("asks about an advance after a month without one, though as much came off the wage before that", async () => {
  const shop = makeShop("pause");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const pessoaId = ana.records(PersonSchema).create({ name: "Yago Sá" }).id;
  const told: string[] = [];
  // withdrawnBefore is sent at once in the first, second and fourth payment, so the preparation
  // isn't held up. September's and October's wages leave it out, and just these two can show a
  // question.
  for (const [day, descricao, valor, withdrawnBefore] of [
    ["2027-07-28", "Vale", 200, false],
    ["2027-08-05", "Salário", 1500, true],
    ["2027-09-06", "Salário", 1500],
    ["2027-09-20", "Vale", 200, false],
    ["2027-10-05", "Salário", 1500],
  ] as const) {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.parse(`${day}T13:00:00Z`) });
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
      { key: "1", descricao, valor, pessoaId, pessoaNome: "Yago Sá" },
    ]);
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor };
    told.push(await outcome(call(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento, withdrawnBefore })));
  }
  vi.useRealTimers();
  // The August wage is done with 200 taken off, the September one in full. In October the advance
  // of 20/09 is found: 1500 less 200 is 1300.
  expect(told).toEqual([...Array(4).fill("done"), expect.stringMatching(/200,00 em 20\/09.*agora R\$\s1\.300,00/)]);
});

it("leaves an advance out of the till in the month in which it was given, and takes it off the wage of the next one", async () => {
  const shop = makeShop("months");
  const { ana, lia } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const planoContaId = ana.records(PlanoContaSchema).create({ codigo: "6", nome: "Salários", tipo: "D" }).id!;
  const pessoaId = ana.records(PersonSchema).create({ name: "Beto Sá" }).id;
  // The results come in the order cash basis July, August, then accrual basis July, August. A
  // missing result is read as 0. Both months have 31 days, so one pattern gives the last day of
  // each.
  const results = () =>
    Promise.all(
      ["CAIXA", "COMPETENCIA"].flatMap((regime) =>
        ["2027-07", "2027-08"].map(async (month) => {
          const conditions = [
            { fieldName: "periodo", operator: "GTE", value: `${month}-01` },
            { fieldName: "periodo", operator: "LTE", value: `${month}-31` },
            { fieldName: "regime", value: regime },
          ];
          const request = { reportType: "REPORT_TYPE_DRE", filter: { conditions } };
          return (await call<{ dre: DreJson }>(ana, "POST", "/financial/report", request)).dre.result ?? 0;
        }),
      ),
    );
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2027-07-28T13:00:00Z") });
  shop.sell("lia", 500);
  const withdrawal = { valor: 200, motivo: "Vale Beto" };
  const { movimentoCaixa } = await call<OperacaoCaixaResponseJson>(
    lia,
    "POST",
    "/fechamento-caixa/sangria",
    withdrawal,
  );
  // The withdrawal is filed under the same account of the plan as the wage below. Its id comes
  // from the answer to the withdrawal, as the till gave it no account itself.
  await call(ana, "POST", "/movimento-caixa/batch-update", { origemIds: [movimentoCaixa!.id], planoContaId });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2027-08-05T13:00:00Z") });
  // Only the first value, July on the cash basis, is kept from before the wage is paid. It is the
  // measure for July under both bases afterwards.
  const [july] = await results();
  const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
    { key: "1", descricao: "Salário", valor: 1500, pessoaId, pessoaNome: "Beto Sá", planoContaId },
  ]);
  const pagamento = { formaPagamentoId, caixaId: shop.safe, valor: 1500 };
  await call(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento, withdrawnBefore: true });
  const after = await results();
  vi.useRealTimers();
  // July must stay as it was, though its advance is now tied to a bill of August. August bears
  // 1500 less 200, that is 1300, on either basis: the 200 are not counted in both months.
  expect(after).toEqual([july, -1300, july, -1300]);
});

// The cash came out of the drawer and the bill would be paid by Pix from the safe. Neither the way
// of paying nor the account may hide that the same 46.90 has been given back.
it("asks the office about what a cashier has given back to a colleague already, though it would send a Pix", async () => {
  const shop = makeShop("errands");
  const { ana, lia } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const [pessoaNome, pessoaId] = ["Rosa Dias", ana.records(PersonSchema).create({ name: "Rosa Dias" }).id];
  shop.sell("lia", 200);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 46.9, motivo: "Café que a Rosa comprou" });
  const bill = () =>
    makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
      { key: "1", descricao: "Café do escritório", valor: 46.9, pessoaId, pessoaNome },
    ])[0]!.id;
  const pay = (id: string | undefined, withdrawnBefore?: boolean) =>
    call<AddPagamentoResponseJson>(ana, "POST", "/contas/add-pagamento", {
      id,
      pagamento: { formaPagamentoId, caixaId: shop.safe, valor: 46.9 },
      withdrawnBefore,
    });
  const coffee = bill();
  expect(await outcome(pay(coffee))).toMatch(/46,90 saíram do caixa/);
  // The request names the Pix method, but the payment is recorded as DINHEIRO, since that is how
  // the money had really left.
  expect((await pay(coffee, true)).pagamento).toMatchObject({ tipoPagamento: "DINHEIRO" });
  // The safe, which the request named, gave nothing. The drawer holds 200 less 46.90, 153.10, and
  // is expected to hold just that.
  expect([shop.inSafe(), shop.inSales(), shop.mustHold(), moneyFaults(ana)]).toEqual([0, 153.1, 153.1, []]);
  // Who gets as much each time, now in cash and now by Pix, is no news.
  const withdraw = () => call(lia, "POST", "/fechamento-caixa/sangria", { valor: 46.9, motivo: "Rosa" });
  await withdraw();
  // The answer false says that the cash and the bill are separate, so a Pix is sent beside the
  // cash. This is the example from which the next, equal case is judged.
  await pay(bill(), false);
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3 * 86_400_000 });
  await withdraw();
  // Three days later the same pair of cash and bill occurs again without an answer, and it passes
  // because the last one was said to be two different things.
  expect(await outcome(pay(bill()))).toBe("done");
  vi.useRealTimers();
});

// The bill is there before the cash is taken and is paid three weeks later. The withdrawal names
// neither the supplier nor his invoice, so the equal amount has to be enough over this long time.
it("asks about a supplier's bill that falls due weeks after his driver was paid from the till", async () => {
  const shop = makeShop("drivers");
  const { ana, lia } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  shop.sell("lia", 400);
  const [drinks] = makeTitles(ana, { tipo: "pag", origem: "NFE_ENTRADA", origemId: "812" }, [
    { key: "1", descricao: "NF-e 812", valor: 124, pessoaNome: "Serra Azul Ltda" },
  ]);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 124, motivo: "Refrigerante, ao motorista" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 21 * 86_400_000 });
  const pay = (withdrawnBefore?: boolean) => {
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor: 124 };
    return call(ana, "POST", "/contas/add-pagamento", { id: drinks!.id, pagamento, withdrawnBefore });
  };
  expect(await outcome(pay())).toMatch(/124,00 saíram do caixa/);
  await pay(true);
  // 400 less 124 is 276 in the drawer, and the safe gave nothing although the request named it.
  expect([shop.inSafe(), shop.inSales(), moneyFaults(ana)]).toEqual([0, 276, []]);
  // What the owner takes home each evening is as much as a round bill now and then.
  for (const valor of [100, 150]) await call(lia, "POST", "/fechamento-caixa/sangria", { valor, motivo: "Retirada" });
  const [round] = makeTitles(ana, { tipo: "pag", origem: "NFE_ENTRADA", origemId: "813" }, [
    { key: "1", descricao: "NF-e 813", valor: 100, pessoaNome: "Doces da Vila" },
  ]);
  const pagamento = { formaPagamentoId, caixaId: shop.safe, valor: 100 };
  // 100 was taken out just before and equals this bill, but the words say "Retirada", and such a
  // sum recurs in round figures. The bill is paid without a question.
  expect(await outcome(call(ana, "POST", "/contas/add-pagamento", { id: round!.id, pagamento }))).toBe("done");
  vi.useRealTimers();
});

// Three freights were paid in cash before their bills existed. They differ in how much they tell
// about who got the money: his pessoaId, a word of his name, or neither.
it("asks about the bill of a carrier who was paid on arrival a week before", async () => {
  const shop = makeShop("carriers");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const name = "Transportes Ligeiro Ltda";
  const pessoaId = ana.records(PersonSchema).create({ name }).id;
  const leave = (valor: number, descricao: string, more = {}) => {
    const cash = { caixa: shop.safe, valor, operacao: "d", tipoPagamento: "DINHEIRO", descricao, ...more };
    return call(ana, "POST", "/movimento-caixa", { movimentoCaixa: cash });
  };
  await leave(450, "Frete da entrega", { pessoaId });
  await leave(320, "Frete Ligeiro");
  await leave(280, "Frete das toras");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 7 * 86_400_000 });
  const pay = async (valor: number) => {
    const typed = { descricao: "Frete, CT-e", valor, pessoaId, pessoaNome: name, vencimento: new Date().toISOString() };
    const { contas } = await call<{ contas: ContasJson }>(ana, "POST", "/contas", { tipo: "pag", contas: typed });
    const pagamento = { formaPagamentoId, caixaId: shop.safe, valor };
    return outcome(call(ana, "POST", "/contas/add-pagamento", { id: contas.id, pagamento }));
  };
  // The bills are paid one after the other, each with the amount of one withdrawal. Of the third,
  // "Frete das toras", the equal amount and the word for freight are not enough to say that this
  // carrier got it.
  expect([await pay(450), await pay(320), await pay(280)]).toEqual([
    expect.stringMatching(/450,00 saíram/),
    expect.stringMatching(/320,00 saíram/),
    "done",
  ]);
  vi.useRealTimers();
});

// "Vale" is also the word for an advance, and here it is part of the supplier's name and of a
// bill's description. The first bill must not be taken for an advance on the second.
it("takes nothing off the bills of a supplier in whose name there is such a word", async () => {
  const shop = makeShop("milk");
  const { ana } = shop.people;
  const pix = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const pessoaNome = "Laticínios Vale do Sol";
  const pessoaId = ana.records(PersonSchema).create({ name: pessoaNome }).id;
  for (const [descricao, valor] of [
    ["Leite Vale do Sol", 300],
    ["NF-e 12, parcela 1 de 1", 500],
  ] as const) {
    const [bill] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: descricao }, [
      { key: "1", descricao, valor, pessoaId, pessoaNome },
    ]);
    const pagamento = { formaPagamentoId: pix, caixaId: shop.safe, valor };
    await call(ana, "POST", "/contas/add-pagamento", { id: bill!.id, pagamento });
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 86_400_000 });
  }
  vi.useRealTimers();
  // 300 and 500 were both paid in full. At -500 the first would have come off the second, and at
  // -300 the second would have been stopped by a question.
  expect(shop.inSafe()).toBe(-800);
});

// The cashier writes "Beto", while the bill bears "Roberto Alves". Nothing but name2 of the
// person's record connects the two.
it("takes an advance off the wage of a worker whom the till calls by his nickname", async () => {
  const shop = makeShop("nickname");
  const { ana, lia } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const { id: pessoaId } = ana.records(PersonSchema).create({ name: "Roberto Alves", name2: "Beto" });
  const wage = { key: "1", descricao: "Salário julho", valor: 1900, pessoaId, pessoaNome: "Roberto Alves" };
  const [title] = makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [wage]);
  shop.sell("lia", 200);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 200, motivo: "Vale Beto" });
  const pay = (more = {}) =>
    call(ana, "POST", "/contas/add-pagamento", {
      ...{ id: title!.id, pagamento: { formaPagamentoId, caixaId: shop.safe, valor: 1900 } },
      ...more,
    });
  expect(await outcome(pay())).toMatch(/já recebeu R\$\s200,00 .* agora R\$\s1\.700,00/);
  await pay({ withdrawnBefore: true });
  // 1900 less 200 is 1700, and this alone leaves the safe. The 200 came out of the drawer, and the
  // bill counts as paid in full all the same.
  expect([ana.records(ContasSchema).get(title!.id!).situacao, shop.inSafe()]).toEqual(["QUITADO", -1700]);
});

// The advances of 500 are larger than each commission of 240, so they can't come off one bill.
// They have to be spread over all four, and found though one is booked as wage and the other has
// come from the till.
it("takes weekly advances off the many small bills of a month, wherever they were booked", async () => {
  const shop = makeShop("paint");
  const { ana, lia } = shop.people;
  const pix = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  // Two accounts of the plan are made on purpose: the advance goes to the wages and the
  // commissions to the other, so a search within one account would miss it.
  const [wages, planoContaId] = ["Salários", "Comissões"].map(
    (nome, place) => ana.records(PlanoContaSchema).create({ codigo: `8${place}`, nome, tipo: "D" }).id!,
  );
  const [pessoaNome, pessoaId] = ["Zé Braga", ana.records(PersonSchema).create({ name: "Zé Braga" }).id];
  const bill = (descricao: string, valor: number, more = {}) =>
    makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: descricao }, [
      { key: "1", descricao, valor, pessoaId, pessoaNome, planoContaId, ...more },
    ])[0]!.id!;
  const pay = (ids: string[], more = {}) =>
    call(ana, "POST", "/contas/faturamento-conjunto", {
      ...{ ids, formaPagamentoId: pix, caixaId: shop.safe, tipo: "pag" },
      ...more,
    });
  shop.sell("lia", 200);
  await pay([bill("Vale Zé", 300, { planoContaId: wages })]);
  await call(lia, "POST", "/fechamento-caixa/sangria", { valor: 200, motivo: "Vale Zé" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 5 * 86_400_000 });
  const ids = ["a", "b", "c", "d"].map((key) => bill(`Comissão ${key}`, 240));
  const asked = /300,00.*200,00.*das 4 contas.* agora R\$\s460,00/;
  // Four times 240 is 960, less 300 and 200 is 460. No valor is sent here, so the request stands
  // for the bills in full.
  expect(await outcome(pay(ids))).toMatch(asked);
  // So does who types what is left.
  expect(await outcome(pay(ids, { valor: 460 }))).toMatch(asked);
  // 460 is already what is left, so the answer true must not take the 500 off it again. The bills
  // are settled by 460 paid now and 500 paid before.
  await pay(ids, { valor: 460, withdrawnBefore: true });
  const paid = ids.map((id) => ana.records(ContasSchema).get(id).situacao);
  // The safe gave 300 as advance and 460 now, 760 in all. The drawer's 200 had all been withdrawn,
  // which is why it is at 0.
  expect([paid, shop.inSafe(), shop.inSales(), moneyFaults(ana)]).toEqual([Array(4).fill("QUITADO"), -760, 0, []]);
  await pay([bill("Comissão e", 240)]);
  // A fifth commission costs its full 240, 760 and 240 being 1000: nothing of the advances is left
  // after the first four.
  expect(shop.inSafe()).toBe(-1000);
  vi.useRealTimers();
});

// The advance is given for a load to come, so a "no" for a bill that was there before it must keep
// it open for the next one, while a "yes" uses it up.
it("takes a farmer's advance off his next load, though it wasn't taken off the one that had come before", async () => {
  const shop = makeShop("orchard");
  const { ana } = shop.people;
  const formaPagamentoId = ana.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX" }).id!;
  const [pessoaNome, pessoaId] = ["João Brito", ana.records(PersonSchema).create({ name: "João Brito" }).id];
  const bill = (descricao: string, valor: number) =>
    makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: newId() }, [
      { key: "1", descricao, valor, pessoaId, pessoaNome },
    ])[0]!.id;
  const pay = (id: string | undefined, valor: number, withdrawnBefore?: boolean) =>
    outcome(
      call(ana, "POST", "/contas/add-pagamento", {
        ...{ id, pagamento: { formaPagamentoId, caixaId: shop.safe, valor }, withdrawnBefore },
      }),
    );
  const days = (count: number) => vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + count * 86_400_000 });
  // This bill is made before the advance and paid after it. The order matters: it is the load that
  // had already come when the 500 were given.
  const first = bill("Entrada nº 1", 700);
  days(2);
  await pay(bill("Adiantamento João", 500), 500);
  days(2);
  expect(await pay(first, 700)).toMatch(/já recebeu R\$\s500,00/);
  // The answer false pays the 700 in full and ties the 500 to nothing, so they can be asked about
  // again for the second load.
  await pay(first, 700, false);
  days(7);
  const second = bill("Entrada nº 2", 934);
  expect(await pay(second, 934)).toMatch(/já recebeu R\$\s500,00 .* agora R\$\s434,00/);
  await pay(second, 934, true);
  days(7);
  // After the "yes" for 934, which cost 434, the third load is paid without a question. The safe
  // has lost the advance once and the two other loads in full.
  expect([await pay(bill("Entrada nº 3", 600), 600), shop.inSafe()]).toEqual(["done", -500 - 700 - 434 - 600]);
  days(2);
  // Launched from the statement, it bears only the bank's words. Odd amounts were for what was bought at once.
  for (const amount of [-400_00, -187_35])
    postMovement(ana, {
      ...{ account: shop.safe, amount, source: "EXTRATO", sourceId: newId(), key: newId() },
      ...{ descricao: "PIX ENVIADO JOAO BRITO", tipoPagamento: "TRANSFERENCIA BANCARIA" },
    });
  days(4);
  const last = bill("Entrada nº 4", 800);
  // Of the two bank lines the round 400 alone is offered: 800 less 400 is 400. With the 187.35 as
  // well the rest would be 212.65, and a second date would stand in the question.
  expect(await pay(last, 800)).toMatch(/já recebeu R\$\s400,00 em [^,]+\. Descontar .* agora R\$\s400,00/);
  vi.useRealTimers();
});
