import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, VehicleSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { copyText } from "./printing.rules.ts";
import { stillOpen, tellOpenSales } from "./openSales.rules.ts";

let shop: TestCompanies;
let boss: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  boss = shop.as("loja.admin");
  boss.records(ProdutoSchema).create({ nome: "Moedor", un: "UN", valorUnitario: 689, situacao: "ATIVO" }, "grinder");
  const cash = { nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true } as const;
  boss.records(PaymentMethodSchema).create(cash, "cash");
  boss.records(PersonSchema).create({ name: "Rita" }, "rita");
  const orgs = { loja: memberOf("loja", "sales") };
  const bruno = { name: "Bruno", email: "bruno@x.example", username: "bruno", defaultOrgId: "loja", orgs };
  shop.system.users.create(bruno, "bruno");
});
afterAll(() => {
  vi.useRealTimers();
  shop.close();
});

it("whoever releases refunds reads once of each old order that nobody has paid, with its goods gone", async () => {
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2027, 2, day, 15)));
  vi.useFakeTimers({ toFake: ["Date"] });
  at(1);
  const sell = async (who: Context, order: PedidoJson = {}) => {
    const pedido = { produtos: [{ produtoId: "grinder", quantidade: 1 }], ...order };
    return (await shop.call<{ pedido: PedidoJson }>(who, "POST", "/pedidos", { pedido })).pedido.id!;
  };
  const bruno = shop.as("bruno");
  await sell(bruno);
  await sell(boss);
  // A first real makes no difference, and what a customer has ordered for later waits for that day.
  const begun = await sell(bruno);
  const payments = [{ formaPagamentoId: "cash", valorPago: 1 }];
  await shop.call(bruno, "POST", `/pedidos/${begun}/payments`, { payments });
  // His customers pay at the till, where the money of the others may be, too.
  const paid = await sell(bruno);
  const all = [{ formaPagamentoId: "cash", valorPago: 689 }];
  await shop.call(boss, "POST", `/pedidos/${paid}/payments`, { payments: all });
  await sell(bruno, { previsaoEntrega: "2027-04-20T15:00:00Z", pessoa: { id: "rita", nome: "Rita" } });
  // So does a repair, for a month.
  await sell(bruno, { tipo: "os", os: { defeitoReclamado: "Não liga" } });
  const told = () =>
    inboxOf(boss, "loja.admin").flatMap(({ title, body }) =>
      title?.includes("ainda a pagar") ? [`${title}: ${body}`] : [],
    );
  const passes = (day: number) => {
    at(day);
    tellOpenSales(boss);
  };
  passes(5);
  expect(told()).toEqual([]);
  passes(12);
  passes(13);
  expect(told()).toEqual([
    expect.stringMatching(
      /^2 vendas abertas .*: Bruno: 2 vendas, R\$\s1.377,00 \(.*\)\. Quem costuma receber: loja.admin$/,
    ),
  ]);
  await sell(bruno);
  passes(20);
  passes(30);
  expect(told()).toHaveLength(2);
  for (const day of [37, 44, 51, 58, 65]) passes(day);
  expect(told()).toHaveLength(4);
});

it("a service order that stays open is told of after a month, also once a colleague has emptied it", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (month: number, day: number) => vi.setSystemTime(new Date(Date.UTC(2027, month, day, 15)));
  at(7, 1);
  tellOpenSales(boss);
  const { id: servicoId } = boss.records(ServicoSchema).create({ nome: "Conserto", valorUnitario: 800 });
  const pedido = { tipo: "os", servicos: [{ servicoId, quantidade: 1 }] };
  const enter = async () =>
    (await shop.call<{ pedido: PedidoJson }>(shop.as("bruno"), "POST", "/pedidos", { pedido })).pedido;
  await enter();
  const { id, servicos = [] } = await enter();
  const diego = { name: "Diego", email: "diego@x.example", username: "diego", defaultOrgId: "loja" };
  shop.system.users.create({ ...diego, orgs: { loja: memberOf("loja", "sales") } }, "diego");
  await shop.call(shop.as("diego"), "DELETE", `/pedidos/${id}/servicos/${servicos[0]!.id}`);
  at(7, 25);
  tellOpenSales(boss);
  const told = () =>
    inboxOf(boss, "loja.admin").filter(({ body = "" }) => /^Diego: 1 .*\sBruno: 1 .*\s800,00 \(/.test(body));
  expect(told()).toEqual([]);
  at(8, 10);
  tellOpenSales(boss);
  expect(told()).toHaveLength(1);
});

