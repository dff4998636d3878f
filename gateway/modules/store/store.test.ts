/*
 * Runs a buyer's whole way through a store, from the cart over coupon, freight and payment to the
 * order, and sets the staff's own requests beside it. The company, its products, payment methods
 * and store are made once before the first test and shared by them all, so stock, orders and mails
 * pile up from test to test. A test that changes a price or a setting therefore puts it back, and
 * one that needs scarce goods makes a product of its own. The small helpers send requests as the
 * visitor or as the staff, while counterparts for bank and card gateway are switched to be slow,
 * silent or well. Amounts are compared to the cent, so a changed price or rate in the setup alters
 * many expected sums.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import type { CheckoutDataJson, CheckoutPaymentResponseJson } from "#schema/ecommerce/checkout_pb.js";
import type { CatalogInsightsResponseJson, SummaryResponseJson } from "#schema/ecommerce/dashboard_pb.js";
import { EcommerceSchema, type EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type {
  CartJson,
  CouponResponseJson,
  FavoritesResponseJson,
  ProductsResponseJson,
  ShippingResponseJson,
  JoinCartResponseJson,
  SplitCartResponseJson,
  StoreItemJson,
} from "#schema/ecommerce/store_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { FavoriteSchema } from "#schema/favorite/favorite_pb.js";
import { SegmentSchema } from "#schema/marketing/segment/segment_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { DevolucaoSchema, type DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PortalUserSchema } from "#schema/portal/users_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ReviewSchema, type ReviewJson } from "#schema/review/review_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { forgetPace } from "../../core/access/attempts.ts";
import { makeLink } from "../../core/access/links.ts";
import { memberOf } from "../../core/access/companies.ts";
import { openCustomerSession, readCustomerSession } from "../../core/access/customers.ts";
import { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { inboxOf } from "../../core/notifications.ts";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { mailsTo } from "../../core/outbox.ts";
import { startClock } from "../../core/starting.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { provenAddress } from "../people/shared/contacts.ts";
import { audienceOf } from "../marketing/audience.ts";
import { readerOf, setSubscription } from "../privacy/shared/subscriptions.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { newStore } from "../../../src/modules/store/shared/model.ts";

let shop: TestCompanies;
let ana: Context;
/**
 * The helpers read this variable at each request and not once, so one test can put another visitor
 * in its place for a while.
 */
let visitor: Context;
/**
 * The record as it was when created. Later changes to the store do not reach this object, and the
 * tests use it for its id and its first checkout settings.
 */
let store: EcommerceJson;
/**
 * The browser that the carts belong to. Asking with another device id is how the tests play a
 * stranger who has the address of a cart.
 */
const DEVICE = "dev_1_aaaaaaaa";
/**
 * The CPF and the postal code are typed with punctuation, as buyers do. What is stored is digits
 * alone, which several expectations below rest on. The `end…` fields are her own address, used for
 * the delivery when it is the same.
 */
const rita = {
  nome: "Rita Prado",
  cpfCnpj: "529.982.247-25",
  email: "rita@exemplo.com",
  telefone: "31999990000",
  endCep: "30130-000",
  endEndereco: "Rua A",
  endNumero: "10",
  endBairro: "Centro",
  endCidade: "Belo Horizonte",
  endUf: "MG",
};

const call = <Answer>(path: string, body: object = {}, verb = "POST") =>
  shop.call<Answer>(visitor, verb, `/public/loja/emporio${path}`, body);
/**
 * The body is spread after the device id, so a test can pass another `deviceId` and speak as a
 * different browser. The id may be that of a cart or of an order.
 */
const pay = <Answer = CheckoutPaymentResponseJson>(id: string, path: string, body: object = {}, verb = "POST") =>
  shop.call<Answer>(visitor, verb, `/public/checkout/loja/${id}${path}`, { deviceId: DEVICE, ...body });
/**
 * Reading the checkout is more than a look: it also asks what became of an open card charge and so
 * can turn a cart into an order. Tests call it for that effect too.
 */
const look = (id: string, deviceId = DEVICE) => pay<CheckoutDataJson>(id, "", { deviceId }, "GET");
const staff = <Answer>(verb: string, path: string, body: object = {}) => shop.call<Answer>(ana, verb, path, body);
/**
 * The order as the staff see it, with the payments and the person unmasked, which the buyer's page
 * may hold back.
 */
const order = async (id: string) => (await staff<{ pedido: PedidoJson }>("GET", `/pedidos/${id}`)).pedido;
/**
 * Without a `cartId` a new cart is made, and its answer carries the id for the next call. The
 * extra fields come last, so a service can replace the item type.
 */
const add = async (itemId: string, more: object = {}, cartId?: string) =>
  (
    await call<{ cart: CartJson }>("/cart/add", {
      cartId,
      itemId,
      itemType: "product",
      quantity: 1,
      deviceId: DEVICE,
      ...more,
    })
  ).cart;

/**
 * The id is set by the test, so a product can be named directly instead of being looked up. The
 * extra fields replace whole parts: `ecommerce: {}` takes the product offline, because the default
 * `availableOnline` goes with it.
 */
const product = (id: string, nome: string, valorUnitario: number, stock: number, more: ProdutoJson = {}) => {
  ana.records(ProdutoSchema).create(
    {
      nome,
      un: "UN",
      valorUnitario,
      situacao: "ATIVO",
      codigoProduto: id,
      ecommerce: { availableOnline: true },
      ...more,
    },
    id,
  );
  // With a stock of 0 no movement is made at all, which leaves room for a test to bring the goods
  // in itself, for example by batch.
  if (stock)
    moveStock(ana, { origem: "AJUSTE", origemId: `inicio ${id}` }, [{ lineId: "1", produtoId: id, quantidade: stock }]);
};

// Builds what the sums below are made of: honey at 27.50 with an offer of 24.90, wine at 58,
// cachaça at 45, a single bottle at 62 and one product that is not online.
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Empório" }]);
  ana = shop.as("loja.admin");
  visitor = new Context(shop.store, { ip: "10.0.0.1" });
  product("mel", "Mel", 27.5, 50, { ecommerce: { availableOnline: true, promotionalPrice: 24.9 } });
  product("vinho", "Vinho", 58, 40);
  product("cachaca", "Cachaça", 45, 20);
  product("ultima", "Licor", 62, 1);
  product("oculto", "Amostra", 5, 9, { ecommerce: {} });
  const attributes = (Tamanho: string) => ({ attributes: { Tamanho }, active: true });
  // The apron goes through the staff's request and not straight into the records, because it is
  // the answer that carries the ids of its two sizes. The tests need these to ask for one size.
  const { produto } = await staff<{ produto: ProdutoJson }>("POST", "/produtos", {
    produto: {
      nome: "Avental",
      un: "UN",
      valorUnitario: 45,
      situacao: "ATIVO",
      ecommerce: { availableOnline: true },
      variation: { templateId: "t" },
      variations: { "Tamanho=M": attributes("M"), "Tamanho=G": attributes("G") },
    },
  });
  apron = produto;
  // The stock belongs to the size and not to the apron: five of M and five of G. The line names
  // both the parent and the variant.
  for (const { id } of Object.values(produto.variations!))
    moveStock(ana, { origem: "AJUSTE", origemId: `inicio ${id}` }, [
      { lineId: "1", produtoId: produto.id!, variationProductId: id, quantidade: 5 },
    ]);
  // Pix takes 5 % off, the boleto nothing, and the card allows up to three instalments. The
  // expected sums and the list of ways to pay follow from these.
  const methods = ana.records(PaymentMethodSchema);
  methods.create(
    {
      nome: "Pix",
      tipoPagamento: "PIX",
      descontoPercentual: 5,
      disponivelCheckout: true,
      integration: { gatewayPix: { chavePix: "12345678000195" } },
    },
    "pix",
  );
  methods.create({ nome: "Boleto", tipoPagamento: "BOLETO", disponivelCheckout: true }, "boleto");
  methods.create(
    {
      nome: "Cartão",
      tipoPagamento: "CARTAO CREDITO",
      disponivelCheckout: true,
      parcelas: [1, 2, 3].map((numeroParcela) => ({ numeroParcela, dias: 30 })),
      integration: { gateway: "MERCADOPAGO", publicKey: "chave" },
    },
    "card",
  );
  // Ten per cent off the whole cart, and it adds up with other discounts. That is why the honey's
  // offer and the coupon both count in the first test.
  ana.records(DescontoSchema).create({
    nome: "Dez",
    tipo: "TIPO_DESCONTO_CUPOM",
    descontoPercentual: 10,
    todosOsItens: true,
    cumulativo: true,
    coupon: { code: "DEZ" },
  });
  // One zone reaches from 30000000 to 31999999 for a fee of 12, and the buyer's code 30130000 lies
  // in it. Pickup is open as well, so tests that are not about freight choose that.
  const record = {
    ...newStore(),
    storeSlug: "emporio",
    storeInfo: { storeName: "Empório" },
    paymentMode: "PAYMENT_MODE_BOTH",
    delivery: {
      deliveryType: "DELIVERY_TYPE_BOTH",
      zones: [{ id: "bh", name: "BH", cepFrom: "30000000", cepTo: "31999999", fee: 12, days: 1 }],
    },
  };
  store = (await staff<{ ecommerce: EcommerceJson }>("POST", "/ecommerce", { ecommerce: record })).ecommerce;
});
afterAll(() => shop.close());
// All buyers of these tests come from one address.
beforeEach(() => forgetPace("carts loja 10.0.0.1"));
/**
 * Declared below the hook that fills it, which works because the hook runs after the whole module
 * has been read.
 */
let apron: ProdutoJson;

const shipping = (cart: CartJson) =>
  call<ShippingResponseJson>("/shipping/calculate", { cartId: cart.id, cep: "30130-000" });
/**
 * Takes the first way of shipping that the store offers for her postal code. It asks anew for each
 * cart, as the option has to be one that was worked out for it.
 */
const withDelivery = async (cart: CartJson) => ({
  pessoa: rita,
  delivery: { type: "delivery", sameAsBilling: true, shipping: (await shipping(cart)).options![0] },
});
const pickup = { pessoa: rita, delivery: { type: "pickup" } };

it("sells two honeys on offer and a wine with coupon, freight and Pix, to the cent", async () => {
  // Two honeys at the offer make 49.80, and with the wine at 58 that is 107.80.
  let cart = await add("mel", { quantity: 2 });
  cart = await add("vinho", {}, cart.id);
  expect(cart.valorTotal).toBe(107.8);
  // The code is typed in small letters and still finds the coupon. Ten per cent off 107.80 leaves
  // 97.02, while the original prices add up to 2 × 27.50 + 58 = 113.
  const coupon = await call<CouponResponseJson>("/coupon/validate", { cartId: cart.id, code: "dez" });
  // Without offer and coupon 113.00: 15.98 are saved.
  expect([
    coupon.valid,
    coupon.cart!.valorTotal,
    coupon.cart!.produtos!.reduce((sum, line) => sum + Number(line.valorUnitarioOriginal) * Number(line.quantidade), 0),
  ]).toEqual([true, 97.02, 113]);
  // The freight of 12 comes on top after the coupon: 97.02 + 12 = 109.02. The Pix discount then
  // covers the freight too, as 109.02 × 0.95 = 103.569, rounded to 103.57. Without the freight in
  // it, it would be 104.17.
  const data = await pay<CheckoutDataJson>(cart.id!, "/progress", { step: 1, ...(await withDelivery(cart)) });
  expect([
    data.pedido!.valorFrete,
    data.pedido!.valorTotal,
    data.paymentMethods!.find(({ tipoPagamento }) => tipoPagamento === "PIX")!.value,
  ]).toEqual([12, 109.02, 103.57]);
  const request = { formaPagamentoId: "pix", expectedValue: 103.57 };
  expect(await outcome(pay(cart.id!, "/pix", { ...request, expectedValue: 100 }))).toMatch("VALOR_MUDOU");
  // The till has a method of its own, which the page does not show.
  ana
    .records(PaymentMethodSchema)
    .create(
      { ...ana.records(PaymentMethodSchema).get("pix"), descontoPercentual: 40, disponivelCheckout: false },
      "balcao",
    );
  // The expected value is left out, so that it is the method itself that is refused and not a sum
  // that differs.
  const atTill = { ...request, formaPagamentoId: "balcao", expectedValue: undefined };
  expect(await outcome(pay(cart.id!, "/pix", atTill))).toMatch("não está disponível aqui");
  // Asking twice for the same code has to give the same transaction, otherwise a double click
  // would leave the buyer with two codes to pay.
  const first = await pay(cart.id!, "/pix", request);
  expect((await pay(cart.id!, "/pix", request)).transactionId).toBe(first.transactionId);
  await shop.call(visitor, "POST", "/public/banco-pix", { id: first.transactionId, action: "pay" });
  const done = await look(cart.id!);
  expect(done.pedido).toMatchObject({ tipo: "ped", situacao: "FECHADO", valorTotalPago: 103.57 });
  expect(await order(done.pedido!.id!)).toMatchObject({
    cupomCodigo: "DEZ",
    valorFrete: 12,
    pessoa: { nome: "Rita Prado" },
    delivery: { deliveryZoneName: "BH", address: { zipCode: "30130000" } },
  });
  // A cart that became an order reads as closed and empty, so an old browser tab does not show the
  // goods as if they were still to be bought.
  expect((await call<{ cart: CartJson }>("/cart", { cartId: cart.id }, "GET")).cart).toMatchObject({
    situacao: "FECHADO",
    produtos: [],
  });
});

