/*
 * Takes a purchase quotation through its whole course: the request to vendors, prices typed by the
 * buyer or sent through a link, the comparison, the choice of winners and the orders. The buyer's
 * calls go through the `shop` context, the vendors' through `visitor`. All tests share one store,
 * but a new quotation with prices from A and B is set up before each. The helpers look things up
 * in the shared `quotation`, which goes stale when a vendor answers and stays so until a test
 * stores a newer reply in it.
 */
import "../../core/zone.ts";
import "./awards.rules.ts";
import "./purchaseOrders.rules.ts";
import "./quotations.rules.ts";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import type {
  GeneratePurchaseOrderResponseJson,
  PortalQuotationJson,
  ProposalComparisonJson,
  ProposalItemJson,
  ProposalJson,
  QuotationJson,
  ResendInvitationResponseJson,
} from "#schema/apps/purchasing/quotation/quotation_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let companies: TestCompanies;
let shop: Context;
let visitor: Context;
let vendors: string[];
let products: string[];
let quotation: QuotationJson;
const ask = <T>(verb: string, path: string, body: object = {}, context = shop) =>
  companies.call<T>(context, verb, path, body);
/**
 * Keeps the reply as the current `quotation`, so that lookups after a step see its result. A
 * refused step throws before the assignment and leaves the old one in place.
 */
const step = async (name: string, body: object = {}) =>
  (quotation = (await ask<{ quotation: QuotationJson }>("POST", `/quotations/${quotation.id}/${name}`, body))
    .quotation);

beforeAll(() => {
  companies = makeTestCompanies([{ id: "shop", name: "Loja", cpfCnpj: "11444777000161" }], findRoute);
  shop = companies.as("shop.admin");
  // Built on the same store but without a user, as a vendor who follows a link has none.
  visitor = new Context(companies.store);
  products = ["Café", "Açúcar"].map(
    (nome) => shop.records(ProdutoSchema).create({ nome, un: "KG", situacao: "ATIVO" }).id!,
  );
  vendors = ["A", "B", "C"].map((name) => {
    // B has no address, so the request cannot mail him; his prices have to be typed by the buyer.
    const contacts = name === "B" ? [] : [{ id: "1", email: `${name.toLowerCase()}@x.example` }];
    return shop.records(PersonSchema).create({ name: `Fornecedor ${name}`, status: "PERSON_STATUS_ACTIVE", contacts })
      .id!;
  });
});
afterAll(() => companies.close());

/**
 * Finds a proposal by its vendor, so the tests don't depend on the order of the proposals. It
 * works only after the "request" step, which brings them into being.
 */
const proposalOf = (index: number) => quotation.proposals!.find(({ vendorId }) => vendorId === vendors[index])!;
/** Prices in the order of the items; 0 is none. */
const answerOf = (
  { items = [] }: { items?: ProposalItemJson[] },
  prices: number[],
  more: ProposalJson = {},
): ProposalJson => ({ ...more, items: items.map((line, index) => ({ ...line, unitPrice: prices[index] })) });
/**
 * Saves prices as the buyer would. By default `receivedDate` is the one in the current
 * `quotation`, so the form counts as up to date; a test passes an older date through `more` to
 * play a form that was left open.
 */
const typed = async (index: number, prices: number[], more: ProposalJson = {}) => {
  const proposal = proposalOf(index);
  const body = { proposal: answerOf(proposal, prices, { receivedDate: proposal.receivedDate, ...more }) };
  quotation = (
    await ask<{ quotation: QuotationJson }>("PUT", `/quotations/${quotation.id}/proposals/${proposal.id}`, body)
  ).quotation;
};
/**
 * Asks for the link alone and cuts the token out of it, as the public routes take just the token.
 */
const linkOf = async (index: number) => {
  const path = `/quotations/${quotation.id}/proposals/${proposalOf(index).id}/invitation`;
  return (await ask<ResendInvitationResponseJson>("POST", path, { linkOnly: true })).portalLink!.split("/cotacao/")[1];
};
const open = async (token: string) =>
  (await ask<{ quotation: PortalQuotationJson }>("POST", "/public/quotations/open", { token }, visitor)).quotation;
const answer = (token: string, proposal: ProposalJson) =>
  ask("POST", "/public/quotations/answer", { token, proposal }, visitor);

beforeEach(async () => {
  const items = [
    { productId: products[0], quantity: 20 },
    { productId: products[1], quantity: 50 },
  ];
  quotation = (
    await ask<{ quotation: QuotationJson }>("POST", "/quotations", { quotation: { title: "Cozinha", items } })
  ).quotation;
  // Must come before the prices, which are saved on the proposals that this step creates.
  await step("request", { vendorIds: vendors });
  // A comes to 20 × 38 + 50 × 4.2 + 30 freight = 1000.
  await typed(0, [38, 4.2], { freightAmount: 30 });
  // B comes to 20 × 36.5 + 50 × 4.6 = 960.
  await typed(1, [36.5, 4.6]);
});

