/*
 * Raises prices through the route and then runs the daily check of fixed table prices by hand, on
 * three days of a replaced clock. The inbox of the person who looks after the tables shows what
 * was told.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { tellFixedPrices } from "./fixedPrices.rules.ts";

let shop: TestCompanies;
beforeAll(async () => void (shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }])));
afterAll(() => shop.close());

it("whoever looks after price tables hears which of their prices a rise has left behind", async () => {
  const ana = shop.as("loja.admin");
  const products = ["vinho", "mel", "azeite"];
  for (const id of products) ana.records(ProdutoSchema).create({ nome: id, valorUnitario: 50 }, id);
  // Only the wine has a price in reais. Honey follows by percentage and the oil is in no table, so
  // neither is told.
  const itens = [
    { produtoId: "vinho", preco: 45 },
    { produtoId: "mel", percentual: -10 },
  ];
  ana.records(TabelaPrecoSchema).create({ nome: "Revenda", itens });
  // A minute later than the table, whose saving would otherwise count as having seen the rise.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
  await shop.call(ana, "POST", "/altera_preco", { ids: products, tipoPrecoAlterar: "todos", percentual: 10 });
  const told = () => inboxOf(ana, "loja.admin").filter(({ title }) => title?.includes("tabela"));
  for (const _day of [1, 2, 3]) {
    vi.setSystemTime(Date.now() + 86_400_000);
    tellFixedPrices(ana);
  }
  vi.useRealTimers();
  expect(told().map(({ body }) => body?.replace(/\s/g, " "))).toEqual([
    "Revenda: vinho continua por R$ 45,00, e à vista passou de R$ 50,00 a R$ 55,00",
  ]);
});
