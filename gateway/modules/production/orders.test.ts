import "../../core/zone.ts";
import "../../core/savedFilters.rules.ts";
import "./costs.rules.ts";
import "./inputCosts.rules.ts";
import "./openDemands.rules.ts";
import "./orders.rules.ts";
import "../orders/merge.rules.ts";
import "../stock/adjustments.rules.ts";
import "../stock/batches.rules.ts";
import "../stock/locations.rules.ts";
import "../stock/movements.rules.ts";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { AcompanhamentoSchema } from "#schema/acompanhamento/acompanhamento_pb.js";
import type { AjusteEstoqueJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProductionCostSchema } from "#schema/productioncost/productioncost_pb.js";
import type {
  EstimateResponseJson,
  OpenDemandJson,
  ProductionOrderJson,
  ReadySaleJson,
} from "#schema/productionorder/productionorder_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { EstoqueSchema } from "#schema/estoque/estoque_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { findRoute } from "../../core/routes.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { receiveStock } from "../nfe/shared/stock.ts";
import { changeOrder, createOrder } from "../orders/shared/orders.ts";
import { moveStock, reverseStock } from "../stock/shared/moveStock.ts";

let companies: TestCompanies;
let shop: Context;
let jam: ProdutoJson;
let parts: Record<"fruit" | "sugar" | "glass", ProdutoJson>;
let order: ProductionOrderJson;
type Answer = { productionOrder: ProductionOrderJson };
const ask = <T>(verb: string, path: string, body?: object, context = shop) =>
  companies.call<T>(context, verb, path, body);
const product = (data: ProdutoJson) => shop.records(ProdutoSchema).create({ un: "UN", situacao: "ATIVO", ...data });
const now = ({ id }: ProdutoJson) => shop.records(ProdutoSchema).get(id!);
const stockOf = (one: ProdutoJson) => now(one).quantidadeEstoqueTotal;
const make = async (productionOrder: ProductionOrderJson) =>
  (order = (await ask<Answer>("POST", "/production/orders", { productionOrder })).productionOrder);
const step = async (name: string, body = {}, context = shop) =>
  (order = (await ask<Answer>("POST", `/production/orders/${order.id}/${name}`, body, context)).productionOrder);
const read = async () => (await ask<Answer>("GET", `/production/orders/${order.id}`)).productionOrder;
/** The same call twice: its first answer got lost. */
const sameCall = (key: string) => new Context(companies.store, { user: shop.user, orgId: "shop", requestId: key });

/** An open sale of so many jars, due on a day of this January. */
const sell = (customer: string, quantidade: number, day: number) =>
  createOrder(shop, {
    tipo: "ped",
    pessoa: { nome: customer },
    previsaoEntrega: `2030-01-${day}T12:00:00Z`,
    produtos: [
      { id: `${customer}-jam-${jam.id}`, produtoId: jam.id, nome: "Geleia", un: "UN", quantidade, valorUnitario: 25 },
    ],
  });
const demandOf = ({ id: saleOrderId, produtos = [] }: PedidoJson, quantity: number) => ({
  saleOrderId,
  saleOrderItemId: produtos[0].id,
  quantity,
});

beforeAll(() => {
  companies = makeTestCompanies([{ id: "shop", name: "Doces", cpfCnpj: "11444777000161" }], findRoute);
  shop = companies.as("shop.admin");
  shop.records(ConfigSchema).create({ ...newConfig(), nome: "Doces" }, "shop");
});
afterAll(() => companies.close());

/** Ten jars take 5 kg fruit at 8.00, 3 kg sugar at 4.50 and ten glasses at 1.90. */
beforeEach(() => {
  parts = {
    fruit: product({ nome: "Fruta", un: "KG", hasBatchControl: true }),
    sugar: product({ nome: "Açúcar", un: "KG" }),
    glass: product({ nome: "Vidro" }),
  };
  const costs = { fruit: 8, sugar: 4.5, glass: 1.9 };
  for (const [key, one] of Object.entries(parts) as [keyof typeof parts, ProdutoJson][]) {
    const batch = key === "fruit" ? { batch: { batchNumber: "F1" } } : {};
    moveStock(shop, { origem: "MANUAL", origemId: one.id! }, [
      { lineId: "1", produtoId: one.id!, quantidade: 100, custoUnitario: costs[key], ...batch },
    ]);
  }
  const composicao = [
    { itemId: parts.fruit.id, quantidade: 5 },
    { itemId: parts.sugar.id, quantidade: 3 },
    { itemId: parts.glass.id, quantidade: 10 },
  ];
  jam = product({
    nome: "Geleia",
    composto: true,
    composicaoFixa: true,
    rendimento: 10,
    composicao,
    hasBatchControl: true,
  });
});

const energy = [
  { id: "e", description: "Energia", value: 30 },
  { id: "r", description: "Rótulo", value: 5 },
];

it("makes jam at what it cost, for the sales that are due first", async () => {
  const [late, soon] = [sell("Ana", 12, 12), sell("Rui", 5, 10)];
  await make({ productId: jam.id, plannedQuantity: 20, extraCosts: energy });
  expect(order).toMatchObject({ status: "PENDING", plannedTotalCost: 180, plannedUnitCost: 9 });
  await step("demands", { demands: [demandOf(late, 12), demandOf(soon, 5)] });
  await step("start");
  await step("entries", { goodQuantity: 8 }, sameCall("first"));
  await step("entries", { goodQuantity: 8 }, sameCall("first"));
  expect(order).toMatchObject({ producedQuantity: 8, demands: [{ fulfilledQuantity: 3 }, { fulfilledQuantity: 5 }] });
  await step("entries", { goodQuantity: 10, lostQuantity: 2 });
  expect(order.entries![1].allocations).toMatchObject([
    { quantity: 9, customerName: "Ana" },
    { demandId: "", quantity: 1 },
  ]);
  // The form with notes alone knows neither quantities nor batch.
  await step("finish", { notes: "Boa safra" });
  expect(order).toMatchObject({
    status: "FINISHED",
    producedQuantity: 18,
    lostQuantity: 2,
    lossPercentage: 10,
    inputCost: 145,
    totalCost: 180,
    unitCost: 10,
    notes: "Boa safra",
    batchCode: `OP${order.number}`,
  });
  expect((await step("finish")).producedQuantity).toBe(18);
  expect([stockOf(parts.fruit), stockOf(parts.sugar), stockOf(parts.glass), now(jam).custoMedio]).toEqual([
    90, 94, 80, 10,
  ]);
  const batch = shop.records(BatchSchema).first({ match: { batchNumber: order.batchCode } });
  // 17 of the 18 were sold before.
  expect(batch).toMatchObject({ productId: jam.id, quantity: 1, id: order.batchId });
  // From the fruit's batch to the jam and its customers.
  const { productionOrderList: traced } = await ask<{ productionOrderList: ProductionOrderJson[] }>(
    "POST",
    "/production/orders/list",
    { consumedBatchNumber: "f1", productId: jam.id },
  );
  expect(traced).toMatchObject([
    {
      id: order.id,
      demands: [{ customerName: "Ana" }, { customerName: "Rui" }],
      inputs: [{ consumedBatches: [{ batchNumber: "F1", quantity: 10 }] }, {}, {}],
    },
  ]);
});

