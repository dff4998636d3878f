/** The company's ads on outside channels, their stock there, and what is bought through them. */
import { setImmediate as breath } from "node:timers/promises";
import {
  ListingSchema,
  MarketplaceService,
  type ListingErrorJson,
  type ListingJson,
  type PullOrderErrorJson,
} from "#schema/marketplace/marketplace_pb.js";
import { IntegrationSchema, type IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { lineTotal, percentOf, toCents } from "../../../src/core/money/money.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { termsOf } from "../../../src/modules/orders/shared/limits.ts";
import { profileIdOf } from "../../../src/modules/integrations/shared/accountNames.ts";
import { isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import { hasVariations } from "../../../src/modules/products/shared/variations.ts";
import { instalmentsOf } from "../../../src/modules/titles/shared/instalments.ts";
import { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { oneByOne } from "../../core/imports.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { PORTION_MS } from "../../core/pieces.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { livesOn } from "../../core/uses.ts";
import { connectionsOf, workingConnection } from "../integrations/shared/connections.ts";
import { isFromMarketplace } from "../nfe/shared/presence.ts";
import { productLine } from "../orders/shared/lines.ts";
import { changeOrder, createOrder, orders } from "../orders/shared/orders.ts";
import { receivePayments } from "../orders/shared/receiving.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { missingGoods, stockOf } from "../stock/shared/sellable.ts";
import { attributesOf, categories, CHANNEL, market, salesOf, suggest, type MarketSale } from "./channel.ts";

const { method } = MarketplaceService;
const listings = (context: Context) => context.records(ListingSchema);
const MOST_LISTED = 5000;

/** Lists ads: all of the given products, or a page of the register. */
rule(method.list, ({ ids = [], produtoIds = [], channel, status, filter = {} }, context, generic) => {
  const match = {
    ...(produtoIds.length && { produtoId: produtoIds }),
    ...(channel && { channel }),
    ...(status && status !== "LISTING_STATUS_UNSPECIFIED" && { status }),
  };
  if (!produtoIds.length && !channel && !match.status) return generic({ filter, ids });
  return {
    listingList: listings(context).list({
      ...filter,
      ids: [...ids, ...(filter.ids ?? [])],
      match,
      ...(produtoIds.length && { limit: MOST_LISTED }),
    } as object),
  };
});

livesOn({
  of: ProdutoSchema,
  by: ListingSchema,
  at: "produtoId",
  words: ["o anúncio", "anúncios"],
  only: [{ fieldName: "status", value: "ACTIVE" }],
  remedy: "Deixe o produto inativo e sincronize o estoque do anúncio, que então sai do ar,",
});

/** Buyers choose no colour or size at the channel, so each has an ad of its own. */
const needsVariation = (product: ProdutoJson | undefined): string =>
  product && hasVariations(product)
    ? `${product.nome} tem variações. Escolha uma delas: cada uma tem o seu anúncio.`
    : "";
const parentOf = (context: Context, { variation }: ProdutoJson): ProdutoJson | undefined =>
  variation?.parentId ? context.records(ProdutoSchema).find(variation.parentId) : undefined;

/** The working connection for an account: the stored one, or a newer one for the same account. */
function reaching(context: Context, id = ""): IntegrationJson | undefined {
  const working = connectionsOf(context, CHANNEL).filter(isOperational);
  const own = working.find((one) => one.id === id);
  if (own) return own;
  const account = profileIdOf(
    context.store.get(IntegrationSchema.typeName, context.orgId, id)?.data as IntegrationJson | undefined,
  );
  return account ? working.find((one) => profileIdOf(one) === account) : workingConnection(context, CHANNEL);
}

function completed(context: Context, listing: ListingJson): ListingJson {
  const { produtoId = "", channel = CHANNEL } = listing;
  const product = context.records(ProdutoSchema).find(produtoId);
  if (!product) throw invalid("Escolha o produto do anúncio.", "produtoId");
  // One that was published for the whole family before can still be changed, but sells nothing more.
  const problem = listing.externalId ? "" : needsVariation(product);
  if (problem) throw invalid(problem, "produtoId");
  const connection = listing.integrationId
    ? connectionsOf(context, channel).find(({ id }) => id === listing.integrationId)
    : workingConnection(context, channel);
  return {
    ...listing,
    channel,
    produtoNome: product.nome,
    sku: listing.sku || product.codigoProduto,
    title: listing.title?.trim() || product.nome?.slice(0, 60),
    integrationId: connection?.id ?? listing.integrationId,
    integrationName: connection?.name ?? listing.integrationName,
  };
}

rule(method.create, ({ listing = {} }, context) => {
  // New ads have no data from the channel yet.
  const {
    externalId: _id,
    permalink: _link,
    lastError: _error,
    lastSyncAt: _time,
    publishedQuantity: _quantity,
    variationExternalIds: _variations,
    channelStatusDetail: _detail,
    ...own
  } = listing;
  return { listing: listings(context).create({ ...completed(context, own), status: "DRAFT" }) };
});
rule(method.update, (request, context, generic) => {
  const before = listings(context).get(request.id || request.listing?.id || "");
  return context.transaction(() => {
    const { listing } = generic(request);
    // The product of a published ad cannot change, since buyers pay for what the channel shows.
    if (before.externalId && listing!.produtoId !== before.produtoId)
      throw invalid(
        `O anúncio está no canal com "${before.produtoNome}". Para vender outro produto, faça um anúncio novo.`,
        "produtoId",
      );
    return { listing: listings(context).update(listing!.id!, completed(context, listing!), { version: false }) };
  });
});
rule(method.delete, ({ id = "", hard }, context) => {
  const { status, externalId } = listings(context).get(id);
  if (status === "ACTIVE")
    throw invalid(
      "O anúncio está no ar. Encerre-o no canal, ou deixe o produto inativo e sincronize o estoque, antes de excluí-lo aqui.",
    );
  // Keep the record of a published ad, whose sales may still have to be imported.
  listings(context).delete(id, hard && !externalId);
  return { id };
});

const pictureOf = ({ primaryMedia, media = [], fotos = [] }: ProdutoJson) =>
  primaryMedia?.url || media[0]?.url || fotos[0]?.url || "";

const MOST_DAYS = 60;
const SOURCE = "MERCADO LIVRE";

const DAY = 86_400_000;
const SINCE = "gateway.MarketSince";
const TAKEN = "gateway.MarketTaken";

/** Start of the period whose sales are imported: a week before the last import, or earlier if some failed. */
function openSince({ store, orgId }: Context): number {
  const known = Number(store.get(SINCE, orgId, CHANNEL)?.data.time);
  return known ? Math.min(known, Date.now() - 7 * DAY) : Date.now() - MOST_DAYS * DAY;
}

const openSales = (context: Context) => salesOf(context.store, context.orgId, openSince(context));

/** The company's ad, including deleted ones. */
function listingOf(context: Context, externalId: string): ListingJson | undefined {
  const query = { match: { externalId } };
  return listings(context).first(query) ?? (listings(context).hidden(query)[0]?.data as ListingJson | undefined);
}

/** Whether the sale was imported before, whatever became of its order. */
function isTaken(context: Context, { id }: MarketSale): boolean {
  if (context.store.get(TAKEN, context.orgId, id)) return true;
  const query = { match: { externalReference: id, origem: SOURCE } };
  const found = [
    ...orders(context).list(query),
    ...orders(context)
      .hidden(query)
      .map(({ data }) => data as PedidoJson),
  ];
  // Anybody can write the number of a sale into an order of his own.
  return found.some(isFromMarketplace);
}

/** Quantities sold at the channel but not imported yet, by product; they must not be offered again. */
function soldThere(context: Context): Map<string, number> {
  const sold = new Map<string, number>();
  for (const { adId, quantity } of openSales(context)
    .filter((sale) => !isTaken(context, sale))
    .flatMap(({ items }) => items)) {
    const productId = listingOf(context, adId)?.produtoId ?? "";
    sold.set(productId, (sold.get(productId) ?? 0) + quantity);
  }
  return sold;
}

/** Ads that offer the product now, or will after this update. */
const offering = (context: Context, produtoId: string, sent: ReadonlySet<string>): ListingJson[] =>
  listings(context)
    .list({ match: { produtoId, channel: CHANNEL } })
    .filter(({ id = "", status }) => status === "ACTIVE" || (status !== "CLOSED" && sent.has(id)))
    .sort((a, b) => (a.id! < b.id! ? -1 : 1));

/** The ad's share of the stock: ads of one product share it, so that nothing is offered twice. */
function shareOf(ads: readonly ListingJson[], id: string, pieces: number): number {
  const place = ads.findIndex((ad) => ad.id === id);
  return place < 0 ? pieces : Math.floor(pieces / ads.length) + (place < pieces % ads.length ? 1 : 0);
}

interface Sending {
  /** Ids of all ads that are sent in this update. */
  sent: ReadonlySet<string>;
  sold: Map<string, number>;
}

/** Why an ad's changes have not reached the channel, which still holds once only its stock was sent. */
const UNSENT = "gateway.MarketUnsent";

/** Marketplaces have prices of their own, but seldom one so many percent below the shop's. */
const CHEAP = 20;

/** A friend may be waiting for an ad that costs next to nothing for a minute. */
function tellCheap(context: Context, { title }: ListingJson, price: number, usual: number, pieces: number): void {
  if (toCents(price) >= toCents(usual) - percentOf(toCents(usual), CHEAP)) return;
  tellTakenBack(context, {
    what: `Anúncio "${title}" por ${formataDinheiro(price)} em vez de ${formataDinheiro(usual)}, ${countText(pieces, "peça", "peças")}`,
    amount: lineTotal(usual, pieces) - lineTotal(price, pieces),
    actionUrl: "/marketplace",
    isUsual: true,
  });
}

/** Sends an ad to the channel and stores the result; answers the fault, or nothing. */
async function send(context: Context, id: string, isStockOnly: boolean, { sent, sold }: Sending): Promise<string> {
  const listing = listings(context).find(id);
  if (!listing) return "O anúncio não existe mais.";
  const product = context.records(ProdutoSchema).find(listing.produtoId ?? "");
  const connection = reaching(context, listing.integrationId);
  const parent = product && parentOf(context, product);
  const usualPrice = product ? precoDeVenda(product, "avista", parent) : 0;
  const price = Number(listing.publishedPrice) || usualPrice;
  const pieces = Math.max(0, Math.floor(product ? stockOf(context, product) - (sold.get(product.id!) ?? 0) : 0));
  const quantity = shareOf(product ? offering(context, product.id!, sent) : [], id, pieces);
  const keep = (changes: ListingJson) =>
    context.transaction(
      () => void listings(context).update(id, { ...listings(context).get(id), ...changes }, { version: false }),
    );
  const fail = (lastError: string) => {
    keep({ lastError, ...(listing.externalId ? {} : { status: "ERROR" }) });
    return lastError;
  };
  const { store, orgId } = context;
  const failThere = (reason: string) => {
    if (!isStockOnly) store.put(UNSENT, orgId, { id, data: { reason: `Mudanças não publicadas. ${reason}` } });
    return fail(reason);
  };
  // A closed ad is not reopened by a new stock or price.
  if (listing.status === "CLOSED") return fail("O anúncio está encerrado. Copie-o para anunciar de novo.");
  if (listing.channel !== CHANNEL) return fail("Por enquanto, apenas o Mercado Livre está disponível.");
  if (!connection) return fail("A conta do canal está desconectada. Conecte-a em Integrações.");
  if (isStockOnly && !listing.externalId) return fail("O anúncio ainda não foi publicado.");
  const gone = !product
    ? "O produto não está mais no cadastro."
    : product.situacao === "INATIVO"
      ? "O produto está inativo."
      : needsVariation(product);
  // An ad for a deleted or inactive product is not published.
  if (gone && !listing.externalId) return fail(gone);
  if (pieces && !quantity && !listing.externalId)
    return fail("As últimas peças deste produto já estão em outro anúncio.");
  try {
    const { title = "", categoryId = "", attributes = {} } = listing;
    const { answer, refused } = await market.ask(context, id, {
      listingId: id,
      externalId: listing.externalId,
      integrationId: connection.id!,
      title,
      price,
      quantity: gone ? 0 : quantity,
      picture: pictureOf(product ?? {}) || pictureOf(parent ?? {}),
      categoryId,
      attributes,
      isStockOnly: isStockOnly || Boolean(gone),
    });
    if (refused) return failThere(refused.text);
    if (!isStockOnly && !gone) {
      store.remove(UNSENT, orgId, id);
      tellCheap(context, listing, price, usualPrice, quantity);
    }
    const published = Number(answer.quantity ?? 0);
    const status = published > 0 ? ("ACTIVE" as const) : ("PAUSED" as const);
    keep({
      status,
      externalId: answer.id,
      permalink: `/mercado#${answer.id}`,
      integrationId: connection.id,
      integrationName: connection.name,
      publishedPrice: isStockOnly || gone ? listing.publishedPrice : price,
      publishedQuantity: published,
      lastSyncAt: new Date().toISOString(),
      lastError: String(store.get(UNSENT, orgId, id)?.data.reason ?? ""),
      channelStatusDetail: status === "ACTIVE" ? "No ar" : gone ? `Pausado. ${gone}` : "Pausado: sem estoque",
    });
    return isStockOnly || !gone ? "" : `${gone} O anúncio ficou pausado.`;
  } catch (error) {
    if (error instanceof NoAnswer)
      return failThere("O canal não respondeu. Tente de novo: o anúncio não será duplicado.");
    throw error;
  }
}

async function sendAll(
  context: Context,
  ids: string[],
  isStockOnly: boolean,
): Promise<{ done: number; errors: ListingErrorJson[] }> {
  const errors: ListingErrorJson[] = [];
  let sold = soldThere(context);
  let end = performance.now() + PORTION_MS;
  const sent = new Set(ids);
  const sendNext = async (id: string, onlyStock: boolean, others: ReadonlySet<string>) => {
    if (performance.now() > end) {
      // Let other calls run between the ads.
      await breath();
      sold = soldThere(context);
      end = performance.now() + PORTION_MS;
    }
    return send(context, id, onlyStock, { sent: others, sold });
  };
  for (const id of sent) {
    const message = await sendNext(id, isStockOnly, sent);
    if (message) errors.push({ listingId: id, produtoNome: listings(context).find(id)?.produtoNome ?? "", message });
  }
  // Update the other ads of the same products too, whose share of the stock has changed.
  const productOf = (id = "") => listings(context).find(id)?.produtoId ?? "";
  const failed = new Set(errors.map(({ listingId }) => productOf(listingId)));
  for (const produtoId of new Set([...sent].map(productOf)))
    for (const { id = "" } of produtoId ? offering(context, produtoId, new Set()) : [])
      if (!sent.has(id) || failed.has(produtoId)) await sendNext(id, true, new Set());
  return { done: sent.size - errors.length, errors };
}

rule(method.publish, async ({ ids = [] }, context) => {
  const { done, errors } = await sendAll(context, ids, false);
  return { published: done, failed: errors.length, errors };
});
rule(method.syncStock, async ({ ids = [] }, context) => {
  const { done, errors } = await sendAll(context, ids, true);
  return { synced: done, failed: errors.length, errors };
});

// --- What is bought there

function buyerOf(context: Context, { buyer }: MarketSale) {
  const people = context.records(PersonSchema);
  return (
    people.first({ match: { cpfCnpj: buyer.cpfCnpj } }) ??
    people.create({ name: buyer.name, cpfCnpj: buyer.cpfCnpj, tags: [{ value: "customer" }] })
  );
}

const METHOD = "gateway.MarketMethod";
/** After how many days the channel usually pays out; companies enter their own terms and its fee in the payment method. */
const PAYS_AFTER = 14;

/** The payment method for sales of the channel, which may have been renamed. Until it pays out, the channel owes them. */
function channelMethod(context: Context): PaymentMethodJson {
  const { store, orgId } = context;
  const methods = context.records(PaymentMethodSchema);
  const known = methods.find(String(store.get(METHOD, orgId, CHANNEL)?.data.id ?? ""));
  if (known) return known;
  const nome = "Mercado Livre";
  const method =
    methods.first({ match: { nome } }) ??
    methods.create({
      nome,
      tipoPagamento: "CARTEIRA DIGITAL",
      disponivelVenda: true,
      lancarContasReceber: true,
      parcelas: [{ id: "1", numeroParcela: 1, dias: PAYS_AFTER }],
    });
  store.put(METHOD, orgId, { id: CHANNEL, data: { id: method.id! } });
  return method;
}

const incomplete = defineEvent({
  key: "vendas.marketplace.pendencia",
  name: "Venda do marketplace com pendência",
  description: "Foi vendido algo que não há em estoque, ou de que falta escolher a variação",
  group: "vendas",
  permission: "vendas.pedido.consulta",
  hasGroups: true,
});

/** What was sold elsewhere is paid, so somebody has to tell the buyer or find the goods. */
function tellIncomplete(context: Context, order: PedidoJson, unnamed: readonly string[]): void {
  const missing = missingGoods(context, order);
  if (!missing.length && !unnamed.length) return;
  const body = [
    missing.length && `Sem estoque: ${missing.join(", ")}`,
    unnamed.length && `Escolha a variação, e ajuste o estoque dela: ${unnamed.join(", ")}`,
  ];
  notify(context, {
    event: incomplete,
    title: `${documentLabel(order)} chegou pelo Mercado Livre`,
    body: body.filter(Boolean).join(" · "),
    actionUrl: documentPath(order),
    priority: "PRIORITY_HIGH",
  });
}

/** Imports a sale as a paid order with the channel's prices, and takes its goods from stock. */
function takeIn(context: Context, sale: MarketSale): void {
  const unnamed: string[] = [];
  const lines = sale.items.map((item) => {
    const listing = listingOf(context, item.adId);
    if (!listing?.produtoId)
      throw invalid(`O anúncio ${item.adId} ("${item.title}") não está ligado a nenhum produto.`);
    const { quantity: quantidade, price: valorUnitario, title: nome } = item;
    const product = context.records(ProdutoSchema).find(listing.produtoId);
    const isWhole = Boolean(needsVariation(product));
    if (isWhole) unnamed.push(nome);
    // A deleted product was sold all the same, but has no stock; nor has one whose colour nobody knows.
    if (!product || isWhole) return { nome, quantidade, valorUnitario };
    const parentId = product.variation?.parentId;
    const goods = parentId ? { produtoId: parentId, variationProductId: product.id } : { produtoId: product.id };
    return { ...goods, quantidade, valorUnitario };
  });
  const base = {
    tipo: "ped",
    // The buyer's data come from the channel, not from a customer account.
    pessoa: { ...customerOf(buyerOf(context, sale)), digitado: true },
    externalReference: sale.id,
    origem: SOURCE,
    createdAt: sale.at,
  };
  const produtos = lines.map((line) => ({
    ...productLine(context, base, { ...line, id: newId() }, "produtoId" in line ? undefined : {}),
    valorUnitario: line.valorUnitario,
    precoManual: true,
  }));
  // No approval is needed for the discount, since the buyer has paid this price.
  const liberacao = { ...termsOf({ ...base, produtos }), userName: "Mercado Livre" };
  const order = createOrder(context, { ...base, produtos, liberacao });
  const method = channelMethod(context);
  // The channel counts its days from the sale, whenever that is brought in.
  const [{ vencimento }] = instalmentsOf(toCents(order.valorTotal), 1, dayOf(sale.at), method);
  const stored = changeOrder(
    context,
    order.id!,
    (open) =>
      receivePayments(context, open, [
        { formaPagamentoId: method.id, valorPago: Number(open.valorTotal), parcelas: [{ vencimento }] },
      ]),
    { right: null },
  );
  tellIncomplete(context, stored, unnamed);
  context.store.put(TAKEN, context.orgId, { id: sale.id, data: { orderId: order.id! } });
}

rule(method.pullOrders, ({ channel = CHANNEL, daysBack = 0 }, context) =>
  // Mutex, so that parallel imports take each order once.
  oneByOne(context, "marketplace orders", async () => {
    await Promise.resolve();
    if (channel && channel !== CHANNEL)
      throw invalid("Por enquanto, apenas o Mercado Livre está disponível.", "channel");
    if (!workingConnection(context, CHANNEL)) throw invalid("Nenhuma conta do Mercado Livre está conectada.");
    const begun = Date.now();
    const since = daysBack ? begun - Math.min(MOST_DAYS, daysBack) * DAY : openSince(context);
    // Sales that failed are tried again, as long as the channel still lists them.
    let next = begun;
    // Whoever fetches the sales has neither sold them nor their money in his till.
    const company = new Context(context.store, { orgId: context.orgId });
    const errors: PullOrderErrorJson[] = [];
    const counts = { imported: 0, skipped: 0 };
    for (const sale of salesOf(context.store, context.orgId, since)) {
      if (isTaken(context, sale)) {
        counts.skipped++;
        continue;
      }
      try {
        if (!reaching(context, sale.integrationId))
          throw invalid(`A conta em que a venda ${sale.id} foi feita está desconectada. Conecte-a em Integrações.`);
        company.transaction(() => takeIn(company, sale));
        counts.imported++;
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        errors.push({ channel: CHANNEL, externalOrderId: sale.id, message: error.message });
        next = Math.min(next, Math.max(Date.parse(sale.at), begun - MOST_DAYS * DAY));
      }
    }
    if (since <= openSince(context)) context.store.put(SINCE, context.orgId, { id: CHANNEL, data: { time: next } });
    return { ...counts, failed: errors.length, errors };
  }),
);

// --- What the channel asks of an ad

rule(method.suggestCategory, ({ query = "" }) => {
  const found = suggest(query);
  return {
    categoryId: found[0]?.id,
    categoryName: found[0]?.name,
    options: found.map(({ id, name, path }) => ({ id, name, path })),
  };
});
rule(method.listCategoryAttributes, ({ categoryId = "" }) => ({ attributes: attributesOf(categoryId) }));
rule(method.browseCategories, ({ parentId = "" }) => {
  const parent = categories.find(({ id }) => id === parentId);
  const node = ({ id, name }: (typeof categories)[number]) => ({
    id,
    name,
    leaf: id !== "MLB1403",
    listingAllowed: id !== "MLB1403",
  });
  return {
    path: parent ? [node(parent)] : [],
    children: (parent
      ? categories.filter(({ path }) => path.startsWith(`${parent.path} >`))
      : categories.filter(
          ({ path }) =>
            !path.includes(">") || path.startsWith("Casa") || path.startsWith("Cal") || path.startsWith("Mais"),
        )
    ).map(node),
  };
});
rule(method.createTestUser, () => {
  throw invalid("Neste servidor de demonstração os compradores já existem: eles compram em /mercado.");
});
rule(method.listChannels, (_request, context) => ({
  channels: [
    {
      id: CHANNEL,
      name: "Mercado Livre",
      connections: connectionsOf(context, CHANNEL).map(({ id, name }) => ({ id, name })),
      presentation: {
        categoryLabel: "Categoria do Mercado Livre",
        categoryHint: "No formato MLB1234",
        externalIdHint: "O código do anúncio, como MLB1234567890",
        packageHint: "Medidas da embalagem, para o frete",
        listingTypeHint: "O Premium oferece parcelamento sem juros",
        listingTypes: [
          { id: "gold_special", name: "Clássico" },
          { id: "gold_pro", name: "Premium" },
        ],
      },
    },
  ],
}));
rule(method.report, async ({ reportType, listRequest = {} }, context) => ({
  response: JSON.stringify(
    await reportAnswer(context, { modulo: "marketplace_relatorios", name: reportType, filter: listRequest.filter }),
  ),
}));