it("delivers to the address that the buyer typed, which is all that her note has", async () => {
  // The city's code on the order comes from this record, so it must be there before the order is
  // made.
  shop.store.put(CidadeSchema.typeName, "", {
    id: "bh",
    data: { nome: "Belo Horizonte", uf: "MG", codigoIbge: "3106200" },
  });
  const cart = await add("vinho");
  const { nome, email, telefone } = rita;
  // The person comes without an address, and the state is written out in full. The address of the
  // delivery has to fill the gap on the person, with "Minas Gerais" turned into "MG".
  await pay(cart.id!, "/progress", {
    pessoa: { nome, email, telefone, cpfCnpj: "111.444.777-35" },
    delivery: {
      type: "delivery",
      address: {
        cep: "30130000",
        endereco: "Rua B",
        numero: "7",
        bairro: "Centro",
        cidade: "Belo Horizonte",
        uf: "Minas Gerais",
      },
      shipping: (await shipping(cart)).options![0],
    },
  });
  const { order: made } = await staff<{ order: PedidoJson }>("POST", "/cart/convert-to-order", { cartId: cart.id });
  const { pessoa, delivery } = await order(made.id!);
  expect(pessoa).toMatchObject({ endEndereco: "Rua B", endNumero: "7", endUf: "MG", endCidadeCodigo: "3106200" });
  expect([delivery!.address!.address, delivery!.deliveryInstructions ?? ""]).toEqual(["Rua B", ""]);
});

it("keeps two sizes of one apron apart, whatever is asked for by line or product", async () => {
  // The values keep the order in which the sizes were sent, so the first id is M and the second G.
  const [m, g] = Object.values(apron.variations!).map(({ id }) => id!);
  expect(await outcome(add(apron.id!))).toMatch("Escolha uma opção");
  let cart = await add(apron.id!, { variationProductId: m });
  cart = await add(apron.id!, { variationProductId: g }, cart.id);
  expect([cart.produtos!.length, cart.valorTotal]).toEqual([2, 90]);
  // The line's own id is sent where a product id could stand too. If the parent's id decided, both
  // sizes would go, so the G that is left shows that the line was matched.
  const { cart: rest } = await call<{ cart: CartJson }>("/cart/remove", {
    cartId: cart.id,
    itemId: cart.produtos![0].id,
    itemType: "product",
    removeAll: true,
  });
  expect(rest.produtos).toMatchObject([{ variationProductId: g, size: "G" }]);
  expect(
    await outcome(call("/cart/update-quantity", { cartId: cart.id, itemId: rest.produtos![0].id, quantity: -3 })),
  ).toMatch("maior que zero");
  expect(
    await outcome(call("/cart/update-quantity", { cartId: cart.id, itemId: rest.produtos![0].id, quantity: 6 })),
  ).toMatch("restam 5");
  expect(
    await outcome(call("/cart/update-quantity", { cartId: cart.id, itemId: rest.produtos![0].id, quantity: 0.5 })),
  ).toMatch("vendido inteiro");
  // Nor is a part of a service sold for a part of its price.
  const service = { nome: "Montagem", situacao: "ATIVO", valorUnitario: 600, ecommerce: { availableOnline: true } };
  const { id: itemId = "" } = ana.records(ServicoSchema).create(service);
  // The service goes into a cart of its own here, so its quantity is tested apart from the aprons.
  const wanted = { cartId: (await add(itemId, { itemType: "service" })).id, itemId, itemType: "service" };
  expect(await outcome(call("/cart/update-quantity", { ...wanted, quantity: 0.01 }))).toMatch("vendido inteiro");
  // One is a present, and not as many as he likes.
  const itens = [{ id: "1", tipoItem: "TIPO_ITEM_SERVICO", itemId, descontoPercentual: 100 }] as const;
  const offer = { nome: "Montagem grátis", valorVendaMaiorQue: 40, itens: [...itens] };
  const { id = "" } = ana.records(DescontoSchema).create(offer);
  // The cart holds one apron at 45, which lifts it over the 40 that the offer asks for. Two
  // services at 600 less one given away make 600, and with the apron 645. Were both free, it would
  // be 45.
  expect((await add(itemId, { itemType: "service", quantity: 2 }, cart.id)).valorTotal).toBe(645);
  // The offer would otherwise apply to later carts over 40 that hold this service.
  ana.records(DescontoSchema).remove(id);
});

it("tells the second buyer of the last piece before he is charged", async () => {
  // Putting an item in a cart does not keep it, so both carts can hold the one bottle. The payment
  // decides who gets it.
  const [a, b] = [await add("ultima"), await add("ultima")];
  const { transactionId } = await pay(a.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  await shop.call(visitor, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  expect((await look(b.id!)).obstacle).toMatch("Licor: esgotado");
  expect(await outcome(pay(b.id!, "/pix", { ...pickup, formaPagamentoId: "pix" }))).toMatch("CARRINHO_INCOMPLETO");
});

it("promises the last piece to one code at a time, and frees it when that ends unpaid", async () => {
  product("unico", "Geleia única", 40, 1);
  const [a, b] = [await add("unico"), await add("unico")];
  const code = (id: string) => pay(id, "/pix", { ...pickup, formaPagamentoId: "pix" });
  const { transactionId = "" } = await code(a.id!);
  expect(await outcome(code(b.id!))).toMatch("outra pessoa está pagando a última unidade");
  // An end in the year 1970 makes the code count as run out at once, without waiting and without
  // moving the clock.
  const charges = ana.records(TransactionSchema);
  charges.update(transactionId, { ...charges.get(transactionId), expiration: new Date(0).toISOString() });
  expect((await code(b.id!)).status).toBe("pix");
  // Taken out of sale so that the later test of the product list finds just the goods of the
  // setup. Other tests that make products do the same.
  ana.records(ProdutoSchema).update("unico", { ...ana.records(ProdutoSchema).get("unico"), situacao: "INATIVO" });
});

it("codes that keep the same pieces again and again, and are never paid, leave them to those who pay", async () => {
  product("cobicado", "Geleia cobiçada", 40, 3);
  const charges = ana.records(TransactionSchema);
  // Makes a fresh cart and asks for a code, as a new guest would. Nothing is paid, so what counts
  // is how long the pieces stay kept.
  const take = async (quantity: number) => {
    const { id = "" } = await add("cobicado", { quantity });
    return pay(id, "/pix", { ...pickup, formaPagamentoId: "pix" });
  };
  const answers: string[] = [];
  for (let round = 0; round < 3; round++) {
    const { transactionId = "" } = await take(3);
    answers.push(await outcome(take(1)));
    // Ended by a millisecond and not decades ago, so that it still counts among the recent codes
    // that went unpaid.
    charges.update(transactionId, {
      ...charges.get(transactionId),
      expiration: new Date(Date.now() - 1).toISOString(),
    });
  }
  // In the first round the code for three pieces keeps them from the second buyer. After that the
  // unpaid codes have used up their credit: a new code for three no longer stands in the way of
  // one piece.
  expect(answers).toEqual([expect.stringContaining("outra pessoa está pagando"), "done", "done"]);
  // Where others buy as well, some always forget to pay: the next guest's code keeps his pieces all the same.
  product("querido", "Geleia querida", 40, 9);
  // Nine pieces and one paid buyer, so eight are left. The three forgotten codes that follow would
  // end the keeping for a product that nobody had paid for.
  const chosen = async (quantity: number) => (await add("querido", { quantity })).id!;
  const code = (cartId: string) => pay(cartId, "/pix", { ...pickup, formaPagamentoId: "pix" });
  const { transactionId: paid } = await code(await chosen(1));
  await shop.call(visitor, "POST", "/public/banco-pix", { id: paid, action: "pay" });
  for (let forgotten = 0; forgotten < 3; forgotten++) {
    const { transactionId = "" } = await code(await chosen(1));
    const expiration = new Date(Date.now() - 1).toISOString();
    charges.update(transactionId, { ...charges.get(transactionId), expiration });
  }
  // This cart must be filled while eight pieces are still free. The code after it keeps one of
  // them, so paying for eight fails with seven left.
  const last = await chosen(8);
  await code(await chosen(1));
  expect(await outcome(code(last))).toMatch("só restam 7");
  ana.records(ProdutoSchema).update("querido", { ...ana.records(ProdutoSchema).get("querido"), situacao: "INATIVO" });
  // Nor do they keep any where hundreds of other codes hide them.
  product("escondido", "Geleia escondida", 40, 3);
  const { id = "" } = await add("escondido", { quantity: 3 });
  await pay(id, "/pix", { ...pickup, formaPagamentoId: "pix" });
  const ended = { paymentType: "PIX", status: "TRANSACTION_STATUS_EXPIRED" } as const;
  const expiration = new Date(Date.now() - 1).toISOString();
  // The ended charges are many and newer than the guest's code. The test asks that the new buyer
  // gets through although that code lies buried under 300 others.
  const others = Array.from({ length: 300 }, () => charges.create({ ...ended, expiration }).id!);
  const { id: next = "" } = await add("escondido");
  expect(await outcome(pay(next, "/pix", { ...pickup, formaPagamentoId: "pix" }))).toBe("done");
  for (const one of others) charges.remove(one);
  ana
    .records(ProdutoSchema)
    .update("escondido", { ...ana.records(ProdutoSchema).get("escondido"), situacao: "INATIVO" });
  ana.records(ProdutoSchema).update("cobicado", { ...ana.records(ProdutoSchema).get("cobicado"), situacao: "INATIVO" });
});

it("a guest's boleto keeps a few pieces for him, and leaves the others to those who pay", async () => {
  product("farto", "Geleia farta", 40, 50);
  product("outro", "Geleia do lado", 40, 3);
  const [a, b] = [await add("farto"), await add("farto")];
  await add("outro", { quantity: 3 }, a.id);
  // The quantity is raised on the existing line, so this one cart asks for the whole stock of 50
  // next to all three of the other product.
  await call("/cart/update-quantity", { cartId: a.id, itemId: a.produtos![0]!.id, quantity: 50 });
  await pay(a.id!, "/boleto", { ...pickup, formaPagamentoId: "boleto" });
  // Who has registered, and bought nothing yet, is no better known.
  const { pessoa, ...cart } = ana.records(PedidoSchema).get(a.id!);
  // Marks the person as registered without any purchase behind it. The expected numbers stay those
  // of a guest.
  ana.records(PedidoSchema).update(a.id!, { ...cart, pessoa: { ...pessoa, id: "novo", identificado: true } });
  // Changes the quantity and then reads the page, so a refusal shows either as a failed request or
  // as an obstacle on the checkout.
  const want = (quantity: number) =>
    call("/cart/update-quantity", { cartId: b.id, itemId: b.produtos![0]!.id, quantity }).then(() => look(b.id!));
  // Of the 50 pieces the boleto keeps five: 45 pass without an obstacle and 46 do not. Of the
  // three pieces of the other product it keeps none, as the next cart gets all three.
  expect((await want(45)).obstacle ?? "").toBe("");
  expect(await outcome(want(46))).toMatch("Só restam 45");
  expect((await add("outro", { quantity: 3 })).produtos).toHaveLength(1);
  for (const id of ["farto", "outro"])
    ana.records(ProdutoSchema).update(id, { ...ana.records(ProdutoSchema).get(id), situacao: "INATIVO" });
});

/**
 * Stands in for the card form in the browser, which trades the number for a token. The store's own
 * requests see just the token. The number decides the outcome: the one ending in 0051 is refused,
 * the one of repeated ones goes through.
 */
const token = async (number: string) =>
  (
    await shop.call<{ id: string }>(visitor, "POST", "/public/tokenizador/mercadopago/v1/card_tokens", {
      public_key: "chave",
      card_number: number,
      cardholder: { name: "RITA" },
      security_code: "123",
      expiration_month: "12",
      expiration_year: 2099,
    })
  ).id;

it("charges a card once, though the first one was refused and an answer got lost", async () => {
  const cart = await add("vinho");
  // Each try fetches a token of its own, as a buyer does who fills the form in again.
  const card = async (number: string) =>
    pay(cart.id!, "/card", {
      ...pickup,
      formaPagamentoId: "card",
      card: { token: await token(number), installments: 2 },
    });
  expect(await card("4000000000000051")).toMatchObject({ status: "refused", message: "Saldo ou limite insuficiente" });
  // The gateway takes the charge but gives no answer, so the store cannot know whether the money
  // moved. It reports the payment as pending and not as failed.
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "silent", seconds: 0 });
  expect((await card("4111111111111111")).status).toBe("pending");
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "ok" });
  // The gateway is well again, but the first charge is still unsettled. A new one is refused until
  // that is known, because both could go through.
  expect(await outcome(card("4111111111111111"))).toMatch("COBRANCA_SEM_RESPOSTA");
  // Looking at the page asks the gateway what became of it.
  const { pedido } = await look(cart.id!);
  expect(pedido).toMatchObject({ situacao: "FECHADO", valorTotalPago: 58 });
  // One payment on the order shows that the lost charge was found again and not made a second
  // time.
  expect((await order(pedido!.id!)).pagamentos).toHaveLength(1);
  expect(await outcome(card("4111111111111111"))).toMatch("DOCUMENTO_FECHADO");
});

