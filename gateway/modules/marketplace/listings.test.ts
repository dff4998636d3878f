/*
 * Runs a whole company in memory, with one connected sales channel, and drives the marketplace
 * through its HTTP paths: write an ad, publish it, buy at the simulated channel, pull the orders,
 * then check stock, orders and money. The tests share one store and build on each other, so their
 * order matters: the payment method that one test renames is expected under its new name by the
 * last. Where earlier sales would disturb a sum, the test takes a reading first and compares
 * against it. Expected amounts mostly derive from one product price, 32.9.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import {
  ListingSchema,
  type ListingJson,
  type PublishResponseJson,
  type PullOrdersResponseJson,
} from "#schema/marketplace/marketplace_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import type { ConciliarResponseJson, SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { earningFaults, moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { memberOf } from "../../core/access/companies.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { prepareData } from "../../core/starting.ts";
import { earnings } from "../cash/earnings.ts";
import { currentTurn } from "../cash/shared/turns.ts";
import { openDocuments } from "../orders/billable.ts";
import { handedOverAt } from "../orders/shared/stages.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { allAds, buy, sellStranger } from "./channel.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * Calls a path as the company's admin. T is only the caller's claim about the answer; nothing here
 * checks it at run time.
 */
const ask = <T>(path: string, body: object = {}, verb = "POST") => shop.call<T>(ana, verb, path, body);
/**
 * Reads the stored product anew on each call, so an assertion sees the stock after the latest
 * request.
 */
const stock = () => Number(ana.records(ProdutoSchema).get("cafe").quantidadeEstoqueTotal);

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  await prepareData(shop.store);
  ana = shop.as("loja.admin");
  // The fixed id "ml" lets a later test disconnect this very account and put it back.
  ana
    .records(IntegrationSchema)
    .create({ name: "Loja", service: "mercadolivre", status: "INTEGRATION_STATUS_CONNECTED", isDefault: true }, "ml");
  // These figures feed the sums below: 40 pieces at 32.9. Other tests copy this product, so
  // changing its price or photo changes their ads too.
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
// Gives the real clock back even when a test fails halfway; otherwise its shifted date would leak
// into the tests after it.
afterEach(() => void vi.useRealTimers());
afterAll(() => shop.close());

