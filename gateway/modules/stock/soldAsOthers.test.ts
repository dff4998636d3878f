/*
 * Plays through the rule for goods sold as their cheaper neighbour, in one test company. Purchases
 * and sales come first, then the clock jumps a week so that the counts are later than the sales
 * they are judged by. Only `Date` is faked, so awaited work still runs on real timers.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { moveStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
beforeAll(async () => void (shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => shop.close());

it("a count that lacks what its cheap neighbour has too many of says what that has cost, and nobody's name", async () => {
  const boss = shop.as("loja.admin");
  const goods = { "Vinho reserva": 160, "Vinho de mesa": 50, "Vinho seco": 50, Azeite: 40 };
  let document = 0;
  const move = (origem: "AJUSTE" | "COMPRA" | "VENDA", nome: string, quantidade: number) =>
    moveStock(boss, { origem, origemId: `${document++}` }, [{ lineId: "1", produtoId: nome, quantidade }]);
  for (const [nome, valorUnitario] of Object.entries(goods)) {
    boss.records(ProdutoSchema).create({ nome, valorUnitario }, nome);
    move("COMPRA", nome, 90);
  }
  for (const nome of ["Vinho reserva", "Vinho de mesa", "Azeite"]) move("VENDA", nome, -40);
  const start = Date.now();
  vi.useFakeTimers({ toFake: ["Date"], now: start + 7 * 86_400_000 });
  await tellWeek(boss);
  move("AJUSTE", "Vinho reserva", -30);
  move("AJUSTE", "Vinho de mesa", 28);
  // Found in the store room: as many were never sold.
  move("AJUSTE", "Vinho seco", 30);
  // This small difference also keeps the threshold low: of 1, 28, 30 and 30 the two largest are
  // dropped, the lower middle is 1, and the limit stays at 8.
  move("AJUSTE", "Azeite", -1);
  for (const days of [15, 22]) {
    vi.setSystemTime(start + days * 86_400_000);
    await tellWeek(boss);
  }
  vi.useRealTimers();
  const said = inboxOf(boss, boss.user.id!).flatMap(({ body = "" }) => body.match(/^Pela contagem.*$/gm) ?? []);
  // One entry for two weekly runs: the second stays silent. 28 is the smaller difference, times
  // 160 − 50.
  expect(said).toEqual([expect.stringMatching(/: 28 Vinho reserva como Vinho de mesa \(R\$\s3\.080,00 a menos\)$/)]);
});