it("sells the last piece to the card that came first, and refuses the other one before it is charged", async () => {
  product("raro", "Mel raro", 90, 1);
  const [a, b] = [await add("raro"), await add("raro")];
  const card = async (id: string, number = "4111111111111111") =>
    pay(id, "/card", { ...pickup, formaPagamentoId: "card", card: { token: await token(number), installments: 1 } });
  // The slow answer keeps the first charge open for 200 ms, and the wait of 50 ms lets it reach
  // the gateway before the second buyer tries.
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "slow", seconds: 0.2 });
  const refused = card(a.id!, "4000000000000051");
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(await outcome(card(b.id!))).toMatch(
    "Mel raro: outra pessoa está pagando a última unidade agora. Tente de novo em instantes.",
  );
  expect((await refused).status).toBe("refused");
  // The refused card has set the piece free, so both may try again at once. Which of them wins is
  // left open, hence the sorted outcomes. `allSettled` keeps the loser's refusal from ending the
  // test.
  const both = await Promise.allSettled([card(b.id!), card(a.id!)]);
  expect(both.map(({ status }) => status).toSorted()).toEqual(["fulfilled", "rejected"]);
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "ok" });
  const sold = ana.records(ProdutoSchema).get("raro");
  // Exactly zero: a second sale would have pushed the stock below it.
  expect(sold.quantidadeEstoqueTotal).toBe(0);
  ana.records(ProdutoSchema).update("raro", { ...sold, situacao: "INATIVO" });
});

it("makes the order of a buyer who closed the page before his card's answer was there", async () => {
  const cart = await add("vinho");
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "silent", seconds: 0 });
  await pay(cart.id!, "/card", {
    ...pickup,
    formaPagamentoId: "card",
    card: { token: await token("4111111111111111"), installments: 1 },
  });
  // The call starts the timed work and runs it once. While the gateway stays silent the order has
  // to remain pending, since there is no proof of payment.
  await startClock(shop.store)();
  expect((await order(cart.id!)).situacao).toBe("PENDENTE");
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "ok" });
  // No page is opened between the two runs, so it must be the timed work that closes the order.
  // The cart's id finds the order as well.
  await startClock(shop.store)();
  expect((await order(cart.id!)).situacao).toBe("FECHADO");
});

it("gives the money of a card whose answer was lost to the order that the staff made meanwhile", async () => {
  const cart = await add("vinho");
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "silent", seconds: 0 });
  await pay(cart.id!, "/card", {
    ...pickup,
    formaPagamentoId: "card",
    card: { token: await token("4111111111111111"), installments: 1 },
  });
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "ok" });
  // The staff turn the cart into an order while the charge is unsettled. The money that the next
  // timed run finds has to go to that order, not to the cart that is closed by now.
  await staff("POST", "/cart/convert-to-order", { cartId: cart.id });
  await startClock(shop.store)();
  const { pedido } = await look(cart.id!);
  expect([pedido!.situacao, pedido!.valorTotalPago, (await order(pedido!.id!)).pagamentos!.length]).toEqual([
    "FECHADO",
    58,
    1,
  ]);
});

