import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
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
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 20 * 86_400_000 });
  await bank.says(...amounts.slice(0, 4).map((amount): [number, number, string] => [32, amount, "PIX"]), [1, 5, "PIX"]);
  await bank.matches(await bank.suggests());
  await bank.says([31, 195, "DEPOSITO"]);
  await tellWeek(ana);
  vi.useRealTimers();
  const { body } = inboxOf(ana, ana.user.id!).at(-1)!;
  expect(body).toMatch(/^Pix e transferências do caixa que o extrato não tem: .* R\$\s889,00$/m);
  expect(body).toMatch(/^Sangrias para o banco que o extrato não tem: .* R\$\s300,00$/m);
});