it("publishes one ad, brings each order in once, and tells the channel what is left", async () => {
  const etapas = [{ id: "novo", name: "Novo", active: true }];
  // An active order board with a single stage gives imported orders a place to start, which is
  // checked further down by the name "Novo".
  ana.records(AcompanhamentoSchema).create({ name: "Pedidos", type: "ORDER", active: true, etapas });
  const { listing } = await ask<{ listing: ListingJson }>("/marketplace/listings", {
    listing: {
      channel: "mercadolivre",
      produtoId: "cafe",
      categoryId: "MLB455514",
      attributes: { GTIN: "7891000000012" },
    },
  });
  const publish = () => ask<PublishResponseJson>("/marketplace/listings/publish", { ids: [listing.id] });
  // The ad has a GTIN but no brand, so publishing reports one failure and names the lacking
  // attribute instead of rejecting the request.
  expect(await publish()).toMatchObject({
    published: 0,
    failed: 1,
    errors: [{ message: expect.stringContaining("Marca") }],
  });
  // The old attributes are spread in first, so the GTIN is sent along with the new brand.
  await ask(
    `/marketplace/listings/${listing.id}`,
    { listing: { ...listing, attributes: { ...listing.attributes, BRAND: "Serra" } } },
    "PUT",
  );
  expect(await publish()).toMatchObject({ published: 1, failed: 0 });
  // Publishing again must update the ad rather than add another: the list matched below has to
  // hold exactly one.
  expect(await publish()).toMatchObject({ published: 1, failed: 0 });
  expect(allAds(ana.store)).toMatchObject([{ quantity: 40, price: 32.9 }]);

  const [ad] = allAds(ana.store);
  const sale = buy(ana.store, ad.id, 2);
  // A second sale for an ad that no listing here knows. It cannot be imported and must not keep
  // the good sale from coming in.
  sellStranger(ana.store, {
    ...sale,
    id: "estranho",
    items: [{ adId: "MLB1", title: "Outro", quantity: 1, price: 5 }],
  });
  // Two pieces are sold at the channel, but not imported yet, and must not be offered again.
  expect(await publish()).toMatchObject({ published: 1 });
  // Stock still says 40, but the 2 pieces sold at the channel are already taken off: 40 - 2 = 38.
  expect(allAds(ana.store)[0].quantity).toBe(38);
  const pull = () => ask<PullOrdersResponseJson>("/marketplace/listings/pull-orders");
  // Two pulls at the same time must not import the sale twice: one brings it in, the other counts
  // it as skipped. The unknown ad fails in both, so a failed sale is tried again rather than
  // marked as done.
  const both = await Promise.all([pull(), pull()]);
  expect(both.map(({ imported, skipped, failed }) => [imported, skipped, failed])).toEqual([
    [1, 0, 1],
    [0, 1, 1],
  ]);
  expect(both[0].errors![0].message).toContain("MLB1");
  // 2 pieces at 32.9 make 65.8. The list must hold this one order, so the failed sale leaves no
  // half-made order behind.
  expect(ana.records(PedidoSchema).list()).toMatchObject([
    { situacao: "FECHADO", valorTotal: 65.8, externalReference: sale.id, pessoa: { nome: "Marina Couto" } },
  ]);
  // The import itself lowers the stock from 40 to 38.
  expect(stock()).toBe(38);
  const [order] = ana.records(PedidoSchema).list();
  // It is still to be packed.
  expect([order.acompanhamento?.name, handedOverAt(order)]).toEqual(["Novo", undefined]);
  // Hiding the order must not make the sale look new: the next pull skips it, and the stock stays
  // at 38 instead of falling to 36.
  ana.records(PedidoSchema).hide(order.id!);
  expect(await pull()).toMatchObject({ skipped: 1 });
  expect(stock()).toBe(38);

  ana.records(ProdutoSchema).update("cafe", { ...ana.records(ProdutoSchema).get("cafe"), quantidadeEstoqueTotal: 35 });
  // By now the sale is imported and so already part of the stock. The channel gets the full 35,
  // with nothing taken off a second time.
  expect(await ask("/marketplace/listings/sync-stock", { ids: [listing.id] })).toMatchObject({ synced: 1 });
  expect(allAds(ana.store)[0].quantity).toBe(35);

  // A closed ad stays closed.
  const listings = ana.records(ListingSchema);
  listings.update(listing.id!, { ...listings.get(listing.id!), status: "CLOSED" });
  // Syncing reports a failure for the closed ad and leaves its status alone, so a change of stock
  // cannot put it back on sale.
  expect(await ask("/marketplace/listings/sync-stock", { ids: [listing.id] })).toMatchObject({ failed: 1 });
  expect(listings.get(listing.id!).status).toBe("CLOSED");
});

const pull = () => ask<PullOrdersResponseJson>("/marketplace/listings/pull-orders");
const sync = (...ids: (string | undefined)[]) => ask("/marketplace/listings/sync-stock", { ids });
/**
 * Moves the clock forward from the present time. Only Date is faked, so real timers go on running
 * and awaited requests can still finish.
 */
const later = (days: number) => vi.useFakeTimers({ now: new Date(Date.now() + days * 86_400_000), toFake: ["Date"] });

/** A product whose ad is on the air. */
async function offered(name: string) {
  // Copies the present state of "cafe" under a new id, so the copy starts with whatever stock and
  // price the earlier tests left there.
  const products = ana.records(ProdutoSchema);
  const { id: produtoId = "" } = products.create({ ...products.get("cafe"), id: undefined, nome: name });
  const { listing } = await ask<{ listing: ListingJson }>("/marketplace/listings", {
    listing: { channel: "mercadolivre", produtoId, categoryId: "MLB1368", attributes: { BRAND: "Serra" } },
  });
  expect(await ask("/marketplace/listings/publish", { ids: [listing.id] })).toMatchObject({ published: 1 });
  // Reads the listing anew on each call, because publishing and syncing change it.
  const stored = () => ana.records(ListingSchema).get(listing.id!);
  return { id: listing.id!, produtoId, adId: stored().externalId!, stored };
}
const orderOf = (externalReference: string) =>
  ana.records(PedidoSchema).first({ match: { externalReference, origem: "MERCADO LIVRE" } });