it("costs the same when its pieces are reported one by one", async () => {
  const [salt, seeds] = [
    product({ nome: "Sal", un: "KG", precoCusto: 1.8 }),
    product({ nome: "Sementes", un: "KG", precoCusto: 2 }),
  ];
  for (const one of [salt, seeds])
    moveStock(shop, { origem: "MANUAL", origemId: one.id! }, [
      { lineId: "1", produtoId: one.id!, quantidade: 10, custoUnitario: one.precoCusto! },
    ]);
  const composicao = [
    { itemId: salt.id, quantidade: 0.003 },
    { itemId: seeds.id, quantidade: 0.002 },
  ];
  await make({
    productId: product({ nome: "Pão", composto: true, composicaoFixa: true, rendimento: 1, composicao }).id,
    plannedQuantity: 20,
  });
  for (let loaf = 0; loaf < 20; loaf++) await step("entries", { goodQuantity: 1 });
  expect(order).toMatchObject({ inputCost: 0.19, inputs: [{ consumedCost: 0.108 }, { consumedCost: 0.08 }] });
});

it("keeps what the floor has reported when the office saves an old form", async () => {
  const old = await make({ productId: jam.id, plannedQuantity: 20 });
  await step("entries", { goodQuantity: 8 });
  const expectedDate = "2030-02-01T03:00:00.000Z";
  await ask("PUT", `/production/orders/${old.id}`, { productionOrder: { ...old, expectedDate } });
  expect(await read()).toMatchObject({
    status: "IN_PROGRESS",
    producedQuantity: 8,
    expectedDate,
    entries: [{ goodQuantity: 8 }],
    inputs: [{ consumedQuantity: 4, consumedBatches: [{ batchNumber: "F1" }] }, {}, {}],
  });
  // Another fruit takes its place: what has gone into the jars stays told under its own name.
  const other = product({ nome: "Outra fruta", un: "KG" });
  const inputs = old.inputs!.map((row, index) => (index ? row : { ...row, productId: other.id }));
  await ask("PUT", `/production/orders/${old.id}`, { productionOrder: { ...old, inputs } });
  expect((await read()).inputs).toMatchObject([
    { productName: "Outra fruta", consumedQuantity: 0 },
    {},
    {},
    { productName: "Fruta", requiredQuantity: 0, consumedQuantity: 4, consumedBatches: [{ batchNumber: "F1" }] },
  ]);
});

it("is planned for the new day of the sale that it is made for, and says so", async () => {
  const [sale, other] = [sell("Ana", 3, 15), sell("Rui", 2, 18)];
  const day = (date: number) => `2030-01-${date}T03:00:00.000Z`;
  await make({ productId: jam.id, plannedQuantity: 5, expectedDate: day(15) });
  await step("demands", { demands: [demandOf(sale, 3), demandOf(other, 2)] });
  const planned = async (date: number) => {
    changeOrder(shop, sale.id!, (stored) => ({ ...stored, previsaoEntrega: `2030-01-${date}T12:00:00Z` }));
    return (await read()).expectedDate;
  };
  expect([await planned(12), await planned(25)]).toEqual([day(12), day(18)]);
  await ask("POST", "/pedidos/mescla", { tipo: "ped", ids: [sale.id, other.id] });
  const told = shop.records(NotificationSchema).list({ match: { actionUrl: `/ordens-producao?id=${order.id}` } });
  expect(told.map(({ title }) => title!.split(": ")[1]).toSorted()).toEqual([
    "3 UN de Geleia para 12/01/2030",
    "3 UN de Geleia para 18/01/2030",
    "3 UN de Geleia para 25/01/2030",
  ]);
});

it("says which sizes are wanted, and when they have changed", async () => {
  const sale = sell("Ana", 2, 15);
  const measured = (sides: Partial<PedidoProdutoJson>) =>
    changeOrder(shop, sale.id!, (stored) => ({ ...stored, produtos: [{ ...stored.produtos![0], ...sides }] }));
  measured({ comprimento: 2, largura: 1, obs: "Fundo azul" });
  await make({ productId: jam.id, plannedQuantity: 2 });
  await step("demands", { demands: [demandOf(sale, 2)] });
  expect(order.demands).toMatchObject([{ quantity: 2, details: "2 × 1 m · Fundo azul" }]);
  measured({ comprimento: 3, quantidade: 3 });
  expect((await read()).demands).toMatchObject([{ quantity: 3, details: "3 × 1 m · Fundo azul" }]);
  const told = shop.records(NotificationSchema).list({ match: { actionUrl: `/ordens-producao?id=${order.id}` } });
  expect(told.map(({ body }) => body)).toEqual([
    `Pedido Nº ${sale.numero}: 3 × 1 m · Fundo azul. Era: 2 × 1 m · Fundo azul.`,
  ]);
});

it("makes no more of a sale than was chosen when only its notes change", async () => {
  const sale = sell("Ana", 6, 15);
  const change = (sides: Partial<PedidoProdutoJson>) =>
    changeOrder(shop, sale.id!, (stored) => ({ ...stored, produtos: [{ ...stored.produtos![0], ...sides }] }));
  change({ comprimento: 3, largura: 2 });
  await make({ productId: jam.id, plannedQuantity: 2 });
  await step("demands", { demands: [demandOf(sale, 2)] });
  change({ obs: "Fundo azul" });
  expect((await read()).demands).toMatchObject([{ quantity: 2, details: "3 × 2 m · Fundo azul" }]);
});

