/*
 * Tests purchase suggestions through the gateway's own routes, on a company set up once for the
 * whole run. Each test creates products, moves their stock on past days and compares the analysis
 * with numbers that can be worked out by hand. Records stay from one test to the next, so each
 * uses product ids of its own and limits the analysis to them or to its own category.
 */
import "../../core/zone.ts";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { afterAll, beforeAll, expect, it } from "vitest";
import { PurchaseOrderSchema } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type {
  AnalisaRequestJson,
  GeraCotacaoResponseJson,
  GeraPedidosResponseJson,
  SugestaoJson,
} from "#schema/sugestaocompras/sugestao_compras_pb.js";
import type { StockSource } from "../../../src/modules/stock/shared/sources.ts";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { createPurchaseOrder } from "../purchasing/shared/orders.ts";
import { moveStock, reverseStock } from "./shared/moveStock.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  // Requests are made as this user; the tests also use the context directly to create records and
  // read them back.
  ana = shop.as("loja.admin");
  ana.records(PersonSchema).create({ name: "Torrefação Mirante" }, "mirante");
});
afterAll(() => shop.close());

const call = <T>(path: string, body: object) => shop.call<T>(ana, "POST", `/sugestao-compras/${path}`, body);
/**
 * The defaults look back 90 days and cover 7 + 30 = 37 days, the factor behind most expected
 * quantities. Rows with nothing to buy are left out unless a test sets onlyToBuy to false.
 */
const analyse = async (more: AnalisaRequestJson) =>
  (
    await call<{ items: SugestaoJson[] }>("analisa", {
      method: "CONSUMO",
      onlyToBuy: true,
      leadTimeDays: 7,
      coverageDays: 30,
      analysisWindowDays: 90,
      ...more,
    })
  ).items;
const product = (id: string, more: ProdutoJson = {}) =>
  ana.records(ProdutoSchema).create({ nome: id, un: "UN", situacao: "ATIVO", ...more }, id);
/**
 * A positive quantity comes in, at a cost of 19, and a negative one goes out. The days say how
 * long ago, which decides whether the movement falls within the window.
 */
const move = (origem: StockSource, origemId: string, produtoId: string, quantidade: number, days: number, more = {}) =>
  moveStock(
    new Context(shop.store, { orgId: "loja" }),
    { origem, origemId, createdAt: new Date(Date.now() - days * 86_400_000).toISOString(), ...more },
    [{ lineId: "1", produtoId, quantidade, custoUnitario: quantidade > 0 ? 19 : undefined }],
  );

it("buys no more drills because the same ones are rented out each week", async () => {
  product("furadeira");
  move("COMPRA", "compra", "furadeira", 5, 120);
  // 18 go out and 18 come back, so nothing counts as sold. Without the returns, 0.2 a day would
  // need 7.4 for 37 days, more than the 5 in stock.
  for (const week of [1, 2, 3, 4, 5, 6]) {
    move("VENDA", `aluguel${week}`, "furadeira", -3, 7 * week);
    move("CUSTODIA", `volta${week}`, "furadeira", 3, 7 * week - 2);
  }
  expect(await analyse({ productIds: ["furadeira"] })).toEqual([]);
});

it("suggests what sells until the next purchase arrives, less what is there or ordered", async () => {
  product("cafe");
  move("COMPRA", "c1", "cafe", 300, 120, { pessoaId: "mirante", pessoaNome: "Torrefação Mirante" });
  // Older than the 90 days: it lowers the stock but is not among the sales.
  move("VENDA", "antes", "cafe", -100, 100);
  move("VENDA", "v1", "cafe", -150, 60);
  move("VENDA", "v2", "cafe", -32, 5);
  move("DEVOLUCAO", "d1", "cafe", 2, 4);
  move("VENDA", "v3", "cafe", -9, 3);
  // The sale and its reversal are both within the window and cancel out. Sold are 150 + 32 - 2 =
  // 180, or 2 a day.
  reverseStock(ana, { origem: "VENDA", origemId: "v3" });
  // Together with the 20 left in stock, 32 are there of the 74 wanted, hence 42.
  createPurchaseOrder(ana, { items: [{ productId: "cafe", quantity: 12, unitPrice: 19 }] });
  const [row, ...others] = await analyse({ productIds: ["cafe"] });
  expect([row, others]).toMatchObject([
    {
      suggestedQuantity: 42,
      stockQuantity: 20,
      onOrderQuantity: 12,
      soldQuantity: 180,
      dailySales: 2,
      lastPurchasePrice: 19,
      vendorId: "mirante",
    },
    [],
  ]);

  // The row still says 12 on order, which is true at this point, so the order is accepted.
  const { purchaseOrderIds = [], totalOrders } = await call<GeraPedidosResponseJson>("gera-pedidos", {
    groupByVendor: true,
    items: [{ ...row, quantity: 42, unitPrice: 19 }],
  });
  expect(totalOrders).toBe(1);
  expect(ana.records(PurchaseOrderSchema).get(purchaseOrderIds[0])).toMatchObject({
    vendorId: "mirante",
    totalAmount: 798,
  });
  // A colleague has looked at the same suggestion.
  expect(await outcome(call("gera-pedidos", { items: [{ ...row, quantity: 42 }] }))).toContain("depois desta análise");
  // The new order brings the quantity on order to 54. With 20 in stock that makes exactly the 74
  // wanted.
  expect(await analyse({ productIds: ["cafe"] })).toEqual([]);
  expect(
    await call<GeraCotacaoResponseJson>("gera-cotacao", { items: [{ productId: "cafe", quantity: 5 }] }),
  ).toMatchObject({ quotationNumber: 1 });
  // No onOrderQuantity is sent, so the check for newer orders lets the item pass and the zero
  // quantity is what gets refused.
  expect(await outcome(call("gera-pedidos", { items: [{ productId: "cafe", quantity: 0 }] }))).toContain(
    "Selecione ao menos um item",
  );
});