it("brings in what was sold over the holidays, also by an account that was connected anew", async () => {
  const { adId } = await offered("Mel");
  // The sale is made after this pull, so only a later one can bring it in.
  await pull();
  const sale = buy(ana.store, adId, 1);
  // Somebody's own order with the sale's number is not that sale.
  await ask("/pedidos", { pedido: { tipo: "ped", origem: "MERCADO LIVRE", externalReference: sale.id } });
  const accounts = ana.records(IntegrationSchema);
  const former = accounts.get("ml");
  const connectionFieldValues = { profile_id: "1001" };
  // The account gets a profile id and loses its connection. The copy made next takes its connected
  // status from the record read before this change, but belongs to another profile.
  accounts.update("ml", { ...former, connectionFieldValues, status: "INTEGRATION_STATUS_ERROR" });
  const other = accounts.create({
    ...former,
    id: undefined,
    isDefault: true,
    connectionFieldValues: { profile_id: "outra" },
  });
  // Although another account is connected, the pull must name the broken one; otherwise its sales
  // would be missing without a word.
  expect((await pull()).errors!.map(({ message }) => message)).toContainEqual(
    expect.stringContaining("está desconectada"),
  );
  later(20);
  // With the same profile id, the second account now stands for the seller of the first. It must
  // find the sale made 20 days ago under the former connection.
  accounts.update(other.id!, { ...accounts.get(other.id!), connectionFieldValues });
  expect(await pull()).toMatchObject({ imported: 1 });
  expect(orderOf(sale.id)).toMatchObject({ situacao: "FECHADO" });
  // Whatever becomes of its order, a sale comes in once.
  ana.records(PedidoSchema).remove(orderOf(sale.id)!.id!);
  // The order is gone for good, yet the sale stays known. The count may be left out of the answer,
  // hence the fallback to 0.
  expect((await pull()).imported ?? 0).toBe(0);
  // Puts the shared accounts back as they were, since the next tests sell through "ml" again.
  accounts.remove(other.id!);
  accounts.update("ml", former);
});

it("sells by an ad what it shows, and nothing that the company no longer sells", async () => {
  const { id, adId, produtoId, stored } = await offered("Geleia");
  const change = { listing: { ...stored(), produtoId: "cafe" } };
  // A published ad cannot be moved to another product; the refusal asks for a new ad instead.
  expect(await outcome(ask(`/marketplace/listings/${id}`, change, "PUT"))).toContain("faça um anúncio novo");
  const products = ana.records(ProdutoSchema);
  const { quantidadeEstoqueTotal } = products.get(produtoId);
  // With the stock at 0, the refusal to delete has to name the ad as its reason.
  products.update(produtoId, { ...products.get(produtoId), quantidadeEstoqueTotal: 0 });
  expect(await outcome(ask(`/produtos/${produtoId}`, {}, "DELETE"))).toContain("o anúncio");
  products.update(produtoId, { ...products.get(produtoId), quantidadeEstoqueTotal });
  products.update(produtoId, { ...products.get(produtoId), situacao: "INATIVO" });
  // Bought before the sync, while the channel still offers the ad of the inactive product. This
  // sale has to be honoured later.
  const sale = buy(ana.store, adId, 2);
  expect(await sync(id)).toMatchObject({ synced: 1 });
  // The product has its stock back, but being inactive is enough to offer 0 and pause the ad.
  expect([allAds(ana.store).find((ad) => ad.id === adId)!.quantity, stored().status]).toEqual([0, "PAUSED"]);
  // The sale is imported although ad and product were deleted.
  await ask(`/marketplace/listings/${id}`, { hard: true }, "DELETE");
  products.remove(produtoId);
  const methods = ana.records(PaymentMethodSchema);
  const method = methods.first({ match: { nome: "Mercado Livre" } })!;
  // The import must still find the payment method under its new name, and must not apply its 5
  // percent: the buyer paid 65.8, not 62.51. The new name stays for the last test.
  methods.update(method.id!, { ...method, nome: "ML da loja", descontoPercentual: 5 });
  expect(await pull()).toMatchObject({ imported: 1 });
  expect(orderOf(sale.id)).toMatchObject({
    situacao: "FECHADO",
    valorTotal: 65.8,
    pagamentos: [{ formaPagamentoNome: "ML da loja", valorPago: 65.8 }],
  });
});