it("promises nothing twice, and lets go what a sale no longer wants", async () => {
  const sale = sell("Eva", 10, 15);
  await make({ productId: jam.id, plannedQuantity: 6 });
  await step("demands", { demands: [demandOf(sale, 6)] });
  const first = order;
  await make({ productId: jam.id, plannedQuantity: 10 });
  expect(await outcome(step("demands", { demands: [demandOf(sale, 5)] }))).toContain("espera só por mais 4 UN");
  expect(await step("demands", { demands: [demandOf(sale, 4)], increasePlannedQuantity: true })).toMatchObject({
    plannedQuantity: 14,
  });
  await ask("POST", `/production/orders/${first.id}/start`);
  // Deleting what has begun cancels it, and frees its demands.
  await ask("DELETE", `/production/orders/${first.id}`);
  const open = async () =>
    (await ask<{ demands: OpenDemandJson[] }>("POST", "/production/open-demands", { productId: jam.id })).demands;
  expect(await open()).toMatchObject([{ customerName: "Eva", quantity: 10, openQuantity: 6 }]);
  changeOrder(shop, sale.id!, (stored) => ({ ...stored, produtos: [{ ...stored.produtos![0], quantidade: 3 }] }));
  expect((await read()).demands).toMatchObject([{ quantity: 3 }]);
  shop.records(PedidoSchema).hide(sale.id!);
  expect(await open()).toEqual([]);
  expect((await read()).demands).toEqual([]);
  const told = shop.records(NotificationSchema).list({ match: { actionUrl: `/ordens-producao?id=${order.id}` } });
  expect(told.map(({ title }) => title).toSorted()).toEqual([
    expect.stringContaining("1 UN de Geleia sem pedido"),
    expect.stringContaining("3 UN de Geleia sem pedido"),
  ]);
  expect(await outcome(step("entries", { goodQuantity: 2.5 }))).toContain("quantidade inteira");
});

it("makes what baskets need that are ordered, and releases it when one is given up", async () => {
  const basket = product({ nome: "Cesta", composto: true, composicao: [{ id: "1", itemId: jam.id, quantidade: 2 }] });
  const composicao = [{ id: "1", produtoId: jam.id, nome: "Geleia", quantidade: 2 }];
  const sale = createOrder(shop, {
    ...{ tipo: "ped", pessoa: { nome: "Rosa" }, previsaoEntrega: "2030-12-24T12:00:00Z" },
    produtos: [
      { id: "rosa", produtoId: basket.id, nome: "Cesta", un: "UN", quantidade: 3, valorUnitario: 90, composicao },
    ],
  });
  const open = async () =>
    (await ask<{ demands: OpenDemandJson[] }>("POST", "/production/open-demands", { productId: jam.id })).demands;
  const [wanted] = await open();
  expect(wanted).toMatchObject({ customerName: "Rosa", productName: "Geleia", quantity: 6, openQuantity: 6 });
  await make({ productId: jam.id, plannedQuantity: 6 });
  await step("demands", { demands: [{ ...wanted, quantity: 6 }] });
  expect(await open()).toEqual([]);
  changeOrder(shop, sale.id!, (stored) => ({ ...stored, produtos: [{ ...stored.produtos![0], quantidade: 2 }] }));
  expect((await read()).demands).toMatchObject([{ quantity: 4 }]);
  await step("entries", { goodQuantity: 6 });
  const { sales } = await ask<{ sales: ReadySaleJson[] }>("GET", "/production/ready-sales");
  expect(sales.find(({ saleOrderId }) => saleOrderId === sale.id)).toMatchObject({
    isComplete: true,
    items: [{ productName: "Geleia", quantity: 4, madeQuantity: 4 }],
  });
});

it.each([true, false])("keeps what a count has found before it was reported (count still open: %s)", async (isOpen) => {
  const pie = product({
    nome: "Torta",
    composto: true,
    composicao: [{ itemId: parts.sugar.id, quantidade: 2 }],
    composicaoFixa: true,
  });
  const { ajusteEstoque: count } = await ask<{ ajusteEstoque: AjusteEstoqueJson }>("POST", "/ajuste-estoque", {
    ajusteEstoque: { motivo: "Balanço" },
  });
  // Ten pies were made of 20 kg sugar, and one was eaten.
  for (const [one, quantidade] of [
    [pie, 9],
    [parts.sugar, 80],
  ] as const)
    await ask("POST", "/ajuste-estoque/produto", { ajusteId: count.id, produto: { produtoId: one.id, quantidade } });
  const finalise = () => ask("POST", "/ajuste-estoque/finaliza", { ajusteId: count.id });
  if (!isOpen) await finalise();
  await make({ productId: pie.id, plannedQuantity: 10 });
  const made = { goodQuantity: 10 };
  expect(await outcome(step("entries", made))).toContain("já contou estes 10 UN de Torta?");
  await step("entries", { ...made, countedBefore: true });
  if (isOpen) await finalise();
  const there = () => [stockOf(pie), stockOf(parts.sugar)];
  expect(there()).toEqual([9, 80]);
  expect(order).toMatchObject({ producedQuantity: 10, inputCost: 90 });
  await step("undo-entry", { entryId: order.entries![0].id });
  expect(there()).toEqual([9, 80]);
  await step("entries", { ...made, countedBefore: false });
  expect(there()).toEqual([19, 60]);
});

it("waits for what was paid in advance, and not for what has left or whose day is over", async () => {
  const pipeline = { id: "novo", code: "NOVO" };
  const paid = sell("Ana", 12, 19);
  const records = shop.records(PedidoSchema);
  const closed = { situacao: "FECHADO", dataHoraFechamento: new Date().toISOString() };
  records.update(paid.id!, { ...records.get(paid.id!), ...closed, acompanhamento: pipeline });
  // Not every company has stages. What was promised for a day that is over has been handed over there.
  const promised = sell("Noé", 4, 19);
  records.update(promised.id!, { ...records.get(promised.id!), ...closed });
  const fetched = sell("Lia", 4, 19);
  const yesterday = new Date(Date.now() - 86_400_000).toISOString();
  records.update(fetched.id!, {
    ...records.get(fetched.id!),
    ...closed,
    dataHoraFechamento: yesterday,
    previsaoEntrega: yesterday,
  });
  const given = sell("Rui", 5, 19);
  records.update(given.id!, { ...records.get(given.id!), dataHoraEntrega: new Date().toISOString() });
  const ofContract = (customer: string, days: number) => {
    const [first, last] = [days, days + 1].map((day) => new Date(Date.now() + day * 86_400_000).toISOString());
    const cycle = sell(customer, 6, 19);
    const contract = { previousDueDate: first, recurrenceDueDate: last };
    records.update(cycle.id!, {
      ...records.get(cycle.id!),
      tipo: "TIPO_CONTRACT",
      previsaoEntrega: undefined,
      contract,
    });
  };
  ofContract("Pousada, ontem", -2);
  ofContract("Pousada, amanhã", 1);
  const { demands } = await ask<{ demands: OpenDemandJson[] }>("POST", "/production/open-demands", {
    productId: jam.id,
  });
  expect(demands.map(({ customerName }) => customerName).sort()).toEqual(["Ana", "Noé", "Pousada, amanhã"]);
  expect(demands.every(({ deliveryDate }) => deliveryDate)).toBe(true);
});

