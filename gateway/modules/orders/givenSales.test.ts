/*
 * Holds the comparison of a seller's week with former ones against plain tables of sums, then
 * plays six weeks of sales through the shop's own calls and reads what its admin is told. The
 * tables fix single conditions; the long test shows that the sums of each week are kept and lead
 * to a line with the commission.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { newlyGiven, type Sold } from "./givenSales.ts";

let shop: TestCompanies;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
});
afterAll(() => shop.close());

/**
 * In cents, by seller and then by typist. Each week Caio rings up 8000 that has no seller.
 */
const usual: Sold = { sara: { "": 7000 }, saulo: { "": 6000 }, "": { Caio: 8000 } };

// In the first case Sara gains 6000 through Caio, who had typed nothing for others, and his sales
// without a seller fall from 8000 to 2000: the smaller of both gains is 6000. Then one condition
// fails at a time: her own 1000 is under half of 7000; his 9000 without a seller is no fall; 3000
// for Saulo, 6000 for Nina or 3000 in former weeks ask for three times as much.
it.each<[what: string, week: Sold, given: number, before?: Sold]>([
  [
    "what a cashier begins to enter for one seller is told",
    { ...usual, sara: { "": 7000, Caio: 6000 }, "": { Caio: 2000 } },
    6000,
  ],
  ["not what he types in place of her", { ...usual, sara: { "": 1000, Caio: 6000 }, "": { Caio: 2000 } }, 0],
  ["nor what he types for her in a busy week", { ...usual, sara: { "": 9000, Caio: 6000 }, "": { Caio: 9000 } }, 0],
  [
    "nor what he enters for all, once he asks who has served them",
    { sara: { "": 7000, Caio: 3000 }, saulo: { "": 6000, Caio: 3000 }, "": { Caio: 2000 } },
    0,
  ],
  ["nor is a new seller another one's gain", { ...usual, nina: { "": 3000, Caio: 6000 }, "": { Caio: 2000 } }, 0],
  [
    "nor what he has always typed for others",
    { ...usual, sara: { "": 7000, Caio: 6000 }, "": { Caio: 2000 } },
    0,
    { ...usual, saulo: { "": 3000, Caio: 3000 } },
  ],
])("%s", (_, week, given, before = usual) => {
  // Five equal weeks are more than the four needed, and their mean is the week itself.
  expect(newlyGiven(week, Array<Sold>(5).fill(before), "sara", "Caio")).toBe(given);
});

it("whoever begins to enter a seller for what nobody has sold stands in the word of the week", async () => {
  const boss = shop.as("loja.admin");
  boss.records(ProdutoSchema).create({ nome: "Bota", un: "UN", valorUnitario: 300, situacao: "ATIVO" }, "boots");
  const cash = { nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true };
  boss.records(PaymentMethodSchema).create(cash, "cash");
  const hire = (name: string, group: "sales" | "cashier") => {
    const id = name.toLowerCase();
    const user = { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja" };
    shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", group) } }, id);
    if (group === "cashier") return "";
    const record = { name, tags: [{ value: "salesman" }], vendedor: { comissao: 5 } };
    return boss.records(PersonSchema).create(record).id!;
  };
  const [sara, saulo] = [hire("Sara", "sales"), hire("Saulo", "sales"), hire("Caio", "cashier")];
  const start = Date.now() + 10 * 86_400_000;
  // The inbox keeps the words of former weeks, so only what was created since this run counts.
  const wordOf = async (week: number, given: number): Promise<string> => {
    vi.useFakeTimers({ toFake: ["Date"], now: start + (7 * week + 2) * 86_400_000 });
    const sell = async (by: string, seller = "") => {
      const pedido = { tipo: "ped", produtos: [{ produtoId: "boots", quantidade: 4 }], vendedor: { id: seller } };
      const { id } = (await shop.call<{ pedido: PedidoJson }>(shop.as(by), "POST", "/pedidos", { pedido })).pedido;
      const payments = [{ formaPagamentoId: "cash", valorPago: 1200 }];
      await shop.call(shop.as("caio"), "POST", `/pedidos/${id}/payments`, { payments });
    };
    // Each of the three enters four sales of 1200 a week, and Caio takes the money for all of
    // them.
    for (let sale = 0; sale < 4; sale++) {
      await sell("sara", sara);
      await sell("saulo", saulo);
      await sell("caio", sale < given ? sara : "");
    }
    vi.setSystemTime(start + 7 * (week + 1) * 86_400_000);
    const now = new Date().toISOString();
    await tellWeek(boss);
    vi.useRealTimers();
    const words = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
    return words.map(({ body = "" }) => body.replaceAll("\u00a0", " ")).join("\n");
  };
  // One week after another, as they share the clock and each is compared with those stored before
  // it.
  const words: string[] = [];
  for (const given of [0, 0, 0, 0, 0, 3]) words.push(await wordOf(words.length, given));
  // Three of Caio's sales make 3600, just what he enters less without a seller (4800 to 1200). At
  // 5% that is 180, above the 100 that are worth a line.
  expect(words).toEqual([
    ...Array<string>(5).fill(""),
    "Vendas do balcão que antes ficavam sem vendedor: Caio digitou R$ 3.600,00 para Sara (comissão de R$ 180,00)",
  ]);
});