it("offers each piece once, also in two ads of one product", async () => {
  const first = await offered("Azeite");
  const { listing } = await ask<{ listing: ListingJson }>("/marketplace/listings", {
    listing: { ...first.stored(), id: undefined },
  });
  // Gives what the channel offers in both ads, in a fixed order. An ad that is not at the channel
  // yet counts as 0.
  const quantities = () =>
    [first.id, listing.id!].map((id) => {
      const { externalId } = ana.records(ListingSchema).get(id);
      return allAds(ana.store).find((ad) => ad.id === externalId)?.quantity ?? 0;
    });
  // Read before the second ad is published, while the first still offers everything.
  const whole = quantities()[0]!;
  await ask("/marketplace/listings/publish", { ids: [listing.id] });
  const [one, other] = quantities();
  // The shares must add up to the whole and differ by at most one piece: 35 would become 18 and
  // 17.
  expect([one! + other!, Math.abs(one! - other!) <= 1]).toEqual([whole, true]);
  const products = ana.records(ProdutoSchema);
  products.update(first.produtoId, { ...products.get(first.produtoId), quantidadeEstoqueTotal: 1 });
  // Syncing one ad must also correct the other. With one piece left, two ads offering it could
  // sell it twice. Which of them gets it is left open by sorting.
  await sync(first.id);
  expect(quantities().sort()).toEqual([0, 1]);
  // A refused change still shows once the other ad has got its share, and the stock.
  const records = ana.records(ListingSchema);
  products.update(first.produtoId, { ...products.get(first.produtoId), quantidadeEstoqueTotal: 4 });
  await sync(first.id, listing.id);
  records.update(first.id, { ...first.stored(), attributes: {} });
  expect(await ask("/marketplace/listings/publish", { ids: [first.id] })).toMatchObject({ failed: 1 });
  // The refused publish keeps its reason on the listing, and the 4 pieces stay shared as 2 and 2.
  expect([first.stored().lastError, quantities()]).toEqual([expect.stringContaining("Marca"), [2, 2]]);
  await ask("/marketplace/listings/publish", { ids: [listing.id] });
  await sync(first.id);
  // Neither publishing the other ad nor syncing this one may wipe the reason, because the refused
  // change is still not at the channel.
  expect(first.stored().lastError).toContain("Marca");
  records.update(first.id, { ...first.stored(), attributes: { BRAND: "Serra" } });
  await ask("/marketplace/listings/publish", { ids: [first.id] });
  // Only now, with the brand back and the ad published, is the error cleared.
  expect(first.stored().lastError).toBe("");
});

it("brings a sale in at the price that was paid, also for somebody who may not sell so cheaply", async () => {
  const { produtoId, adId, id } = await offered("Vinho");
  const products = ana.records(ProdutoSchema);
  // The product now costs 60 while the channel still shows 32.9, some 45 percent less and far
  // beyond the limit of 5 set next.
  products.update(produtoId, { ...products.get(produtoId), valorUnitario: 60 });
  const vendas = { ...newConfig().vendas, variacaoPrecoExigeLiberacao: true, limiteVariacaoPrecoMin: 5 };
  ana.records(ConfigSchema).create({ ...newConfig(), nome: "Loja", vendas }, "loja");
  // The group may run the marketplace and create orders, but gets no right here to approve unusual
  // prices.
  const permissions = {
    "vendas.marketplace.consulta": {},
    "vendas.marketplace.altera": {},
    "vendas.marketplace.cria": {},
    "vendas.pedido.cria": {},
  };
  const { id: groupId } = ana.records(UserGroupSchema).create({ name: "Vendas", permissions });
  const orgs = { loja: { ...memberOf("loja", "sales"), groupId } };
  shop.system.users.create(
    { name: "Beto", email: "b@x.example", username: "beto", defaultOrgId: "loja", orgs },
    "beto",
  );
  const sale = buy(ana.store, adId, 1);
  await shop.call(shop.as("beto"), "POST", "/marketplace/listings/pull-orders");
  // The sale was closed at the channel already, so the price check must not hold it back, whoever
  // starts the pull.
  expect(orderOf(sale.id)).toMatchObject({ situacao: "FECHADO", valorTotal: 32.9 });
  // An ad that costs next to nothing for a minute stays no secret.
  const cheap = { id, listing: { publishedPrice: 1 }, updateMask: { paths: ["publishedPrice"] } };
  await shop.call(shop.as("beto"), "PUT", `/marketplace/listings/${id}`, cheap);
  await shop.call(shop.as("beto"), "POST", "/marketplace/listings/publish", { ids: [id] });
  // Publishing at 1 instead of the product's 60 is allowed, but the admin is told of it.
  expect(inboxOf(ana, "loja.admin").map(({ body }) => body)).toContainEqual(
    expect.stringContaining("por R$ 1,00 em vez de"),
  );
  // He has taken no money, and has no till to count.
  expect(currentTurn(shop.as("beto"))).toBeUndefined();
});