it("an order gets no younger by an item that is entered anew, nor by a day to which it was promised", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2027, 8, 12 + day, 15)));
  const bruno = shop.as("bruno");
  const product = { id: "one", produtoId: "grinder", quantidade: 3 };
  at(0);
  const enter = async () =>
    (
      await shop.call<{ pedido: PedidoJson }>(bruno, "POST", "/pedidos", {
        pedido: { produtos: [product], pessoa: { nome: "Rita" } },
      })
    ).pedido.id;
  const [renewed, promised] = [await enter(), await enter()];
  const promise = (previsaoEntrega: string | null) =>
    shop.call(bruno, "PUT", `/pedidos/${promised}`, {
      pedido: { previsaoEntrega },
      updateMask: { paths: ["previsaoEntrega"] },
    });
  await promise("2027-10-30T15:00:00Z");
  const told = () =>
    inboxOf(boss, "loja.admin").flatMap(({ body = "" }) => /1 venda, R\$\s2\.067,00 \(/.exec(body) ?? []).length;
  for (const day of [4, 8, 12]) {
    at(day);
    await shop.call(bruno, "DELETE", `/pedidos/${renewed}/produtos/one`);
    await shop.call(bruno, "POST", `/pedidos/${renewed}/produtos`, { product });
    tellOpenSales(boss);
  }
  expect(told()).toBe(1);
  await shop.call(bruno, "POST", `/pedidos/${renewed}/cancel`, { reason: "Engano" });
  at(20);
  await promise(null);
  at(27);
  tellOpenSales(boss);
  expect(told()).toBe(2);
});

it("an order counts by what its goods are worth, as long as nobody has released less, and from its delivery on", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2027, 9, 12 + day, 15)));
  at(0);
  const produtos = [{ produtoId: "grinder", quantidade: 2 }];
  const enter = async (order: PedidoJson) =>
    (await shop.call<{ pedido: PedidoJson }>(shop.as("diego"), "POST", "/pedidos", { pedido: { produtos, ...order } }))
      .pedido;
  await enter({ descontoValor: 1378 });
  const { id } = await enter({ previsaoEntrega: "2027-12-20T15:00:00Z" });
  const body = { pedido: { dataHoraEntrega: new Date().toISOString() }, updateMask: { paths: ["dataHoraEntrega"] } };
  await shop.call(shop.as("diego"), "PUT", `/pedidos/${id}`, body);
  at(9);
  tellOpenSales(boss);
  expect(inboxOf(boss, "loja.admin").at(-1)!.body).toMatch(/^Diego: 2 vendas, R\$\s2\.756,00 \(/);
});

it("an order is told of again once it has grown, and so is what somebody adds to one of the manager", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2027, 9, 22 + day, 15)));
  at(0);
  const product = { id: "one", produtoId: "grinder", quantidade: 1 };
  const enter = async (who: Context) =>
    (
      await shop.call<{ pedido: PedidoJson }>(who, "POST", "/pedidos", {
        pedido: { produtos: [product], pessoa: { nome: "Rita" } },
      })
    ).pedido.id;
  const [own, hers] = [await enter(shop.as("bruno")), await enter(boss)];
  const told = () => inboxOf(boss, "loja.admin").at(-1)!.body;
  at(9);
  tellOpenSales(boss);
  expect(told()).toMatch(/^Bruno: 1 venda, R\$\s689,00 \(/);
  const more = { product: { ...product, quantidade: 20 } };
  await shop.call(shop.as("bruno"), "PUT", `/pedidos/${own}/produtos/one`, more);
  await shop.call(shop.as("bruno"), "POST", `/pedidos/${hers}/produtos`, { product: { ...product, id: "two" } });
  at(18);
  tellOpenSales(boss);
  expect(told()).toMatch(/^Bruno: 2 vendas, R\$\s15\.158,00 \(/);
});