it("waits for what was paid before it was made, as long as the stock lacks it", async () => {
  const records = shop.records(PedidoSchema);
  const close = (sale: PedidoJson, day?: string) => {
    const [{ id: lineId = "", quantidade = 0 }] = sale.produtos!;
    moveStock(shop, { origem: "VENDA", origemId: sale.id! }, [{ lineId, produtoId: jam.id!, quantidade: -quantidade }]);
    const closed = { situacao: "FECHADO", dataHoraFechamento: new Date().toISOString(), previsaoEntrega: day };
    records.update(sale.id!, { ...records.get(sale.id!), ...closed, pessoa: { id: "p", nome: sale.pessoa!.nome } });
  };
  const waiting = async () => {
    const { demands } = await ask<{ demands: OpenDemandJson[] }>("POST", "/production/open-demands", {
      productId: jam.id,
    });
    return demands.map(({ customerName, openQuantity }) => `${customerName} ${openQuantity}`).sort();
  };
  await make({ productId: jam.id, plannedQuantity: 10 });
  await step("entries", { goodQuantity: 10 });
  const [served, late, paid] = [sell("Ana", 10, 19), sell("Noé", 4, 19), sell("Lia", 6, 19)];
  close(served);
  expect(await waiting()).toEqual(["Lia 6", "Noé 4"]);
  close(late, new Date(Date.now() - 86_400_000).toISOString());
  close(paid);
  expect(await waiting()).toEqual(["Lia 6", "Noé 4"]);
  await make({ productId: jam.id, plannedQuantity: 6 });
  await step("demands", { demands: [demandOf(paid, 6)] });
  expect(await waiting()).toEqual(["Noé 4"]);
  await step("entries", { goodQuantity: 6 });
  expect(await waiting()).toEqual(["Noé 4"]);
});

it("makes nothing that was given back before", async () => {
  const [whole, part] = [sell("Ana", 4, 19), sell("Noé", 5, 19)];
  await make({ productId: jam.id, plannedQuantity: 5 });
  await step("demands", { demands: [demandOf(part, 5)] });
  for (const [sale, quantidade] of [
    [whole, 4],
    [part, 3],
  ] as const) {
    const vendaItemId = sale.produtos![0].id;
    const back = { vendaId: sale.id, situacao: "FINALIZADA", produtos: [{ vendaItemId, quantidade }] };
    const { id: devolucaoId } = shop.records(DevolucaoSchema).create(back);
    changeOrder(shop, sale.id!, (stored) => ({ ...stored, devolucaoId }));
  }
  const { demands } = await ask<{ demands: OpenDemandJson[] }>("POST", "/production/open-demands", {
    productId: jam.id,
  });
  expect(demands).toEqual([]);
  expect((await read()).demands).toMatchObject([{ quantity: 2 }]);
});

it("tells the batch which day was typed after its pieces were reported", async () => {
  await make({ productId: jam.id, plannedQuantity: 6 });
  await step("entries", { goodQuantity: 6 });
  const batchExpirationDate = "2030-02-10T03:00:00.000Z";
  await ask("PUT", `/production/orders/${order.id}`, { productionOrder: { ...order, batchExpirationDate } });
  expect(shop.records(BatchSchema).first({ match: { productId: jam.id } })).toMatchObject({
    quantity: 6,
    expirationDate: batchExpirationDate,
  });
  // Nobody had typed one before the last step.
  await make({ productId: jam.id, plannedQuantity: 4 });
  await step("entries", { goodQuantity: 4 });
  await step("finish", { batchExpirationDate });
  expect(shop.records(BatchSchema).get(order.batchId!)).toMatchObject({ expirationDate: batchExpirationDate });
});

it("plans no more for a sale than it wants once what was made for it is taken back", async () => {
  const sale = sell("Lia", 6, 16);
  await make({ productId: jam.id, plannedQuantity: 6 });
  await step("demands", { demands: [demandOf(sale, 6)] });
  await step("entries", { goodQuantity: 5 });
  changeOrder(shop, sale.id!, (stored) => ({ ...stored, produtos: [{ ...stored.produtos![0], quantidade: 1 }] }));
  expect(order.demands).toMatchObject([{ quantity: 6, fulfilledQuantity: 5 }]);
  await step("undo-entry", { entryId: order.entries![0].id });
  expect(order.demands).toMatchObject([{ quantity: 1, fulfilledQuantity: 0 }]);
});

it("leaves with a sale what was made for it, also when the rest of the order is not wanted any more", async () => {
  const sale = sell("Ana", 8, 12);
  await make({ productId: jam.id, plannedQuantity: 20 });
  await step("demands", { demands: [demandOf(sale, 8)] });
  await step("start");
  await step("entries", { goodQuantity: 8 });
  await ask("DELETE", `/production/orders/${order.id}`);
  expect((await read()).status).toBe("CANCELLED");
  const { demands = [] } = await ask<{ demands?: OpenDemandJson[] }>("POST", "/production/open-demands", {});
  expect(demands.some(({ saleOrderId }) => saleOrderId === sale.id)).toBe(false);
  const { sales = [] } = await ask<{ sales?: ReadySaleJson[] }>("GET", "/production/ready-sales");
  expect(sales.find(({ saleOrderId }) => saleOrderId === sale.id)).toMatchObject({ isComplete: true });
});

it("is found by the batch that it used, also after the batch's number was corrected", async () => {
  await make({ productId: jam.id, plannedQuantity: 10 });
  await step("start");
  await step("entries", { goodQuantity: 10 });
  const batch = shop.records(BatchSchema).first({ match: { productId: parts.fruit.id } })!;
  await ask("PUT", `/batch-control/${batch.id}`, { batch: { ...batch, quantity: undefined, batchNumber: "F2" } });
  const using = async (consumedBatchNumber: string) => {
    const { productionOrderList = [] } = await ask<{ productionOrderList?: ProductionOrderJson[] }>(
      "POST",
      "/production/orders/list",
      { consumedBatchNumber, productId: jam.id },
    );
    return productionOrderList.map(({ id }) => id);
  };
  expect([await using("F1"), await using("F2")]).toEqual([[], [order.id]]);
  const [moved] = shop.records(MovimentoEstoqueSchema).list({ match: { produtoId: parts.fruit.id, tipo: "SAIDA" } });
  expect(moved!.lotes!.map(({ batchNumber }) => batchNumber)).toEqual(["F2"]);
});

it("tells whoever sees the sale how far its goods are, and nothing of their cost", async () => {
  const [sale, other] = [sell("Ivo", 2, 15), sell("Noa", 3, 16)];
  await make({ productId: jam.id, plannedQuantity: 5 });
  await step("demands", { demands: [demandOf(sale, 2), demandOf(other, 3)] });
  const group = shop.records(UserGroupSchema).create({ name: "Balcão", permissions: { "vendas.pedido.consulta": {} } });
  const admin = companies.system.users.get("shop.admin");
  companies.system.users.create(
    {
      name: "Vendedor",
      email: "v@x.example",
      username: "seller",
      defaultOrgId: "shop",
      orgs: { shop: { ...admin.orgs!.shop, groupId: group.id } },
    },
    "seller",
  );
  const { productionOrders } = await ask<{ productionOrders: ProductionOrderJson[] }>(
    "GET",
    `/production/orders/by-sale-order/${sale.id}`,
    undefined,
    companies.as("seller"),
  );
  expect(productionOrders).toMatchObject([{ number: order.number, demands: [{ customerName: "Ivo", quantity: 2 }] }]);
  expect(productionOrders[0]).toMatchObject({ inputs: [], plannedTotalCost: 0 });
});

