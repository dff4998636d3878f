/*
 * Checks discount rules at two levels. The first block feeds hand-built pieces and sales to holds,
 * discountOf and bestOf, where amounts are whole cents; the later tests send requests to one test
 * shop, where amounts are decimal currency values. That shop, its products, people and settings
 * are built once and shared by the later tests, while rules are removed after each one. Orders,
 * price tables and changed settings stay, so a test that makes them removes, cancels or resets
 * what could alter a later price. Most request tests move the clock between calls, because what a
 * line costs depends on when it was ordered.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { ApprovalSchema, type ApprovalJson } from "#schema/approval/approval_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { TransactionSchema } from "#schema/checkout/checkout_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import {
  DescontoSchema,
  type DescontoJson,
  type GetDescontoResponseJson,
  type GetDescontosProdutosResponseJson,
  type ValidateCouponResponseJson,
} from "#schema/desconto/desconto_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { bestOf, discountOf, holds, type Piece, type Sale } from "./discountRules.ts";

/**
 * Gross is the price of the whole line in cents, not of one unit: two coffees at 32.90 make 6580.
 * Own is the part already taken off by hand, also in cents. The piece's id doubles as its item id,
 * so the shares in the expectations can be read by product.
 */
const piece = (id: string, gross: number, more: Partial<Piece> = {}): Piece => ({
  id,
  itemIds: [id],
  service: false,
  categoryIds: [],
  quantity: 1,
  gross,
  own: 0,
  ...more,
});
/**
 * The default value of 10,000 cents is the 100.00 that the cases on the minimum amount compare
 * with. A date-time text without an offset is read as local time, so the hours in the tables are
 * shop hours in the time zone of the process.
 */
const saleAt = (at: string, more: Partial<Sale> = {}): Sale => ({
  pieces: [],
  value: 10_000,
  channel: "CANAL_VENDA_LOJA_FISICA",
  at: new Date(at),
  ...more,
});

describe("a rule", () => {
  // 6 March 2026 is a Friday and the 7th a Saturday; the cases on weekdays and on the last day
  // depend on that pair of dates.
  const friday = { diaSemanaSexta: true };
  // The end of an hour window is exclusive, while the minimum amount is inclusive. A window from
  // 22:00 to 02:00 belongs to the day on which it opens: 01:30 on Saturday is still Friday's, but
  // 01:30 on Friday is Thursday's and fails. The last day follows the same idea: its end date
  // counts as a whole local day, and a night window that opened on it runs on after midnight.
  it.each<[string, DescontoJson, Sale, boolean]>([
    ["without conditions", {}, saleAt("2026-03-06T10:00"), true],
    ["before its end", { horaFim: "11:00" }, saleAt("2026-03-06T10:59"), true],
    ["at its end", { horaFim: "11:00" }, saleAt("2026-03-06T11:00"), false],
    [
      "past midnight, of the day before",
      { ...friday, horaInicio: "22:00", horaFim: "02:00" },
      saleAt("2026-03-07T01:30"),
      true,
    ],
    [
      "past midnight, of the same day",
      { ...friday, horaInicio: "22:00", horaFim: "02:00" },
      saleAt("2026-03-06T01:30"),
      false,
    ],
    ["on another day", friday, saleAt("2026-03-07T10:00"), false],
    ["on its last day", { validadeAte: "2026-03-06T03:00:00Z" }, saleAt("2026-03-06T23:59"), true],
    ["the day after", { validadeAte: "2026-03-06T03:00:00Z" }, saleAt("2026-03-07T00:00"), false],
    [
      "past midnight, of its last day",
      { validadeAte: "2026-03-06T03:00:00Z", horaInicio: "22:00", horaFim: "02:00" },
      saleAt("2026-03-07T01:30"),
      true,
    ],
    ["for exactly its amount", { valorVendaMaiorQue: 100 }, saleAt("2026-03-06T10:00"), true],
    ["below its amount", { valorVendaMaiorQue: 100.01 }, saleAt("2026-03-06T10:00"), false],
    ["of the store", { canais: ["CANAL_VENDA_LOJA_VIRTUAL"] }, saleAt("2026-03-06T10:00"), false],
    [
      "of another group",
      { tipoGrupo: "TIPO_GRUPO_PESSOAS", grupoId: "a" },
      saleAt("2026-03-06T10:00", { groupId: "b" }),
      false,
    ],
    ["of a price table", { tabelasPreco: ["x"] }, saleAt("2026-03-06T10:00", { priceTables: ["avista", "x"] }), true],
    ["switched off", { situacao: "SITUACAO_DESCONTO_INATIVO" }, saleAt("2026-03-06T10:00"), false],
  ])("%s", (_name, rule, sale, expected) => expect(holds(rule, sale)).toBe(expected));

  // Coffee and tea share a category and together make three units worth 7580 cents, which is what
  // the cases on quantities and on spreading count on.
  const coffee = piece("cafe", 6580, { quantity: 2, categoryIds: ["bebidas"] });
  const tea = piece("cha", 1000, { categoryIds: ["bebidas"] });
  // The cake has 33 cents off by hand and no category. A rule that isn't cumulative leaves it out,
  // so it is missing from most of the expected shares; a cumulative one of 100% can still take
  // 3333 - 33 = 3300.
  const cake = piece("bolo", 3333, { own: 33 });
  // An amount given once is spread by gross in whole cents that add up again: 1000 over 6580 and
  // 1000 gives 868 and 132, and a cap of 500 gives 434 and 66. Despite its name,
  // quantidadeMaiorQue is met at exactly its number, counted over the whole entry: two coffees and
  // one tea reach 3. With pagas, the cheapest unit is free, here the tea at 1000, and that sum is
  // spread in the same way.
  it.each<[string, DescontoJson, Record<string, number>]>([
    [
      "all but an excepted item",
      { todosOsItens: true, descontoPercentual: 10, itens: [{ itemId: "cha", excecao: true }] },
      { cafe: 658 },
    ],
    [
      "a category without its exception",
      { descontoPercentual: 10, itens: [{ categoriaId: "bebidas" }, { itemId: "cafe", excecao: true }] },
      { cha: 100 },
    ],
    [
      "an entry of its own before the category's",
      { descontoPercentual: 10, itens: [{ categoriaId: "bebidas" }, { itemId: "cha", descontoPercentual: 50 }] },
      { cafe: 658, cha: 500 },
    ],
    [
      "from a quantity on",
      { descontoPercentual: 10, itens: [{ categoriaId: "bebidas", quantidadeMaiorQue: 3 }] },
      { cafe: 658, cha: 100 },
    ],
    ["not below it", { descontoPercentual: 10, itens: [{ categoriaId: "bebidas", quantidadeMaiorQue: 4 }] }, {}],
    ["for each unit", { itens: [{ itemId: "cafe", discountValue: 1.5 }] }, { cafe: 300 }],
    [
      "each third piece, the cheapest one, as a part of all: whoever brings one back must not keep the free one",
      { itens: [{ categoriaId: "bebidas", quantidadeMaiorQue: 3, pagas: 2 }] },
      { cafe: 868, cha: 132 },
    ],
    [
      "one of two, and nothing for the third",
      { itens: [{ categoriaId: "bebidas", quantidadeMaiorQue: 2, pagas: 1 }] },
      { cafe: 868, cha: 132 },
    ],
    ["once for the sale", { todosOsItens: true, descontoValor: 10 }, { cafe: 868, cha: 132 }],
    [
      "beside what was given by hand",
      { todosOsItens: true, descontoPercentual: 100, cumulativo: true },
      { cafe: 6580, cha: 1000, bolo: 3300 },
    ],
    ["up to its cap", { todosOsItens: true, descontoPercentual: 10, descontoMaximoValor: 5 }, { cafe: 434, cha: 66 }],
  ])("gives %s", (_name, rule, shares) =>
    expect(Object.fromEntries(discountOf(rule, [coffee, tea, cake]).shares)).toEqual(shares),
  );

  it("gives who fills his own cart one of a present, and whom the staff serve as many as they put there", () => {
    // The same rule and pieces are priced twice, with nothing changed but who filled the cart, so
    // a difference in cents can come from selfServed alone.
    const centsOf = (selfServed: boolean, descontoPercentual = 100) =>
      discountOf(
        { valorVendaMaiorQue: 30, itens: [{ categoriaId: "bebidas", descontoPercentual }] },
        [coffee, tea, cake].map((one) => ({ ...one, selfServed })),
      ).cents;
    // Served by staff, both coffees and the tea are free: 6580 + 1000 = 7580. In a cart that the
    // buyer fills himself, one unit is free, and it is the cheapest, the tea at 1000. Otherwise he
    // could add any number of presents.
    expect([centsOf(false), centsOf(true)]).toEqual([7580, 1000]);
    // On notes, presents cost a cent.
    expect([centsOf(false, 99.9), centsOf(true, 99.9)]).toEqual([7572, 999]);
    // One that a purchase earns may cost a real. What is sold off to everybody for it has that price for each piece.
    const pieces = [piece("caneca", 9000, { quantity: 3, selfServed: true })];
    // Three mugs at 3000 each with 97% off. Whether this is a present or a sale price depends on
    // the minimum amount alone, which the next call sets to 0 and then to 30.
    const soldOff = { itens: [{ tipoItem: "TIPO_ITEM_PRODUTO", itemId: "caneca", descontoPercentual: 97 }] } as const;
    // Without a minimum each mug is reduced: 97% of 9000 is 8730. With one it is a present, so a
    // single mug is reduced: 97% of 3000 is 2910.
    expect(
      [0, 30].map(
        (valorVendaMaiorQue) => discountOf({ ...soldOff, itens: [...soldOff.itens], valorVendaMaiorQue }, pieces).cents,
      ),
    ).toEqual([8730, 2910]);
    // Both packets may be wrapped.
    const wrapping = piece("embalagem", 1500, { quantity: 3, service: true, selfServed: true });
    // A free service follows the number of goods it can go with. Three wrappings at 500 stand
    // beside two coffees, so two of them are free, 1000 in all, and the third is paid.
    const itens = [{ tipoItem: "TIPO_ITEM_SERVICO", itemId: "embalagem", descontoPercentual: 100 } as const];
    // At 90,000 for three, one wrapping costs 30,000 and a coffee 3290. It no longer counts as
    // something that goes with each unit, so one is free and not two.
    expect(discountOf({ itens }, [coffee, wrapping]).cents).toBe(1000);
    // What costs more than they do is a present of its own.
    expect(discountOf({ itens }, [coffee, { ...wrapping, gross: 90_000 }]).cents).toBe(30_000);
  });

  it("comes by priority, then by what it gives", () => {
    // The rule with the highest priority gives nothing on coffee, so it drops out instead of
    // blocking the others. Of the two with priority 2, 8% beats 5%. The 50% has no priority and
    // loses although it would give by far the most.
    const rules: DescontoJson[] = [
      { id: "large", todosOsItens: true, descontoPercentual: 50 },
      { id: "first", todosOsItens: true, descontoPercentual: 5, prioridade: 2 },
      { id: "second", todosOsItens: true, descontoPercentual: 8, prioridade: 2 },
      { id: "nothing", itens: [{ itemId: "other" }], descontoPercentual: 90, prioridade: 9 },
    ];
    expect(bestOf(rules, saleAt("2026-03-06T10:00", { pieces: [coffee] }))?.rule.id).toBe("second");
  });

  it("gives the free piece that was advertised, also while one of the pieces is on offer", () => {
    // With four units at 1000, the first rule frees one of them, worth 1000, and the second takes
    // 30% off the coffees, worth 600. Were the coffees taken by their own offer first, the two
    // teas left could not make up three pieces, and the advertised free one would be lost.
    const rules: DescontoJson[] = [
      { id: "three", itens: [{ categoriaId: "bebidas", quantidadeMaiorQue: 3, pagas: 2 }] },
      { id: "coffee", itens: [{ itemId: "cafe" }], descontoPercentual: 30 },
    ];
    const pieces = [coffee, tea].map((one) => ({ ...one, quantity: 2, gross: 2000 }));
    expect(bestOf(rules, saleAt("2026-03-06T10:00", { pieces }))).toMatchObject({ rule: { id: "three" }, cents: 1000 });
  });

  it("holds beside another one that reduces other items", () => {
    // Rules that aren't cumulative share out the items between them, each item going to one rule,
    // and the cumulative one comes on top of them all. The coffees still count towards the three
    // drinks that the fourth rule needs, although their own discount comes from the second.
    const rules: DescontoJson[] = [
      { nome: "Tudo", todosOsItens: true, descontoPercentual: 10 },
      { nome: "Café", itens: [{ itemId: "cafe" }], descontoPercentual: 20 },
      { nome: "Chá", itens: [{ itemId: "cha" }], descontoPercentual: 5 },
      { nome: "Bebidas", itens: [{ categoriaId: "bebidas", quantidadeMaiorQue: 3 }], descontoPercentual: 15 },
      { nome: "Fidelidade", todosOsItens: true, descontoPercentual: 1, cumulativo: true },
    ];
    const found = bestOf(rules, saleAt("2026-03-06T10:00", { pieces: [coffee, tea, piece("bolo", 3000)] }))!;
    // Coffee gets 20% of 6580 = 1316, tea 15% of 1000 = 150, where the 5% rule loses, and the cake
    // 10% of 3000 = 300. The last 1% is taken from the gross and not from what is left: 66, 10 and
    // 30. That makes 1382, 160 and 330, in all 1872. Names are joined in the order in which the
    // rules were applied.
    expect([found.rule.nome, found.cents, Object.fromEntries(found.shares)]).toEqual([
      "Café, Bebidas, Tudo, Fidelidade",
      1872,
      { cafe: 1382, cha: 160, bolo: 330 },
    ]);
  });
});