it("does not count as sold what went to a branch or back to its supplier", async () => {
  product("suco");
  move("COMPRA", "c2", "suco", 200, 120);
  move("VENDA", "v4", "suco", -90, 9);
  // Leaves stock like a sale, so 150 count at first. The invoice below takes off 5 packs of 12,
  // which leaves 90.
  move("NFE", "filial", "suco", -60, 8);
  ana.records(NfeSchema).create({
    tipo: "nfe",
    situacao: "AUTORIZADA",
    dataHoraEmissao: new Date(Date.now() - 8 * 86_400_000).toISOString(),
    produtos: [{ produtoId: "suco", cfop: "6152", quantidade: 5, conversaoFator: 12 }],
  });
  // The invoice names the parent with the variation beside it, while stock moves under the
  // variation. The 3 must come off the variation's own sum.
  product("uva", { variation: { parentId: "familia" } });
  move("NFE", "estragada", "uva", -3, 8);
  ana.records(NfeSchema).create({
    tipo: "nfe",
    situacao: "AUTORIZADA",
    dataHoraEmissao: new Date(Date.now() - 8 * 86_400_000).toISOString(),
    produtos: [{ produtoId: "familia", variationProductId: "uva", cfop: "5411", quantidade: 3 }],
  });
  expect(await analyse({ productIds: ["suco", "uva"], onlyToBuy: false })).toMatchObject([
    { stockQuantity: 50, soldQuantity: 90 },
    { soldQuantity: 0 },
  ]);
});

it("buys the inputs of what is made here and goes to a branch", async () => {
  product("oleo");
  product("creme", { composto: true, composicaoFixa: true, composicao: [{ itemId: "oleo", quantidade: 2 }] });
  // Nothing was in stock, so the balance falls to -90. As the product is made here, the transfer
  // still counts as demand: 90 in 90 days, or 1 a day.
  move("NFE", "creme à filial", "creme", -90, 8);
  ana.records(NfeSchema).create({
    ...{ tipo: "nfe", situacao: "AUTORIZADA", dataHoraEmissao: new Date(Date.now() - 8 * 86_400_000).toISOString() },
    produtos: [{ produtoId: "creme", cfop: "5151", quantidade: 90 }],
  });
  // 37 + 90 = 127 to make, with 2 of oil in each, gives 254.
  const [row] = await analyse({ productIds: ["creme", "oleo"], explodeComposition: true });
  // 37 for the days until the next purchase, and 90 that are missing.
  expect(row).toMatchObject({ productId: "oleo", suggestedQuantity: 254 });
});

it("fills from the minimum up to the maximum, in whole units unless the product is sold by parts", async () => {
  product("mel", { quantidadeMinima: 5, quantidadeMaxima: 20.5 });
  product("queijo", { quantidadeMinima: 5, quantidadeMaxima: 20.5, isFracionavel: true });
  product("cheio", { quantidadeMinima: 5, quantidadeMaxima: 20 });
  // 4.25 is below the minimum of 5, so 16.25 are missing up to 20.5: 17 in whole units, 16.25
  // where the product can be divided.
  for (const id of ["mel", "queijo"]) move("MANUAL", id, id, 4.25, 1);
  // 6 is above the minimum, so nothing is bought although the maximum is 20.
  move("MANUAL", "cheio", "cheio", 6, 1);
  // Sold before it came in; nobody keeps it in stock.
  product("tijolo");
  // Has no limits, yet its balance of -3 is brought back to zero.
  move("VENDA", "tijolo", "tijolo", -3, 1);
  const rows = await analyse({ method: "MINIMO", productIds: ["mel", "queijo", "cheio", "tijolo"] });
  expect(rows.map(({ productId, suggestedQuantity }) => [productId, suggestedQuantity])).toEqual([
    ["mel", 17],
    ["queijo", 16.25],
    ["tijolo", 3],
  ]);
});