it("counts late orders as the list shows them", async () => {
  await make({ productId: jam.id, plannedQuantity: 5, expectedDate: "2020-01-05T12:00:00Z" });
  const filter = { conditions: [{ fieldName: "onlyLate", value: "true" }] };
  const { filteredTotal } = await ask<{ filteredTotal: string }>("POST", "/filters/facets", {
    module: "productionorder",
    filter,
  });
  const { total } = await ask<{ total: string }>("POST", "/production/orders/list", { onlyLate: true });
  expect([filteredTotal, total]).toEqual(["1", "1"]);
});

it("gives each piece its serial number, and takes the inputs from the chosen location", async () => {
  const kitchen = shop.records(EstoqueSchema).create({ nome: "COZINHA" }).id;
  moveStock(shop, { origem: "MANUAL", origemId: "kitchen" }, [
    { lineId: jam.id!, produtoId: parts.glass.id!, quantidade: 7, estoqueId: kitchen },
  ]);
  const mill = product({
    nome: "Moinho",
    composto: true,
    composicaoFixa: true,
    composicao: [{ itemId: parts.glass.id, quantidade: 2 }],
    hasSerialControl: true,
  });
  await make({ productId: mill.id, plannedQuantity: 3, inputStockName: "COZINHA" });
  expect(order.inputs).toMatchObject([{ availableStock: 7 }]);
  await step("entries", { goodQuantity: 2, serial: { serialNumbers: ["M 1", "M2"] } });
  const made = shop
    .records(SerialSchema)
    .list({ match: { productId: mill.id }, orderBy: [{ fieldName: "serialNumber" }] });
  expect(made).toMatchObject([{ serialNumber: "M1", stockName: "PADRAO" }, { serialNumber: "M2" }]);
  expect(order.inputs).toMatchObject([{ availableStock: 3 }]);
  expect(await outcome(step("entries", { goodQuantity: 1, serial: { serialNumbers: ["M2"] } }))).toContain(
    "já está no estoque",
  );
  expect(stockOf(mill)).toBe(2);
  // Its name may change meanwhile.
  await ask("PUT", `/estoques/${kitchen}`, { id: kitchen, estoque: { nome: "COZINHA CENTRAL" } });
  await step("entries", { goodQuantity: 1, serial: { serialNumbers: ["M3"] } });
  expect(order.inputStockName).toBe("COZINHA CENTRAL");
});

it("uses up the units that were named, and no unit twice", async () => {
  const motor = product({ nome: "Motor", hasSerialControl: true });
  moveStock(shop, { origem: "MANUAL", origemId: motor.id! }, [
    { lineId: "1", produtoId: motor.id!, quantidade: 4, serial: { serialNumbers: ["A", "B", "C", "D"] } },
  ]);
  const mill = product({
    nome: "Moinho a motor",
    composto: true,
    composicaoFixa: true,
    composicao: [{ itemId: motor.id, quantidade: 1 }],
  });
  await make({ productId: mill.id, plannedQuantity: 4 });
  const uses = (...serialNumbers: string[]) => ({ usedUnits: [{ productId: motor.id, serial: { serialNumbers } }] });
  expect(await outcome(step("entries", { goodQuantity: 2, ...uses("B") }))).toContain("há 1 para 2");
  await step("entries", { goodQuantity: 1, lostQuantity: 1, ...uses("B", "D") });
  expect(await outcome(step("entries", { goodQuantity: 1, ...uses("B") }))).toContain("já saiu do estoque");
  expect(order.inputs).toMatchObject([{ consumedQuantity: 2, consumedSerials: ["B", "D"] }]);
  expect([
    stockOf(motor),
    shop.records(SerialSchema).count({ match: { productId: motor.id, status: "SERIAL_STATUS_AVAILABLE" } }),
  ]).toEqual([2, 2]);
  const quick = await ask<Answer>("POST", "/production/quick", { productId: mill.id, quantity: 1, ...uses("A") });
  expect(quick.productionOrder.inputs).toMatchObject([{ consumedSerials: ["A"] }]);
});

it("makes orders from sales with the costs that join by themselves", async () => {
  const costs = shop.records(ProductionCostSchema);
  costs.create({ name: "Rótulo", value: 0.25, type: "PER_UNIT", active: true, applyByDefault: true });
  costs.create({
    name: "Frio",
    value: 9,
    type: "FIXED",
    active: true,
    applyByDefault: true,
    categoryIds: ["sorvetes"],
  });
  const sale = sell("Leo", 7, 20);
  const orders = [{ productId: jam.id, extraQuantity: 3, demands: [demandOf(sale, 7)] }];
  const { productionOrders } = await ask<{ productionOrders: ProductionOrderJson[] }>(
    "POST",
    "/production/orders/generate-from-sale-orders",
    { orders },
  );
  expect(productionOrders).toMatchObject([
    { plannedQuantity: 10, extraCosts: [{ description: "Rótulo", value: 2.5 }], demands: [{ quantity: 7 }] },
  ]);
  // Four jars have no ten labels.
  order = productionOrders[0]!;
  const { totalCost, inputCost } = await step("finish", { producedQuantity: 4 });
  expect([totalCost! - inputCost!, order.otherCost]).toEqual([1, 1]);
});