/**
 * One shop serves the tests below, so what one of them leaves behind is there for the next.
 */
let shop: TestCompanies;
let ana: Context;
let seller: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  // The seller may read, create and change orders, quotes and discount rules. The permission to
  // release a larger discount isn't among these nine keys, and the approval test needs him to be
  // without it.
  const keys = ["vendas.pedido", "vendas.orcamento", "vendas.desconto"].flatMap((prefix) =>
    ["consulta", "cria", "altera"].map((action) => `${prefix}.${action}`),
  );
  const group = ana
    .records(UserGroupSchema)
    .create({ name: "Vendas", permissions: Object.fromEntries(keys.map((key) => [key, {}])) });
  shop.system.users.create(
    {
      name: "Bruno",
      email: "bruno@x.example",
      username: "bruno",
      defaultOrgId: "loja",
      orgs: { loja: { orgId: "loja", groupId: group.id, status: "USER_STATUS_ACTIVE" } },
    },
    "bruno",
  );
  seller = shop.as("bruno");
  // The ceiling of 5% is what the approval test measures against: a seller's rule of 30% needs
  // consent and one of 3% does not. It also shows that a rule's own 10% isn't held against the
  // seller who rings up the order.
  ana.records(ConfigSchema).create({ nome: "Loja", vendas: { descontoMaximo: 5 } }, "loja");
  ana.records(CategoriaSchema).create({ nome: "Mercearia" }, "mercearia");
  // Coffee hangs below the grocery category through its parent, so a rule written for the parent
  // has to look up the tree to reach it.
  ana.records(CategoriaSchema).create({ nome: "Cafés", parentId: "mercearia" }, "cafes");
  const products = ana.records(ProdutoSchema);
  products.create({ nome: "Café", un: "UN", valorUnitario: 32.9, categoriaId: "cafes", situacao: "ATIVO" }, "cafe");
  products.create(
    { nome: "Café da casa", un: "UN", valorUnitario: 20, categoriaId: "cafes", situacao: "ATIVO" },
    "casa",
  );
  // Honey has no category, so a rule for a category leaves it at its full 27.50 and it serves as
  // the control line in mixed orders.
  products.create({ nome: "Mel", un: "UN", valorUnitario: 27.5, situacao: "ATIVO" }, "mel");
  // A price of 200 keeps the sums below easy to check: each per cent is worth 2.00.
  products.create({ nome: "Cesta", un: "UN", valorUnitario: 200, situacao: "ATIVO" }, "cesta");
  ana
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");
  for (const name of ["rita", "saulo"]) ana.records(PersonSchema).create({ name }, name);
});
// Rules would otherwise go on reducing the orders of the next test, and a clock left standing
// would decide whether they apply. Orders are not cleared here, which matters for tests on a
// customer's first purchase.
afterEach(() => {
  vi.useRealTimers();
  for (const { id } of ana.records(DescontoSchema).list()) ana.records(DescontoSchema).remove(id!);
});
afterAll(() => shop.close());

/**
 * Calls go out as the seller unless another user is passed, so a test that names nobody also
 * proves that the seller's permissions are enough.
 */
