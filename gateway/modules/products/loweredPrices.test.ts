/*
 * Checks that prices which fall and soon return are told in the weekly word, with who lowered them
 * and how much less was paid. Both tests move a faked clock, change prices as one user, sell
 * through the API as another, and then read the inbox of that second user. They share one set of
 * companies, and the second test joins these to a group, so it starts from the store the first has
 * left.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { OrgGroupSchema } from "#schema/org/org_group_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { tellWeek } from "../../core/weekWord.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
// "void" keeps the hook from returning the companies, as Vitest treats a returned function as a
// teardown.
beforeAll(
  async () =>
    void (shop = await makeWholeCompanies([
      { id: "loja", name: "Loja" },
      { id: "filial", name: "Filial" },
    ])),
);
afterAll(() => shop.close());

it("a price that falls far, for a sale, and comes back stands in the word of the week", async () => {
  const ana = shop.as("loja.admin");
  const orgs = { loja: { orgId: "loja", groupId: "", status: "USER_STATUS_ACTIVE" as const } };
  shop.system.users.create(
    { name: "Elisa", email: "e@x.example", username: "elisa", defaultOrgId: "loja", orgs },
    "elisa",
  );
  for (const id of ["azeite", "mel", "queijo"]) ana.records(ProdutoSchema).create({ nome: id, valorUnitario: 100 }, id);
  // Prices are changed as Elisa while the sales are made by the administrator, so the message must
  // name who set the price and not who sold.
  const price = (id: string, valorUnitario: number) =>
    shop.as("elisa").records(ProdutoSchema).update(id, { nome: id, valorUnitario });
  const sell = (produtoId: string) =>
    shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
      pedido: { tipo: "ped", produtos: [{ produtoId, quantidade: 5 }] },
    });
  // Only Date is faked, so real timers and promises go on working during the calls.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  await tellWeek(ana);
  // 11 is below two thirds of 100 and counts whoever buys. 80 is only below nine tenths, so it
  // counts just for a single sale within two hours. The honey is sold twice below and must stay
  // out, the cheese once.
  price("azeite", 11);
  price("mel", 80);
  price("queijo", 80);
  vi.setSystemTime(Date.now() + 60_000);
  // An offer is for several customers, or lasts longer.
  for (const id of ["azeite", "mel", "mel", "queijo"]) await sell(id);
  price("azeite", 100);
  price("mel", 100);
  price("queijo", 100);
  vi.setSystemTime(Date.now() + 8 * 86_400_000);
  await tellWeek(ana);
  vi.useRealTimers();
  // Oil gives 5 × (100 − 11) = 445 and cheese 5 × (100 − 80) = 100, together 545. The honey would
  // add 200. "\s" also matches a no-break space after the currency sign.
  expect(inboxOf(ana, "loja.admin").at(-1)?.body).toMatch(/: Elisa R\$\s545,00 \(queijo: /m);
});

it("also where it was set in another company of the group, for a sale in this one", async () => {
  const { store } = shop.system;
  const sync = [{ collection: "ORG_GROUP_COLLECTION_PRODUTO", onDelete: "ORG_GROUP_DELETE_KEEP" }];
  const orgIds = ["loja", "filial"];
  store.put(OrgGroupSchema.typeName, "", { id: "rede", data: { id: "rede", orgIds, sync } });
  // Membership is stored on both sides, so each company also needs the group's id.
  for (const id of orgIds) {
    const org = store.get(OrgSchema.typeName, "", id)!;
    store.put(OrgSchema.typeName, "", { ...org, data: { ...org.data, groupId: "rede" } });
  }
  const [ana, rafael] = [shop.as("loja.admin"), shop.as("filial.admin")];
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 30 * 86_400_000 });
  const price = (valorUnitario: number) => {
    // Moves on a minute before each change, so that the creation, the fall and the return have
    // different times and the sale lies between the last two.
    vi.setSystemTime(Date.now() + 60_000);
    rafael.records(ProdutoSchema).update("vinho", { nome: "vinho", valorUnitario });
  };
  rafael.records(ProdutoSchema).create({ nome: "vinho", valorUnitario: 107.9 }, "vinho");
  price(5);
  vi.setSystemTime(Date.now() + 60_000);
  const produtos = [{ produtoId: "vinho", quantidade: 5 }];
  await shop.call(ana, "POST", "/pedidos", { pedido: { tipo: "ped", produtos } });
  price(107.9);
  vi.setSystemTime(Date.now() + 7 * 86_400_000);
  await tellWeek(ana);
  vi.useRealTimers();
  // 5 × (107.90 − 5) = 514.50. The change was made by the other company's administrator, yet it
  // must appear in the inbox of the company that sold.
  expect(inboxOf(ana, "loja.admin").map(({ body }) => body)).toContainEqual(
    expect.stringMatching(/caíram muito e voltaram: filial\.admin R\$\s514,50 \(vinho: /m),
  );
});