it("a rental is told of once its car is back and nobody has paid, also if a colleague takes off what it asked for", async () => {
  const start = Date.UTC(2027, 11, 1, 15);
  const moment = (day: number) => new Date(start + day * 86_400_000);
  vi.useFakeTimers({ toFake: ["Date"] });
  vi.setSystemTime(moment(0));
  boss.records(VehicleSchema).create({ make: "Fiat", model: "Mobi", dailyRate: 150, status: 1 }, "mobi");
  const rights = { "vendas.rentcar.consulta": {}, "vendas.rentcar.cria": {}, "vendas.rentcar.altera": {} };
  const groups = boss.records(UserGroupSchema);
  const sales = groups.get("sales");
  groups.update("sales", { ...sales, permissions: { ...sales.permissions, ...rights } });
  const [bruno, diego] = [shop.as("bruno"), shop.as("diego")];
  const rentCar = { vehicleId: "mobi", startDate: moment(20).toISOString(), endDate: moment(24).toISOString() };
  const body = { pedido: { tipo: "TIPO_RENT_CAR", rentCar } };
  const { id } = (await shop.call<{ pedido: PedidoJson }>(bruno, "POST", "/pedidos", body)).pedido;
  await shop.call(bruno, "POST", `/rentcar/${id}/rates`);
  const told = () => inboxOf(boss, "loja.admin").filter(({ body = "" }) => /\s600,00/.test(body));
  for (const day of [1, 9, 17]) {
    vi.setSystemTime(moment(day));
    tellOpenSales(boss);
  }
  vi.setSystemTime(moment(24));
  await shop.call(bruno, "POST", `/rentcar/${id}/complete`, { finalOdometer: 900 });
  await shop.call(diego, "DELETE", `/pedidos/${id}/servicos/diaria`);
  tellOpenSales(boss);
  expect(told()).toEqual([]);
  vi.setSystemTime(moment(33));
  tellOpenSales(boss);
  expect(told()).toHaveLength(1);

  // Days that are never charged leave nothing to pay: they are told of with the car.
  const other = { ...rentCar, startDate: moment(33).toISOString(), endDate: moment(36).toISOString() };
  const next = await shop.call<{ pedido: PedidoJson }>(bruno, "POST", "/pedidos", {
    pedido: { tipo: "TIPO_RENT_CAR", rentCar: other },
  });
  vi.setSystemTime(moment(36).getTime() + 1_800_000);
  await shop.call(bruno, "POST", `/rentcar/${next.pedido.id}/complete`, { finalOdometer: 900 });
  expect(inboxOf(boss, "loja.admin").at(-1)).toMatchObject({
    body: expect.stringMatching(/3 diárias não cobradas, R\$\s450,00$/),
  });
});