const post = <T = { pedido: PedidoJson }>(path: string, body: object, who = seller) =>
  shop.call<T>(who, "POST", path, body);
/**
 * Rules are made by the admin by default, since most of them exceed the 5% that a seller may grant
 * without consent. The returned rule carries the id that later calls need.
 */
const makeRule = async (desconto: DescontoJson, who = ana) =>
  (await post<{ desconto: DescontoJson }>("/descontos", { desconto }, who)).desconto;
/**
 * The type stands before the spread, so a caller that passes "orc" gets a quote instead of a sale.
 */
const order = async (pedido: PedidoJson) => (await post("/pedidos", { pedido: { tipo: "ped", ...pedido } })).pedido;
/**
 * Nothing but Date is faked. Timers keep running, so requests and waits that rely on them still
 * finish while the clock shows the chosen moment. The text has no offset and is read as local
 * time.
 */
const setTime = (text: string) => vi.useFakeTimers({ now: new Date(text), toFake: ["Date"] });

it("takes 10% off coffee on working mornings, to the cent, and asks nobody", async () => {
  const days = {
    diaSemanaSegunda: true,
    diaSemanaTerca: true,
    diaSemanaQuarta: true,
    diaSemanaQuinta: true,
    diaSemanaSexta: true,
  };
  // There is no start hour, so the rule holds from midnight until 11:00. The category is the
  // parent of the one that coffee is in, and the house blend is taken out by its own entry.
  await makeRule({
    nome: "Café da manhã",
    ...days,
    horaFim: "11:00",
    descontoPercentual: 10,
    itens: [{ categoriaId: "mercearia" }, { itemId: "casa", excecao: true }],
  });
  setTime("2026-03-07T09:00");
  const saturday = await order({
    produtos: [
      { produtoId: "cafe", quantidade: 2 },
      { produtoId: "mel", quantidade: 1 },
    ],
  });
  // Saturday isn't among the days, so both lines cost their full price: 2 x 32.90 + 27.50 = 93.30.
  expect(saturday.valorTotal).toBe(93.3);
  setTime("2026-03-06T09:00");
  // The order starts empty and grows line by line under ids chosen here. Adding and removing the
  // excepted house blend in between checks that the discount is worked out anew for what is left.
  const { id = "" } = await order({});
  await post(`/pedidos/${id}/produtos`, { productId: "c", product: { produtoId: "cafe", quantidade: 2 } });
  await post(`/pedidos/${id}/produtos`, { productId: "h", product: { produtoId: "casa", quantidade: 1 } });
  await shop.call(seller, "DELETE", `/pedidos/${id}/produtos/h`);
  const { pedido } = await post(`/pedidos/${id}/produtos`, {
    productId: "m",
    product: { produtoId: "mel", quantidade: 1 },
  });
  // Coffee is 65.80 less 6.58, honey stays at 27.50, together 86.72. The applied discount names
  // the line that it reduced, so it can be told apart from one given by hand.
  expect([pedido.valorTotal, pedido.descontoAplicado]).toMatchObject([
    86.72,
    { nome: "Café da manhã", valor: 6.58, itens: [{ itemId: "c", valor: 6.58 }] },
  ]);
  // The page sends the line back as it shows it, with one more.
  const line = pedido.produtos![0]!;
  // The line carries the 6.58 that the rule gave. If that were taken for the seller's own
  // discount, it would stay fixed or be added to the new one, and at 10% it would also need a
  // release. Instead it is worked out afresh: 10% of 98.70 is 9.87, and the total is 88.83 + 27.50
  // = 116.33.
  const more = await shop.call<{ pedido: PedidoJson }>(seller, "PUT", `/pedidos/${id}/produtos/c`, {
    product: { ...line, quantidade: 3 },
  });
  expect([
    more.pedido.produtos![0]!.descontoValor,
    more.pedido.valorTotal,
    more.pedido.liberacaoNecessaria ?? false,
  ]).toEqual([9.87, 116.33, false]);
  // A larger discount that Ana types takes the place of the rule's, whole; without it the rule is back.
  const change = async (descontoValor: number) => {
    // The line is read again before each change, so what goes back is the current one with its
    // current discount, as a page would send it. That matters from the second change on, when the
    // shown discount is already one typed by hand.
    const [shown] = (await shop.call<{ pedido: PedidoJson }>(ana, "GET", `/pedidos/${id}`)).pedido.produtos!;
    return (
      await shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${id}/produtos/c`, {
        product: { ...shown, descontoValor },
      })
    ).pedido.produtos![0]!;
  };
  expect([(await change(20)).descontoValor, (await change(25)).descontoValor, (await change(0)).descontoValor]).toEqual(
    [20, 25, 9.87],
  );
  // At noon it is paid as it was offered.
  setTime("2026-03-06T12:00");
  const paid = await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 116.33 }] });
  expect([paid.pedido.situacao, paid.pedido.valorTotal]).toEqual(["FECHADO", 116.33]);
});

it("keeps the seller's own discount apart, and a converted quote's discount", async () => {
  // This rule is cumulative, so it comes on top of the 6.00 typed by the seller: 4% of 200 is
  // 8.00, the line shows 14.00 in all, and the quote costs 186.
  await makeRule({ nome: "Tudo", todosOsItens: true, descontoPercentual: 4, cumulativo: true });
  const quote = await order({ tipo: "orc", produtos: [{ produtoId: "cesta", quantidade: 1, descontoValor: 6 }] });
  expect([quote.valorTotal, quote.produtos![0]!.descontoValor, quote.descontoAplicado?.valor]).toEqual([186, 14, 8]);
  // The rule is gone before the quote is converted, so the 186 can come from nothing but the quote
  // itself. The entry of the applied discount must point to the line of the new sale, whose id is
  // compared here. A clone is a new order at today's terms: it keeps the 6.00 by hand, loses the
  // 8.00 and costs 194.
  await shop.call(ana, "DELETE", `/descontos/${quote.descontoAplicado!.id}`);
  const { pedido } = await post(`/pedidos/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
  expect([pedido.valorTotal, pedido.descontoAplicado?.itens?.[0]?.itemId]).toEqual([186, pedido.produtos![0]!.id]);
  const { pedido: copy } = await post(`/pedidos/${quote.id}/clone`, {});
  expect([copy.valorTotal, copy.descontoAplicado]).toEqual([194, undefined]);
});

it("gives the last use of a coupon to one buyer, and frees it with his order", async () => {
  // 10% of 200 would be 20, but the cap holds it at 15, so the order costs 185. With a limit of
  // one use the first order exhausts the coupon, and releaseOnCancel lets a cancelled order give
  // the use back. The code is stored and typed in different case on purpose: both spellings must
  // find it.
  const rule = await makeRule({
    nome: "Boas-vindas",
    tipo: "TIPO_DESCONTO_CUPOM",
    todosOsItens: true,
    descontoPercentual: 10,
    descontoMaximoValor: 15,
    coupon: { code: "bem10", usageLimit: 1, releaseOnCancel: true },
  });
  const produtos = [{ produtoId: "cesta", quantidade: 1 }];
  const first = await order({ produtos, cupomCodigo: "BEM10" });
  expect([first.valorTotal, first.cupomAplicado?.valor]).toEqual([185, 15]);
  expect(await outcome(order({ produtos, cupomCodigo: "bem10" }))).toMatch("já foi usado todas as vezes");
  const use = { code: "BEM10", orderId: first.id };
  // The order has already taken the use by being created. Reporting it again for the same order
  // must not count twice: the count stays at 1 and the answer says that the coupon is used up.
  expect(await post("/descontos/cupom/usa", use)).toMatchObject({
    wasExhausted: true,
    usage: { orderId: first.id },
    desconto: { coupon: { usageCount: 1 } },
  });
  // An old page saves the rule with the uses it knew.
  await shop.call(ana, "PUT", `/descontos/${rule.id}`, { desconto: { ...rule, nome: "Bem-vindo" } });
  expect(await outcome(order({ produtos, cupomCodigo: "BEM10" }))).toMatch("já foi usado todas as vezes");
  // Deleted, it gives its use back; restored, it has its price and its use again.
  ana.records(PedidoSchema).delete(first.id!);
  // Deleting frees the use and restoring takes it again, so the next buyer is still refused. After
  // the cancellation the use is free for good, and the same code gives 185 once more.
  ana.records(PedidoSchema).restore(first.id!);
  expect(await outcome(order({ produtos, cupomCodigo: "BEM10" }))).toMatch("já foi usado todas as vezes");
  await post(`/pedidos/${first.id}/cancel`, { reason: "Desistiu" });
  expect((await order({ produtos, cupomCodigo: "BEM10" })).valorTotal).toBe(185);
});

it("passes the use of a coupon on with the sale that it belongs to, and back", async () => {
  // Both coupons have a single use, so a use that is lost or counted twice on its way between
  // sales shows at once as a wrong count or a wrong refusal.
  for (const code of ["FEIRA", "OUTRO"])
    await makeRule({
      nome: code,
      tipo: "TIPO_DESCONTO_CUPOM",
      todosOsItens: true,
      descontoPercentual: 10,
      coupon: { code, usageLimit: 1, releaseOnCancel: true },
    });
  const produtos = [{ produtoId: "cesta", quantidade: 1 }];
  // The count is read through the rule list and not from a remembered rule, since each step below
  // moves it. A count that is missing from the answer is taken as zero.
  const uses = async () => {
    const { descontoList = [] } = await post<{ descontoList: DescontoJson[] }>("/descontos/list", {}, ana);
    return descontoList.find(({ nome }) => nome === "FEIRA")!.coupon!.usageCount ?? 0;
  };
  // What was made of a quote is deleted: the quote goes on promising its price, and nobody else gets the last use.
  const quote = await order({ tipo: "orc", produtos, cupomCodigo: "FEIRA" });
  const convert = () => post(`/pedidos/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" }, ana);
  const { pedido: made } = await convert();
  await shop.call(ana, "DELETE", `/pedidos/${made.id}`);
  // The sale is deleted but the count stays at 1: the use has gone back to the quote and not to
  // the public, so a stranger's order is refused. Converting again then works at 180, still with
  // the one use.
  expect([await uses(), await outcome(order({ produtos, cupomCodigo: "FEIRA" }))]).toEqual([
    1,
    expect.stringMatching("já foi usado todas as vezes"),
  ]);
  const { pedido: again } = await convert();
  expect([again.valorTotal, await uses()]).toEqual([180, 1]);
  // Cancelling the sale hands the use back to the quote, and cancelling the quote frees it. It
  // takes both to bring the count down to 0.
  await post(`/pedidos/${again.id}/cancel`, { reason: "Desistiu" }, ana);
  await post(`/pedidos/${quote.id}/cancel`, { reason: "Desistiu" }, ana);
  expect(await uses()).toBe(0);

  // A merged sale that ends gives the use back to the one that had it.
  const [plain, own] = [await order({ produtos }), await order({ produtos, cupomCodigo: "FEIRA" })];
  const { pedido: merged } = await post("/pedidos/mescla", { tipo: "ped", ids: [plain.id, own.id] }, ana);
  await post(`/pedidos/${merged.id}/cancel`, { reason: "Engano" }, ana);
  // The merged sale held the use of one of its two sources. After its cancellation that source has
  // its price of 180 and the use again, so the count is 1 and not 0.
  expect([await uses(), ana.records(PedidoSchema).get(own.id!).valorTotal]).toEqual([1, 180]);
  for (const { id } of [plain, own]) await post(`/pedidos/${id}/cancel`, { reason: "Desistiu" }, ana);
  expect(await uses()).toBe(0);

  // Joined tables keep the coupon of either, also for what is ordered next. Two coupons do not fit into one bill.
  const sit = (number: number, cupomCodigo = "") =>
    order({ produtos, cupomCodigo, consumptionControl: { type: "table", number } });
  // The first bill passed is the one that survives, because its table number is the target. The
  // checks below therefore go on with its id.
  const join = (...bills: PedidoJson[]) =>
    post(
      "/mesas/merge",
      {
        sources: bills.map(({ id, consumptionControl }) => ({ orderId: id, number: consumptionControl!.number })),
        targetNumber: bills[0]!.consumptionControl!.number,
      },
      ana,
    );
  const [first, second, third] = [await sit(1), await sit(2, "FEIRA"), await sit(3, "OUTRO")];
  await join(first, second);
  const { pedido: whole } = await post(`/pedidos/${first.id}/produtos`, { product: produtos[0]! });
  // Three baskets make 600, and 10% off leaves 540: the coupon came from the second table, yet it
  // also covers the first table's basket and the one ordered after joining. Its use is still
  // counted once.
  expect([whole.valorTotal, await uses()]).toEqual([540, 1]);
  expect(await outcome(join(first, third))).toMatch("leva um cupom só");
  await post(`/pedidos/${first.id}/cancel`, { reason: "Foram embora" }, ana);
  expect(await uses()).toBe(0);
});

it.each(["rule", "coupon"])(
  "keeps the discount of a %s that was switched off or deleted since, for what had it",
  async (kind) => {
    // Each kind is ended in two ways, switched off by PUT and removed by DELETE, and what was sold
    // before must come out the same.
    for (const end of ["PUT", "DELETE"]) {
      const isCoupon = kind === "coupon";
      const rule = await makeRule({
        nome: "Cestas",
        todosOsItens: true,
        descontoPercentual: 5,
        ...(isCoupon && { tipo: "TIPO_DESCONTO_CUPOM", coupon: { code: end, usageLimit: 1 } }),
      });
      const produtos = [{ produtoId: "cesta", quantidade: 1 }];
      const { id, valorTotal } = await order({ produtos, ...(isCoupon && { cupomCodigo: end }) });
      // These short waits give the order, the end of the rule and the next line different times.
      // Within the same millisecond it could not be told whether the line came before or after the
      // change.
      await new Promise((resolve) => setTimeout(resolve, 2));
      const desconto = { ...rule, situacao: "SITUACAO_DESCONTO_INATIVO" };
      await shop.call(ana, end, `/descontos/${rule.id}`, end === "PUT" ? { desconto } : {});
      await new Promise((resolve) => setTimeout(resolve, 2));
      const { pedido } = await post(`/pedidos/${id}/produtos`, { product: { produtoId: "cesta", quantidade: 1 } });
      // The basket sold under the rule keeps 190, and the one added later costs the full 200,
      // which makes 390. A new order shows that the rule is really over, at 200.
      expect([valorTotal, pedido.valorTotal, (await order({ produtos })).valorTotal]).toEqual([190, 390, 200]);
    }
  },
);

it("keeps each of two offers that were deleted since, for what had them", async () => {
  const rules = [
    await makeRule({ nome: "Cestas", itens: [{ itemId: "cesta" }], descontoPercentual: 5 }),
    await makeRule({ nome: "Mel", itens: [{ itemId: "mel" }], descontoPercentual: 4 }),
  ];
  const produtos = ["cesta", "mel"].map((produtoId) => ({ produtoId, quantidade: 1 }));
  const { id, valorTotal } = await order({ produtos });
  await new Promise((resolve) => setTimeout(resolve, 2));
  for (const rule of rules) await shop.call(ana, "DELETE", `/descontos/${rule.id}`);
  const { pedido } = await post(`/pedidos/${id}/produtos`, { product: { produtoId: "casa", quantidade: 1 } });
  // Basket 190 and honey 27.50 less 4%, 26.40, make 216.40. The house blend adds its plain 20.00,
  // and recalculating the order must not drop either of the two ended offers.
  expect([valorTotal, pedido.valorTotal]).toEqual([216.4, 236.4]);
});

it("costs at once what the whole costs, when sales or tables become one: a coupon once, at the customer's own prices", async () => {
  await makeRule({
    nome: "Vinte",
    tipo: "TIPO_DESCONTO_CUPOM",
    todosOsItens: true,
    descontoValor: 20,
    valorVendaMaiorQue: 100,
    coupon: { code: "VINTE" },
  });
  // The table applies by itself to one customer and lowers the basket from 200 to 150. This makes
  // it visible in the total whose prices a merged bill follows.
  const table = ana.records(TabelaPrecoSchema).create({
    nome: "Clube",
    aplicacao: "APLICACAO_AUTOMATICA",
    clientes: [{ clienteId: "rita" }],
    itens: [{ produtoId: "cesta", preco: 150 }],
  });
  const produtos = [{ produtoId: "cesta", quantidade: 1 }];
  // With the default number of 0 the spread adds nothing and the order is an ordinary sale; any
  // other number seats it at that table.
  const sell = (id: string, number = 0) =>
    order({
      produtos,
      pessoa: { id },
      cupomCodigo: "VINTE",
      ...(number && { consumptionControl: { type: "table", number } }),
    });
  const ids = [(await sell("saulo")).id, (await sell("saulo")).id];
  // Each sale costs 180 by itself. The merged one costs 400 - 20 = 380 and not 360, because the
  // fixed amount of the coupon is given once for the whole.
  expect((await post("/pedidos/mescla", { tipo: "ped", ids }, ana)).pedido.valorTotal).toBe(380);
  const join = async (first: string, second: string) => {
    const sources = [
      { number: 1, orderId: (await sell(first, 1)).id },
      { number: 2, orderId: (await sell(second, 2)).id },
    ];
    await post("/mesas/merge", { sources, targetNumber: 1 }, ana);
    const { id, valorTotal, pessoa } = ana.records(PedidoSchema).get(sources[0]!.orderId!);
    // Cancelling ends the bill, so the next pair can sit at tables 1 and 2 again.
    await post(`/pedidos/${id}/cancel`, { reason: "Foram embora" }, ana);
    return [pessoa?.id, valorTotal];
  };
  // The customer of the target bill decides, and if it has none, the one of the other bill does.
  // At usual prices two baskets come to 400 - 20 = 380, at the customer's own to 300 - 20 = 280,
  // for both baskets and not just for the one that he brought.
  expect([await join("saulo", "rita"), await join("rita", "saulo"), await join("", "rita")]).toEqual([
    ["saulo", 380],
    ["rita", 280],
    ["rita", 280],
  ]);
  // Clean-up after each test covers rules but not price tables. Left in place, this one would sell
  // the basket at 150 to the same customer further down.
  ana.records(TabelaPrecoSchema).remove(table.id!);
});

it("gives what it gave when a line was ordered, or the coupon typed, also once its terms have changed", async () => {
  const wait = () => new Promise((resolve) => setTimeout(resolve, 2));
  const produtos = [{ produtoId: "cesta", quantidade: 1 }];
  // The wait before the change separates it from the order already placed, the one after it from
  // the line still to come.
  const change = async (rule: DescontoJson, descontoPercentual: number) => {
    await wait();
    await shop.call(ana, "PUT", `/descontos/${rule.id}`, { desconto: { ...rule, descontoPercentual } });
    await wait();
  };
  const more = async ({ id }: PedidoJson) =>
    (await post(`/pedidos/${id}/produtos`, { product: { produtoId: "cesta", quantidade: 1 } })).pedido;
  for (const cumulativo of [false, true]) {
    const rule = await makeRule({ nome: "Cestas", todosOsItens: true, descontoPercentual: 4, cumulativo });
    const first = await order({ produtos });
    await change(rule, 2);
    const whole = await more(first);
    // The first basket keeps the 4% of its time and costs 192, the second gets the 2% that holds
    // now and costs 196, together 388. Both still appear under one name, since it is the same rule
    // with different terms.
    expect([first.valorTotal, whole.valorTotal, whole.descontoAplicado?.nome]).toEqual([192, 388, "Cestas"]);
    await shop.call(ana, "DELETE", `/descontos/${rule.id}`);
  }
  const coupon = await makeRule({
    nome: "Dez",
    tipo: "TIPO_DESCONTO_CUPOM",
    todosOsItens: true,
    descontoPercentual: 4,
    coupon: { code: "DEZ" },
  });
  const sold = await order({ produtos, cupomCodigo: "DEZ" });
  await change(coupon, 1);
  // A coupon behaves differently from an automatic rule here: its terms are fixed when it is
  // typed, so the later basket also gets 4% and two cost 384. Whoever types the code after the
  // change gets 1% and pays 198.
  expect([(await more(sold)).valorTotal, (await order({ produtos, cupomCodigo: "DEZ" })).valorTotal]).toEqual([
    384, 198,
  ]);
});

it.each([0, 9])(
  "leaves each line of a converted quote the offer under which it was written (%i)",
  async (prioridade) => {
    setTime("2026-03-06T09:00");
    const validadeAte = "2026-03-06T12:00:00Z";
    await makeRule({
      nome: "Março",
      itens: [{ itemId: "cesta" }, { itemId: "mel" }],
      descontoPercentual: 5,
      validadeAte,
    });
    const quote = await order({ tipo: "orc", produtos: [{ produtoId: "cesta", quantidade: 1 }] });
    setTime("2026-03-07T09:00");
    // This offer also covers honey, and in the second run its priority of 9 beats the older one.
    // In neither run may it take over the basket, which was written under the 5% that has ended by
    // now.
    await makeRule({ nome: "Mel", itens: [{ itemId: "mel" }], descontoPercentual: 2, prioridade });
    const add = async (id = "", produtoId = "mel") =>
      (await post(`/pedidos/${id}/produtos`, { product: { produtoId, quantidade: 1 } })).pedido.valorTotal;
    // The basket stays at 190 and honey gets the offer of its own day, 27.50 less 2% = 26.95,
    // together 216.95. After the conversion two days later the house blend adds 20.00 and both
    // earlier discounts are still there.
    expect([quote.valorTotal, await add(quote.id)]).toEqual([190, 216.95]);
    setTime("2026-03-09T09:00");
    const { pedido } = await post(`/pedidos/${quote.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" });
    expect(await add(pedido.id, "casa")).toBe(236.95);
  },
);

it("tells why a coupon is refused, and slows down who guesses", async () => {
  await makeRule({ nome: "Metade", todosOsItens: true, descontoPercentual: 50 });
  await makeRule({
    nome: "Primeira",
    tipo: "TIPO_DESCONTO_CUPOM",
    todosOsItens: true,
    descontoPercentual: 60,
    somentePrimeiraCompra: true,
    coupon: { code: "NOVO" },
  });
  await makeRule({
    nome: "Pouco",
    tipo: "TIPO_DESCONTO_CUPOM",
    todosOsItens: true,
    descontoPercentual: 5,
    coupon: { code: "POUCO" },
  });
  const criterio = { itens: [{ id: "cesta", quantidade: 1, valor: 200 }] };
  // The request says that a discount is already applied, so a coupon has to beat the automatic 50%
  // to be accepted. The 60% one does with 120 against 100, the 5% one doesn't and is refused with
  // the name of the better offer.
  const check = (code: string, more = {}) =>
    post<ValidateCouponResponseJson>("/descontos/cupom/valida", {
      code,
      criterio: { ...criterio, ...more },
      temDescontoAplicado: true,
    });
  // Without a customer nobody can tell whether this is a first purchase, so the answer asks for
  // one instead of calling the code wrong.
  expect(await check("NOVO")).toMatchObject({ valid: false, message: expect.stringContaining("Informe o cliente") });
  expect(await check("NOVO", { clienteId: "rita" })).toMatchObject({
    valid: true,
    descontoElegivel: { valorDesconto: 120 },
  });
  expect(await check("POUCO")).toMatchObject({
    valid: false,
    message: expect.stringContaining('já tem o desconto "Metade"'),
  });
  expect(await post<GetDescontoResponseJson>("/descontos/elegivel", { criterio })).toMatchObject({
    descontoElegivel: { nome: "Metade", valorDesconto: 100 },
  });
  expect(
    await post<GetDescontosProdutosResponseJson>("/descontos/produtos", { produtos: [{ produtoId: "mel" }] }),
  ).toMatchObject({ descontos: [{ produtoId: "mel", percentualDesconto: 50, descontoNome: "Metade" }] });
  // With a price given, the amount is rounded to the cent, half of 33.33 being 16.67. The
  // percentage stays the rule's own 50 and isn't worked out back from the rounded amount.
  expect(
    await post<GetDescontosProdutosResponseJson>("/descontos/produtos", {
      produtos: [{ produtoId: "mel", valor: 33.33 }],
    }),
  ).toMatchObject({ descontos: [{ valorDesconto: 16.67, percentualDesconto: 50 }] });
  // Guessing is slowed down, whatever right code comes in between; an hour later it is forgotten.
  for (let time = 0; time < 5; time++) {
    await check("NOVO");
    expect(await check(`CHUTE${time}`)).toMatchObject({ valid: false });
  }
  // Five wrong codes are enough to block even a code that exists. The right code asked for before
  // each guess didn't reset the count, so mixing a known code in doesn't help.
  expect(await outcome(check("POUCO"))).toMatch("TOO_MANY_ATTEMPTS");
  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ["Date"] });
  for (let time = 0; time < 4; time++) await check(`CHUTE${time}`);
  // An hour later four new wrong codes stay below the limit, which shows that the earlier five no
  // longer count. The word "done" means that the call was answered; the coupon itself may still be
  // refused in the answer.
  expect(await outcome(check("POUCO"))).toBe("done");
  vi.useRealTimers();
});

it("leaves to each drink of a table the price of the hour in which it was ordered", async () => {
  await makeRule({
    nome: "Happy hour",
    todosOsItens: true,
    descontoPercentual: 5,
    horaInicio: "18:00",
    horaFim: "19:00",
  });
  const coupon = { tipo: "TIPO_DESCONTO_CUPOM", cumulativo: true, coupon: { code: "HOJE" } } as const;
  await makeRule({ ...coupon, nome: "Hoje", todosOsItens: true, descontoPercentual: 5, horaFim: "19:00" });
  // Switches the joining of equal items into one line. It is on for the first part, to show which
  // drinks may share a line, and off again afterwards.
  const groups = (agruparItensIguais: boolean) =>
    ana.records(ConfigSchema).update("loja", { nome: "Loja", vendas: { descontoMaximo: 5, agruparItensIguais } });
  groups(true);
  setTime("2027-04-06T17:40");
  const { id } = await order({});
  const drink = async (at: string) => {
    setTime(`2027-04-06T${at}`);
    const product = { produtoId: "cesta", quantidade: 1 };
    const { valorTotal, produtos = [] } = (await post(`/pedidos/${id}/produtos`, { product })).pedido;
    return [valorTotal, ...produtos.map(({ quantidade }) => quantidade)];
  };
  // At 18:30 a basket costs 190 and may not join the one of 17:40 at 200, so a second line opens.
  // The one of 18:40 joins that second line, and the one of 19:10 joins the first, as it has the
  // full price again: 2 x 200 + 2 x 190 = 780.
  expect([await drink("17:40"), await drink("18:30"), await drink("18:40"), await drink("19:10")]).toEqual([
    [200, 1],
    [390, 1, 1],
    [580, 1, 2],
    [780, 2, 2],
  ]);
  groups(false);
  setTime("2027-04-06T18:50");
  const produtos = [{ produtoId: "cesta", quantidade: 1 }];
  const typed = await order({ produtos, cupomCodigo: "HOJE" });
  setTime("2027-04-06T19:10");
  // At 18:50 the offer and the cumulative coupon each take 5%, leaving 180. Twenty minutes later
  // the same code is refused for a new order.
  expect([typed.valorTotal, await outcome(order({ produtos, cupomCodigo: "HOJE" }))]).toEqual([
    180,
    expect.stringContaining("não vale"),
  ]);
  const { pedido } = await post(`/pedidos/${typed.id}/produtos`, { product: { produtoId: "cesta", quantidade: 1 } });
  // The order still has its coupon, but the basket added at 19:10 lies beyond the coupon's hours
  // as well as the offer's and costs the full 200. The first one stays at 180.
  expect(pedido.valorTotal).toBe(380);
});

it("further pieces of a line have the price of their own hour, in both directions", async () => {
  await makeRule({
    nome: "Happy hour",
    todosOsItens: true,
    descontoPercentual: 30,
    horaInicio: "18:00",
    horaFim: "19:00",
  });
  const raise = async (from: string, to: string) => {
    setTime(`2027-04-06T${from}`);
    const { id, produtos } = await order({ produtos: [{ produtoId: "cesta", quantidade: 2 }] });
    setTime(`2027-04-06T${to}`);
    const [line] = produtos!;
    // The line is sent twice, once changed and once, as known, in the state that the caller last
    // saw.
    const change = (quantidade: number) =>
      shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${id}/produtos/${line!.id}`, {
        product: { ...line, quantidade },
        known: line,
      });
    const { pedido } = await change(6);
    return [pedido.valorTotal, ...pedido.produtos!.map(({ quantidade }) => quantidade)];
  };
  // Within the same offer the line just grows: 6 x 140 = 840. Across its end or its start the four
  // new pieces get a line of their own at the price of their hour: 2 x 140 + 4 x 200 = 1080, and 2
  // x 200 + 4 x 140 = 960. The two pieces ordered first never change their price.
  expect([await raise("18:30", "18:40"), await raise("18:30", "21:00"), await raise("17:30", "18:30")]).toEqual([
    [840, 6],
    [1080, 2, 4],
    [960, 2, 4],
  ]);
});

it("goods that weigh a little more than ordered stay one line, and an offer for other products divides none", async () => {
  ana.records(ProdutoSchema).create({ nome: "Tomate", un: "KG", valorUnitario: 8, situacao: "ATIVO" }, "tomate");
  // 7 April 2027 is a Wednesday, so goods ordered that evening have the 25%, and those weighed the
  // next morning fall outside it.
  await makeRule({ nome: "Quarta", diaSemanaQuarta: true, itens: [{ itemId: "tomate", descontoPercentual: 25 }] });
  const weigh = async (produtoId: string, ...weights: number[]) => {
    setTime("2027-04-07T20:00");
    let pedido = await order({ produtos: [{ produtoId, quantidade: 5 }] });
    setTime("2027-04-08T07:00");
    for (const quantidade of weights) {
      const [known] = pedido.produtos!;
      const path = `/pedidos/${pedido.id}/produtos/${known!.id}`;
      ({ pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "PUT", path, {
        product: { ...known, quantidade },
        known,
      }));
    }
    return [pedido.valorTotal, pedido.produtos!.length];
  };
  // Tomatoes weighed at 5.05 and then 5.1 kilos remain one line at the old price, 5.1 x 8 less 25%
  // = 30.60. Doubling the weight is a new order for the other five: 30 + 40 = 70 in two lines.
  // Honey isn't in the offer, so one more jar stays on its line: 6 x 27.50 = 165.
  expect([await weigh("tomate", 5.05, 5.1), await weigh("tomate", 10), await weigh("mel", 6)]).toEqual([
    [30.6, 1],
    [70, 2],
    [165, 1],
  ]);
});

it("an offer that is over stays with what was ordered, and neither with another product nor with a quote that has expired", async () => {
  const hour = { horaInicio: "18:00", horaFim: "19:00" };
  await makeRule({ nome: "Happy hour", todosOsItens: true, descontoPercentual: 30, ...hour });
  setTime("2027-04-06T18:30");
  const { id, produtos: [line] = [] } = await order({ produtos: [{ produtoId: "mel", quantidade: 1 }] });
  const quote = (more: PedidoJson = {}) =>
    order({
      tipo: "orc",
      validade: "2027-04-10T03:00:00Z",
      produtos: [{ produtoId: "cesta", quantidade: 1 }],
      ...more,
    });
  // Three equal quotes are written during the offer. They differ in when they are converted and,
  // for the last, in how far ahead its validity lies.
  const [valid, late, endless] = [await quote(), await quote(), await quote({ validade: "2099-01-01T03:00:00Z" })];
  const convert = async (one: PedidoJson) =>
    (await post(`/pedidos/${one.id}/generate-from-orcamento`, { type: "TIPO_MOVIMENTACAO_PEDIDO" }, ana)).pedido
      .valorTotal;

  setTime("2027-04-07T10:00");
  // The line keeps its id but now holds another product. Its discount was promised for the honey,
  // so the basket that replaces it costs the full 200.
  const product = { id: line!.id, produtoId: "cesta", quantidade: 1 };
  const exchanged = await shop.call<{ pedido: PedidoJson }>(seller, "PUT", `/pedidos/${id}/produtos/${line!.id}`, {
    product,
  });
  expect([exchanged.pedido.valorTotal, await convert(valid)]).toEqual([200, 140]);
  setTime("2027-04-20T10:00");
  expect(await convert(late)).toBe(200);
  setTime("2027-08-20T10:00");
  // A validity decades ahead doesn't keep the price for that long: four months later the quote is
  // converted at today's 200, although its date hasn't passed.
  expect(await convert(endless)).toBe(200);
});

it("an offer for a kit does not reduce the goods that somebody puts into it", async () => {
  const composicao = [{ itemId: "mel", quantidade: 1 }];
  const kit = { nome: "Kit mel", un: "UN", valorUnitario: 30, situacao: "ATIVO", composto: true, composicao } as const;
  ana.records(ProdutoSchema).create(kit, "kit");
  await makeRule({ nome: "Kits", descontoPercentual: 50, itens: [{ itemId: "kit", tipoItem: "TIPO_ITEM_PRODUTO" }] });
  const price = async (parts?: object[]) =>
    (await order({ produtos: [{ produtoId: "kit", quantidade: 1, composicao: parts }] })).valorTotal;
  const more = [
    { id: "a", produtoId: "mel", quantidade: 1 },
    { id: "b", produtoId: "cesta", quantidade: 1 },
  ];
  // The plain kit costs half of 30. With the basket put in as a part it costs 15 + 200 = 215, so
  // the offer for the kit must not halve the basket. The honey belongs to the kit's own
  // composition and costs nothing extra.
  expect([await price(), await price(more)]).toEqual([15, 215]);
});

it("gives a first purchase its discount once, while other sales and carts of the customer still wait for their money", async () => {
  const rule = await makeRule({
    nome: "Primeira",
    todosOsItens: true,
    descontoPercentual: 10,
    somentePrimeiraCompra: true,
  });
  const buy = () => order({ pessoa: { id: "saulo" }, produtos: [{ produtoId: "cesta", quantidade: 1 }] });
  const [first, second] = [await buy(), await buy()];
  // The first order isn't paid yet but already holds the discount, so a second order placed
  // meanwhile pays the full 200.
  expect([first.valorTotal, second.valorTotal]).toEqual([180, 200]);
  // What was promised holds, and is still his first purchase after a change.
  const { pedido } = await post(`/pedidos/${first.id}/produtos`, { product: { produtoId: "mel", quantidade: 1 } });
  // The whole first order keeps its 10%, also for the honey added later: 227.50 less 22.75 is
  // 204.75.
  expect(pedido.valorTotal).toBe(204.75);
  // So it does if he takes something small away with him meanwhile.
  const bread = await order({ pessoa: { id: "saulo" }, produtos: [{ produtoId: "casa", quantidade: 1 }] });
  await post(`/pedidos/${bread.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 20 }] });
  const more = await post(`/pedidos/${first.id}/produtos`, { product: { produtoId: "cesta", quantidade: 1 } });
  // A small purchase has been paid by now, yet the promise to the waiting order stands, even for a
  // further basket: 427.50 less 10% is 384.75.
  expect(more.pedido.valorTotal).toBe(384.75);
  ana.records(PedidoSchema).remove(bread.id!);
  for (const { id } of [first, second]) await post(`/pedidos/${id}/cancel`, { reason: "Desistiu" });
  // Each of several quotes has it, until one of them is sold.
  const quote = await order({
    tipo: "orc",
    pessoa: { id: "saulo" },
    produtos: [{ produtoId: "cesta", quantidade: 1 }],
  });
  const sold = await buy();
  await post(`/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 180 }] });
  const later = await post(`/pedidos/${quote.id}/produtos`, { product: { produtoId: "mel", quantidade: 1 } });
  // The quote doesn't take the discount away from the sale, so both show 180. Once the sale is
  // paid, the first purchase is over, and the quote is recalculated at full price when it changes:
  // 200 + 27.50.
  expect([quote.valorTotal, sold.valorTotal, later.pedido.valorTotal]).toEqual([180, 180, 227.5]);
  for (const { id } of [quote, sold]) ana.records(PedidoSchema).remove(id!);
  // A pending cart that names the rule doesn't use up the first purchase as long as no payment has
  // been started for it.
  const cart = ana.records(PedidoSchema).create({
    tipo: "cart",
    situacao: "PENDENTE",
    pessoa: { id: "saulo" },
    descontoAplicado: { id: rule.id },
  });
  expect((await buy()).valorTotal).toBe(180);
  for (const { id } of ana.records(PedidoSchema).list({ match: { "pessoa.id": "saulo", tipo: "ped" } }))
    ana.records(PedidoSchema).remove(id!);
  // With a pending charge the same cart may be paid at any moment. From then on it counts as the
  // first purchase, and a new order costs 200.
  const charge = { originId: cart.id, status: "TRANSACTION_STATUS_PENDING" } as const;
  const code = ana.records(TransactionSchema).create(charge);
  expect((await buy()).valorTotal).toBe(200);
  ana.records(TransactionSchema).remove(code.id!);
});

it("gives nothing for a first purchase on what makes a sale grow after it was paid", async () => {
  setTime("2026-03-02T09:00");
  await makeRule({ nome: "Primeira", todosOsItens: true, descontoPercentual: 10, somentePrimeiraCompra: true });
  const sale = await order({ pessoa: { id: "saulo" }, produtos: [{ produtoId: "cesta", quantidade: 1 }] });
  await post(`/pedidos/${sale.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
  const add = async (produtoId: string, quantidade: number) =>
    (await post(`/pedidos/${sale.id}/produtos`, { product: { produtoId, quantidade } })).pedido.valorTotal;
  setTime("2026-03-09T09:00");
  // The first addition still has the 10%: 400 less 40 is 360. The second brings the goods to 800,
  // and the total of 780 leaves a discount of 20, no more than the first basket had by itself.
  expect([await add("cesta", 1), await add("cesta", 2)]).toEqual([360, 780]);
  ana.records(PedidoSchema).remove(sale.id!);
});

it("holds for the prices that a sale has without anybody's choice", async () => {
  const table = ana.records(TabelaPrecoSchema).create({
    nome: "Restaurantes",
    aplicacao: "APLICACAO_AUTOMATICA",
    clientes: [{ clienteId: "rita" }],
    itens: [{ produtoId: "cesta", preco: 150 }],
  });
  // Three rules, each tied to one kind of price: the usual one, the one for paying later, and the
  // customer's own table. Which of them applies shows what price the sale was taken to have.
  await makeRule({ nome: "À vista", todosOsItens: true, descontoPercentual: 5, tabelasPreco: ["avista"] });
  await makeRule({ nome: "A prazo", todosOsItens: true, descontoPercentual: 50, tabelasPreco: ["aprazo"] });
  await makeRule({ nome: "Restaurantes", todosOsItens: true, descontoPercentual: 10, tabelasPreco: [table.id!] });
  const produtos = [{ produtoId: "cesta", quantidade: 1 }];
  const total = async (more: PedidoJson, who = seller) =>
    (await post("/pedidos", { pedido: { tipo: "ped", produtos, ...more } }, who)).pedido.valorTotal;
  // A sale that names no table has the usual price and gets 5%. The customer's table applies
  // without being named: 150 less 10% is 135, the same as when it is chosen by hand. Naming the
  // price for paying later brings its 50%.
  expect([
    await total({}),
    await total({ pessoa: { id: "rita" } }),
    await total({ tabelaPreco: "aprazo" }),
    await total({ tabelaPreco: table.id }, ana),
  ]).toEqual([190, 135, 100, 135]);
  const eligible = async (more: object) =>
    (
      await post<GetDescontoResponseJson>("/descontos/elegivel", {
        criterio: { itens: [{ id: "cesta", quantidade: 1, valor: 200 }], ...more },
      })
    ).descontoElegivel?.percentualDesconto;
  // The question for an offer follows the same rule as a sale. In the online channel the
  // customer's table is not applied, so the 5% for the usual price comes back.
  expect([
    await eligible({}),
    await eligible({ clienteId: "rita" }),
    await eligible({ clienteId: "rita", canal: "CANAL_VENDA_LOJA_VIRTUAL" }),
  ]).toEqual([5, 10, 5]);
  // Rita's own price replaces the usual one, and so what is offered for that.
  const offers = ana.records(DescontoSchema);
  offers.remove(offers.first({ match: { nome: "Restaurantes" } })!.id!);
  expect([await total({ pessoa: { id: "rita" } }), await eligible({ clienteId: "rita" })]).toEqual([150, undefined]);
  ana.records(TabelaPrecoSchema).remove(table.id!);
});

it("gives who has agreed on a price the better of it and an offer for everybody, and not both", async () => {
  const table = ana.records(TabelaPrecoSchema).create({
    nome: "Restaurantes",
    aplicacao: "APLICACAO_AUTOMATICA",
    clientes: [{ clienteId: "rita" }],
    itens: [{ produtoId: "cesta", preco: 180 }],
  });
  const itens = [
    {
      tipoItem: "TIPO_ITEM_PRODUTO",
      itemId: "cesta",
      quantidadeMaiorQue: 10,
      discountValue: 15,
      descontoPercentual: 0,
    },
  ] as const;
  const rule = await makeRule({ nome: "Atacado", itens: [...itens] });
  // Each call rewrites the same rule and then sells ten baskets, so the calls have to run one
  // after another. Terms replace single fields of the original rule and don't pile up from one
  // call to the next.
  const total = async (terms: Partial<DescontoJson>, more: object = {}) => {
    const desconto = { ...rule, itens: [...itens], ...terms };
    await shop.call(ana, "PUT", `/descontos/${rule.id}`, { desconto });
    const produtos = [{ produtoId: "cesta", quantidade: 10, ...more }];
    const pedido = { tipo: "ped", produtos, pessoa: { id: "rita" } };
    return (await post("/pedidos", { pedido }, ana)).pedido.valorTotal;
  };
  const people = ana.records(PersonSchema);
  // The update gets the whole person with one field changed. The group is needed for the case
  // below in which the rule is meant for that group.
  people.update("rita", { ...people.get("rita"), grupoId: "restaurantes" });
  // Ten baskets cost 2000 usually and 1800 as agreed. An offer of 15 each gives 1850 and loses; 30
  // each or 15% give 1700 and replace the agreed price. When the rule is cumulative, or made for
  // that table or group, it comes off the agreed price: 1800 - 150 = 1650. With the usual price
  // typed by hand, the offer applies to that: 1850.
  expect([
    await total({}),
    await total({ itens: [{ ...itens[0], discountValue: 30 }] }),
    await total({ itens: [{ ...itens[0], discountValue: 0, descontoPercentual: 15 }] }),
    await total({ cumulativo: true }),
    await total({ tabelasPreco: [table.id!] }),
    await total({ tipoGrupo: "TIPO_GRUPO_PESSOAS", grupoId: "restaurantes" }),
    // Somebody has typed the usual price for once.
    await total({}, { valorUnitario: 200 }),
  ]).toEqual([1800, 1700, 1700, 1650, 1650, 1650, 1850]);
  ana.records(TabelaPrecoSchema).remove(table.id!);
});

it("a present comes with a purchase that is large enough without it, and is named when that comes back", async () => {
  const rule = await makeRule({
    nome: "Brinde",
    valorVendaMaiorQue: 190,
    itens: [{ itemId: "cafe", descontoPercentual: 100 }],
  });
  const cafe = (quantidade: number) => ({ id: "c", produtoId: "cafe", quantidade });
  const { id, valorTotal } = await order({ produtos: [{ id: "b", produtoId: "cesta", quantidade: 1 }, cafe(1)] });
  // The basket alone reaches the 190, so the coffee beside it is free and the total is 200. Ten
  // coffees cost 329, but each of them would be the present, and without them nothing counts
  // towards the minimum. They are paid in full.
  expect([valorTotal, (await order({ produtos: [cafe(10)] })).valorTotal]).toEqual([200, 329]);
  await post(`/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 200 }] });
  // Each return is deleted after its notices were read, so the next one can take back the same
  // lines.
  const noticesOf = async (...lines: string[]) => {
    const { devolucao } = await shop.call<{ devolucao: DevolucaoJson }>(ana, "POST", "/devolucao/gera-from-pedido", {
      pedidoId: id,
      itens: lines.map((vendaItemId) => ({ vendaItemId, quantidade: 1 })),
    });
    const { avisos } = await shop.call<{ avisos: string[] }>(ana, "GET", `/devolucao/${devolucao.id}/reembolso`);
    await shop.call(ana, "DELETE", `/devolucao/${devolucao.id}`);
    return avisos;
  };
  // Returning the basket alone leaves a present without the purchase that earned it, so the notice
  // names the coffee and the 190.00. When both come back, there is nothing to point out.
  expect([await noticesOf("b"), await noticesOf("b", "c")]).toEqual([[expect.stringMatching(/190,00: Café/)], []]);
  // The next order is a copy: it has the present as long as there is one.
  const copied = async () => {
    const { pedido } = await post(`/pedidos/${id}/clone`, {});
    return [pedido.valorTotal, pedido.produtos?.length];
  };
  const during = await copied();
  await shop.call(ana, "DELETE", `/descontos/${rule.id}`);
  // While the rule exists, the copy has the free coffee as its second line. Afterwards that line
  // is left out instead of being charged at 32.90, so the customer doesn't pay for something that
  // was given to him.
  expect([during, await copied()]).toEqual([
    [200, 2],
    [200, 1],
  ]);
});

it("has a coupon only while it is applied through one", async () => {
  const rule = await makeRule({
    nome: "Amigo",
    tipo: "TIPO_DESCONTO_CUPOM",
    todosOsItens: true,
    descontoPercentual: 5,
    coupon: { code: "AMIGO", usageLimit: 3 },
  });
  expect(rule).toMatchObject({ coupon: { code: "AMIGO", usageLimit: 3 } });
  const { desconto } = await shop.call<{ desconto: DescontoJson }>(ana, "PUT", `/descontos/${rule.id}`, {
    desconto: { ...rule, tipo: "TIPO_DESCONTO_AUTOMATICO" },
  });
  // Turning the rule into an automatic one drops the whole coupon. The test looks at the keys,
  // because an empty coupon left behind would still make the rule look like one.
  expect(Object.keys(desconto)).not.toContain("coupon");
});

it("asks for consent to a rule beyond the company's largest discount", async () => {
  expect(await outcome(makeRule({ nome: "Liquida", todosOsItens: true, descontoPercentual: 30 }, seller))).toMatch(
    "APPROVAL_REQUIRED",
  );
  // The name sent with the rule is ignored: the one recorded is that of the user who made the call
  // and was entitled to it, together with the percentage that he released.
  expect(
    await makeRule({ nome: "Liquida", todosOsItens: true, descontoPercentual: 30, autorizadoPorUserName: "Ninguém" }),
  ).toMatchObject({
    autorizadoAcimaDoTeto: true,
    autorizadoPorUserName: "loja.admin",
    percentualEfetivoAutorizado: 30,
  });
  // Ana agrees, and the same call passes.
  const asked = { type: "vendas.desconto.libera", recordId: "nova:Liquida" };
  const { approval } = await post<{ approval: ApprovalJson }>("/approvals", { approval: asked }, seller);
  await post(`/approvals/${approval.id}/decide`, { approved: true }, ana);
  expect(await makeRule({ nome: "Liquida", todosOsItens: true, descontoPercentual: 30 }, seller)).toMatchObject({
    autorizadoPorUserName: "loja.admin",
  });
  // It holds for what she read, and not for a rule that never ends or is for others.
  const other = { nome: "Liquida", todosOsItens: true, descontoPercentual: 30, validadeAte: "2099-12-31T23:59:59Z" };
  expect(await outcome(makeRule(other, seller))).toMatch("APPROVAL_REQUIRED");
  expect(await outcome(makeRule({ nome: "Liquida", todosOsItens: true, descontoPercentual: 31 }, seller))).toMatch(
    "APPROVAL_REQUIRED",
  );
  ana.records(ApprovalSchema).remove(approval.id!);
  // Rules that add up are one discount: nobody divides a large one into small ones.
  const small = (nome: string, itens: DescontoJson["itens"]) =>
    outcome(makeRule({ nome, itens, descontoPercentual: 3, cumulativo: true }, seller));
  // Coffee is reached by the category's 3% and its own 3%, together 6%, which is more than the
  // ceiling. Honey isn't in that category, so its 3% stands alone and passes.
  expect([
    await small("Cafés", [{ categoriaId: "cafes" }]),
    await small("Mel", [{ itemId: "mel" }]),
    await small("Café", [{ itemId: "cafe" }]),
  ]).toEqual(["done", "done", expect.stringMatching("APPROVAL_REQUIRED")]);
  const rules = ana.records(DescontoSchema);
  const { id: first = "" } = rules.first({ match: { nome: "Cafés" } })!;
  rules.delete(first);
  expect(await small("Café", [{ itemId: "cafe" }])).toBe("done");
  rules.restore(first);
  // A restored rule comes back switched off. Active, it would add its 3% to the one made for
  // coffee meanwhile and pass the ceiling without anybody's consent.
  expect(rules.get(first).situacao).toBe("SITUACAO_DESCONTO_INATIVO");
  // An offer counts until its last day is over.
  const known = rules.first({ match: { nome: "Mel" } })!;
  rules.update(known.id!, { ...known, validadeAte: "2026-03-06T12:00:00Z" });
  setTime("2026-03-06T23:59");
  // At 23:59 on its last day the older offer for honey still adds up with the new one to 6%; a
  // minute later it is over and the new one passes alone.
  expect(await small("Mel do dia", [{ itemId: "mel" }])).toMatch("APPROVAL_REQUIRED");
  setTime("2026-03-07T00:00");
  expect(await small("Mel do dia", [{ itemId: "mel" }])).toBe("done");
  // A rule that names no item and isn't meant for all of them is refused, whoever makes it, here
  // the admin.
  expect(await outcome(makeRule({ nome: "Vazia", descontoPercentual: 3 }))).toMatch("Escolha os itens");
});