it("offers one colour in each ad and kits by their parts, and tells of what was sold twice", async () => {
  const products = ana.records(ProdutoSchema);
  const photo = { primaryMedia: { url: "/a.png" } };
  const blue = { id: "azul", active: true, attributes: { Cor: "Azul" } };
  // The blue mug has neither price nor photo of its own; those are on its parent, created next.
  products.create({ nome: "Caneca Azul", situacao: "ATIVO", variation: { parentId: "caneca" } }, "azul");
  products.create(
    { nome: "Caneca", situacao: "ATIVO", valorUnitario: 20, variations: { a: blue }, ...photo },
    "caneca",
  );
  const parts = [{ id: "1", itemId: "azul", quantidade: 2 }];
  products.create(
    { nome: "Par", situacao: "ATIVO", valorUnitario: 35, composto: true, composicao: parts, ...photo },
    "par",
  );
  // The movement names the parent and the colour, and it is the colour's stock that gets the 4
  // pieces.
  moveStock(ana, { origem: "MANUAL", origemId: "canecas" }, [
    { lineId: "1", produtoId: "caneca", variationProductId: "azul", quantidade: 4 },
  ]);
  const write = (produtoId: string) =>
    ask<{ listing: ListingJson }>("/marketplace/listings", {
      listing: {
        channel: "mercadolivre",
        produtoId,
        categoryId: "MLB455514",
        attributes: { GTIN: "7891000000012", BRAND: "S" },
      },
    });
  // An ad sells one thing, so a product with colours is refused until one of them is chosen.
  expect(await outcome(write("caneca"))).toContain("Escolha uma delas");
  const ids = [(await write("azul")).listing.id!, (await write("par")).listing.id!];
  expect(await ask("/marketplace/listings/publish", { ids })).toMatchObject({ published: 2 });
  const ads = ids.map((id) => allAds(ana.store).find((ad) => ad.id === ana.records(ListingSchema).get(id).externalId)!);
  // The mug offers its 4 pieces at the parent's price of 20. The kit needs 2 mugs, so 4 pieces
  // make 2 kits.
  expect(ads.map(({ quantity, price }) => [quantity, price])).toEqual([
    [4, 20],
    [2, 35],
  ]);
  for (const ad of ads) buy(ana.store, ad.id, 2);
  expect(await ask("/marketplace/listings/pull-orders")).toMatchObject({ imported: 2 });
  // Both ads draw on the same mugs: 2 single ones and 2 kits of 2 take 6 from a stock of 4, which
  // leaves -2. The sales are imported all the same, and a notice tells of the lack.
  expect(products.get("azul").quantidadeEstoqueTotal).toBe(-2);
  expect(
    ana
      .records(NotificationSchema)
      .list()
      .map(({ body }) => body),
  ).toContainEqual(expect.stringContaining("Sem estoque"));
});

