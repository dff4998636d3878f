/*
 * Takes Pix charges from their creation to their settlement and checks what becomes of the
 * document, the stock and other open charges. One company is made for the whole run, and its
 * stock, charges and inbox carry over from test to test, so the order of the tests matters: the
 * second one counts on the single piece of "mel" that the first leaves. Most calls run as a
 * visitor without a user, and only the last test compares him with somebody signed in.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { createOrder, changeOrder, orders } from "../orders/shared/orders.ts";
import { moveStock } from "../stock/shared/moveStock.ts";
import { charges, settleCharge } from "./charges.ts";
import { chargePix } from "./shared/charging.ts";

let shop: TestCompanies;
/** The company, and nobody signed in. */
let visitor: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  visitor = new Context(shop.store, { orgId: "loja" });
  const configs = visitor.records(ConfigSchema);
  // These limits are strict on purpose of the tests: a paid cart must get past them, while a staff
  // document with too large a discount must not.
  const settings = {
    nome: "Loja",
    vendas: {
      bloquearEstoqueNegativo: true,
      descontoMaximo: 5,
      variacaoPrecoExigeLiberacao: true,
      limiteVariacaoPrecoMin: 2,
    },
  };
  // The company may come with its settings already made, so both cases end in one record with the
  // id "loja".
  if (configs.find("loja")) configs.update("loja", { ...configs.get("loja"), ...settings });
  else configs.create(settings, "loja");
  visitor.records(ProdutoSchema).create({ nome: "Mel", un: "UN", valorUnitario: 27.5, situacao: "ATIVO" }, "mel");
  // Three pieces: the first test sells 2 and leaves 1, the second sells 2 more and ends at -1.
  moveStock(visitor, { origem: "AJUSTE", origemId: "inicio" }, [{ lineId: "1", produtoId: "mel", quantidade: 3 }]);
  visitor.records(ProdutoSchema).create({ nome: "Cera", un: "UN", valorUnitario: 27.5, situacao: "ATIVO" }, "cera");
  moveStock(visitor, { origem: "AJUSTE", origemId: "inicio" }, [{ lineId: "2", produtoId: "cera", quantidade: 9 }]);
  visitor.records(PaymentMethodSchema).create(
    {
      nome: "Pix",
      tipoPagamento: "PIX",
      descontoPercentual: 5,
      integration: { gatewayPix: { chavePix: "12345678000195" } },
    },
    "pix",
  );
});
afterAll(() => shop.close());

/**
 * The price of 24.90 lies below the original 27.50, so the tests can see whether the order keeps
 * both. Two pieces make 49.80 before freight.
 */
const cart = (quantidade = 2): PedidoJson =>
  createOrder(visitor, {
    tipo: "cart",
    pessoa: { nome: "Rita Prado", cpfCnpj: "52998224725" },
    valorFrete: 12,
    delivery: { deliveryMethod: "DELIVERY_METHOD_STANDARD" },
    tracking: { utmSource: "boletim" },
    produtos: [
      { id: "a", produtoId: "mel", nome: "Mel", quantidade, valorUnitario: 24.9, valorUnitarioOriginal: 27.5 },
    ],
  });
const method = () => visitor.records(PaymentMethodSchema).get("pix");
const stock = () => visitor.records(ProdutoSchema).get("mel").quantidadeEstoqueTotal;

it("makes an order of a cart once it is paid, with its prices, freight and origin", () => {
  const { id = "" } = cart();
  const { charge } = chargePix(visitor, orders(visitor).get(id), method(), { isOnly: true });
  // 49.80 and 12.00, less 5%.
  expect(charge.value).toBe(58.71);
  // Asking again for an unchanged cart gives the same charge, not a second code that could be paid
  // as well.
  expect(chargePix(visitor, orders(visitor).get(id), method(), { isOnly: true }).charge.id).toBe(charge.id);
  // The second settlement stands for a repeated notice of the same payment. It must answer as the
  // first did and change nothing more, which the counts at the end of this test prove.
  expect([settleCharge(visitor, charge.id!).status, settleCharge(visitor, charge.id!).status]).toEqual([
    "TRANSACTION_STATUS_AUTHORIZED",
    "TRANSACTION_STATUS_AUTHORIZED",
  ]);
  // The cart closes without payments of its own and points to the new order through
  // convertidoParaId. The payment is found on that order, under the id of the charge.
  const closed = orders(visitor).get(id);
  const order = orders(visitor).get(closed.convertidoParaId!);
  expect([closed.situacao, closed.pagamentos?.length ?? 0]).toEqual(["FECHADO", 0]);
  expect(order).toMatchObject({
    tipo: "ped",
    situacao: "FECHADO",
    valorFrete: 12,
    valorTotal: 58.71,
    valorTotalPago: 58.71,
    tracking: { utmSource: "boletim" },
    deviceInfo: { appType: "APP_TYPE_STORE" },
    produtos: [{ valorUnitario: 24.9, valorUnitarioOriginal: 27.5 }],
    pagamentos: [{ id: charge.id, situacao: "EFETIVADO" }],
  });
  // The customer paid the price he was shown, so the order needs no consent although 24.90 is
  // about 9.5% below 27.50.
  expect(order.liberacaoNecessaria ?? false).toBe(false);
  // The charge was made for the cart and now belongs to the order.
  expect(charges(visitor).get(charge.id!).originId).toBe(order.id);
  // One order, and 3 - 2 = 1 piece left. Had the second settlement counted too, there would be two
  // orders or a stock of -1.
  expect([orders(visitor).count({ match: { tipo: "ped" } }), stock()]).toEqual([1, 1]);
});