it("a bill gets no younger by what joins it, or by a table that it moves to", async () => {
  const start = Date.UTC(2028, 2, 1, 15);
  const day = (number: number) => vi.setSystemTime(new Date(start + number * 86_400_000));
  vi.useFakeTimers({ toFake: ["Date"] });
  day(0);
  const camila = { name: "Camila", email: "camila@x.example", username: "camila", defaultOrgId: "loja" };
  shop.system.users.create({ ...camila, orgs: { loja: memberOf("loja", "cashier") } }, "camila");
  const open = async (number: number) => {
    const produtos = [{ produtoId: "grinder", quantidade: 1 }];
    const pedido = { produtos, consumptionControl: { type: "table", number } };
    const body = await shop.call<{ pedido: PedidoJson }>(shop.as("camila"), "POST", "/pedidos", { pedido });
    return { orderId: body.pedido.id };
  };
  let bill = await open(1);
  tellOpenSales(boss);
  for (const number of [2, 3]) {
    day(6 * (number - 1));
    const next = await open(number);
    const joined = { sources: [bill, next], targetNumber: number };
    await shop.call(shop.as("camila"), "POST", "/mesas/merge", joined);
    bill = next;
    tellOpenSales(boss);
  }
  const bodies = inboxOf(boss, "loja.admin").map(({ body }) => body);
  expect(bodies).toContainEqual(expect.stringMatching(/^Camila: 1 venda, R\$\s2.067,00 \(/));
});

it("goods that leave with a document of another kind are told as well, and a contract's later months ask for themselves", async () => {
  const start = Date.UTC(2028, 8, 1, 15);
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  tellOpenSales(boss);
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const keys = ["autorizacao", "contrato"].flatMap((kind) => [`vendas.${kind}.cria`, `vendas.${kind}.consulta`]);
  const groups = boss.records(UserGroupSchema);
  const sales = groups.get("sales");
  const more = Object.fromEntries(keys.map((key) => [key, {}]));
  groups.update("sales", { ...sales, permissions: { ...sales.permissions, ...more } });
  const day = new Date(start).toISOString();
  const contract = { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "MONTHLY", startDate: day, dueDate: day };
  const documents = [{ tipo: "TIPO_AUTHORIZATION" }, { tipo: "TIPO_CONTRACT", contract, pessoa: { id: "rita" } }];
  for (const document of documents)
    await shop.call(shop.as("bruno"), "POST", "/pedidos", { pedido: { ...document, produtos } });
  vi.setSystemTime(start + 15 * 86_400_000);
  tellOpenSales(boss);
  expect(inboxOf(boss, "loja.admin").at(-1)!.body).toMatch(/^Bruno: 2 vendas, R\$\s1\.378,00 \(/m);
});

it("a day that is promised counts no more once the store room may have handed out the goods", async () => {
  const start = Date.UTC(2028, 10, 1, 15);
  const day = (number: number) => new Date(start + number * 86_400_000);
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  tellOpenSales(boss);
  const produtos = [{ produtoId: "grinder", quantidade: 1 }];
  const order = { produtos, pessoa: { nome: "Rita" }, previsaoEntrega: day(29).toISOString() };
  for (const isListed of [false, true]) {
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(shop.as("bruno"), "POST", "/pedidos", { pedido: order });
    if (isListed) copyText(shop.as("bruno"), pedido, "fetching");
  }
  vi.setSystemTime(day(23));
  tellOpenSales(boss);
  expect(inboxOf(boss, "loja.admin").at(-1)!.body).toMatch(/^Bruno: 1 venda, R\$\s689,00 \(/m);
});

it("lunches that are joined in one bill each month wait for it", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (month: number, day: number) => vi.setSystemTime(new Date(Date.UTC(2031, month, day, 15)));
  const bruno = shop.as("bruno");
  const eat = async (day: number) => {
    at(1, day);
    const pedido = { pessoa: { id: "rita", nome: "Rita" }, produtos: [{ produtoId: "grinder", quantidade: 1 }] };
    return (await shop.call<{ pedido: PedidoJson }>(bruno, "POST", "/pedidos", { pedido })).pedido.id!;
  };
  const ids = [await eat(1), await eat(2)];
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(boss, "POST", "/pedidos/mescla", { tipo: "ped", ids });
  const payments = [{ formaPagamentoId: "cash", valorPago: pedido.valorTotal }];
  await shop.call(boss, "POST", `/pedidos/${pedido.id}/payments`, { payments });
  await eat(3);
  const told = () => inboxOf(boss, "loja.admin").filter(({ title }) => title?.includes("ainda a pagar")).length;
  const before = told();
  for (const day of [11, 20, 28]) {
    at(1, day);
    tellOpenSales(boss);
  }
  expect(told()).toBe(before);
  at(2, 15);
  tellOpenSales(boss);
  expect(told()).toBe(before + 1);
});

it("a few reais call nobody until there are more of them", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2035, 2, day, 15)));
  const mug = boss.records(ProdutoSchema).create({ nome: "Caneca", un: "UN", valorUnitario: 60, situacao: "ATIVO" });
  const told: (string | undefined)[] = [];
  for (const day of [1, 8, 15, 22, 29]) {
    at(day);
    tellOpenSales(boss);
    told.push(inboxOf(boss, "loja.admin").find(({ createdAt = "" }) => createdAt > "2035")?.body);
    const pedido = { produtos: [{ produtoId: mug.id, quantidade: 1 }] };
    if (day < 15) await shop.call(shop.as("bruno"), "POST", "/pedidos", { pedido });
  }
  const both = expect.stringMatching(/^Bruno: 2 vendas, R\$\s120,00 \(/);
  expect(told).toEqual([undefined, undefined, undefined, both, both]);
});

