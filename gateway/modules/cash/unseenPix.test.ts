/*
 * Books money to a bank account, lets the bank say only part of it, and reads from the weekly word
 * what is named as missing. The first test follows the till's Pix and cash, the second what the
 * office books outside a turn. Both use one company, and the second starts 60 days on, after the
 * first one's 20. Days are counted back from the faked date.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { memberOf } from "../../core/access/companies.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { testBank } from "./testBank.ts";

let shop: TestCompanies;
beforeAll(async () => void (shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => shop.close());

it("Pix and cash that a till has booked to the bank, and the bank has not got, stand in the word of the week", async () => {
  const ana = shop.as("loja.admin");
  const bank = testBank(shop, ana);
  const amounts = [10, 20, 30, 40, 689];
  for (const amount of amounts) bank.books(12, amount, { tipoPagamento: "PIX", turnoId: "turn" });
  bank.books(12, 200, { tipoPagamento: "TRANSFERENCIA BANCARIA", turnoId: "turn" });
  // Two evenings' cash may be one deposit, without the coins.
  for (const amount of [300, 120, 80]) bank.books(12, amount, { tipoPagamento: "DINHEIRO", source: "SANGRIA" });
  // Some read the bank's file once a month.
  await tellWeek(ana);
  // No line had been read at the first word, so its mark stayed at the start of its period, and
  // these bookings are still to be looked through. What was 12 days ago is now 32 days ago. The
  // small line of yesterday shows that the statement reaches far enough.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 20 * 86_400_000 });
  await bank.says(...amounts.slice(0, 4).map((amount): [number, number, string] => [32, amount, "PIX"]), [1, 5, "PIX"]);
  await bank.matches(await bank.suggests());
  // Said after the matching, so it still waits. It takes 80 + 120 = 200, which is within 10 of
  // 195, and leaves the 300.
  await bank.says([31, 195, "DEPOSITO"]);
  await tellWeek(ana);
  vi.useRealTimers();
  const { body } = inboxOf(ana, ana.user.id!).at(-1)!;
  // Four of six are matched, so most have their line and the open ones are told: 689 + 200 = 889.
  expect(body).toMatch(/^Pix e transferências do caixa que o extrato não tem: .* R\$\s889,00$/m);
  expect(body).toMatch(/^Sangrias para o banco que o extrato não tem: .* R\$\s300,00$/m);
});

it("cash that the office keeps, and books as sent or carried to the bank, stands there as well, but not two debts paid at once", async () => {
  const ana = shop.as("loja.admin");
  const bank = testBank(shop, ana);
  const user = { name: "Fábio", email: "fabio@x.example", username: "fabio", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, "fabio");
  const books = (days: number, amount: number, more: object) =>
    testBank(shop, shop.as("fabio")).books(days, amount, { account: bank.caixaId, turnoId: "", ...more });
  const wordAfter = async (kept: number) => {
    books(12, 300, { source: "TITULO", tipoPagamento: "PIX" });
    books(12, 100, { source: "TITULO", tipoPagamento: "PIX" });
    if (kept) books(12, kept, { source: "TITULO", tipoPagamento: "PIX" });
    if (kept) books(12, kept, { source: "TRANSFERENCIA", tipoPagamento: "DINHEIRO" });
    await bank.says([12, 400, "PIX"], [1, 5, "PIX"]);
    await tellWeek(ana);
    return inboxOf(ana, ana.user.id!).at(-1)?.body ?? "";
  };
  const start = Date.now() + 60 * 86_400_000;
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  expect(await wordAfter(0)).not.toMatch("Fábio");
  vi.setSystemTime(start + 28 * 86_400_000);
  // Booked are 300 + 100 + 500 + 500 = 1.400. All lines without a booking are taken off, 815 in
  // all: 400 and 5 of each round, and the 5 left from the test before.
  expect(await wordAfter(500)).toMatch(/^Recebido ou levado ao banco, e o extrato não tem: Fábio R\$\s585,00$/m);
  vi.useRealTimers();
});
