import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ApprovalSchema } from "#schema/approval/approval_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { orders } from "./shared/orders.ts";

let shop: TestCompanies;
let ana: Context;
let seller: Context;

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  const keys = [
    "vendas.pedido.consulta",
    "vendas.pedido.cria",
    "vendas.pedido.altera",
    "vendas.os.altera",
    "financeiro.contas_pagar.cria",
    "financeiro.contas_receber.cria",
  ];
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
  ana.records(ConfigSchema).create({ nome: "Loja", vendas: {} }, "loja");
  ana.records(ProdutoSchema).create({ nome: "Relógio", un: "UN", valorUnitario: 200, situacao: "ATIVO" }, "clock");
  ana.records(ServicoSchema).create({ nome: "Conserto", valorUnitario: 80 }, "repair");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", disponivelVenda: true }, "cash");
  methods.create({ nome: "Crédito", tipoPagamento: "CARTAO CREDITO", disponivelVenda: true }, "credit");
  methods.create(
    {
      nome: "Crediário",
      tipoPagamento: "CREDIARIO",
      disponivelVenda: true,
      parcelas: [30, 60, 90].map((dias, index) => ({ id: String(index), numeroParcela: index + 1, dias })),
    },
    "house",
  );
  ana.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
});
afterAll(() => shop.close());

const sale = async (more: object = {}) =>
  (
    await shop.call<{ pedido: PedidoJson }>(seller, "POST", "/pedidos", {
      pedido: { tipo: "ped", produtos: [{ id: "l1", produtoId: "clock", quantidade: 1 }], ...more },
    })
  ).pedido.id!;
const put = (id: string, pedido: object) =>
  shop.call<{ pedido: PedidoJson }>(seller, "PUT", `/pedidos/${id}`, {
    pedido,
    updateMask: { paths: Object.keys(pedido) },
  });
const add = (id: string, product: object) =>
  shop.call<{ pedido: PedidoJson }>(seller, "POST", `/pedidos/${id}/produtos`, {
    product: { produtoId: "clock", ...product },
  });
const pay = (id: string, payment: object) =>
  shop.call<{ pedido: PedidoJson }>(seller, "POST", `/pedidos/${id}/payments`, {
    payments: [{ formaPagamentoId: "cash", ...payment }],
  });
const stored = (id: string) => orders(ana).get(id);

it("refuses more instalments than there can be before it makes any", async () => {
  const id = await sale();
  expect(await outcome(pay(id, { formaPagamentoId: "credit", valorPago: 200, numeroParcelas: 2_000_000_000 }))).toMatch(
    "até 360 parcelas",
  );
  expect(await outcome(pay(id, { formaPagamentoId: "house", valorPago: 200, numeroParcelas: 4 }))).toMatch(
    "Crediário vai até 3 parcelas",
  );
  const title = {
    tipo: "pag",
    descricao: "Aluguel",
    valor: 1e9,
    vencimento: "2026-01-10T03:00:00Z",
    parcelas: 2_000_000_000,
  };
  expect(await outcome(shop.call(ana, "POST", "/contas", { contas: title, tipo: "pag" }))).toMatch("até 360 parcelas");
  expect(stored(id).pagamentos).toBeUndefined();
});

it("nothing that a request brings makes a sale cheaper than its discounts say", async () => {
  const id = await sale({ servicos: [{ id: "s1", servicoId: "repair", quantidade: 1 }] });
  const headers = [
    { valorFrete: -50 },
    { acrescimoValor: -100 },
    { acrescimoPercentual: -90 },
    { acrescimoPercentual: 1e300 },
    { acrescimoValor: 1e300 },
    { descontoValor: -1 },
    { obs: "x".repeat(6000) },
    { pessoa: { nome: "x".repeat(200) } },
  ];
  for (const header of headers) {
    expect(await outcome(put(id, header)), JSON.stringify(header).slice(0, 60)).toMatch("O campo");
    expect(await outcome(sale(header)), JSON.stringify(header).slice(0, 60)).toMatch("O campo");
  }
  for (const line of [
    { valorUnitario: -10 },
    { quantidade: -3 },
    { quantidade: 1e13 },
    { descontoValor: -50 },
    { obs: "x".repeat(6000) },
  ]) {
    expect(await outcome(add(id, line)), JSON.stringify(line).slice(0, 60)).toMatch("O campo");
    expect(
      await outcome(
        shop.call(seller, "PUT", `/pedidos/${id}/produtos/l1`, {
          product: { produtoId: "clock", quantidade: 1, ...line },
        }),
      ),
    ).toMatch("O campo");
    expect(
      await outcome(
        shop.call(seller, "POST", `/pedidos/${id}/servicos`, { service: { servicoId: "repair", ...line } }),
      ),
    ).toMatch("O campo");
  }
  expect(await outcome(add(id, { descontoValor: 200.01 }))).toMatch('O desconto de "Relógio" passa do valor do item');
  expect(
    await outcome(
      shop.call(seller, "PUT", `/pedidos/${id}/servicos/s1`, {
        service: { servicoId: "repair", quantidade: 1, valorUnitario: 80, descontoValor: 81 },
      }),
    ),
  ).toMatch("passa do valor");
  expect(stored(id)).toMatchObject({ valorTotal: 280, produtos: [{ quantidade: 1 }] });
  // Nobody says how many: one.
  expect((await add(id, {})).pedido.produtos).toMatchObject([{ quantidade: 1 }, { quantidade: 1 }]);
});

