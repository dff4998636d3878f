/** What somebody puts right weeks later: a payment on the wrong debt, and an entry that never happened. */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { makeTitles, titles } from "../titles/shared/titles.ts";
import { balanceOf } from "./shared/balances.ts";
import { ago, testBank } from "./testBank.ts";

let shop: TestCompanies;
let ana: Context;
// All tests share this company. They stay apart by bank accounts of their own and by sources of
// titles that contain the name of the case.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * Three in the afternoon at this offset is 18:00 in UTC, so the day is the same in both.
 */
const at = (days: number) => `${ago(days)}T15:00:00-03:00`;

// The first column is more than a label: "taken" at its start puts the removal first, and "before"
// delays the reading of the bank's file. The sign makes it money received or paid, and the amounts
// are the right debts, which add up to 200 in each row.
it.each([
  ["taken back first", 1, [200]],
  ["entered where it belongs first", 1, [200]],
  ["taken back first, and for two debts", -1, [120, 80]],
  ["taken back before the bank's file is read", 1, [200]],
])("a payment on the wrong debt, %s, leaves its bank line to the right one", async (order, sign, amounts) => {
  const bank = testBank(shop, ana);
  const tipo = sign > 0 ? "rec" : "pag";
  const pix = { nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId };
  const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(pix);
  const owed = (pessoaNome: string, valor: number) =>
    makeTitles(ana, { tipo, origem: "ENTRADA", origemId: `${order} ${pessoaNome} ${valor}` }, [
      { key: "1", descricao: "Cimento", valor, vencimento: at(30), pessoaNome },
    ])[0]!.id!;
  // Without dataHora the payment carries no day of its own. The wrong payment is given the day of
  // the bank line, the right ones are not.
  const pay = (id: string, valor: number, dataHora?: string) =>
    shop.call<{ pagamento: { id: string } }>(ana, "POST", "/contas/add-pagamento", {
      ...{ id, tipo, pagamento: { formaPagamentoId, valor, dataHora } },
    });
  const wrong = owed("Otto Prado", 200);
  const right = amounts.map((amount) => owed("Rita Lopes", amount));
  const { pagamento } = await pay(wrong, 200, at(25));
  const read = () => bank.says([25, sign * 200, "PIX 8812"]);
  const isReadLater = order.includes("before");
  // Here the line is matched with the wrong payment at once, so taking that payment back has to
  // set the line free again.
  if (!isReadLater) expect(await read()).toMatchObject({ conciliados: "1" });

  const takeBack = () => shop.call(ana, "POST", "/contas/delete-pagamento", { id: wrong, pagamentoId: pagamento.id });
  const enter = async () => {
    for (const [place, id] of right.entries()) await pay(id, amounts[place]!);
  };
  // The steps wait for each other, since the order in which they reach the books is what the rows
  // compare.
  for (const step of order.startsWith("taken") ? [takeBack, enter] : [enter, takeBack]) await step();
  if (isReadLater) await read();

  const [line] = await bank.lines("PENDENTE");
  // The line is open, yet its money is already in the books through the right payments. The answer
  // has to say so, or the user might enter it a second time.
  expect(await bank.launches(line!.id)).toContain("já estão em");
  expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "1" });
  const open = ({ divida }: ContasJson) => divida ?? 0;
  // The bank has moved 200 once, so a balance of 400 would mean that the line or a payment counts
  // twice. The wrong debt is open again with its 200, and the right ones are paid.
  expect([bank.balance(), ...[wrong, ...right].map((id) => open(titles(ana).get(id)))]).toEqual([
    sign * 200_00,
    200,
    ...right.map(() => 0),
  ]);
});