it("produces at once, exactly once, and says how much the stock is enough for", async () => {
  const basket = product({
    nome: "Cesta",
    composto: true,
    composicaoFixa: true,
    composicao: [
      { itemId: jam.id, quantidade: 2 },
      { itemId: parts.glass.id, quantidade: 1 },
    ],
  });
  const estimate = (body: object) => ask<EstimateResponseJson>("POST", "/production/estimate", body);
  expect(await estimate({ productId: jam.id })).toMatchObject({
    maxQuantity: 100,
    inputs: [{ quantityPerUnit: 0.5, unitCost: 8 }, { quantityPerUnit: 0.3 }, { quantityPerUnit: 1 }],
  });
  expect(await estimate({ productId: basket.id })).toMatchObject({
    maxQuantity: 0,
    inputs: [{ productId: jam.id }, {}],
  });
  expect(await estimate({ productId: basket.id, explodeSubAssemblies: true })).toMatchObject({
    maxQuantity: 33,
    inputs: [{ quantityPerUnit: 1, parentProductName: "Geleia", level: 1 }, {}, {}, { level: 0 }],
  });
  const quick = () =>
    ask<Answer>(
      "POST",
      "/production/quick",
      { productId: jam.id, quantity: 10, extraCosts: [{ description: "OUTROS CUSTOS", value: 12.5 }] },
      sameCall("quick"),
    );
  const [{ productionOrder: made }] = [await quick(), await quick()];
  // With 0.25 for the label of each jar, as in any order.
  expect(made).toMatchObject({ status: "FINISHED", producedQuantity: 10, totalCost: 87.5, unitCost: 8.75 });
  expect(stockOf(jam)).toBe(10);
  // Somebody else had planned as many: they are made once, and his order is done.
  const [planned, pieces] = [await make({ productId: jam.id, plannedQuantity: 4 }), { productId: jam.id, quantity: 4 }];
  expect(await outcome(ask("POST", "/production/quick", pieces))).toContain("JA_MOVIDO: A ordem de produção");
  await ask("POST", "/production/quick", { ...pieces, sameGoods: true });
  expect([(await read()).status, order.id, stockOf(jam)]).toEqual(["FINISHED", planned.id, 14]);
  await step("undo-entry", { entryId: (await read()).entries![0]!.id });
  // What has no recipe is made of what somebody says.
  const gift = product({ nome: "Brinde" });
  const inputs = [
    { productId: parts.glass.id, requiredQuantity: 1 },
    { productId: parts.sugar.id, requiredQuantity: 0.5 },
  ];
  await ask("POST", "/production/quick", { productId: gift.id, quantity: 2, inputs });
  expect([stockOf(gift), stockOf(parts.glass), stockOf(parts.sugar)]).toEqual([2, 88, 96]);
});

it("pieces that two colleagues report from one slip, or somebody enters by hand as well, are in stock once", async () => {
  companies.system.users.create({ ...shop.user, name: "Caio", username: "caio" }, "caio");
  const produce = (who: string, more = {}) =>
    outcome(ask("POST", "/production/quick", { productId: jam.id, quantity: 10, ...more }, companies.as(who)));
  // One person makes several batches a day.
  expect([await produce("shop.admin"), await produce("shop.admin"), stockOf(jam)]).toEqual(["done", "done", 20]);
  expect(await produce("caio")).toMatch(/^JA_MOVIDO: .* já registrou hoje 10 UN de Geleia/);
  expect([await produce("caio", { sameGoods: true }), stockOf(jam), stockOf(parts.glass)]).toEqual(["done", 20, 80]);
  const stockMovement = { type: 0, produtos: [{ produtoId: jam.id, quantidade: 10, valorUnitario: 7 }] };
  const { stockMovement: entry } = await ask<{ stockMovement: { id: string } }>("POST", "/stock-movement", {
    stockMovement,
  });
  expect(await outcome(ask("POST", "/stock-movement/finaliza", { movementId: entry.id }))).toContain(
    "JA_MOVIDO: Estas mercadorias já entraram pela ordem de produção",
  );
  // Whoever takes them from the kitchen may be first.
  await ask("POST", "/stock-movement/finaliza", { movementId: entry.id, sameGoods: false });
  expect(await produce("shop.admin")).toContain("JA_MOVIDO: Estas mercadorias já entraram pela entrada nº");
  expect(await produce("shop.admin", { sameGoods: true })).toContain("Cancele essa entrada");
  await ask("POST", "/stock-movement/cancela", { movementId: entry.id, motivo: "Produção" });
  // Where both make as many, nobody is asked again.
  expect([await produce("caio", { sameGoods: false }), await produce("shop.admin"), stockOf(jam)]).toEqual([
    "done",
    "done",
    40,
  ]);
  const { id: productId } = product({
    ...{ nome: "Chá", composto: true, composicaoFixa: true },
    composicao: [{ itemId: parts.sugar.id, quantidade: 0.1 }],
  });
  expect([await produce("shop.admin", { productId }), await produce("caio", { productId })]).toEqual(["done", "done"]);
  // Nor is who buys as many besides, day after day.
  const buy = async (more = {}) => {
    const made = await ask<{ stockMovement: { id: string } }>("POST", "/stock-movement", { stockMovement });
    return outcome(ask("POST", "/stock-movement/finaliza", { movementId: made.stockMovement.id, ...more }));
  };
  expect([await buy({ sameGoods: false }), await produce("caio", { sameGoods: false })]).toEqual(["done", "done"]);
  expect([await buy(), await produce("caio")]).toEqual(["done", "done"]);
});

it("asks the same where they are reported for an order that was planned", async () => {
  companies.system.users.create({ ...shop.user, name: "Eva", username: "eva" }, "eva");
  const stockMovement = { type: 0, produtos: [{ produtoId: jam.id, quantidade: 10, valorUnitario: 7 }] };
  const { stockMovement: entry } = await ask<{ stockMovement: { id: string } }>("POST", "/stock-movement", {
    stockMovement,
  });
  await ask("POST", "/stock-movement/finaliza", { movementId: entry.id });
  await make({ productId: jam.id, plannedQuantity: 20 });
  const report = (more = {}, who = shop) => outcome(step("entries", { goodQuantity: 10, ...more }, who));
  expect(await report()).toContain("JA_MOVIDO: Estas mercadorias já entraram pela entrada nº");
  await ask("POST", "/stock-movement/cancela", { movementId: entry.id, motivo: "Produção" });
  // Both make half of it.
  expect([await report(), await report({}, companies.as("eva")), stockOf(jam)]).toEqual(["done", "done", 20]);
  expect(await report()).toContain("JA_MOVIDO: Eva já registrou hoje 10 nesta ordem");
  expect([await report({ sameGoods: false }), stockOf(jam)]).toEqual(["done", 30]);
  // Where the dough was enough for more, nobody is asked the next time.
  await make({ productId: jam.id, plannedQuantity: 10 });
  expect([await report(), await report({}, companies.as("eva"))]).toEqual(["done", "done"]);
});

it("what was made of goods with a mistyped price costs what it should, once their purchase is put right", async () => {
  const butter = product({ nome: "Manteiga", un: "KG" });
  const enter = (origemId: string, quantidade: number, custoUnitario: number) =>
    moveStock(shop, { origem: "MANUAL", origemId }, [
      { lineId: "1", produtoId: butter.id!, quantidade, custoUnitario },
    ]);
  const made = (nome: string, itemId = "", quantidade = 1) =>
    product({ nome, composto: true, composicaoFixa: true, composicao: [{ itemId, quantidade }] });
  const cream = made("Creme", butter.id, 0.1);
  const gift = made("Kit pronto", cream.id, 2);
  enter("right", 10, 60);
  enter("wrong", 10, 600);
  await ask("POST", "/production/quick", { productId: cream.id, quantity: 50 });
  await ask("POST", "/production/quick", { productId: gift.id, quantity: 5 });
  const costs = () => [cream, gift].map((one) => now(one).custoMedio);
  // With 0.25 for the label of each piece.
  expect(costs()).toEqual([33.25, 66.75]);
  reverseStock(shop, { origem: "MANUAL", origemId: "wrong" });
  expect(costs()).toEqual([6.25, 12.75]);
});