it("a surcharge in percent says what its amount is of the items, and may pass 100", async () => {
  const id = await sale();
  expect((await put(id, { acrescimoValor: 300, acrescimoPercentual: 150 })).pedido).toMatchObject({
    acrescimoPercentual: 150,
    valorTotal: 500,
  });
  expect((await put(id, { acrescimoValor: 20, acrescimoPercentual: 900 })).pedido).toMatchObject({
    acrescimoPercentual: 10,
    valorTotal: 220,
  });
  expect((await add(id, {})).pedido.valorTotal).toBe(440);
});

it("an older sale beyond the limits can still be changed and paid", async () => {
  const id = await sale();
  const old = { ...stored(id), obs: "x".repeat(6000), valorFrete: -50, valorTotal: 150 };
  shop.store.put(PedidoSchema.typeName, "loja", { id, data: old as never });
  expect((await add(id, { id: "l2" })).pedido.valorTotal).toBe(350);
  expect(await outcome(put(id, { valorFrete: -60 }))).toMatch('O campo "Frete" deve ser no mínimo 0');
  expect((await put(id, { valorFrete: 0, obs: "Entregar cedo" })).pedido.valorTotal).toBe(400);
  expect((await pay(id, { valorPago: 400 })).pedido.situacao).toBe("FECHADO");
});

it("a closed sale keeps its seller and its currency, and gets only customers of the register", async () => {
  const id = await sale();
  await pay(id, { valorPago: 200 });
  for (const header of [
    { vendedor: { id: "rita", nome: "Rita Prado" } },
    { tipoMoeda: "USD" },
    { tipoMoedaCotacao: 5 },
  ]) {
    expect(await outcome(put(id, header)), JSON.stringify(header)).toMatch("já está fechado");
  }
  expect(await outcome(put(id, { pessoa: { id: "nobody", nome: "Ninguém" } }))).toMatch("não está mais no cadastro");
  expect((await put(id, { pessoa: { id: "rita", nome: "Rita Prado" }, obs: "Presente" })).pedido).toMatchObject({
    pessoa: { id: "rita" },
    obs: "Presente",
  });
});

it("what is sold leaves stock, whatever the request says", async () => {
  const left = () => ana.records(ProdutoSchema).get("clock").quantidadeEstoqueTotal ?? 0;
  const before = left();
  const id = await sale({ produtos: [{ id: "l1", produtoId: "clock", quantidade: 1, skipStockDecrease: true }] });
  await add(id, { id: "l2", skipStockDecrease: true });
  // Lent first, sold then.
  await shop.call(ana, "POST", `/pedidos/${id}/produtos`, {
    product: { id: "l3", produtoId: "clock", comodato: true, skipStockDecrease: true },
  });
  expect(stored(id).produtos![2].skipStockDecrease).toBe(true);
  await shop.call(seller, "PUT", `/pedidos/${id}/produtos/l3`, {
    product: { produtoId: "clock", quantidade: 1, valorUnitario: 200, skipStockDecrease: true },
  });
  await pay(id, { valorPago: stored(id).valorTotal });
  expect([stored(id).situacao, before - left()]).toEqual(["FECHADO", 3]);
});