it("is owed by the channel what it sold, until the bank says that it paid out", async () => {
  const { adId } = await offered("Chá");
  // Sums the earnings over a period wide enough for the whole test, in cents. The flag chooses
  // between money received and money merely earned.
  const result = (isCash: boolean) => {
    const ever = { start: new Date(0), end: new Date("2200-01-01"), currency: "BRL" };
    return [...earnings(ana, { ...ever, isCash })].reduce((sum, { amount }) => sum + amount, 0);
  };
  const results = () => [result(false), result(true)];
  // Earlier tests left earnings in the store, so the checks below compare with this starting
  // point.
  const [earned, received] = results() as [number, number];
  const [kept, cancelled] = [buy(ana.store, adId, 4), buy(ana.store, adId, 1)];
  expect(await pull()).toMatchObject({ imported: 2 });
  // The receivable is found by the order's number followed by "/1", and is read anew on each call.
  const titleOf = (sale: { id: string }) =>
    ana.records(ContasSchema).first({ match: { numDocumento: `${orderOf(sale.id)!.numero}/1` } })!;
  const title = titleOf(kept);
  // The channel owes the money, under the payment method's present name; the buyer is only the
  // reference. 4 pieces at 32.9 make 131.6.
  expect(title).toMatchObject({ pessoaNome: "ML da loja", pessoaReferenciaNome: kept.buyer.name, valor: 131.6 });
  // No person is linked as debtor, and the payout is expected 14 days after the sale.
  expect([title.pessoaId ?? "", dayOf(title.vencimento!)]).toEqual(["", addDays(dayOf(kept.at), 14)]);
  expect([...openDocuments(ana, { tipoDocumento: "contareceber" })]).toEqual([]);
  // 5 pieces at 32.9 are earned, 164.50 or 16450 cents, but nothing is received before the bank
  // shows it.
  expect(results()).toEqual([earned + 16450, received]);

  await ask(`/pedidos/${orderOf(cancelled.id)!.id}/cancel`, { reason: "Desistiu" });
  expect(titleOf(cancelled).situacao).toBe("CANCELADO");
  const { id: pedidoId, produtos } = orderOf(kept.id)!;
  const itens = [{ vendaItemId: produtos![0]!.id, quantidade: 1 }];
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", { pedidoId, itens });
  await ask(`/devolucao/${devolucao.id}/finaliza`, { devolverComoPagou: true });
  // The cancelled piece and the returned one each take off 3290: 16450 - 6580 = 9870. Nothing had
  // been received, so that side stays as it was.
  expect(results()).toEqual([earned + 9870, received]);

  const { id: caixaId } = ana.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO" });
  const [year, month, day] = dayOf(new Date()).split("-");
  // A bank statement with one line, dated today, for the 3 pieces that were kept: 98,70.
  const arquivo = Buffer.from(`Data;Histórico;Valor\n${day}/${month}/${year};MERCADO LIVRE;98,70`).toString("base64");
  await ask("/conciliacao/importar", { caixaId, arquivo });
  const { sugestoes } = await ask<{ sugestoes: SugestaoJson[] }>("/conciliacao/sugerir", { caixaId });
  // The one suggestion must be the reduced receivable, although the statement says no more than
  // the channel's name and the amount.
  expect(sugestoes).toMatchObject([{ contaId: title.id }]);
  expect((await ask<ConciliarResponseJson>("/conciliacao/conciliar", { itens: sugestoes })).erros ?? []).toEqual([]);
  expect(titleOf(kept).situacao).toBe("QUITADO");
  // Only reconciling turns the earned amount into received money, and it does not count as earned
  // a second time.
  expect(results()).toEqual([earned + 9870, received + 9870]);

  // What its buyer sends back is never paid out, though it was expected by now.
  const sentBack = buy(ana.store, adId, 1);
  await pull();
  // 20 days is past the 14-day term, so the return happens when the payout was already due.
  later(20);
  const { id, produtos: [line] = [] } = orderOf(sentBack.id)!;
  const all = { pedidoId: id, itens: [{ vendaItemId: line!.id, quantidade: 1 }] };
  const { devolucao: late } = await ask<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", all);
  await ask(`/devolucao/${late.id}/finaliza`, { devolverComoPagou: true });
  // The full return cancels the receivable, and sale and return add up to nothing, so both results
  // stay where they were.
  expect([titleOf(sentBack).situacao, ...results()]).toEqual(["CANCELADO", earned + 9870, received + 9870]);
  // Comes last so that the money checks run over what the whole sequence of tests has left in the
  // store.
  expect([...moneyFaults(ana), ...earningFaults(ana)]).toEqual([]);
});