it("keeps of a product without limits what is kept of its category", async () => {
  const categories = ana.records(CategoriaSchema);
  categories.create({ nome: "Bebidas", quantidadeMinima: 50, quantidadeMaxima: 60 }, "bebidas");
  // Has no limits itself, so those of the category above it apply.
  categories.create({ nome: "Chás", parentId: "bebidas" }, "chas");
  product("cha", { categoriaId: "chas" });
  // Its own minimum replaces the category's limits altogether: it is filled to 2, not to 60.
  product("mate", { categoriaId: "chas", quantidadeMinima: 2 });
  for (const chosen of [{ productIds: ["cha", "mate"] }, { categoryIds: ["bebidas"] }])
    expect(await analyse({ method: "MINIMO", ...chosen })).toMatchObject([
      { productId: "cha", minimumQuantity: 50, suggestedQuantity: 60 },
      { productId: "mate", minimumQuantity: 2, suggestedQuantity: 2 },
    ]);
});

it("asks for an input once, though production has used it, and not for what the company makes itself", async () => {
  const made = { composto: true, composicaoFixa: true };
  product("sal");
  product("massa", { ...made, composicao: [{ id: "1", itemId: "sal", quantidade: 2 }] });
  product("lasanha", { ...made, composicao: [{ id: "1", itemId: "massa", quantidade: 1 }] });
  // Ten were made and sold.
  move("PRODUCAO", "p1", "massa", -10, 1);
  // If this use counted, salt would be asked for three times: for the lasagne, for the dough and
  // for itself, 20 each.
  move("PRODUCAO", "p2", "sal", -20, 1);
  move("MANUAL", "m", "massa", 10, 1);
  move("MANUAL", "m2", "sal", 20, 1);
  move("MANUAL", "m3", "lasanha", 10, 1);
  move("VENDA", "v", "lasanha", -10, 1);
  // 10 sold in 10 days, for 10 days ahead, make 10 lasagnes. They need 10 of dough, which is made
  // here, and so 20 of salt.
  const request = { method: "CONSUMO", analysisWindowDays: 10, leadTimeDays: 5, coverageDays: 5, onlyToBuy: true };
  const rows = await analyse({ ...request, productIds: ["sal", "massa", "lasanha"], explodeComposition: true });
  expect(rows.map(({ productId, suggestedQuantity }) => [productId, suggestedQuantity])).toEqual([["sal", 20]]);
});

it("replaces what is composed by what is missing of its parts", async () => {
  product("farinha");
  product("ovo");
  product("bolo", {
    composto: true,
    composicaoFixa: true,
    rendimento: 2,
    composicao: [
      { id: "1", itemId: "farinha", quantidade: 1, perdaPercentual: 20 },
      { id: "2", itemId: "ovo", quantidade: 6 },
    ],
    quantidadeMinima: 4,
    quantidadeMaxima: 10,
  });
  // Flour has no minimum, so all 3 are free for the cake. Ten cakes are 5 batches, which take 6 of
  // flour with the loss, and 30 eggs.
  move("MANUAL", "f", "farinha", 3, 1);
  const rows = await analyse({ method: "MINIMO", productIds: ["bolo", "farinha", "ovo"], explodeComposition: true });
  expect(
    rows.map(({ productId, sourceProductId, suggestedQuantity }) => [productId, sourceProductId, suggestedQuantity]),
  ).toEqual([
    ["farinha", "bolo", 3],
    ["ovo", "bolo", 30],
  ]);

  // 10 of each take 2.5 boxes: 5 for both, and not 3 for each.
  product("caixa");
  // Each product is filled up to 10. The first buys 3 boxes for 2.5 and leaves half a box, so the
  // second needs only 2.
  const composicao = [{ id: "1", itemId: "caixa", quantidade: 0.25 }];
  for (const id of ["torta", "quiche"])
    product(id, { composto: true, composicaoFixa: true, composicao, quantidadeMinima: 4, quantidadeMaxima: 10 });
  const boxes = await analyse({ method: "MINIMO", productIds: ["torta", "quiche"], explodeComposition: true });
  expect(boxes.map(({ suggestedQuantity }) => suggestedQuantity)).toEqual([3, 2]);
});