it("compares what vendors typed and sent by link, and makes an order for each winner, once", async () => {
  expect(quotation).toMatchObject({ status: "QUOTATION_STATUS_IN_PROGRESS", totalItems: 2, totalProposals: 3 });
  expect(proposalOf(1).lastInvitationSentAt).toBeUndefined();
  const [mail] = mailsTo(companies.store, "c@x.example");
  const token = mail.action!.path.split("/cotacao/")[1];
  const page = await open(token);
  // A vendor must not learn from his page who else was asked.
  expect(JSON.stringify(page)).not.toContain("Fornecedor A");
  expect(await outcome(answer(token, answerOf(page.proposal!, [0, 0])))).toContain(
    "Informe o preço de ao menos um item",
  );

  // The buyer has the form open, the vendor sends, the buyer saves.
  const old = quotation;
  await answer(token, answerOf(page.proposal!, [35.9, 0]));
  quotation = (
    await ask<{ quotation: QuotationJson }>("PUT", `/quotations/${old.id}`, {
      quotation: { ...old, title: "Cozinha nova" },
    })
  ).quotation;
  expect([quotation.title, proposalOf(2).totalAmount]).toEqual(["Cozinha nova", 718]);

  const { comparison } = await ask<{ comparison: ProposalComparisonJson }>(
    "POST",
    `/quotations/${quotation.id}/compare`,
  );
  // C's 718 is the lowest total but covers only the coffee, so B is best with 960 for both items.
  expect(comparison).toMatchObject({
    bestProposalName: "Fornecedor B",
    bestProposalAmount: 960,
    proposals: [{ totalAmount: 1000 }, { overallBestPrice: true }, { totalAmount: 718 }],
  });
  const generate = (proposalId = "") =>
    ask<GeneratePurchaseOrderResponseJson>("POST", `/quotations/${quotation.id}/generate-purchase-order`, {
      proposalId,
    });
  expect(await outcome(generate())).toContain("Escolha a proposta vencedora");

  await step("approve", { proposalId: proposalOf(1).id });
  const best = comparison.items!.map(({ itemId, pricesByProposal }) => ({
    quotationItemId: itemId,
    proposalId: pricesByProposal!.find(({ bestPrice }) => bestPrice)!.proposalId,
  }));
  // Stands for what a buyer still has on screen when a colleague splits the order among several
  // winners; generating with this outdated choice must be refused.
  const approved = quotation.approvedProposalId;
  await step("winners", { winners: best });
  expect(await outcome(generate(approved))).toContain("A escolha dos vencedores mudou");
  const first = await generate();
  // A repeated call, as after a lost answer, must return the same orders instead of buying twice.
  const again = await generate();
  expect(again.purchaseOrders).toEqual(first.purchaseOrders);
  const orders = first.purchaseOrders!.map(({ orderId }) => shop.records(PurchaseOrderSchema).get(orderId!));
  // B was cheapest as a whole but wins no single item: the sugar goes to A for 50 × 4.2 + 30
  // freight = 240, the coffee to C for 718.
  expect(orders.map(({ vendorName, totalAmount, status }) => [vendorName, totalAmount, status])).toEqual([
    ["Fornecedor A", 240, "PURCHASE_ORDER_STATUS_DRAFT"],
    ["Fornecedor C", 718, "PURCHASE_ORDER_STATUS_DRAFT"],
  ]);
  expect(orders[0]).toMatchObject({ quotationId: quotation.id, quotationNumber: quotation.number, freightAmount: 30 });
  expect(await outcome(step("approve", { proposalId: approved }))).toContain("já foram gerados");
  // The link still opens after the choice, to say why it is closed, but takes no more answers.
  expect(await open(token)).toMatchObject({ closedText: "O comprador já escolheu os fornecedores desta cotação." });
  expect(await outcome(answer(token, answerOf(page.proposal!, [1, 1])))).toContain("já escolheu");

  // The first supplier backs out: his order is made anew, and the other's stays.
  await ask("POST", `/purchase-orders/${orders[0].id}/cancel`, { reason: "Sem estoque" });
  // The cancelled order no longer counts as generated, which lets the next call replace it alone.
  const { quotation: read } = await ask<{ quotation: QuotationJson }>("GET", `/quotations/${quotation.id}`);
  expect(read).toMatchObject({ generatedOrderId: orders[1].id, generatedOrders: [{ orderId: orders[1].id }] });
  const anew = (await generate()).purchaseOrders!;
  expect(anew.map(({ vendorName }) => vendorName)).toEqual(["Fornecedor A"]);

  // One that was deleted does not come back beside its successor.
  const records = shop.records(PurchaseOrderSchema);
  records.delete(anew[0].orderId!, false);
  await generate();
  expect(() => shop.transaction(() => records.restore(anew[0].orderId!))).toThrow("não conta mais com este pedido");
});