it("takes the money of the last piece also when it was sold meanwhile, and no money for a cart that changed", () => {
  const { id = "" } = cart();
  const { charge } = chargePix(visitor, orders(visitor).get(id), method(), { isOnly: true });
  settleCharge(visitor, charge.id!);
  // One piece was left and the cart wants two: 1 - 2 = -1. The sale goes through although
  // bloquearEstoqueNegativo is on, as the money has already come in.
  expect([orders(visitor).get(id).situacao, stock()]).toEqual(["FECHADO", -1]);

  const other = cart(1);
  const old = chargePix(visitor, other, method(), { isOnly: true }).charge;
  // The code was made for one piece and the cart now holds two, so the amount paid would no longer
  // fit. Settling then cancels the charge and leaves the cart open.
  changeOrder(
    visitor,
    other.id!,
    (stored) => ({ ...stored, produtos: stored.produtos!.map((line) => ({ ...line, quantidade: 2 })) }),
    { right: null },
  );
  expect(settleCharge(visitor, old.id!).status).toBe("TRANSACTION_STATUS_CANCELED");
  expect(orders(visitor).get(other.id!).situacao).toBe("PENDENTE");
});

it("charges the staff's documents too, but none that waits for a consent", async () => {
  const produtos = [
    { id: "b", produtoId: "cera", nome: "Cera", quantidade: 1, valorUnitario: 27.5, valorUnitarioOriginal: 27.5 },
  ];
  const order = createOrder(visitor, { tipo: "os", produtos });
  settleCharge(visitor, chargePix(visitor, order, method()).charge.id!);
  // Unlike a cart, this document is closed itself, under its own id.
  expect(orders(visitor).get(order.id!).situacao).toBe("FECHADO");
  // A discount of 10.00 on 27.50 is above the descontoMaximo of 5, so the document waits for a
  // consent and gets no code.
  const cheap = createOrder(visitor, {
    tipo: "ped",
    produtos: produtos.map((line) => ({ ...line, descontoValor: 10 })),
  });
  // The call sits inside then() so that an error thrown at once also becomes a rejection, which
  // outcome can turn into something to match.
  expect(await outcome(Promise.resolve().then(() => chargePix(visitor, cheap, method())))).toMatch(
    "LIBERACAO_NECESSARIA",
  );
});

it("ends the codes that ask for what is no longer owed, and keeps those for a part that still is", () => {
  const line = { id: "c", produtoId: "cera", nome: "Cera", valorUnitario: 27.5, valorUnitarioOriginal: 27.5 };
  const order = createOrder(visitor, { tipo: "ped", produtos: [{ ...line, quantidade: 4 }] });
  // Each call replaces the line by one with the given quantity, so the document is worth 27.50
  // times that number, before any discount of the method.
  const take = (quantidade: number) =>
    changeOrder(visitor, order.id!, (stored) => ({ ...stored, produtos: [{ ...line, quantidade }] }), { right: null });
  const charge = (part?: number) => chargePix(visitor, orders(visitor).get(order.id!), method(), { part }).charge.id!;
  const status = (id: string) => charges(visitor).get(id).status?.replace("TRANSACTION_STATUS_", "");

  // The code asks for all of 4 pieces, 110.00 before the discount. With 5 pieces that is no longer
  // the whole, so it ends, and settling it later doesn't bring it back.
  const whole = charge();
  take(5);
  expect([status(whole), settleCharge(visitor, whole).status]).toEqual(["CANCELED", "TRANSACTION_STATUS_CANCELED"]);
  // A part of 40.00 still fits into 3 pieces at 82.50 and stays. One piece at 27.50 is less than
  // the part, so the code ends.
  const part = charge(40);
  take(3);
  expect(status(part)).toBe("PENDING");
  take(1);
  expect(status(part)).toBe("CANCELED");

  // A part that is paid ends the code for the whole, and not itself.
  take(4);
  const rest = charge();
  // The copy drops the id so that it becomes a charge of its own beside the first. Its 30.00 leave
  // the order of 110.00 open, but the code for the whole now asks too much.
  const card = charges(visitor).create({ ...charges(visitor).get(rest), id: undefined, value: 30 });
  expect([settleCharge(visitor, card.id!).status, status(rest)]).toEqual(["TRANSACTION_STATUS_AUTHORIZED", "CANCELED"]);
  expect(orders(visitor).get(order.id!)).toMatchObject({ situacao: "PENDENTE", valorTotalPago: 30 });
  // Whoever waits for his card's answer is not charged twice: his charge stays.
  const unsure = charge();
  // The same change of quantity cancelled the code for the whole above. Here the timeout mark
  // alone keeps the charge pending.
  charges(visitor).update(unsure, { ...charges(visitor).get(unsure), timeout: true });
  take(5);
  expect(status(unsure)).toBe("PENDING");
});

it("tells who sold it that a customer has paid, unless he has just shown the code himself", () => {
  const ana = shop.as("loja.admin");
  // Ana makes the order both times, and only the one who charges and settles differs. The title is
  // matched with the order's number, so messages about other orders don't count.
  const sell = (by: Context) => {
    const produtos = [{ id: "a", produtoId: "cera", nome: "Cera", quantidade: 1, valorUnitario: 27.5 }];
    const order = createOrder(ana, { tipo: "ped", pessoa: { nome: "Nilo" }, produtos });
    settleCharge(by, chargePix(by, order, method()).charge.id!);
    return inboxOf(ana, "loja.admin").filter(({ title }) => title === `Pedido Nº ${order.numero} foi pago`).length;
  };
  expect([sell(visitor), sell(ana)]).toEqual([1, 0]);
});
