/*
 * Plays 35 weeks in a shop where a cashier sells one piece of each product a week, and gathers the
 * questions about uncounted goods that reach the manager. Sales, the count and the weekly word all
 * follow a faked date, so their order within a week matters. The first question comes in week 5,
 * the next in week 18, and the count in week 25 keeps the remaining weeks quiet.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { AjusteEstoqueSchema } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { moveStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
beforeAll(async () => void (shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => shop.close());

it("where staff sells and nobody counts, the goods that bring most are to be counted once a quarter", async () => {
  const boss = shop.as("loja.admin");
  const user = { name: "Caio", email: "caio@x.example", username: "caio", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, "caio");
  // The pen sells as often as the others but brings too little: five pieces at 2 make 10, far
  // below the 300 that are worth a question.
  const goods = { Relógio: 900, Caneta: 2, Anel: 400 };
  for (const [nome, valorUnitario] of Object.entries(goods))
    boss.records(ProdutoSchema).create({ nome, valorUnitario, un: "UN" }, nome);
  const move = (by: string, origem: "COMPRA" | "VENDA", id: string, quantidade: number) =>
    moveStock(
      shop.as(by),
      { origem, origemId: id },
      Object.keys(goods).map((produtoId) => ({ lineId: produtoId, produtoId, quantidade })),
    );
  const start = Date.now();
  // Only the date is faked; real timers go on, so awaited work still finishes.
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  // Forty pieces are few enough to be asked about, and last for all 35 sales. After the sixth
  // sale, in week 5, 34 are left.
  move("loja.admin", "COMPRA", "first", 40);
  const asked: string[] = [];
  for (let week = 0; week < 35; week++) {
    vi.setSystemTime(start + (7 * week + 1) * 86_400_000);
    move("caio", "VENDA", `${week}`, -1);
    if (week === 25)
      boss
        .records(AjusteEstoqueSchema)
        .create({ situacao: "SITUACAO_FINALIZADO", finalizadoEm: new Date().toISOString() });
    vi.setSystemTime(Date.now() + 60_000);
    await tellWeek(boss);
    const { body = "", createdAt = "" } = inboxOf(boss, boss.user.id!).at(-1) ?? {};
    // The last notice may be from an earlier week. It counts only if it was written after this
    // week's sale, which lies exactly a minute back.
    if (Date.parse(createdAt) > Date.now() - 60_000)
      asked.push(...(body.match(/^Ninguém contou .*$/gm) ?? []).map((line) => `${week}: ${line}`));
  }
  vi.useRealTimers();
  expect(asked).toEqual([
    expect.stringMatching(/^5: Ninguém contou o estoque .* deve haver 34 Relógio, 34 Anel$/),
    expect.stringMatching(/^18: .* deve haver 21 Relógio, 21 Anel$/),
  ]);
});