it("says whose prices a link brought that a colleague had in hand, and tells the supplier", async () => {
  const [mailed] = mailsTo(companies.store, "c@x.example");
  // The answer goes in as the visitor, so the quotation is fetched again before looking at who is
  // named on it.
  const answerBy = async (token: string, price: number) => {
    await answer(token, answerOf((await open(token)).proposal!, [price, 0]));
    ({ quotation } = await ask<{ quotation: QuotationJson }>("GET", `/quotations/${quotation.id}`));
    return proposalOf(2).answeredByName;
  };
  // This link was handed out to the user shop.admin, so the prices carry that name; those from the
  // mailed link below carry none.
  expect(await answerBy(await linkOf(2), 99)).toBe("shop.admin");
  // The newest mail comes first, here the notice to the supplier: 20 × 99 = 1980.
  expect(mailsTo(companies.store, "c@x.example")[0].text).toContain("no total de R$ 1.980,00. Se não foi você");
  expect(await answerBy(mailed.action!.path.split("/cotacao/")[1], 35)).toBeFalsy();
});

it("never overwrites a newer answer, and asks the vendor to look again when the items have changed", async () => {
  const token = await linkOf(0);
  const { proposal = {} } = await open(token);
  // Taken before the vendor answers, so that its date is older than his answer when the buyer
  // saves below.
  const before = proposalOf(0);
  await answer(token, answerOf(proposal, [37, 4.1]));
  expect(await outcome(typed(0, [99, 99], { receivedDate: before.receivedDate }))).toContain(
    "PROPOSAL_MEANWHILE: Fornecedor A respondeu pelo link",
  );
  const [coffee] = quotation.items!;
  await ask("PUT", `/quotations/${quotation.id}/items/${coffee.id}`, { item: { ...coffee, quantity: 30 } });
  // `proposal` was opened when the quantity was still 20, so its prices were meant for other
  // goods.
  expect(await outcome(answer(token, answerOf(proposal, [36, 4])))).toContain("QUOTATION_CHANGED");
  const now = await open(token);
  // Reopening shows the new quantity with the vendor's last prices, so he need not type them
  // again.
  expect(now.proposal!.items).toMatchObject([{ quantity: 30, unitPrice: 37 }, { unitPrice: 4.1 }]);
  // B's date lies before A's next answer, so with it the buyer has seen B's prices but not A's
  // latest.
  const seenUntil = proposalOf(1).receivedDate;
  await answer(token, answerOf(now.proposal!, [36, 4]));
  // The buyer still sees the old prices of A; those of B are as he knows them.
  expect(await outcome(step("approve", { proposalId: proposalOf(0).id, seenUntil }))).toContain("PROPOSAL_MEANWHILE");
  await step("approve", { proposalId: proposalOf(1).id, seenUntil });
  await step("cancel", { reason: "Compramos na feira" });
  expect(await open(token)).toMatchObject({ closedText: "Esta cotação foi cancelada." });
  expect(await outcome(open("x"))).toContain("Este link não vale mais");
});

it("goods that two people have quoted are bought once, unless somebody wants both", async () => {
  // Copies the quotation without its id and number, so that it is stored as a second one for the
  // same goods.
  const { id, number: _, ...same } = quotation;
  const other = (await ask<{ quotation: QuotationJson }>("POST", "/quotations", { quotation: same })).quotation;
  const buy = (besideOthers?: boolean) =>
    outcome(ask("POST", `/quotations/${quotation.id}/generate-purchase-order`, { besideOthers }));
  await step("approve", { proposalId: proposalOf(0).id });
  await buy();
  // From here the helpers and `buy` act on the second quotation, as they read the variable when
  // called.
  quotation = other;
  await step("request", { vendorIds: vendors });
  // B offers no sugar, so only the coffee collides with A's order.
  await typed(1, [36.5, 0]);
  await step("approve", { proposalId: proposalOf(1).id });
  expect(await buy()).toMatch(/já foi pedido: 20 KG de Café \(pedido de compra \d+, Fornecedor A\)\./);
  expect(await buy(true)).not.toContain("já foi pedido");
  // One order for each quotation: the refused attempt has left none behind.
  expect(shop.records(PurchaseOrderSchema).count({ match: { quotationId: [id, other.id] } })).toBe(2);
});
