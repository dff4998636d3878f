import { afterAll, beforeAll, expect, it } from "vitest";
import {
  ListingSchema,
  type ListingJson,
  type PublishResponseJson,
  type PullOrdersResponseJson,
} from "#schema/marketplace/marketplace_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { prepareData } from "../../core/starting.ts";
import { allAds, buy, sellStranger } from "./channel.ts";

let shop: TestCompanies;
let ana: Context;
const ask = <T>(path: string, body: object = {}, verb = "POST") => shop.call<T>(ana, verb, path, body);
const stock = () => Number(ana.records(ProdutoSchema).get("cafe").quantidadeEstoqueTotal);

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  await prepareData(shop.store);
  ana = shop.as("loja.admin");
  ana
    .records(IntegrationSchema)
    .create({ name: "Loja", service: "mercadolivre", status: "INTEGRATION_STATUS_CONNECTED", isDefault: true }, "ml");
  ana.records(ProdutoSchema).create(
    {
      nome: "Café torrado",
      un: "PC",
      situacao: "ATIVO",
      valorUnitario: 32.9,
      quantidadeEstoqueTotal: 40,
      primaryMedia: { url: "/cafe.png" },
    },
    "cafe",
  );
});
afterAll(() => shop.close());

it("publishes one ad, brings each order in once, and tells the channel what is left", async () => {
  const { listing } = await ask<{ listing: ListingJson }>("/marketplace/listings", {
    listing: {
      channel: "mercadolivre",
      produtoId: "cafe",
      categoryId: "MLB455514",
      attributes: { GTIN: "7891000000012" },
    },
  });
  const publish = () => ask<PublishResponseJson>("/marketplace/listings/publish", { ids: [listing.id] });
  expect(await publish()).toMatchObject({
    published: 0,
    failed: 1,
    errors: [{ message: expect.stringContaining("Marca") }],
  });
  await ask(
    `/marketplace/listings/${listing.id}`,
    { listing: { ...listing, attributes: { ...listing.attributes, BRAND: "Serra" } } },
    "PUT",
  );
  expect(await publish()).toMatchObject({ published: 1, failed: 0 });
  expect(await publish()).toMatchObject({ published: 1, failed: 0 });
  expect(allAds(ana.store)).toMatchObject([{ quantity: 40, price: 32.9 }]);

  const [ad] = allAds(ana.store);
  const sale = buy(ana.store, ad.id, 2);
  sellStranger(ana.store, {
    ...sale,
    id: "estranho",
    items: [{ adId: "MLB1", title: "Outro", quantity: 1, price: 5 }],
  });
  // Two are sold there and not yet here: offered again, they would be sold twice.
  expect(await publish()).toMatchObject({ published: 1 });
  expect(allAds(ana.store)[0].quantity).toBe(38);
  const pull = () => ask<PullOrdersResponseJson>("/marketplace/listings/pull-orders");
  const both = await Promise.all([pull(), pull()]);
  expect(both.map(({ imported, skipped, failed }) => [imported, skipped, failed])).toEqual([
    [1, 0, 1],
    [0, 1, 1],
  ]);
  expect(both[0].errors![0].message).toContain("MLB1");
  expect(ana.records(PedidoSchema).list()).toMatchObject([
    { situacao: "FECHADO", valorTotal: 65.8, externalReference: sale.id, pessoa: { nome: "Marina Couto" } },
  ]);
  expect(stock()).toBe(38);
  const [order] = ana.records(PedidoSchema).list();
  ana.records(PedidoSchema).hide(order.id!);
  expect(await pull()).toMatchObject({ skipped: 1 });
  expect(stock()).toBe(38);

  ana.records(ProdutoSchema).update("cafe", { ...ana.records(ProdutoSchema).get("cafe"), quantidadeEstoqueTotal: 35 });
  expect(await ask("/marketplace/listings/sync-stock", { ids: [listing.id] })).toMatchObject({ synced: 1 });
  expect(allAds(ana.store)[0].quantity).toBe(35);

  // What the company has taken off the air stays there.
  const listings = ana.records(ListingSchema);
  listings.update(listing.id!, { ...listings.get(listing.id!), status: "CLOSED" });
  expect(await ask("/marketplace/listings/sync-stock", { ids: [listing.id] })).toMatchObject({ failed: 1 });
  expect(listings.get(listing.id!).status).toBe("CLOSED");
});