// Both runs reach the same state and then part: one asks what could be entered for a line, the
// other accepts the proposals.
it.each([false, true])(
  "instalments that are taken back and entered anew as one sum leave their bank lines to it (asked: %s)",
  async (isAsked) => {
    const bank = testBank(shop, ana);
    const pix = { nome: "Pix", tipoPagamento: "PIX", caixaId: bank.caixaId };
    const { id: formaPagamentoId } = ana.records(PaymentMethodSchema).create(pix);
    const owed = (key: string, valor: number) =>
      makeTitles(ana, { tipo: "rec", origem: "ENTRADA", origemId: `canal ${key} ${isAsked}` }, [
        { key: "1", descricao: "Canal", valor, vencimento: at(30), pessoaNome: "Rita Lopes" },
      ])[0]!.id!;
    const pay = async (id: string, valor: number, dataHora?: string) =>
      (
        await shop.call<{ pagamento: { id: string } }>(ana, "POST", "/contas/add-pagamento", {
          ...{ id, tipo: "rec", pagamento: { formaPagamentoId, valor, dataHora } },
        })
      ).pagamento.id;
    // Three instalments of 240, paid 70, 40 and 10 days ago, each have a bank line of their own.
    // The one payment that replaces them is 720, so no line has its amount.
    const days = [70, 40, 10];
    const paid: { id: string; pagamentoId: string }[] = [];
    for (const day of days) {
      const id = owed(String(day), 240);
      paid.push({ id, pagamentoId: await pay(id, 240, at(day)) });
    }
    const told = days.map((day) => [day, 240, "PIX RITA LOPES"] as [number, number, string]);
    expect(await bank.says(...told)).toMatchObject({ conciliados: "3" });
    for (const one of paid) await shop.call(ana, "POST", "/contas/delete-pagamento", one);
    await pay(owed("all", 720), 720);
    const [line] = await bank.lines("PENDENTE");
    // Looks for the whole 720, although the line is for 240, because the single payment covers all
    // three lines. Nothing is matched on this path, and the balance must be right all the same.
    if (isAsked) expect(await bank.launches(line!.id)).toMatch(/R\$\s720,00 já estão em/);
    else expect(await bank.matches(await bank.suggests())).toMatchObject({ conciliados: "3" });
    expect(bank.balance()).toBe(720_00);
  },
);

it.each(["taken back first", "entered first"])(
  "a bill that was paid from another account than entered, %s, has left the right one alone on its day",
  async (order) => {
    // Two accounts, so that a payment can be booked on the wrong one and entered again on the
    // right one.
    const [wrong, right] = [testBank(shop, ana), testBank(shop, ana)];
    // Two equal rents. If the new payment is entered first, the bill is still paid, so it goes to
    // the twin; if the old one is taken back first, the bill itself is paid again.
    const [bill, twin] = [1, 2].map(
      (key) =>
        makeTitles(ana, { tipo: "pag", origem: "ENTRADA", origemId: `${order} rent ${key}` }, [
          { key: "1", descricao: "Aluguel", valor: 1000, vencimento: at(40) },
        ])[0]!.id!,
    );
    // The payment names the account itself, since this method has none. The method is created
    // further down, which works because pay is first called after that.
    const pay = (id: string, caixaId: string) =>
      shop.call<{ pagamento: { id: string } }>(ana, "POST", "/contas/add-pagamento", {
        ...{ id, tipo: "pag", pagamento: { formaPagamentoId: transfer, valor: 1000, dataHora: at(40), caixaId } },
      });
    const { id: transfer } = ana
      .records(PaymentMethodSchema)
      .create({ nome: `TED ${order}`, tipoPagamento: "TRANSFERENCIA BANCARIA" });
    const { pagamento } = await pay(bill!, wrong.caixaId);
    const takeBack = () => shop.call(ana, "POST", "/contas/delete-pagamento", { id: bill, pagamentoId: pagamento.id });
    const enter = () => pay(order.startsWith("taken") ? bill! : twin!, right.caixaId);
    for (const step of order.startsWith("taken") ? [takeBack, enter] : [enter, takeBack]) await step();
    // Asks for the balance 20 days ago, between the payment 40 days ago and the correction today.
    // A removal booked only today would still show -1000 in the wrong account on that day.
    expect([wrong, right].map(({ caixaId }) => balanceOf(ana, caixaId, at(20)))).toEqual([0, -1000_00]);
  },
);

// The entry is 40 days old and is deleted today. The balance of 20 days ago must be 0 as well, so
// the deletion has to reach back to the day of the entry.
it("an entry that is deleted weeks later has never been in the account", async () => {
  const bank = testBank(shop, ana);
  const { id } = bank.books(40, -2000);
  await shop.call(ana, "DELETE", `/movimento-caixa/${id}`);
  expect(balanceOf(ana, bank.caixaId, at(20))).toBe(0);
});