it("takes an input from where it lies, if nobody has said from where", async () => {
  const { id: estoqueId = "" } = shop.records(EstoqueSchema).create({ nome: "Oficina" });
  const wax = product({ nome: "Cera", un: "KG" });
  const document = { origem: "MANUAL", origemId: wax.id! } as const;
  moveStock(shop, document, [{ lineId: "1", produtoId: wax.id!, quantidade: 9, estoqueId }]);
  const candle = product({
    nome: "Vela",
    composto: true,
    composicaoFixa: true,
    composicao: [{ itemId: wax.id, quantidade: 1 }],
  });
  await ask("POST", "/production/quick", { productId: candle.id, quantity: 5 });
  expect(Object.values(now(wax).estoques!).map(({ quantidade }) => quantidade)).toEqual([4]);
});

it("material that a note has sent to outside workers leaves stock once, as often as they bring something back", async () => {
  const { id: produtoId = "", quantidadeEstoqueTotal: before = 0 } = now(parts.fruit);
  const produtos = [{ id: "sent-fruit", produtoId, quantidade: 2, cfop: "5901" }];
  const note = shop.records(NfeSchema).create({ tipo: "nfe", numero: 7, tipoOperacao: "s", produtos });
  const sent = { origem: "NFE", origemId: note.id!, origemNumero: "7" } as const;
  moveStock(shop, sent, [{ lineId: "sent-fruit", produtoId, quantidade: -2 }]);
  await make({ productId: jam.id, plannedQuantity: 4, inputs: [{ productId: produtoId, requiredQuantity: 0.5 }] });
  await step("start");
  const entry = { goodQuantity: 2 };
  expect(await outcome(step("entries", entry))).toMatch(/^MATERIAL_ENVIADO: 1 .*pela nota 7/);
  await step("entries", { ...entry, materialSent: true });
  expect(stockOf(parts.fruit)).toBe(before - 2);
  await step("entries", { ...entry, materialSent: true });
  expect(stockOf(parts.fruit)).toBe(before - 2);
  // What is made of other fruit is asked about no more.
  await step("entries", entry);
  expect(stockOf(parts.fruit)).toBe(before - 3);
});

it("who writes an exit for material that a production has just used is asked about it", async () => {
  await ask("POST", "/production/quick", { productId: jam.id, quantity: 10 });
  const take = async (quantidade: number) => {
    const stockMovement = { type: 1, produtos: [{ produtoId: parts.sugar.id, quantidade }] };
    const made = await ask<{ stockMovement: { id: string } }>("POST", "/stock-movement", { stockMovement });
    return outcome(ask("POST", "/stock-movement/finaliza", { movementId: made.stockMovement.id }));
  };
  expect([await take(2), await take(3), stockOf(parts.sugar)]).toEqual([
    "done",
    expect.stringContaining("JA_MOVIDO: Estas mercadorias já saíram do estoque pela ordem de produção"),
    95,
  ]);
  // Who takes some every few days isn't asked when it is as much by chance.
  const start = Date.now();
  for (const [day, quantity] of [1, 2, 1].entries()) {
    vi.useFakeTimers({ toFake: ["Date"], now: start + (day + 2) * 86_400_000 });
    expect(await take(quantity)).toBe("done");
  }
  await ask("POST", "/production/quick", { productId: jam.id, quantity: 10, materialSent: false });
  expect(await take(3)).toBe("done");
  vi.useRealTimers();
});

it("material that somebody has taken to the kitchen by an exit is not used up a second time unseen", async () => {
  const stockMovement = { type: 1, produtos: [{ produtoId: parts.sugar.id, quantidade: 3 }] };
  const take = async () => {
    const made = await ask<{ stockMovement: { id: string } }>("POST", "/stock-movement", { stockMovement });
    await ask("POST", "/stock-movement/finaliza", { movementId: made.stockMovement.id });
  };
  await take();
  const produce = (more = {}) =>
    outcome(ask("POST", "/production/quick", { productId: jam.id, quantity: 10, ...more }));
  expect(await produce()).toMatch(/^MATERIAL_ENVIADO: 3 KG de Açúcar já saíram do estoque pela saída/);
  expect(await produce({ materialSent: true })).toContain("Cancele essa saída");
  expect([await produce({ materialSent: false }), await produce(), stockOf(parts.sugar)]).toEqual(["done", "done", 91]);
  // Whoever takes sugar for other things each morning is asked once.
  await take();
  expect(await produce()).toBe("done");
});

it("what outside workers have made comes in once, whether their note or the production order tells it first", async () => {
  const { quantidadeEstoqueTotal: before = 0 } = now(jam);
  const bill = (id: string, quantidade: number) => {
    const produtos = [{ id, produtoId: jam.id, quantidade, cfop: "5124" }];
    const note = shop.records(NfeSchema).create({ tipo: "nfeentrada", numero: 8, produtos }, id);
    const lines = [{ lineId: id, produtoId: jam.id!, quantidade }];
    return (said?: string) => receiveStock(shop, note, lines, said);
  };
  bill("first", 6)();
  await make({ productId: jam.id, plannedQuantity: 10, inputs: [{ productId: parts.glass.id, requiredQuantity: 1 }] });
  expect(await outcome(step("entries", { goodQuantity: 4 }))).toMatch(/^JA_MOVIDO: 4 .*pela nota 8/);
  await step("entries", { goodQuantity: 4, sameGoods: true });
  expect(stockOf(jam)).toBe(before + 6);
  await step("finish");
  const later = bill("later", 4);
  expect(later).toThrow(`pela ordem de produção ${order.number}?`);
  later("SIM");
  expect(stockOf(jam)).toBe(before + 6);
});

it("takes exactly what the recipe says for whole batches, however odd its yield", async () => {
  const bread = product({
    nome: "Pão",
    un: "KG",
    composto: true,
    composicaoFixa: true,
    rendimento: 33,
    composicao: [{ itemId: parts.sugar.id, quantidade: 25 }],
  });
  await ask("POST", "/production/quick", { productId: bread.id, quantity: 66 });
  expect(stockOf(parts.sugar)).toBe(50);
});