it("a cancelled sale gives the use of its coupon back only if the coupon says so", async () => {
  const coupon = (code: string, releaseOnCancel: boolean) =>
    ana.records(DescontoSchema).create({
      nome: code,
      todosOsItens: true,
      descontoPercentual: 10,
      tipo: "TIPO_DESCONTO_CUPOM",
      coupon: { code, usageLimit: 1, releaseOnCancel },
    } as object);
  coupon("UMAVEZ", false);
  coupon("VOLTA", true);
  for (const [code, isFree] of [
    ["UMAVEZ", false],
    ["VOLTA", true],
  ] as const) {
    const id = await sale();
    await put(id, { cupomCodigo: code });
    expect(stored(id).valorTotal).toBe(180);
    await shop.call(ana, "POST", `/pedidos/${id}/cancel`, { motivo: "Desistiu", reason: "Desistiu" });
    const { released } = await shop.call<{ released?: boolean }>(seller, "POST", "/descontos/cupom/libera", {
      code,
      orderId: id,
    });
    expect(Boolean(released)).toBe(false);
    expect((await outcome(put(await sale(), { cupomCodigo: code }))) === "done").toBe(isFree);
  }
});

it("who buys on credit hears of it, and whoever gives credit reads what colleagues sold to people whom nobody knows", async () => {
  const owed = { nome: "Na conta", tipoPagamento: "CREDIARIO", disponivelVenda: true, lancarContasReceber: true };
  ana.records(PaymentMethodSchema).create({ ...owed, parcelas: [{ id: "1", numeroParcela: 1, dias: 30 }] }, "account");
  const vera = ana.records(PersonSchema).create({ name: "Vera", contacts: [{ id: "1", email: "vera@x.example" }] });
  const fulano = seller.records(PersonSchema).create({ name: "Fulano" });
  // Who pays now and then sees what else stands on his account.
  const regular = ana.records(PersonSchema).create({ name: "Freguesa" });
  const paid = { tipo: "rec", situacao: "QUITADO", pessoaId: regular.id, valor: 10 } as const;
  ana.records(ContasSchema).create({ ...paid, ultimoPagamentoEm: new Date().toISOString() });
  for (const { id, name: nome } of [vera, fulano, regular])
    await pay(await sale({ pessoa: { id, nome } }), { formaPagamentoId: "account", valorPago: 200 });
  expect(mailsTo(shop.store, "vera@x.example").map(({ subject }) => subject)).toEqual(["Compra a prazo em Loja"]);
  const titles = () => inboxOf(ana, ana.user.id!).map(({ title }) => title);
  expect(titles()).toContain("Bruno: R$ 200,00 em vendas a prazo a conferir hoje");
  // Whoever has released a sale on credit is not told of it again.
  const id = await sale({ pessoa: { id: fulano.id, nome: "Fulano" } });
  const type = "cadastros.pessoa.credito";
  ana
    .records(ApprovalSchema)
    .create({ type, recordId: fulano.id, status: "STATUS_GRANTED", scope: { valor: 200, parte: id } });
  await pay(id, { formaPagamentoId: "account", valorPago: 200 });
  expect(titles()).toContain("Bruno: R$ 200,00 em vendas a prazo a conferir hoje");
  // A contract's customer hears of its first month, and gets a bill for the others.
  const post = (path: string, body: object) => shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos${path}`, body);
  const pedido = {
    tipo: "TIPO_CONTRACT",
    pessoa: { id: vera.id, nome: "Vera" },
    contract: {},
    servicos: [{ servicoNome: "Aulas", quantidade: 1, valorUnitario: 90 }],
  };
  const { pedido: first } = await post("", { pedido });
  for (const month of [first, (await post(`/${first.id}/clone`, {})).pedido])
    await post(`/${month.id}/payments`, { payments: [{ formaPagamentoId: "account", valorPago: month.valorTotal }] });
  expect(mailsTo(shop.store, "vera@x.example")).toHaveLength(2);
});

it("what leaves an order after its delivery is told, and a typing error before it is not", async () => {
  const told = () => inboxOf(ana, ana.user.id!).filter(({ title }) => title!.includes("em devoluções"));
  for (const dataHoraEntrega of [undefined, new Date().toISOString()]) {
    const id = await sale({ dataHoraEntrega });
    if (dataHoraEntrega) await put(id, { dataHoraEntrega: undefined });
    await shop.call(seller, "DELETE", `/pedidos/${id}/produtos/l1`);
    expect(told()).toHaveLength(dataHoraEntrega ? 1 : 0);
  }
  expect(told()[0]!.title).toContain("Bruno: R$ 200,00");
});

it("somebody who makes himself the seller of what others have sold is named to those who set commissions", async () => {
  const bruno = ana
    .records(PersonSchema)
    .create({ name: "Bruno", tags: [{ value: "salesman" }], usuarioId: "bruno", vendedor: { comissao: 3 } });
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", produtos: [{ produtoId: "clock", quantidade: 1 }] },
  });
  const vendedor = { id: bruno.id, nome: "Bruno" };
  await put(await sale(), { vendedor });
  await put(pedido.id!, { vendedor });
  const store = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { tipo: "ped", produtos: [{ produtoId: "clock", quantidade: 1 }] },
  });
  const ids = [await sale({ vendedor }), store.pedido.id];
  await shop.call(seller, "POST", "/pedidos/mescla", { tipo: "ped", ids });
  const told = () =>
    inboxOf(ana, ana.user.id!).flatMap(({ title }) => (title!.includes("não tinham vendedor") ? title! : []));
  const claimed = (amount: string) => [`Bruno: ${amount} de comissão em vendas que não tinham vendedor hoje`];
  expect(told()).toEqual(claimed("R$ 12,00"));

  // Nor does he earn unseen with a line of his own in place of the old one, whichever comes first, or with a copy.
  const other = async () => {
    const produtos = [{ id: "old", produtoId: "clock", quantidade: 1 }];
    return (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: { tipo: "ped", produtos } }))
      .pedido.id!;
  };
  const enter = (id: string) => add(id, { vendedorId: bruno.id, quantidade: 1 });
  const remove = (id: string) => shop.call(seller, "DELETE", `/pedidos/${id}/produtos/old`);
  for (const [amount, ...steps] of [
    ["R$ 18,00", enter, remove],
    ["R$ 24,00", remove, enter],
  ] as const) {
    const id = await other();
    for (const step of steps) await step(id);
    expect(told()).toEqual(claimed(amount));
  }
  const copy = await shop.call<{ pedido: PedidoJson }>(seller, "POST", `/pedidos/${await other()}/clone`);
  await put(copy.pedido.id!, { vendedor });
  expect(told()).toEqual(claimed("R$ 30,00"));
  // What he sells besides is his own.
  await enter(await other());
  expect(told()).toEqual(claimed("R$ 30,00"));
  // A service order waits for its technician, but one of a seller without a sign-in is his.
  const caio = ana.records(PersonSchema).create({ name: "Caio", tags: [{ value: "salesman" }] });
  for (const [amount, of] of [
    ["R$ 30,00", {}],
    ["R$ 32,40", { vendedor: { id: caio.id, nome: "Caio" } }],
  ] as const) {
    const pedido = { tipo: "os", servicos: [{ servicoId: "repair", quantidade: 1 }], ...of };
    await put((await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido.id!, { vendedor });
    expect(told()).toEqual(claimed(amount));
  }
  ana.records(PersonSchema).remove(bruno.id!);
});

it("a cashier without the right to it sells for the price of the register, and takes the payment", async () => {
  ana.records(ProdutoSchema).create({ nome: "Sob encomenda", un: "UN", situacao: "ATIVO" }, "made");
  ana.records(ConfigSchema).update("loja", { nome: "Loja", vendas: { permiteProdutoAvulso: true } });
  const id = await sale();
  for (const line of [{ valorUnitario: 0.01 }, { valorUnitario: 199.996 }, { valorUnitario: 300 }])
    expect(await outcome(add(id, line))).toMatch('Você não pode alterar preços: "Relógio" custa R$ 200,00');
  expect(await outcome(add(id, { produtoId: "", nome: "Relógio", valorUnitario: 1 }))).toMatch("não está no cadastro");
  expect(await outcome(sale({ produtos: [{ produtoId: "clock", quantidade: 1, valorUnitario: 1 }] }))).toMatch(
    "não pode alterar preços",
  );
  const change = (product: object, who = seller) =>
    outcome(
      shop.call(who, "PUT", `/pedidos/${id}/produtos/l1`, {
        product: { produtoId: "clock", quantidade: 1, ...product },
      }),
    );
  // Without a price the line would cost nothing.
  for (const line of [{ valorUnitario: 10 }, {}]) expect(await change(line)).toMatch("não pode alterar preços");
  expect(
    await outcome(
      shop.call(seller, "POST", `/pedidos/${id}/servicos`, { service: { servicoId: "repair", valorUnitario: 1 } }),
    ),
  ).toMatch("não pode alterar preços");
  expect(await change({ valorUnitario: 150 }, ana)).toBe("done");
  // What a colleague agreed on stays, whoever changes the amount.
  expect(await change({ valorUnitario: 150, quantidade: 2 })).toBe("done");
  // In another sale it is nobody's agreement: his copy costs what the register says, and Ana's the same as the first.
  const copied = async (who: Context) =>
    (await shop.call<{ pedido: PedidoJson }>(who, "POST", `/pedidos/${id}/clone`)).pedido.valorTotal;
  expect([await copied(seller), await copied(ana)]).toEqual([400, 300]);
  expect((await add(id, { id: "new", produtoId: "made", valorUnitario: 80 })).pedido.valorTotal).toBe(380);
  expect((await pay(id, { valorPago: 380 })).pedido.situacao).toBe("FECHADO");
});

it("a line earns what somebody with the right to it has typed, whatever amount a page sends", async () => {
  const id = await sale();
  const line = () => orders(ana).get(id).produtos![0]!;
  const change = (who: Context, product: object) => {
    const known = line();
    return outcome(
      shop.call(who, "PUT", `/pedidos/${id}/produtos/${known.id}`, { product: { ...known, ...product }, known }),
    );
  };
  const typed = { comissaoManual: true, comissaoPercentual: 12.5, comissaoValor: 99 };
  expect(await change(seller, typed)).toMatch("não pode definir a comissão");
  expect(await outcome(sale({ produtos: [{ produtoId: "clock", quantidade: 1, ...typed }] }))).toMatch("a comissão");
  expect([await change(seller, { comissaoValor: 99 }), line().comissaoValor]).toEqual(["done", undefined]);
  expect([await change(ana, typed), line().comissaoValor]).toEqual(["done", 25]);
  expect([await change(seller, { quantidade: 3 }), line().comissaoValor]).toEqual(["done", 75]);
  expect([await change(ana, { comissaoManual: false }), line().comissaoValor]).toEqual(["done", undefined]);
});

it("lending and a service that nobody knows are no way around the price", async () => {
  const lent = { tipo: "ped", produtos: [{ id: "l1", produtoId: "clock", quantidade: 1, comodato: true }] };
  expect(await outcome(sale(lent))).toMatch("não pode emprestar");
  const { id = "" } = (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: lent })).pedido;
  const change = (product: object) =>
    outcome(
      shop.call(seller, "PUT", `/pedidos/${id}/produtos/l1`, {
        product: { produtoId: "clock", quantidade: 1, ...product },
      }),
    );
  expect(await change({ valorUnitario: 1 })).toMatch("não pode alterar preços");
  expect(await change({ valorUnitario: 0 })).toBe("done");
  expect(stored(id).valorTotal).toBe(200);
  const service = (more: object) =>
    outcome(
      shop.call(seller, "POST", `/pedidos/${id}/servicos`, {
        service: { servicoNome: "Conserto", quantidade: 1, valorUnitario: 1, ...more },
      }),
    );
  for (const more of [{}, { servicoId: "nobody" }]) expect(await service(more)).toMatch("não está no cadastro");
});

it("gives nobody a contract for nothing who may give a small discount only", async () => {
  const config = ana.records(ConfigSchema);
  const { vendas, ...rest } = config.get("loja");
  config.update("loja", { ...rest, vendas: { ...vendas, descontoMaximo: 5 } });
  const groups = ana.records(UserGroupSchema);
  const group = groups.get(shop.system.users.get("bruno").orgs!.loja!.groupId!);
  const more = { "vendas.contrato.consulta": {}, "vendas.contrato.cria": {}, "vendas.contrato.altera": {} };
  groups.update(group.id!, { ...group, permissions: { ...group.permissions, ...more } });
  const bruno = shop.as("bruno");
  const make = async (who: Context, courtesy: boolean) =>
    (
      await shop.call<{ pedido: PedidoJson }>(who, "POST", "/pedidos", {
        pedido: {
          tipo: "TIPO_CONTRACT",
          pessoa: { id: "rita", nome: "Rita Prado" },
          servicos: [{ servicoId: "repair", quantidade: 1 }],
          contract: { courtesy },
        },
      })
    ).pedido;
  expect(await outcome(make(bruno, true))).toContain("contrato de cortesia");
  const paid = await make(bruno, false);
  const change = { pedido: { contract: { courtesy: true } }, updateMask: { paths: ["contract.courtesy"] } };
  expect(await outcome(shop.call(bruno, "PUT", `/pedidos/${paid.id}`, change))).toContain("contrato de cortesia");
  const free = await make(ana, true);
  const merge = { tipo: "TIPO_CONTRACT", ids: [free.id, paid.id] };
  expect(await outcome(shop.call(ana, "POST", "/pedidos/mescla", merge))).toContain("mesclado com um que é cobrado");
  // What was agreed on goes on, whoever renews it.
  const next = await shop.call<{ pedido: PedidoJson }>(bruno, "POST", `/pedidos/${free.id}/clone`);
  expect(next.pedido.contract!.courtesy).toBe(true);
  config.update("loja", { ...rest, vendas });
});