it("who has paid a part in advance waits for as long as others did before him", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2036, 2, day, 15)));
  const bruno = shop.as("bruno");
  const pay = (id: string, valorPago: number) =>
    shop.call(bruno, "POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago }] });
  const order = async () => {
    const pedido = { produtos: [{ produtoId: "grinder", quantidade: 1 }] };
    const { id } = (await shop.call<{ pedido: PedidoJson }>(bruno, "POST", "/pedidos", { pedido })).pedido;
    await pay(id!, 300);
    return id!;
  };
  at(1);
  const jobs = await Promise.all(Array.from({ length: 5 }, order));
  at(13);
  for (const id of jobs) await pay(id, 389);
  await order();
  const toldOn = (day: number) => {
    at(day);
    tellOpenSales(boss);
    const notices = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt > "2036");
    return notices.filter(({ title }) => title?.includes("ainda a pagar")).length;
  };
  expect([22, 40].map(toldOn)).toEqual([0, 1]);
});

it("who adds goods to a colleague's open sale answers for them", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const at = (day: number) => vi.setSystemTime(new Date(Date.UTC(2037, 2, day, 15)));
  at(1);
  tellOpenSales(boss);
  const product = { produtoId: "grinder", quantidade: 1 };
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(shop.as("bruno"), "POST", "/pedidos", {
    pedido: { produtos: [product] },
  });
  await shop.call(shop.as("diego"), "POST", `/pedidos/${pedido.id}/produtos`, {
    product: { ...product, quantidade: 2 },
  });
  // So does who raises a line of his.
  const { pedido: other } = await shop.call<{ pedido: PedidoJson }>(shop.as("bruno"), "POST", "/pedidos", {
    pedido: { produtos: [product] },
  });
  await shop.call(shop.as("diego"), "PUT", `/pedidos/${other.id}/produtos/${other.produtos![0]!.id}`, {
    product: { ...other.produtos![0], quantidade: 3 },
  });
  at(20);
  tellOpenSales(boss);
  const body = inboxOf(boss, "loja.admin").at(-1)!.body!.replace(/\s/g, " ");
  expect(body).toMatch(/^Diego: 2 vendas, R\$ 3\.445,00 \(nº \d+, nº \d+\) Bruno: 1 venda, R\$ 689,00 \(/);
});

it("who puts off an order of the online store answers for it while nobody has paid", async () => {
  const { id = "" } = boss.records(PedidoSchema).create({
    tipo: "ped",
    situacao: "PENDENTE",
    pessoa: { nome: "Rita" },
    deviceInfo: { appType: "APP_TYPE_STORE" },
    produtos: [{ id: "1", produtoId: "grinder", quantidade: 1, valorUnitario: 777, stockDecreaseApplied: true }],
  });
  const pedido = { previsaoEntrega: new Date(Date.now() + 25 * 86_400_000).toISOString() };
  await shop.call(shop.as("bruno"), "PUT", `/pedidos/${id}`, { pedido, updateMask: { paths: ["previsaoEntrega"] } });
  await shop.call(boss, "PUT", `/pedidos/${id}`, { pedido: { obs: "Liga antes" }, updateMask: { paths: ["obs"] } });
  const answering = [...stillOpen(boss, "2020-01-01T03:00:00Z", "2100-01-01T03:00:00Z")].filter(
    ([, cents]) => cents === 777_00,
  );
  expect(answering).toEqual([["bruno", 777_00]]);
});