it("lets the buyer pay the code that he holds for the order that the staff made of his cart", async () => {
  const cart = await add("vinho");
  const { transactionId: id } = await pay(cart.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  await staff("POST", "/cart/convert-to-order", { cartId: cart.id });
  // The address of the cart now leads to the order made from it, and the code issued before is
  // still offered. The buyer need not ask for a second one.
  expect(await look(cart.id!)).toMatchObject({ pedido: { situacao: "PENDENTE" }, pixPending: { id } });
  expect(mailsTo(shop.store, rita.email)[0]!.text).toContain("Falta só o pagamento");
  await shop.call(visitor, "POST", "/public/banco-pix", { id, action: "pay" });
  const { pedido } = await look(cart.id!);
  expect([pedido!.tipo, pedido!.situacao, (await order(pedido!.id!)).pagamentos!.length]).toEqual([
    "ped",
    "FECHADO",
    1,
  ]);
});

it("makes the staff's order of a forgotten cart at today's price", async () => {
  // Called without a price it ends the offer and leaves the product online, so the price goes from
  // 7.99 back to 79.90.
  const offer = (promotionalPrice?: number) => ({ ecommerce: { availableOnline: true, promotionalPrice } });
  product("vela", "Vela", 79.9, 5, offer(7.99));
  const cart = await add("vela");
  expect(cart.valorTotal).toBe(7.99);
  const products = ana.records(ProdutoSchema);
  products.update("vela", { ...products.get("vela"), ...offer() });
  const { order: made } = await staff<{ order: PedidoJson }>("POST", "/cart/convert-to-order", { cartId: cart.id });
  expect(made.valorTotal).toBe(79.9);
  // Takes the product offline again, so that it does not show up in the lists that later tests
  // read.
  products.update("vela", { ...products.get("vela"), ecommerce: {} });
});

it("promises the last use of a coupon to the first who gets a code for it, and splits carts whatever their coupon asks for", async () => {
  const coupon = (code: string, more: object) =>
    staff("POST", "/descontos", {
      desconto: {
        nome: `Cupom ${code}`,
        situacao: "SITUACAO_DESCONTO_ATIVO",
        tipo: "TIPO_DESCONTO_CUPOM",
        descontoPercentual: 50,
        todosOsItens: true,
        cumulativo: true,
        coupon: { code, usageLimit: 1 },
        ...more,
      },
    });
  await coupon("ULTIMO", {});
  // Both buyers ask at the same time, which is what the limit of one use has to stand up to.
  const promised = await Promise.all(
    [1, 2].map(async () => {
      const { id = "" } = await add("vinho");
      await call("/coupon/validate", { cartId: id, code: "ULTIMO" });
      return { id, charge: await pay(id, "/pix", { ...pickup, formaPagamentoId: "pix" }) };
    }),
  );
  for (const { charge } of promised)
    await shop.call(visitor, "POST", "/public/banco-pix", { id: charge.transactionId, action: "pay" });
  // The subtotal is compared because the Pix discount is not in it: half of 58 is 29 for the first
  // buyer, while the second pays the full 58.
  const paid = await Promise.all(promised.map(({ id }) => look(id)));
  expect(paid.map(({ pedido }) => [pedido!.situacao, pedido!.valorSubtotal])).toEqual([
    ["FECHADO", 29],
    ["FECHADO", 58],
  ]);
  // Wine and cachaça make 103 and pass the 100 that this coupon asks for. The wine alone does not,
  // so the part that is split off loses the coupon instead of being refused.
  await coupon("CEM", { valorVendaMaiorQue: 100 });
  const cart = await add("cachaca", {}, (await add("vinho")).id);
  await call("/coupon/validate", { cartId: cart.id, code: "CEM" });
  const selections = [{ lineId: cart.produtos![0].id, itemType: "product" }];
  const { newCart } = await call<SplitCartResponseJson>("/cart/split-selection", { cartId: cart.id, selections });
  expect(newCart!.valorTotal).toBe(58);
});

it("keeps the price of a code that the buyer may be paying, and asks today's price of everybody else", async () => {
  const [paying, looking] = [await add("vinho"), await add("vinho")];
  // The code is made for 58 less 5 %, which is 55.10. That sum is what the bank will receive, so
  // it has to outlast the change to 70.
  const { transactionId } = await pay(paying.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  const wine = ana.records(ProdutoSchema).get("vinho");
  ana.records(ProdutoSchema).update("vinho", { ...wine, valorUnitario: 70 });
  expect((await look(paying.id!)).paymentSelection).toEqual({ formaPagamentoId: "pix" });
  expect([(await look(paying.id!)).pixPending!.value, (await look(looking.id!)).pedido!.valorTotal]).toEqual([
    55.1, 70,
  ]);
  // The cart shows 58 as well while the code is open. Otherwise the buyer would read one price in
  // the cart and another in the bank's app.
  expect((await call<{ cart: CartJson }>("/cart", { cartId: paying.id }, "GET")).cart.valorTotal).toBe(58);
  await shop.call(visitor, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  expect((await look(paying.id!)).pedido).toMatchObject({ situacao: "FECHADO", valorTotalPago: 55.1 });
  // Whoever gives up his code for another way to pay reads the new sum before he is charged.
  const other = await add("vinho");
  await pay(other.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  // The buyer's code was made at 70. Once he leaves it for a boleto he is no longer held to that
  // price, so 70 is refused and he has to agree to 80.
  ana.records(ProdutoSchema).update("vinho", { ...wine, valorUnitario: 80 });
  expect(
    await outcome(pay(other.id!, "/boleto", { ...pickup, formaPagamentoId: "boleto", expectedValue: 70 })),
  ).toMatch("VALOR_MUDOU");
  // Going back to the steps of the checkout gives the code up: it is no longer offered, and the
  // sum is today's.
  const { pedido, pixPending } = await pay<CheckoutDataJson>(other.id!, "/progress", { step: 1, ...pickup });
  expect([pedido!.valorTotal, pixPending]).toEqual([80, undefined]);
  ana.records(ProdutoSchema).update("vinho", wine);
});

it("lets nobody pay otherwise, or change the cart, while a card is being charged", async () => {
  const cart = await add("vinho");
  const card = { token: await token("4111111111111111"), installments: 1 };
  // Keeps the charge open for 300 ms. What follows until the answer is awaited must happen within
  // that time, otherwise the refusals would not come.
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "slow", seconds: 0.3 });
  const paying = pay(cart.id!, "/card", { ...pickup, formaPagamentoId: "card", card });
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(await outcome(pay(cart.id!, "/pix", { ...pickup, formaPagamentoId: "pix" }))).toMatch("COBRANCA_SEM_RESPOSTA");
  expect(await outcome(add("mel", {}, cart.id))).toMatch("PAGAMENTO_EM_ANALISE");
  expect((await look(cart.id!)).cardPending).toBe(true);
  expect((await paying).status).toBe("success");
  switchCounterpart(shop.store, "gateway-cartoes", { mode: "ok" });
  const { pedido } = await look(cart.id!);
  expect([pedido!.situacao, pedido!.valorTotalPago, (await order(pedido!.id!)).pagamentos!.length]).toEqual([
    "FECHADO",
    58,
    1,
  ]);
});

it("sells to customers with an account alone where the store wants that, and keeps a card for its owner only", async () => {
  // The mask names one field, so the other checkout settings stay as they are.
  const setGuests = (allowGuestCheckout: boolean) =>
    staff("PUT", "/ecommerce", {
      id: store.id,
      ecommerce: { checkout: { allowGuestCheckout } },
      updateMask: { paths: ["checkout.allowGuestCheckout"] },
    });
  const settings = ana.records(ConfigSchema);
  if (!settings.find("loja")) settings.create({ nome: "Loja" }, "loja");
  await setGuests(false);
  const cart = await add("vinho");
  const buy = async (cartId: string, token: string, card: object, who: Context) =>
    shop.call<CheckoutPaymentResponseJson>(who, "POST", `/public/checkout/loja/${cartId}/card`, {
      deviceId: DEVICE,
      ...pickup,
      formaPagamentoId: "card",
      card: { token, installments: 1, ...card },
    });
  // Without a portal nobody could sign in: all may buy.
  expect((await look(cart.id!)).needsAccount ?? false).toBe(false);
  settings.update("loja", {
    ...settings.get("loja"),
    portalSettings: { enabled: true },
    modulosEmUso: { portal: true },
  });
  // Makes a known customer with access to the portal and returns a context that is signed in as
  // that person. The CPFs differ, so the two accounts cannot be taken for one another.
  const visit = (id: string) => {
    ana
      .records(PersonSchema)
      .create(
        { name: `Cliente ${id}`, cpfCnpj: id === "um" ? "11144477735" : "70548445052", status: "PERSON_STATUS_ACTIVE" },
        id,
      );
    ana
      .records(PortalUserSchema)
      .create(
        { name: `Cliente ${id}`, status: "active", personId: id, cpfCnpj: id === "um" ? "11144477735" : "70548445052" },
        id,
      );
    return new Context(shop.store, { token: openCustomerSession(shop.store, "loja", id) });
  };
  const [one, two] = [visit("um"), visit("dois")];
  const see = (who: Context, id: string) =>
    shop.call<CheckoutDataJson>(who, "GET", `/public/checkout/loja/${id}`, { deviceId: DEVICE });
  expect((await look(cart.id!)).needsAccount).toBe(true);
  expect(await outcome(buy(cart.id!, await token("4111111111111111"), {}, visitor))).toMatch("CONTA_NECESSARIA");
  expect((await see(one, cart.id!)).account).toMatchObject({ nome: "Cliente um" });
  expect((await buy(cart.id!, await token("4111111111111111"), { saveCard: true }, one)).status).toBe("success");
  // The typed data carries another CPF, yet the session decides whose order it is. The saved card
  // hangs on the same account.
  const { pedido, savedCards } = await see(one, cart.id!);
  // The order is the account's, whatever CPF was typed.
  expect((await order(pedido!.id!)).pessoa!.id).toBe("um");
  expect(savedCards).toMatchObject([{ lastFourDigits: "1111", brand: "visa" }]);

  const next = await add("vinho");
  expect((await see(two, next.id!)).savedCards ?? []).toEqual([]);
  // The saved card is named by its id, without a number. The gateway gives a token for it to
  // anybody who knows that id, so it is the store that has to refuse the other account.
  const { id } = await shop.call<{ id: string }>(visitor, "POST", "/public/tokenizador/mercadopago/v1/card_tokens", {
    public_key: "chave",
    card_id: savedCards![0].id,
    security_code: "123",
  });
  expect(await outcome(buy(next.id!, id, {}, two))).toMatch("outra conta");
  expect((await buy(next.id!, id, {}, one)).status).toBe("success");
  // Later tests buy as guests, which needs both the portal off and the setting back.
  settings.update("loja", { ...settings.get("loja"), portalSettings: {} });
  await setGuests(true);
});

it("gives the price of a group to whoever has signed in as one of it, not to his CPF", async () => {
  // This CPF is typed by the visitor and also belongs to the signed-in customer, so the two runs
  // differ in the session alone.
  const cpfCnpj = "15350946056";
  ana
    .records(PersonSchema)
    .create({ name: "Iara", cpfCnpj, status: "PERSON_STATUS_ACTIVE", grupoId: "equipe" }, "iara");
  ana.records(PortalUserSchema).create({ name: "Iara", status: "active", personId: "iara", cpfCnpj }, "iara");
  const rule = ana.records(DescontoSchema).create({
    nome: "Equipe",
    tipo: "TIPO_DESCONTO_AUTOMATICO",
    tipoGrupo: "TIPO_GRUPO_PESSOAS",
    grupoId: "equipe",
    descontoPercentual: 40,
    todosOsItens: true,
  });
  const settings = ana.records(ConfigSchema);
  const before = settings.get("loja");
  settings.update("loja", { ...before, portalSettings: { enabled: true }, modulosEmUso: { portal: true } });
  const signedIn = new Context(shop.store, { token: openCustomerSession(shop.store, "loja", "iara") });
  const totals: (number | undefined)[] = [];
  // Forty per cent off 58 is 34.80. It is given in the second run, not in the first, where the
  // same CPF was merely typed.
  for (const who of [visitor, signedIn]) {
    const { id } = await add("vinho");
    const typed = { deviceId: DEVICE, pessoa: { ...rita, cpfCnpj } };
    const path = `/public/checkout/loja/${id}/progress`;
    totals.push((await shop.call<CheckoutDataJson>(who, "POST", path, typed)).pedido?.valorTotal);
  }
  expect(totals).toEqual([58, 34.8]);
  const { id } = await add("vinho");
  const order = { deviceId: DEVICE, ...pickup, pessoa: { ...rita, cpfCnpj }, formaPagamentoId: "offline" };
  // Somebody who is signed in needs no link by mail: the order is made at once, which a guest's is
  // not.
  await shop.call(signedIn, "POST", `/public/checkout/loja/${id}/offline`, order);
  expect((await look(id!)).pedido).toMatchObject({ tipo: "ped", valorTotal: 34.8 });

  // Nor does she see in her portal what a guest buys with it, unless the staff say that it is hers.
  const cart = await add("vinho");
  const payment = {
    ...order,
    formaPagamentoId: "card",
    card: { token: await token("4111111111111111"), installments: 1 },
  };
  expect((await pay(cart.id!, "/card", payment)).status).toBe("success");
  const bought = (await look(cart.id!)).pedido!.id!;
  // The portal reads the session under another form than the store does, so the same token is
  // turned into the context that its paths expect.
  const customer = new Context(shop.store, readCustomerSession(shop.store, signedIn.caller.token!));
  const seen = async () =>
    (await shop.call<{ orders: PedidoJson[] }>(customer, "POST", "/portal/orders/list")).orders.map((one) => one.id);
  expect(await seen()).toHaveLength(1);
  expect(await outcome(shop.call(customer, "GET", `/portal/orders/${bought}`))).toMatch("NOT_FOUND");
  // Here the staff tie the guest's order to the person with that CPF. From then on it shows in her
  // portal.
  await staff("POST", `/pedidos/${bought}/sincroniza-pessoa`);
  expect(await seen()).toContain(bought);
  ana.records(DescontoSchema).remove(rule.id!);
  settings.update("loja", before);
});

it("makes a customer of a guest who has paid, by his CPF alone", async () => {
  const people = ana.records(PersonSchema);
  const email = "nina@x.example";
  // Shares the mail address but has no CPF. If the address were enough, the purchases below would
  // land on this person.
  const namesake = people.create({ name: "Nina", contacts: [{ id: "1", email }] });
  const buy = async () => {
    const { id = "" } = await add("vinho");
    const card = { token: await token("4111111111111111"), installments: 1 };
    const pessoa = { ...rita, nome: "Nina Braga", cpfCnpj: "271.828.182-05", email };
    expect((await pay(id, "/card", { ...pickup, pessoa, formaPagamentoId: "card", card })).status).toBe("success");
    return (await look(id)).pedido!.id!;
  };
  // Bought one after the other, so the second purchase has to find the person that the first one
  // made instead of adding another.
  const ids = [await buy(), await buy()];
  const bought = ids.map((id) => ana.records(PedidoSchema).get(id).pessoa);
  const [nina, ...others] = people.list({ match: { cpfCnpj: "27182818205" } });
  expect(others).toEqual([]);
  expect(bought).toMatchObject([
    { id: nina!.id, digitado: true },
    { id: nina!.id, digitado: true },
  ]);
  expect(nina).toMatchObject({ name: "Nina Braga", contacts: [{ email, emailClaimed: true }] });
  // An address typed at a checkout proves nothing about who reads it, so it is marked as claimed
  // and not returned here. The one on the staff's own record is.
  expect([provenAddress(ana, nina!, "email"), provenAddress(ana, namesake, "email")]).toEqual(["", email]);
  // She waits for her wine, so she hears that it does not come.
  for (const _ of [1, 2]) await staff("POST", `/pedidos/${ids[0]}/cancel`, { reason: "Acabou" });
  // The order is cancelled twice, and one mail is expected. It mentions the money because this
  // order was paid by card.
  expect(mailsTo(shop.store, email).filter(({ subject }) => subject.includes("cancelado"))).toMatchObject([
    { text: expect.stringContaining("devolvido pelo mesmo meio") },
  ]);
  const { id: cartId } = await add("vinho");
  await shop.call(visitor, "POST", `/public/checkout/loja/${cartId}/progress`, {
    deviceId: DEVICE,
    ...pickup,
    pessoa: { ...rita, email },
  });
  const { order } = await staff<{ order: PedidoJson }>("POST", "/cart/convert-to-order", { cartId });
  // Deleting an order counts as cancelling it for the buyer who waits, so a second mail joins the
  // first.
  await staff("DELETE", `/pedidos/${order.id}`);
  expect(mailsTo(shop.store, email).filter(({ subject }) => subject.includes("cancelado"))).toHaveLength(2);
});

it("goods follow their buyer's own address when it is put right, and presents stay where they go", async () => {
  const people = ana.records(PersonSchema);
  // Returns two house numbers, that of the customer and that of the delivery, after the staff have
  // corrected the person to number 7 and brought the order in line.
  const buy = async (cpfCnpj: string, home: object) => {
    const { id = "" } = await add("vinho");
    const card = { token: await token("4111111111111111"), installments: 1 };
    const address = {
      cep: "30130000",
      endereco: "Rua B",
      numero: "70",
      bairro: "Centro",
      cidade: "Belo Horizonte",
      uf: "MG",
    };
    const delivery = { type: "delivery", address, shipping: { id: "bh" } };
    const pessoa = { nome: "Vera Dias", email: "vera@x.example", telefone: rita.telefone, cpfCnpj, ...home };
    await pay(id, "/card", { pessoa, delivery, formaPagamentoId: "card", card });
    const bought = await order((await look(id)).pedido!.id!);
    const person = people.get(bought.pessoa!.id!);
    people.update(person.id!, { ...person, address: [{ ...person.address![0], number: "7" }] });
    await staff("POST", `/pedidos/${bought.id}/sincroniza-pessoa`);
    const { pessoa: customer, delivery: way } = await order(bought.id!);
    return [customer!.endNumero, way!.address!.number];
  };
  // No address was typed for the buyer, so the one of the delivery became his own. When it is
  // corrected, the goods have to follow.
  expect(await buy("161.616.161-22", {})).toEqual(["7", "7"]);
  const { endNumero: _, ...street } = rita as Record<string, string>;
  // This buyer lives at number 10 in another street and sends the goods to number 70. Correcting
  // his own address must leave the present's way alone.
  expect(await buy("171.717.171-00", { ...street, nome: "Otávio", endNumero: "10" })).toEqual(["7", "70"]);
});

it("a cart that staff send to its buyer is no order yet: the mail leads to the payment, and a double click sends one", async () => {
  const email = "paula@x.example";
  const { id } = await add("vinho");
  await pay(id!, "/progress", { ...pickup, pessoa: { ...rita, nome: "Paula", email } });
  // The two requests follow at once, as in a double click.
  for (const _ of [1, 2]) await staff("POST", `/pedidos/${id}/send-by-email`, { destEmail: email });
  const mails = ana.records(MessageSchema).list({ match: { documentId: id! } });
  // The list has to hold exactly one message. The pattern `[^]*` also crosses line breaks, so the
  // text and the link may stand in different paragraphs.
  expect(mails.map(({ content }) => content)).toEqual([
    expect.stringMatching(`não foi concluída[^]*/checkout/loja/${id}`),
  ]);
});

it("pays a part of a cart in three, and leaves the rest in it", async () => {
  // The honey is put in first and the cachaça after it, so the split takes the later line and
  // leaves the honey behind.
  const cart = await add("cachaca", {}, (await add("mel")).id);
  const line = cart.produtos!.find(({ produtoId }) => produtoId === "cachaca")!;
  const { newCart, remainingCart } = await call<SplitCartResponseJson>("/cart/split-selection", {
    cartId: cart.id,
    selections: [{ lineId: line.id, itemType: "product" }],
  });
  // The split cart costs 45, and its longest plan is three times 15. The last entry of the
  // instalments is the longest one.
  const data = await pay<CheckoutDataJson>(newCart!.id!, "/progress", { step: 1, ...pickup });
  expect([
    data.pedido!.valorTotal,
    data.paymentMethods!.find(({ tipoPagamento }) => tipoPagamento === "CARTAO CREDITO")!.installments!.at(-1),
  ]).toEqual([45, { count: 3, value: 15 }]);
  expect(remainingCart!.produtos).toMatchObject([{ produtoId: "mel" }]);
  // Whoever steps back without paying finds all of it in his cart, unless he may be paying it right now.
  const join = () => call<JoinCartResponseJson>("/cart/join", { cartId: cart.id });
  // An open code means that the part may be paid at this moment. Joining leaves it alone and names
  // it in `waitingCartId`, as its goods would otherwise be in two carts and might be paid twice.
  const code = await pay<{ transactionId: string }>(newCart!.id!, "/pix", { formaPagamentoId: "pix" });
  expect(await join()).toMatchObject({ waitingCartId: newCart!.id, cart: { produtos: [{ produtoId: "mel" }] } });
  const charges = ana.records(TransactionSchema);
  // Once the code has ended, the same request brings the cachaça back.
  charges.update(code.transactionId, { ...charges.get(code.transactionId), expiration: new Date(0).toISOString() });
  const whole = (await join()).cart!;
  expect(whole.produtos!.map(({ produtoId, quantidade }) => [produtoId, quantidade])).toEqual([
    ["mel", 1],
    ["cachaca", 1],
  ]);
  // Joining again changes nothing, so the goods are not added twice when the page is reloaded.
  expect((await join()).cart).toMatchObject({ valorTotal: whole.valorTotal });
  // The answer tells what the part would cost without taking it out of the cart.
  const onlyCheck = { cartId: cart.id, selections: [{ lineId: line.id, itemType: "product" }], onlyCheck: true };
  expect((await call<SplitCartResponseJson>("/cart/split-selection", onlyCheck)).newCart!.valorTotal).toBe(45);
  await call("/cart/remove", { cartId: cart.id, itemId: "cachaca", itemType: "product", removeAll: true });
  // A part that the store would not sell by itself leaves the cart as it is.
  const least = (minimumOrder: number) =>
    staff("PUT", "/ecommerce", {
      id: store.id,
      ecommerce: { checkout: { ...store.checkout, minimumOrder } },
      updateMask: { paths: ["checkout"] },
    });
  // The cart holds honey at 24.90 and cachaça at 45. Either line alone lies below the new minimum
  // of 50, so the split is refused. It must not have taken the line out before it found that.
  const both = await add("cachaca", {}, remainingCart!.id);
  await least(50);
  const selections = [{ lineId: both.produtos![0].id, itemType: "product" }];
  expect(await outcome(call("/cart/split-selection", { cartId: both.id, selections }))).toMatch("pedido mínimo");
  await least(0);
  expect((await call<{ cart: CartJson }>("/cart", { cartId: both.id }, "GET")).cart.produtos).toHaveLength(2);
});

it("takes an order that is paid at the pickup once, and leaves the money to the till", async () => {
  const cart = await add("vinho");
  // Called twice as after an impatient second click. Both answers are alike, and one mail goes
  // out.
  const confirm = () => pay(cart.id!, "/offline", { ...pickup, formaPagamentoId: "offline" });
  expect([(await confirm()).status, (await confirm()).status]).toEqual(["offline_confirmed", "offline_confirmed"]);
  // Whoever has not signed in opens a link first: strangers would sell the store out without paying.
  const waiting = await look(cart.id!);
  expect([waiting.pedido!.tipo, waiting.offlineConfirmation!.waits]).toEqual(["cart", true]);
  const [mail, ...others] = mailsTo(shop.store, rita.email).filter(({ subject }) => subject.includes("confirme"));
  expect(others).toEqual([]);
  // The mail holds a path without a host, and `URL` needs some base to read the query from it. The
  // base has no other meaning.
  const token = new URL(mail!.action!.path, "http://x").searchParams.get("confirma");
  // Mail links are opened more than once. The second opening must neither fail nor make another
  // order.
  for (const _ of [1, 2]) await pay(cart.id!, "/confirm", { token });
  const { pedido, offlineConfirmation } = await look(cart.id!);
  expect([pedido!.situacao, pedido!.tipo, Boolean(offlineConfirmation)]).toEqual(["PENDENTE", "ped", true]);
  expect(await outcome(staff("POST", "/cart/convert-to-order", { cartId: cart.id }))).toMatch("não está pendente");
  // Where the staff was quicker than the buyer, he is asked for nothing more.
  const other = await add("vinho");
  // This order comes from another network address. Open orders that are not paid are counted by
  // address, and the first one would weigh on it.
  await shop.call(new Context(shop.store, { ip: "10.0.0.2" }), "POST", `/public/checkout/loja/${other.id}/offline`, {
    deviceId: DEVICE,
    ...pickup,
    formaPagamentoId: "offline",
  });
  await staff("POST", "/cart/convert-to-order", { cartId: other.id });
  expect((await look(other.id!)).offlineConfirmation).toMatchObject({
    description: expect.stringContaining("Pedido confirmado"),
    waits: false,
  });
});

it("keeps what a buyer has ordered at the price that he saw until he opens his link, and takes an order that costs nothing", async () => {
  const usual = visitor;
  // Gives this long test an address of its own, as it makes many carts. The usual visitor is put
  // back at the end.
  visitor = new Context(shop.store, { ip: "10.0.0.4" });
  const wine = ana.records(ProdutoSchema).get("vinho");
  const priced = (valorUnitario: number) => ana.records(ProdutoSchema).update("vinho", { ...wine, valorUnitario });
  // Places an order that is paid later, finds the link in the mail to that address and returns a
  // function that opens it. Tests can thus change prices or carts between the two. Each case uses
  // its own mail address, so that `find` does not pick the link of another one.
  const confirm = async (id: string, email: string, more: object) => {
    // Takes the mail address for the network address. Each buyer is then counted apart, and the
    // limit on unpaid orders does not get in the way.
    const guest = new Context(shop.store, { ip: email });
    const request = { deviceId: DEVICE, ...pickup, pessoa: { ...rita, email }, ...more };
    await shop.call(guest, "POST", `/public/checkout/loja/${id}/offline`, request);
    const link = mailsTo(shop.store, email).find(({ subject }) => subject.includes("confirme"))!.action!.path;
    return () =>
      pay<CheckoutDataJson>(id, "/confirm", { token: new URL(link, "http://x").searchParams.get("confirma") });
  };
  const cart = await add("cachaca", {}, (await add("vinho")).id);
  const selections = [{ lineId: cart.produtos![0].id, itemType: "product" }];
  const { newCart } = await call<SplitCartResponseJson>("/cart/split-selection", { cartId: cart.id, selections });
  priced(70);
  // The cart was seen at 58, but the wine costs 70 by now, so the first try is refused. The second
  // names 70, and this is the sum that the buyer has agreed to.
  const seen = { formaPagamentoId: "offline", expectedValue: 58 };
  expect(await outcome(confirm(newCart!.id!, "a@x.example", seen))).toMatch("VALOR_MUDOU");
  const open = await confirm(newCart!.id!, "a@x.example", { ...seen, expectedValue: 70 });
  // The price goes up once more while the link lies in the mailbox. The cart stays at 70 and is
  // not joined back, so the main cart shows its one remaining line.
  priced(80);
  expect((await look(newCart!.id!)).pedido!.valorTotal).toBe(70);
  expect((await call<JoinCartResponseJson>("/cart/join", { cartId: cart.id })).cart!.produtos).toHaveLength(1);
  expect((await open()).pedido).toMatchObject({ tipo: "ped", situacao: "PENDENTE", valorTotal: 70 });
  ana.records(ProdutoSchema).update("vinho", wine);

  const gift = { nome: "Presente", tipo: "TIPO_DESCONTO_CUPOM", todosOsItens: true, cumulativo: true } as const;
  // Takes the whole price away, which leaves a sum of 0 that no bank or card could charge.
  ana.records(DescontoSchema).create({ ...gift, descontoPercentual: 100, coupon: { code: "PRESENTE" } });
  const { id = "" } = await add("vinho");
  await call("/coupon/validate", { cartId: id, code: "PRESENTE" });
  const [method, ...others] = (await look(id)).paymentMethods!;
  // With nothing to pay the page offers a single method of its own in place of the usual list.
  expect([method!.nome, others]).toEqual(["Nada a pagar", []]);
  const nothing = { formaPagamentoId: method!.formaPagamentoId };
  // The free method is sent for a cart that costs 58. The store must go by the sum and not by the
  // method that the page names.
  expect(await outcome(confirm((await add("vinho")).id!, "b@x.example", nothing))).toMatch("VALOR_MUDOU");
  // Two have ordered with the last use of a coupon: the second one reads the price without it, and may take that.
  ana.records(DescontoSchema).create({ ...gift, descontoPercentual: 50, coupon: { code: "UM", usageLimit: 1 } });
  const links = [];
  for (const email of ["d@x.example", "e@x.example"]) {
    const { id: cartId = "" } = await add("vinho");
    await call("/coupon/validate", { cartId, code: "UM" });
    // Both buyers saw 58 less 50 %, which is 29. The use of the coupon is counted when a link is
    // opened, so both get this far.
    const confirmed = await confirm(cartId, email, { formaPagamentoId: "offline", expectedValue: 29 });
    links.push({ cartId, confirmed });
  }
  expect((await links[0]!.confirmed()).pedido!.valorTotal).toBe(29);
  // The first opening by the second buyer fails and takes the coupon off, so the page then shows
  // 58. Opening the link again accepts that sum.
  expect(await outcome(links[1]!.confirmed())).toMatch("já foi usado");
  expect((await look(links[1]!.cartId)).pedido).toMatchObject({ tipo: "cart", valorTotal: 58 });
  expect((await links[1]!.confirmed()).pedido).toMatchObject({ tipo: "ped", valorTotal: 58 });
  // Somebody who has the cart's address has put honey into it.
  const { id: shared = "" } = await add("vinho");
  // No expected value is sent, so what the refusal below rests on is the change in the items.
  const agreed = await confirm(shared, "f@x.example", { formaPagamentoId: "offline" });
  await add("mel", { quantity: 9, deviceId: "dev_2_bbbbbbbb" }, shared);
  // Works as with the coupon: the first opening tells the buyer that the cart is not what he
  // ordered, and the second one takes it as it is now, with the nine honeys.
  expect(await outcome(agreed())).toMatch("Os itens mudaram");
  expect((await agreed()).pedido).toMatchObject({ tipo: "ped", produtos: [{}, { quantidade: 9 }] });
  const { pedido, offlineConfirmation } = await (await confirm(id, "c@x.example", nothing))();
  expect([pedido!.tipo, offlineConfirmation!.description]).toEqual(["ped", "Pedido confirmado. Não há nada a pagar."]);
  visitor = usual;
});

it("tells a guest what is taken off the order that he pays a part of, and nothing of a delivery when he fetches it", async () => {
  const email = "olga@x.example";
  const { id: cartId = "" } = await add("mel", {}, (await add("vinho")).id);
  // Wine and honey make 82.90. She fetches the goods, which matters for the mails at the end.
  await pay(cartId, "/progress", { step: 1, ...pickup, pessoa: { ...rita, nome: "Olga Reis", email } });
  const { order: made } = await staff<{ order: PedidoJson }>("POST", "/cart/convert-to-order", { cartId });
  const receive = (valorPago: number) =>
    staff("POST", `/pedidos/${made.id}/payments`, { payments: [{ formaPagamentoId: "till", valorPago }] });
  const till = { nome: "Débito", tipoPagamento: "CARTAO DEBITO", disponivelVenda: true } as const;
  ana.records(PaymentMethodSchema).create(till, "till");
  await receive(20);
  // Moves the clock an hour on and fakes nothing but `Date`, so that requests, which need real
  // timers, still come to an end.
  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ["Date"] });
  const honey = (await order(made.id!)).produtos!.find(({ produtoId }) => produtoId === "mel")!;
  await staff("DELETE", `/pedidos/${made.id}/produtos/${honey.id}`);
  // Without the honey the order costs 58, and 20 have been paid, so 38 close it.
  await receive(38);
  const { pessoa, situacao } = await order(made.id!);
  expect(situacao).toBe("FECHADO");
  const moved = { pedido: { pessoa: { ...pessoa, endEndereco: "Rua Nova" } }, updateMask: { paths: ["pessoa"] } };
  await staff("PUT", `/pedidos/${made.id}`, moved);
  vi.useRealTimers();
  // Collects two kinds of sentence from her mails: goods taken off, and a new address. One about
  // the honey is expected. The change of address is left out, because nothing is delivered.
  expect(
    mailsTo(shop.store, email).flatMap(({ text }) => /não tem mais: .*?\.|outro endereço/.exec(text) ?? []),
  ).toEqual(["não tem mais: 1 × Mel."]);
});