it("refuses what cannot be made, and then moves nothing", async () => {
  expect(await make({ productId: jam.id, plannedQuantity: 2, producedQuantity: 2, totalCost: 9 })).toMatchObject({
    producedQuantity: 0,
    totalCost: 0,
  });
  const config = shop.records(ConfigSchema).get("shop");
  shop.records(ConfigSchema).update("shop", { ...config, vendas: { ...config.vendas, bloquearEstoqueNegativo: true } });
  expect(await outcome(ask("POST", "/production/quick", { productId: jam.id, quantity: 120 }))).toContain(
    "Estoque insuficiente de Vidro",
  );
  shop.records(ConfigSchema).update("shop", config);
  expect([stockOf(parts.fruit), stockOf(parts.glass), stockOf(jam) ?? 0]).toEqual([100, 100, 0]);
  const kit = product({ nome: "Kit", composto: true, composicao: [{ itemId: jam.id, quantidade: 1 }] });
  const inputs = [{ productId: kit.id, requiredQuantity: 1 }];
  expect(await outcome(make({ productId: jam.id, plannedQuantity: 1, inputs }))).toMatch("montado na venda");
  const plain = product({ nome: "Pão" });
  const own = product({
    nome: "Massa",
    composto: true,
    composicaoFixa: true,
    composicao: [{ itemId: jam.id, quantidade: 1 }],
  });
  shop.records(ProdutoSchema).update(jam.id!, { ...now(jam), composicao: [{ itemId: own.id, quantidade: 1 }] });
  for (const [one, reason] of [
    [kit, "montado em cada venda"],
    [plain, "não tem ficha técnica"],
    [own, "contém o próprio produto"],
  ] as const) {
    expect(await outcome(make({ productId: one.id, plannedQuantity: 1 }))).toContain(reason);
  }
  const composicao = [{ itemId: parts.sugar.id, quantidade: 1 }];
  const cake = product({ nome: "Bolo", composto: true, composicaoFixa: true, composicao });
  await make({ productId: cake.id, plannedQuantity: 1 });
  shop.records(ProdutoSchema).update(cake.id!, { ...now(cake), variations: { p: { active: true } } });
  expect(await outcome(step("entries", { goodQuantity: 1 }))).toContain("Troque o produto da ordem pela variação");
});

it("refuses to finish with what it can't book, and tells a colleague whose work it was", async () => {
  await make({ productId: jam.id, plannedQuantity: 10 });
  await step("start");
  await step("entries", { goodQuantity: 4 });
  const { id } = order;
  const finish = (body: object, context = shop) =>
    outcome(ask("POST", `/production/orders/${id}/finish`, body, context));
  expect(await finish({ producedQuantity: 10 })).toContain("Nada foi finalizado");
  expect((await read()).status).toBe("IN_PROGRESS");
  expect([await finish({ notes: "Fim" }), await finish({ notes: "Fim" })]).toEqual(["done", "done"]);
  companies.system.users.create(
    {
      name: "Bia",
      username: "bia",
      email: "bia@x.example",
      defaultOrgId: "shop",
      orgs: { shop: memberOf("shop", "admin") },
    },
    "bia",
  );
  expect(await finish({ producedQuantity: 10 }, companies.as("bia"))).toMatch(/já foi finalizada por (?!Bia)/);
});

it("takes the last report back with all that it had moved, and a finished order goes on", async () => {
  const sale = sell("Eva", 8, 15);
  await make({ productId: jam.id, plannedQuantity: 20 });
  await step("demands", { demands: [demandOf(sale, 8)] });
  await step("entries", { goodQuantity: 2 });
  const stocks = () => [parts.fruit, parts.glass, jam].map(stockOf);
  const [first, before] = [order, stocks()];
  await step("entries", { goodQuantity: 70, lostQuantity: 3 });
  await step("finish");
  const [{ id: early }, { id: entryId }] = order.entries!;
  expect(await outcome(step("undo-entry", { entryId: early }))).toContain("Só o último");
  for (let i = 0; i < 2; i++) {
    await step("undo-entry", { entryId });
    expect(order).toMatchObject({
      status: "IN_PROGRESS",
      producedQuantity: 2,
      lostQuantity: 0,
      inputCost: first.inputCost,
      totalCost: first.totalCost,
      demands: [{ quantity: 8, fulfilledQuantity: 2 }],
      inputs: first.inputs!.map(({ consumedQuantity, consumedCost, consumedBatches }) => ({
        consumedQuantity,
        consumedCost,
        consumedBatches,
      })),
    });
    expect(order.finishDate).toBeUndefined();
    expect(stocks()).toEqual(before);
  }
  await step("entries", { goodQuantity: 7 });
  expect(order.demands).toMatchObject([{ fulfilledQuantity: 8 }]);
  await step("finish");
  expect(order).toMatchObject({ status: "FINISHED", producedQuantity: 9 });

  // What another order makes by now is not made here as well.
  const other = sell("Ivo", 8, 16);
  await make({ productId: jam.id, plannedQuantity: 8 });
  await step("demands", { demands: [demandOf(other, 8)] });
  await step("entries", { goodQuantity: 2 });
  await step("finish");
  const short = order;
  await make({ productId: jam.id, plannedQuantity: 6 });
  await step("demands", { demands: [demandOf(other, 6)] });
  order = short;
  await step("undo-entry", { entryId: short.entries![0].id });
  expect(order.demands).toMatchObject([{ quantity: 2, fulfilledQuantity: 0 }]);
});

it("moves the sale along its pipeline, forwards only", async () => {
  const etapas = ["NOVO", "EM_PRODUCAO", "PRODUZIDO", "ENTREGUE"].map((code) => ({
    id: code,
    code,
    name: code,
    active: true,
  }));
  const pipeline = shop.records(AcompanhamentoSchema).create({ name: "Fábrica", type: "ORDER", active: true, etapas });
  const sale = sell("Bia", 5, 20);
  const stage = () => shop.records(PedidoSchema).get(sale.id!).acompanhamento?.code;
  changeOrder(shop, sale.id!, (stored) => ({ ...stored, acompanhamento: { id: "NOVO", code: "NOVO" } }));
  await make({ productId: jam.id, plannedQuantity: 2 });
  await step("demands", { demands: [demandOf(sale, 2)] });
  expect(stage()).toBe("NOVO");
  await step("start");
  expect(stage()).toBe("EM_PRODUCAO");
  await step("entries", { goodQuantity: 2 });
  // Three more are wanted, and nobody makes them yet.
  expect(stage()).toBe("EM_PRODUCAO");
  const first = order;
  await make({ productId: jam.id, plannedQuantity: 3 });
  await step("demands", { demands: [demandOf(sale, 3)] });
  await step("start");
  await step("entries", { goodQuantity: 3 });
  order = first;
  expect(stage()).toBe("PRODUZIDO");
  changeOrder(shop, sale.id!, (stored) => ({ ...stored, acompanhamento: { id: "ENTREGUE", code: "ENTREGUE" } }));
  await step("finish");
  expect(stage()).toBe("ENTREGUE");
  shop.records(AcompanhamentoSchema).remove(pipeline.id!);
});