it("tells the owner who has cancelled an order that its buyer had got already, though his money surely went back", async () => {
  // A cashier may cancel orders but does not own the company. The notice has to reach somebody
  // else than the person who did it.
  const member = { defaultOrgId: "loja", orgs: { loja: memberOf("loja", "cashier") } };
  shop.system.users.create({ name: "Caio", email: "caio@x.example", username: "caio", ...member }, "caio");
  const { id = "" } = await add("vinho");
  const { transactionId } = await pay(id, "/pix", { ...pickup, formaPagamentoId: "pix" });
  await shop.call(visitor, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  const path = `/pedidos/${(await look(id)).pedido!.id}`;
  // The mask limits the change to the time of delivery, which marks the goods as handed over
  // before the cancellation.
  const delivered = {
    pedido: { dataHoraEntrega: new Date().toISOString() },
    updateMask: { paths: ["dataHoraEntrega"] },
  };
  await staff("PUT", path, delivered);
  await shop.call(shop.as("caio"), "POST", `${path}/cancel`, { reason: "Desistiu" });
  // The sum is what was paid by Pix, 58 less 5 %. `\s` stands for the space after the currency
  // sign because formatted amounts may hold one that does not break.
  expect(inboxOf(ana, "loja.admin").map(({ title }) => title)).toContainEqual(
    expect.stringMatching(/^Caio: R\$\s55,10/),
  );
});

it("lets one network address hold few goods without paying, and calls nobody by a link", async () => {
  const stranger = new Context(shop.store, { ip: "10.9.9.9" });
  const [first, second, third, fourth] = await Promise.all(Array.from({ length: 4 }, () => add("mel")));
  const nome = "Ana https://mal.example/premio";
  // Leaves the captcha empty unless one is given, and returns the refusal as text, so that answers
  // can be compared in a list.
  const ask = (cart: CartJson, captchaToken = "") =>
    outcome(
      shop.call(stranger, "POST", `/public/checkout/loja/${cart.id}/offline`, {
        deviceId: DEVICE,
        ...pickup,
        pessoa: { ...rita, nome, email: "ana@x.example" },
        formaPagamentoId: "offline",
        captchaToken,
      }),
    );
  const human = async () => (await shop.call<{ token: string }>(stranger, "POST", "/public/human-check")).token;
  // The elements of the list are awaited from left to right, so the first order is counted before
  // the second is tried. The first passes without proof, the second has to show that a human is
  // there.
  expect([await ask(first!), await ask(second!)]).toEqual(["done", expect.stringContaining("CAPTCHA_REQUIRED")]);
  expect([await ask(second!, await human()), await ask(third!, await human())]).toEqual(["done", "done"]);
  // Three orders are open by now. The fourth is refused even with a solved check, so the proof
  // does not lift the limit.
  expect(await ask(fourth!, await human())).toContain("sem pagamento");
  // Three orders, three mails. The greeting keeps the first name and drops the link, because a
  // name is typed by strangers and the mail goes out in the store's name.
  expect(mailsTo(shop.store, "ana@x.example").map(({ text }) => text.split("\n")[0])).toEqual(
    Array(3).fill("Olá, Ana!"),
  );
});

it("shows a customer's data to his own browser alone, and never stores what it shortened", async () => {
  ana
    .records(PersonSchema)
    .create({ name: "Rita de Cássia Prado", cpfCnpj: "52998224725", status: "PERSON_STATUS_ACTIVE" }, "rita");
  const cart = await add("vinho");
  await pay(cart.id!, "/progress", { step: 0, pessoa: rita });
  // Another browser with the address of the cart sees initials and the last two digits of the CPF.
  const other = await look(cart.id!, "dev_2_bbbbbbbb");
  expect([other.isMasked, other.pedido!.pessoa!.nome, other.pedido!.pessoa!.cpfCnpj]).toEqual([
    true,
    "R*** P***",
    "***25",
  ]);
  // Sends the masked values back as a page would that saves what it shows, along with a changed
  // name. Were they stored, the asterisks would replace the real data.
  await pay(cart.id!, "/progress", {
    deviceId: "dev_2_bbbbbbbb",
    step: 0,
    pessoa: { ...other.pedido!.pessoa, nome: "Outro" },
  });
  expect((await look(cart.id!)).pedido!.pessoa).toMatchObject({ nome: "Rita Prado", cpfCnpj: "52998224725" });
  // The known person is linked, and stays as she was.
  expect([(await order(cart.id!)).pessoa!.id, ana.records(PersonSchema).get("rita").name]).toEqual([
    "rita",
    "Rita de Cássia Prado",
  ]);
});

it("shows nobody whom the staff put in his place", async () => {
  const address = [{ id: "1", address: "Rua Nova", city: "Belo Horizonte" }];
  const iara = ana.records(PersonSchema).create({ name: "Iara Lima", cpfCnpj: "15350946056", address });
  const { pedido } = await staff<{ pedido: PedidoJson }>("POST", "/pedidos", {
    pedido: { tipo: "ped", produtos: [{ id: "1", produtoId: "vinho", quantidade: 1 }] },
  });
  // The order was made by the staff without a person, so the buyer's browser may fill it in and
  // then sees its own name in full.
  await pay(pedido.id!, "/progress", { pessoa: { nome: "Outro" } });
  expect((await look(pedido.id!)).pedido!.pessoa!.nome).toBe("Outro");
  const pessoa = { id: iara.id, nome: iara.name };
  // The same browser asks again, but the person is no longer the one that it typed. What it sees
  // must now be masked.
  await staff("PUT", `/pedidos/${pedido.id}`, { pedido: { ...(await order(pedido.id!)), pessoa } });
  expect((await look(pedido.id!)).pedido!.pessoa).toMatchObject({ nome: "I*** L***", cpfCnpj: "***56" });
});

it("asks today's price of a cart also where somebody else pays it", async () => {
  const { id = "" } = await add("cachaca");
  await pay(id, "/progress", pickup);
  const products = ana.records(ProdutoSchema);
  const before = products.get("cachaca");
  products.update("cachaca", { ...before, valorUnitario: 90 });
  // Another browser pays, and the price went from 45 to 90 since the cart was saved. The charge
  // has to be 90 less 5 %, which is 85.50.
  const { transactionId } = await pay(id, "/pix", { formaPagamentoId: "pix", deviceId: "dev_2_bbbbbbbb" });
  expect(ana.records(TransactionSchema).get(transactionId!).value).toBe(85.5);
  products.update("cachaca", before);
});

it("gives nothing away whose price was taken out of the register, and sells no size that was taken off, from an older cart", async () => {
  const size = Object.values(apron.variations!)[0]!.id!;
  // Built from the inside out: wine first, then cachaça, then the apron in one size.
  const cart = await add(
    apron.id!,
    { variationProductId: size },
    (await add("cachaca", {}, (await add("vinho")).id)).id,
  );
  const products = ana.records(ProdutoSchema);
  // A price of 0 stands for one that was taken away, not for a gift. The size is switched off
  // while the apron itself stays on sale.
  const changes = { cachaca: { valorUnitario: 0 }, [size]: { situacao: "INATIVO" } };
  const before = Object.keys(changes).map((id) => products.get(id));
  for (const [id, change] of Object.entries(changes)) products.update(id, { ...products.get(id), ...change });
  // Both lines drop out and the wine remains, so the cart can still be bought for 58.
  expect((await look(cart.id!)).pedido).toMatchObject({ valorTotal: 58, produtos: [{ nome: "Vinho" }] });
  for (const product of before) products.update(product.id!, product);
});

it("stays open to the buyer who types his CPF for a coupon first, or buys a part of his cart after all", async () => {
  const cart = await add("cachaca", {}, (await add("vinho")).id);
  // The coupon step stores the CPF before there is a name or an address. This must not make the
  // cart look as if it belonged to a known customer.
  await pay(cart.id!, "/coupon", { code: "DEZ", cpfCnpj: rita.cpfCnpj });
  await pay(cart.id!, "/progress", { step: 0, pessoa: { ...rita, email: "rita@errado.com" } });
  const selections = [{ lineId: cart.produtos![0].id, itemType: "product" }];
  // The new cart takes the wrong mail address over. The same browser may still correct it there.
  const { newCart } = await call<SplitCartResponseJson>("/cart/split-selection", { cartId: cart.id, selections });
  const corrected = await pay<CheckoutDataJson>(newCart!.id!, "/progress", { step: 0, pessoa: rita });
  expect(corrected.pedido!.pessoa).toMatchObject({ nome: "Rita Prado", email: "rita@exemplo.com" });
});

it("lets whoever was sent a cart choose the delivery that its customer has not, and see nothing of what he typed", async () => {
  const cart = await add("vinho");
  await pay(cart.id!, "/progress", { step: 0, pessoa: rita });
  const other = { deviceId: "dev_2_bbbbbbbb" };
  const choice = { type: "pickup", sameAsBilling: false };
  // The customer has typed his data but chosen no delivery. The step is therefore open to the
  // other browser, although the data is masked for it.
  expect(await look(cart.id!, other.deviceId)).toMatchObject({ isMasked: true, hasDeliveryStep: true });
  // The step stays open after the choice, so the one who made it can change his mind.
  const after = await pay<CheckoutDataJson>(cart.id!, "/progress", { step: 1, delivery: choice, ...other });
  expect([after.pedido!.delivery!.deliveryMethod, after.hasDeliveryStep, after.pedido!.pessoa!.nome]).toEqual([
    "DELIVERY_METHOD_PICKUP",
    true,
    "R*** P***",
  ]);
  expect((await pay(cart.id!, "/pix", { formaPagamentoId: "pix", ...other })).status).toBe("pix");
  // What the customer chooses himself is closed to everybody else.
  const own = await add("vinho");
  await pay(own.id!, "/progress", { step: 1, pessoa: rita, delivery: choice });
  expect((await look(own.id!, other.deviceId)).hasDeliveryStep ?? false).toBe(false);
});

it("narrows and sorts the list by the price that it shows", async () => {
  // Half off brings the wine to 29 while its record still says 58. Lists that compared the stored
  // price would miss it.
  const rule = ana.records(DescontoSchema).create({
    nome: "Vinhos da semana",
    tipo: "TIPO_DESCONTO_AUTOMATICO",
    descontoPercentual: 50,
    itens: [{ itemId: "vinho", tipoItem: "TIPO_ITEM_PRODUTO" }],
  });
  const names = async (request: object) =>
    (await call<ProductsResponseJson>("/products", request)).products!.map(({ nome }) => nome);
  expect(await names({ onSale: true, orderBy: "price_asc" })).toEqual(["Mel", "Vinho"]);
  // The wine at 29 lies in the range. Its register price of 58 and the honey's 24.90 both lie
  // outside.
  expect(await names({ minPrice: 28, maxPrice: 30 })).toEqual(["Vinho"]);
  ana.records(DescontoSchema).remove(rule.id!);
  expect(await names({ onSale: true })).toEqual(["Mel"]);
});

it("offers only what is online, and names a closed store in words that the page understands", async () => {
  // The bottle at 62 was sold out by an earlier test and is listed all the same. The apron appears
  // once and not once for each size. The product that is not online is missing.
  const { products } = await call<ProductsResponseJson>("/products", { orderBy: "price_asc" });
  expect(
    products!.map(({ nome, valorUnitario, valorUnitarioOriginal }) => [nome, valorUnitario, valorUnitarioOriginal]),
  ).toEqual([
    ["Mel", 24.9, 27.5],
    ["Avental", 45, 45],
    ["Cachaça", 45, 45],
    ["Vinho", 58, 58],
    ["Licor", 62, 62],
  ]);
  // Searches the names of the fields, not their values, so a cost or margin added to the product
  // later would be noticed here as well.
  expect(
    Object.keys(await call<StoreItemJson>("/products/vinho", {}, "GET")).some((name) => /custo|margem/i.test(name)),
  ).toBe(false);
  expect(await outcome(call("/products/oculto", {}, "GET"))).toMatch("NOT_FOUND");
  // A closed store answers with a status and a sentence that the page can show. The mask leaves
  // the other settings as they are, so opening it again is the same request with the value turned
  // round.
  await staff("PUT", "/ecommerce", { id: store.id, ecommerce: { enabled: false }, updateMask: { paths: ["enabled"] } });
  await expect(call("/config", {}, "GET")).rejects.toMatchObject({
    status: 403,
    more: { error: expect.stringContaining("desativada") },
  });
  await staff("PUT", "/ecommerce", { id: store.id, ecommerce: { enabled: true }, updateMask: { paths: ["enabled"] } });
  // Nobody of a blocked company would see what was bought.
  const org = shop.system.orgs.get("loja");
  shop.system.orgs.update("loja", { ...org, status: "STATUS_BLOCKED" });
  expect(await outcome(call("/config", {}, "GET"))).toMatch("LOJA_DESATIVADA");
  shop.system.orgs.update("loja", org);
});

it("keeps what two colleagues change in one store at once", async () => {
  // Stops the clock at the present moment, so that `save` can move it on by a set step.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { id: _1, ...admin } = shop.system.users.get("loja.admin");
  shop.system.users.create({ ...admin, email: "bia@x.example", username: "bia", name: "Bia" }, "bia");
  const record = { ...newStore(), storeInfo: { storeName: "Dupla" }, storeSlug: "dupla" };
  const { ecommerce: read } = await staff<{ ecommerce: EcommerceJson }>("POST", "/ecommerce", { ecommerce: record });
  // Sends the whole record as it was first read, with one part changed, as two open editors would.
  // The clock goes one second on for each save, which gives the saves different times.
  const save = (who: Context, change: EcommerceJson) => {
    vi.setSystemTime(Date.now() + 1000);
    return outcome(shop.call(who, "PUT", "/ecommerce", { id: read.id, ecommerce: { ...read, ...change } }));
  };
  const zones = [{ id: "1", name: "Centro", cepFrom: "30000-000", cepTo: "30999-999", fee: 12 }];
  // The third save still carries the old delivery without zones. The one zone that the colleague
  // stored must survive it, and so must the footer text.
  const outcomes = [
    await save(shop.as("bia"), { delivery: { ...read.delivery, zones } }),
    await save(ana, { footerConfig: { ...read.footerConfig, bottomText: "Até logo" } }),
    await save(ana, { delivery: { ...read.delivery, pickupInstructions: "Toque a campainha" } }),
  ];
  const stored = ana.records(EcommerceSchema).get(read.id!);
  vi.useRealTimers();
  expect([outcomes, stored.delivery!.zones!.length, stored.footerConfig!.bottomText]).toEqual([
    ["done", "done", "done"],
    1,
    "Até logo",
  ]);
  ana.records(EcommerceSchema).remove(read.id!);
});

it("keeps addresses apart, and lets no link of a banner run anything", async () => {
  const record = { ...newStore(), storeInfo: { storeName: "Outra" }, storeSlug: "emporio" };
  expect(await outcome(staff("POST", "/ecommerce", { ecommerce: record }))).toMatch("já é de outra loja");
  // Browsers ignore a tab inside a scheme, so this link would run as a script although it does not
  // begin with the plain word.
  expect(
    await outcome(
      staff("POST", "/ecommerce", {
        ecommerce: { ...record, storeSlug: "outra", banners: [{ link: "java\tscript:alert(1)" }] },
      }),
    ),
  ).toMatch("não pode ser usado");
  expect(
    await outcome(
      staff("POST", "/ecommerce", {
        ecommerce: { ...record, storeSlug: "outra", heroConfig: { buttonLink: "www.outra.com.br" } },
      }),
    ),
  ).toMatch("comece com https://");
  // Whoever may frame a store decides what its buyers see around it.
  const framed = (embedSites: string[]) =>
    staff<{ ecommerce: EcommerceJson }>("PUT", `/ecommerce/${store.id}`, {
      id: store.id,
      ecommerce: { embedSites },
      updateMask: { paths: ["embed_sites"] },
    });
  // Each of these would widen what may frame the store: a script, a site without encryption, a
  // wildcard for everybody, and a second rule hidden behind a semicolon.
  for (const site of ["javascript:alert(1)", "http://loja.example", "*", "https://a.example; script-src *"])
    expect(await outcome(framed([site]))).toMatch("não é o endereço de um site");
  // The path is cut off, the scheme is added and the blank entry is dropped, which leaves the bare
  // origin.
  expect((await framed(["www.a.example/loja", " "])).ecommerce.embedSites).toEqual(["https://www.a.example"]);
  // Ids of another company mean nothing here, so products are matched by code. "alheio" has the
  // code of the wine, which is listed already, and counts once. "silvestre" matches nothing and is
  // reported by its name. "nenhum" comes without a name and is just counted. The taken address
  // gets a number.
  const imported = await staff<{ ecommerce: EcommerceJson; dropped: string[] }>("POST", "/ecommerce/import", {
    ecommerce: {
      ...record,
      catalogFilter: { productIds: ["vinho", "alheio", "silvestre", "nenhum"] },
      namedItems: [
        { id: "alheio", code: "vinho", name: "Vinho" },
        { id: "silvestre", code: "M-1", name: "Mel silvestre" },
      ],
    },
    mode: "IMPORT_MODE_CREATE",
  });
  expect([imported.ecommerce.storeSlug, imported.ecommerce.catalogFilter!.productIds, imported.dropped]).toEqual([
    "emporio-2",
    ["vinho"],
    ["Mel silvestre", "mais 1 produto"],
  ]);
});

it("puts who wants its news into a contact list of marketing, once", async () => {
  // The first request brings no name and an address with a capital letter. The two after it find
  // the same contact: one adds the name, and the one whose name holds a link changes nothing.
  await call("/newsletter", { email: "Rita@exemplo.com" });
  for (const name of ["Rita", "1 prêmio: http://x.example"])
    await call("/newsletter", { email: "rita@exemplo.com", name });
  expect(await outcome(call("/newsletter", { email: "rita@" }))).toMatch("e-mail válido");
  expect(
    ana
      .records(SegmentSchema)
      .list()
      .map(({ kind, name, contacts }) => [kind, name, contacts!.map((one) => [one.name, one.email, one.status])]),
  ).toEqual([["list", "Novidades Empório", [["Rita", "rita@exemplo.com", "active"]]]]);
  // Somebody else types the address of one who has left.
  const reader = { company: ana, email: "rita@exemplo.com" };
  const reached = () => audienceOf(ana, ana.records(SegmentSchema).list()[0]!, "email").recipients.length;
  // From here the reader has left. Typing the address again proves nothing about who typed it, so
  // it must not bring her back.
  setSubscription(reader, false);
  for (const _ of [1, 2]) await call("/newsletter", { email: reader.email });
  expect(reached()).toBe(0);
  // Two requests lead to one invitation. Its link holds a token that goes just to her mailbox, and
  // using it is what subscribes her again.
  const invitations = mailsTo(shop.store, reader.email).filter(({ subject }) => subject.includes("voltar a receber"));
  expect(invitations).toHaveLength(1);
  setSubscription(readerOf(ana.store, invitations[0]!.action!.path.split("token=")[1]!), true);
  expect(reached()).toBe(1);
});

it("a visitor who asks again after a lost answer gets the first one", async () => {
  // The request id marks both calls as one and the same. Without it the second would make a cart
  // of its own.
  const one = new Context(shop.store, { ip: "10.7.7.8", requestId: "lost" });
  const wanted = { itemId: "mel", itemType: "product", quantity: 1 };
  const ask = () => shop.call<{ cart: CartJson }>(one, "POST", "/public/loja/emporio/cart/add", wanted);
  expect((await ask()).cart.id).toBe((await ask()).cart.id);
});

it("takes few votes and carts from one network address", async () => {
  const { id = "" } = ana
    .records(ReviewSchema)
    .create({ targetId: "mel", rating: 5, status: "REVIEW_STATUS_APPROVED" });
  const one = new Context(shop.store, { ip: "10.7.7.7" });
  const ask = (path: string, body: object) => outcome(shop.call(one, "POST", `/public/loja/emporio${path}`, body));
  // Each vote names another device, so it is the network address that is counted. Of the 11 sent
  // at once ten pass and one is refused.
  const votes = [...Array(11).keys()].map((n) => ask(`/reviews/${id}/vote`, { like: true, deviceId: `dev_${n}` }));
  expect((await Promise.all(votes)).filter((said) => said !== "done")).toEqual([
    expect.stringContaining("vários votos"),
  ]);
  // The test of reviews that follows compares the full list, so nothing may be left behind here.
  ana.records(ReviewSchema).remove(id);
  // The limit for carts is 60: of 61 sent together one is refused.
  const carts = [...Array(61).keys()].map(() => ask("/cart/add", { itemId: "mel", itemType: "product", quantity: 1 }));
  expect((await Promise.all(carts)).filter((said) => said !== "done")).toEqual([expect.stringContaining("carrinhos")]);
});

it("slows a stranger's flood of reviews down, and takes those of buyers for what they bought", async () => {
  const write = (targetId: string, more: object = {}) =>
    call("/reviews", { targetId, rating: 1, customerName: "Zé", comment: "Ruim", ...more });
  const cart = await add("vinho");
  const { transactionId } = await pay(cart.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  await shop.call(visitor, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  const { id = "" } = (await look(cart.id!)).pedido!;
  const reviewToken = makeLink(ana, "review", { orderId: id, email: "" }, { days: 1 });
  // With the fifth one below, these use up what a stranger may write. The link for the wine does
  // not help there, so that review is stored as unverified.
  for (let count = 0; count < 4; count++) await write("mel");
  // A link for the wine says nothing about the honey, and one that has ended does not lose what was typed.
  await write("mel", { reviewToken });
  expect(await outcome(write("mel", { reviewToken: "velho" }))).toMatch("várias avaliações suas");
  // Passes although the stranger's limit has been reached, because the order behind the link holds
  // the wine. The next try fails, as one order gives one review for the item.
  await write("vinho", { reviewToken });
  expect(await outcome(write("vinho", { reviewToken }))).toMatch("já avaliou");
  expect(
    ana
      .records(ReviewSchema)
      .list()
      .map(({ targetId, verified }) => [targetId, verified ?? false]),
  ).toEqual([["vinho", true], ...Array.from({ length: 5 }, () => ["mel", false])]);
});

it("asks a buyer once what he thinks of each item that he has kept", async () => {
  const cart = await add("vinho");
  const { transactionId } = await pay(cart.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  await shop.call(visitor, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  const { id = "" } = (await look(cart.id!)).pedido!;
  const orders = ana.records(PedidoSchema);
  const change = (changes: PedidoJson) => void orders.update(id, { ...orders.get(id), ...changes });
  const line = orders.get(id).produtos![0]!;
  const pessoa = { nome: "Rita", email: "rita@notas.example" };
  // A second line that cost nothing is put on the order beside the wine.
  const present = { ...line, id: "l2", produtoId: "mel", nome: "Mel", valorUnitario: 0, valorTotal: 0 };
  change({ situacao: "FECHADO", pessoa, produtos: [line, present] });
  // The whole quantity of that second line has gone back, so the wine is what the buyer still has.
  const back = { vendaId: id, situacao: "FINALIZADA", produtos: [{ vendaItemId: "l2", quantidade: line.quantidade }] };
  change({ devolucaoId: ana.records(DevolucaoSchema).create(back as DevolucaoJson).id });
  const ask = () => outcome(staff("POST", `/pedidos/${id}/send-review-email`, { id }));
  // The requests run one after the other, so the second one finds the mark that the first has
  // left.
  expect([await ask(), await ask()]).toEqual(["done", expect.stringContaining("já recebeu")]);
  const asked = mailsTo(shop.store, pessoa.email).filter(({ subject }) => subject.startsWith("O que achou"));
  expect(asked).toHaveLength(1);
});

it("keeps a browser's hearts with what is needed to buy, however many were taken back", async () => {
  const mark = (productId: string, active = true, email = "") =>
    call<FavoritesResponseJson>("/favorites", { deviceId: DEVICE, productId, active, email });
  const contacts = () =>
    ana
      .records(FavoriteSchema)
      .list({ match: { deviceId: DEVICE } })
      .map(({ email }) => email ?? "");
  await mark(apron.id!);
  await mark("mel");
  // The honey is taken back, and the answer lists the apron alone. Its record stays, though, which
  // is why two contacts are expected below.
  const { favorites } = await mark("mel", false);
  expect(favorites!.map(({ item }) => [item!.nome, item!.available, item!.variations!.length])).toEqual([
    ["Avental", true, 1],
  ]);
  // The address is given with one heart and reaches both records of this browser, the inactive one
  // too.
  await mark(apron.id!, true, "rita@exemplo.com");
  expect(contacts()).toEqual(["rita@exemplo.com", "rita@exemplo.com"]);
  // Marking without an address clears it from both again, so a buyer can take it back.
  await mark(apron.id!);
  expect(contacts()).toEqual(["", ""]);
});

it("corrects a review, but not into one of an item that does not exist", async () => {
  const { review } = await staff<{ review: ReviewJson }>("POST", "/reviews", {
    review: { targetId: "mel", rating: 4, likes: 99, verified: true },
  });
  // The mask is made from the fields that are passed, so a 0 for the rating counts as a wish and
  // not as a missing value. It is then refused.
  const correct = (changes: ReviewJson) =>
    staff<{ review: ReviewJson }>("PUT", "/reviews", {
      id: review.id,
      review: changes,
      updateMask: { paths: Object.keys(changes) },
    });
  // The review is about "mel", which is a product. Changing the type alone would make it point to
  // a service that does not exist.
  expect(await outcome(correct({ targetType: "service" }))).toMatch("Escolha o produto ou serviço");
  expect(await outcome(correct({ rating: 0 }))).toMatch("1 a 5");
  expect((await correct({ comment: "Doce" })).review).toMatchObject({ comment: "Doce", targetName: "Mel", rating: 4 });
  // The staff sent 99 likes and the mark of a real purchase. Neither is taken over, as both have
  // to come from buyers.
  expect([review.likes ?? 0, review.verified ?? false]).toEqual([0, false]);
});

it("counts what the store sold in the chosen days, and nothing of the counter", async () => {
  const day = today();
  const look = (from: string, to: string) =>
    staff<SummaryResponseJson>("GET", "/ecommerce/dashboard/summary", { from, to });
  // Earlier tests have sold on the same day, so the difference between two readings is compared
  // and not the sums themselves.
  const before = await look(day, day);
  const cart = await add("vinho");
  const { transactionId } = await pay(cart.id!, "/pix", { ...pickup, formaPagamentoId: "pix" });
  await shop.call(visitor, "POST", "/public/banco-pix", { id: transactionId, action: "pay" });
  ana
    .records(PedidoSchema)
    .create({ tipo: "ped", situacao: "FECHADO", valorTotal: 900, createdAt: new Date().toISOString() });
  // Nobody has paid this one.
  const deviceInfo = { appType: "APP_TYPE_STORE" } as const;
  ana.records(PedidoSchema).create({ tipo: "ped", situacao: "PENDENTE", valorTotal: 70, deviceInfo });
  const after = await look(day, day);
  // The one new order is the wine by Pix, 55.10. In cents the difference is exact: 5510. The 900
  // of the counter and the 70 that nobody paid are missing from it.
  expect([after.orders! - before.orders!, toCents(after.sold) - toCents(before.sold)]).toEqual([1, 5510]);
  expect((await look("2020-01-01", "2020-01-31")).orders ?? 0).toBe(0);

  // Goods sold by weight are counted as they were weighed.
  const produtos = [{ produtoId: "queijo", nome: "Queijo", quantidade: 0.355, valorUnitario: 60, valorTotal: 21.3 }];
  ana.records(PedidoSchema).create({
    tipo: "ped",
    situacao: "FECHADO",
    dataHoraFechamento: new Date().toISOString(),
    valorTotal: 21.3,
    produtos,
    deviceInfo,
  });
  const { bestItems } = await staff<CatalogInsightsResponseJson>("GET", "/ecommerce/dashboard/catalog-insights", {
    from: day,
    to: day,
  });
  expect(bestItems).toContainEqual({ id: "queijo", name: "Queijo", count: 0.355, value: 21.3 });
});

it("offers no yogurt that has expired", async () => {
  // Begins without stock, so the batches entered below are all there is.
  product("iogurte", "Iogurte", 9, 0, { hasBatchControl: true });
  const enter = (batchNumber: string, quantidade: number, expirationDate: string) =>
    moveStock(ana, { origem: "AJUSTE", origemId: batchNumber }, [
      { lineId: "1", produtoId: "iogurte", quantidade, batch: { batchNumber, expirationDate } },
    ]);
  // Seven pieces, but their date has passed, so the item counts as sold out.
  enter("V1", 7, "2020-01-01T03:00:00Z");
  expect(await outcome(add("iogurte"))).toMatch("esgotado");
  // Nine pieces lie in stock now, and two of them may be sold. Two at 9 make 18.
  enter("B1", 2, "2099-01-01T03:00:00Z");
  expect(await outcome(add("iogurte", { quantity: 3 }))).toMatch("restam 2");
  expect((await add("iogurte", { quantity: 2 })).valorTotal).toBe(18);
});

it("takes cards for the account of the method's connection as it stands now, and none once it was switched off or deleted", async () => {
  const context = new Context(shop.store, { orgId: "loja" });
  const [methods, connections] = [context.records(PaymentMethodSchema), context.records(IntegrationSchema)];
  const card = methods.first({ match: { tipoPagamento: "CARTAO CREDITO", disponivelCheckout: true } })!;
  const connect = (id: string, publicKey: string) =>
    connections.create({ name: id, service: "mercadopago", providerInfo: { configPayment: { publicKey } } }, id);
  const [market, head] = [connect("feira", "chave-feira"), connect("matriz", "chave-matriz")];
  const choose = ({ id }: typeof market) =>
    // The typed key is that of another account.
    methods.update(card.id!, { ...card, integration: { ...card.integration, id, publicKey: "chave-velha" } });
  const cart = await add("mel");
  // Reads the page anew each time, so it shows the connection as it stands at that moment and not
  // as it was when the cart was made.
  const offered = async () =>
    (await look(cart.id!)).paymentMethods!.find(({ formaPagamentoId }) => formaPagamentoId === card.id);
  // The method is shared by the file, so it is put back even when an expectation fails.
  try {
    choose(market);
    expect(await offered()).toMatchObject({
      integrationPublicKey: "chave-feira",
      gateway: "MERCADOPAGO",
      hosted: false,
    });
    choose(head);
    expect((await offered())!.integrationPublicKey).toBe("chave-matriz");
    const paid = () => outcome(pay(cart.id!, "/card", { ...pickup, formaPagamentoId: card.id, card: {} }));
    // Switched off, the connection takes the method from the page. Paying with it is refused as
    // well, since an open page may still show it.
    connections.update("matriz", { ...head, activationStatus: "INTEGRATION_ACTIVATION_STATUS_INACTIVE" });
    expect([await offered(), await paid()]).toEqual([undefined, expect.stringContaining("está desligada")]);
    connections.hide("matriz");
    expect([await offered(), await paid()]).toEqual([undefined, expect.stringContaining("foi excluída")]);
  } finally {
    methods.update(card.id!, card);
  }
});

it("who waits for an item hears of it once, when the store sells it again", async () => {
  product("geleia", "Geleia", 19, 0);
  const change = (ecommerce: ProdutoJson["ecommerce"]) => {
    const records = ana.records(ProdutoSchema);
    records.update("geleia", { ...records.get("geleia"), ecommerce });
  };
  const arrive = (id: string) =>
    moveStock(ana, { origem: "AJUSTE", origemId: `geleia ${id}` }, [
      { lineId: "1", produtoId: "geleia", quantidade: 1 },
    ]);
  // Asked for twice with the same address, as by a second click, which must not lead to two mails.
  for (const _ of [1, 2]) await call("/stock-alerts", { email: "espera@exemplo.com", productId: "geleia" });
  // Goods arrive while the item is offline. A mail now would send people to a page that they
  // cannot open, and it would use up their request.
  change({ availableOnline: false });
  arrive("1");
  expect(mailsTo(shop.store, "espera@exemplo.com")).toEqual([]);
  // Online and in stock again, so one mail goes out. The arrival after it finds nobody waiting.
  change({ availableOnline: true });
  arrive("2");
  arrive("3");
  expect(mailsTo(shop.store, "espera@exemplo.com")).toMatchObject([{ subject: "Geleia está de volta" }]);
});

it("what orders of the store cost less than at the counter, paid in cash, stands in the word of the week", async () => {
  const user = { name: "Nilo", email: "nilo@x.example", username: "nilo", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, "nilo");
  const nilo = shop.as("nilo");
  product("licor", "Licor de jabuticaba", 58, 5);
  product("rum", "Rum", 45, 9);
  const cash = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true });
  const told = () =>
    inboxOf(ana, "loja.admin").flatMap(({ title, read }) => (title!.startsWith("Nilo") ? [[title, read]] : []));
  const buy = async (itemId: string, quantity: number, cupomCodigo = "") => {
    // The last part of the address comes from lengths: 5 for "licor", 3 for "rum" and 8 for
    // "licor" with "DEZ". The three buyers are thus counted apart.
    const buyer = new Context(shop.store, { ip: `10.0.7.${itemId.length + cupomCodigo.length}` });
    const wanted = { itemId, itemType: "product", quantity, deviceId: DEVICE };
    const { id } = (await shop.call<{ cart: CartJson }>(buyer, "POST", "/public/loja/emporio/cart/add", wanted)).cart;
    const pessoa = { ...rita, email: `nilo-${itemId}${cupomCodigo}@x.example` };
    const request = { deviceId: DEVICE, ...pickup, pessoa, formaPagamentoId: "offline" };
    await shop.call(buyer, "POST", `/public/checkout/loja/${id}/offline`, request);
    const [mail] = mailsTo(shop.store, pessoa.email);
    await pay(id!, "/confirm", { token: new URL(mail!.action!.path, "http://x").searchParams.get("confirma") });
    const placed = (await look(id!)).pedido!.id!;
    const coupon = { pedido: { cupomCodigo }, updateMask: { paths: ["cupomCodigo"] } };
    // The cashier types the coupon into an order that the buyer had placed without one. The buyer
    // then pays less in cash than he agreed to.
    if (cupomCodigo) await shop.call(nilo, "PUT", `/pedidos/${placed}`, coupon);
    const sold = await order(placed);
    const payments = [{ formaPagamentoId: cash.id, valorPago: sold.valorTotal }];
    await shop.call(nilo, "POST", `/pedidos/${placed}/payments`, { payments });
  };
  await buy("licor", 1);
  expect(told()).toEqual([]);
  const table = { nome: "Loja virtual", aplicacao: "APLICACAO_AUTOMATICA", canal: "CANAL_LOJA_VIRTUAL" } as const;
  const tables = ana.records(TabelaPrecoSchema);
  // The table sells the rum online at 39, while the counter asks 45. Five bottles make a
  // difference of 30.
  const { id } = tables.create({ ...table, itens: [{ produtoId: "rum", preco: 39 }] });
  await buy("rum", 5);
  // Removed before the next purchase, so that the last case shows the coupon alone.
  tables.delete(id!);
  expect(told()).toEqual([[expect.stringMatching(/^Nilo: R\$\s30,00 a menos do que no balcão/), true]]);
  // Nor is a coupon the buyer's that somebody types into it afterwards.
  await buy("licor", 1, "DEZ");
  // Ten per cent of 58 is 5.80.
  expect(told()).toContainEqual([expect.stringMatching(/^Nilo: R\$\s5,80 em devoluções/), expect.anything()]);
});

it("sends few links for one cart to addresses that somebody types, and lets no page write where an order came from", async () => {
  const buyer = new Context(shop.store, { ip: "10.0.8.1" });
  const wanted = { itemId: "mel", itemType: "product", quantity: 1, deviceId: DEVICE };
  const { id } = (await shop.call<{ cart: CartJson }>(buyer, "POST", "/public/loja/emporio/cart/add", wanted)).cart;
  const ask = (email: string) =>
    shop.call(buyer, "POST", `/public/checkout/loja/${id}/offline`, {
      deviceId: DEVICE,
      ...pickup,
      pessoa: { ...rita, email },
      formaPagamentoId: "offline",
    });
  const answers = [];
  // The addresses differ each time, so it is the cart that is counted. Ten mails go out, and the
  // last two tries are refused.
  for (let number = 0; number < 12; number++) answers.push(await outcome(ask(`alheio${number}@x.example`)));
  expect(answers.filter((answer) => answer === "done")).toHaveLength(10);
  expect(answers.at(-1)).toMatch("Muitos e-mails");
  const { order: sold } = await staff<{ order: PedidoJson }>("POST", "/cart/convert-to-order", { cartId: id });
  const pedido = { origem: "MERCADO LIVRE", deviceInfo: { appType: "APP_TYPE_PDV" } };
  // The mask names both fields openly, and still they keep what the store wrote. Reports on where
  // sales come from could otherwise be bent by a request.
  await staff("PUT", `/pedidos/${sold.id}`, { pedido, updateMask: { paths: ["origem", "deviceInfo"] } });
  expect(await order(sold.id!)).toMatchObject({ origem: "carrinho", deviceInfo: { appType: "APP_TYPE_STORE" } });
});

it("a delivery for cash without the fee of its zone stands in the word of the week, where others charge for theirs", async () => {
  const user = { name: "Otto", email: "otto@x.example", username: "otto", defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", "cashier") } }, "otto");
  const methods = ana.records(PaymentMethodSchema);
  const { id: cash } = methods.create({ nome: "Gaveta", tipoPagamento: "DINHEIRO", disponivelVenda: true });
  // Sells one honey with a delivery and takes the cash for it, as the cashier. The default postal
  // code lies in the zone with the fee of 12.
  const bring = async (valorFrete: number, zipCode = "30112010") => {
    const delivery = { address: { zipCode, address: "Rua A", number: "1" } };
    const pedido = { tipo: "ped", valorFrete, delivery, produtos: [{ produtoId: "mel", quantidade: 1 }] };
    const { pedido: sold } = await shop.call<{ pedido: PedidoJson }>(shop.as("otto"), "POST", "/pedidos", { pedido });
    const payments = [{ formaPagamentoId: cash, valorPago: sold.valorTotal }];
    await shop.call(shop.as("otto"), "POST", `/pedidos/${sold.id}/payments`, { payments });
  };
  // The first delivery charges its fee. The two after it do not, and the one without a postal code
  // counts too: 2 × 12 = 24.
  await bring(12);
  await bring(0);
  await bring(0, "");
  expect(
    inboxOf(ana, "loja.admin").flatMap(({ title, read }) => (title!.startsWith("Otto") ? [title, read] : [])),
  ).toEqual(["Otto: R$ 24,00 em taxas de entrega que ficaram fora de vendas em dinheiro hoje", true]);
});
