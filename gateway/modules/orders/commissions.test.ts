import "../../core/zone.ts";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { readSource } from "../reports/shared/sources.ts";
import { changeOrder } from "./shared/orders.ts";
import { bookPayment, titles } from "../titles/shared/titles.ts";

let shop: TestCompanies;
let ana: Context;
let commissionDay: typeof import("./commissions.rules.ts").commissionDay;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ({ commissionDay } = await import("./commissions.rules.ts"));
  ana = shop.as("loja.admin");
  ana.records(PersonSchema).create({ name: "Sílvia", vendedor: { comissao: 3 } }, "silvia");
  ana.records(ProdutoSchema).create({ nome: "Correia", un: "UN", valorUnitario: 48.9, situacao: "ATIVO" }, "correia");
  ana.records(ServicoSchema).create({ nome: "Hora técnica", valorUnitario: 137.5 }, "hora");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  ana.records(PaymentMethodSchema).create({ nome: "Vale", tipoPagamento: "OUTROS", naoGeraComissao: true }, "voucher");
  const config = newConfig();
  const vendas: ConfigJson["vendas"] = {
    ...config.vendas,
    geraComissaoProduto: true,
    geraComissaoServico: true,
    comissaoPlanoContaId: "com",
    comissaoPlanoContaNome: "Comissões",
  };
  ana.records(ConfigSchema).create({ ...config, nome: "Loja", vendas } as ConfigJson, "loja");
});
afterAll(() => shop.close());

let sale: PedidoJson;
const pay = (id: string, valorPago: number, formaPagamentoId = "cash") =>
  shop.call(ana, "POST", `/pedidos/${sale.id}/payments`, { payments: [{ id, formaPagamentoId, valorPago }] });
const undo = (id: string) =>
  shop.call(ana, "POST", `/pedidos/${sale.id}/payments/${id}/cancel`, { reason: "Engano do caixa" });
/** As a merge or an import may say it, also of a closed sale. */
const sell = (id: string) => changeOrder(ana, sale.id!, (order) => ({ ...order, vendedor: { id } }));
const owed = () =>
  titles(ana)
    .list({ match: { tipo: "pag", pessoaId: "silvia", situacao: "PENDENTE" } })
    .map(({ valor }) => valor)
    .toSorted();
beforeEach(async () => {
  for (const title of titles(ana).list()) titles(ana).remove(title.id!);
  const pedido = {
    tipo: "os",
    vendedor: { id: "silvia" },
    produtos: [{ produtoId: "correia", quantidade: 3 }],
    servicos: [{ servicoId: "hora", quantidade: 2 }],
  };
  sale = (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido;
});

it("owes the seller his part of a closed sale once, and nothing of one that is open again", async () => {
  await pay("a", 100);
  expect(owed()).toEqual([]);
  await pay("b", 321.7);
  expect(owed()).toEqual([4.4, 8.25]);
  expect(titles(ana).first({ match: { tipo: "pag" } })).toMatchObject({
    planoContaNome: "Comissões",
    pessoaNome: "Sílvia",
  });
  await undo("b");
  expect(owed()).toEqual([]);
  await pay("c", 321.7);
  expect(owed()).toEqual([4.4, 8.25]);
});

it("a quote that becomes an order owes nothing by itself", async () => {
  const quote = { tipo: "orc", vendedor: { id: "silvia" }, produtos: [{ produtoId: "correia", quantidade: 3 }] };
  const {
    pedido: { id },
  } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: quote });
  sale = (
    await shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos/${id}/generate-from-orcamento`, {
      type: "TIPO_MOVIMENTACAO_PEDIDO",
    })
  ).pedido;
  expect(owed()).toEqual([]);
  await pay("a", 146.7);
  expect(owed()).toEqual([4.4]);
});

it("leaves out what a voucher paid for, and the change", async () => {
  await pay("v", 221.7, "voucher");
  await pay("w", 300);
  expect(owed()).toEqual([2.09, 3.91]);
});

it("does not ask back what was paid out, nor owe it again", async () => {
  await pay("d", 421.7);
  bookPayment(ana, titles(ana).first({ match: { tipo: "pag", valor: 8.25 } })!.id!, { formaPagamentoId: "cash" });
  await undo("d");
  await pay("e", 421.7);
  expect(owed()).toEqual([4.4]);
});

it("owes a seller who got his rate, or was named, only after the sale was closed", async () => {
  const people = ana.records(PersonSchema);
  people.update("silvia", { ...people.get("silvia"), vendedor: {} });
  await pay("g", 421.7);
  expect(owed()).toEqual([]);
  people.update("silvia", { ...people.get("silvia"), vendedor: { comissao: 3 } });
  for (let time = 0; time < 2; time++)
    await shop.call(ana, "POST", "/pedidos/recalcular-comissao", { ids: [sale.id], incluirFechados: true });
  expect(owed()).toEqual([4.4, 8.25]);
  // The strap was sold by Sílvia, whoever has the sale; the hours go with it.
  sell("");
  expect(owed()).toEqual([4.4]);
  for (let time = 0; time < 2; time++) sell("silvia");
  expect(owed()).toEqual([4.4, 8.25]);
});

it("what is owed already stays owed when the company ends its commissions, less what comes back", async () => {
  await pay("h", 421.7);
  const configs = ana.records(ConfigSchema);
  const config = configs.get("loja");
  configs.update("loja", {
    ...config,
    vendas: { ...config.vendas, geraComissaoProduto: false, geraComissaoServico: false },
  });
  const itens = [{ vendaItemId: sale.produtos![0].id, quantidade: 1 }];
  const { devolucao } = await shop.call<{ devolucao: { id: string } }>(ana, "POST", "/devolucao/gera-from-pedido", {
    pedidoId: sale.id,
    itens,
  });
  await shop.call(ana, "POST", `/devolucao/${devolucao.id}/finaliza`);
  expect(owed()).toEqual([2.93, 8.25]);
  configs.update("loja", config);
});

it("names no commission on parts where the company pays for work alone", async () => {
  const configs = ana.records(ConfigSchema);
  const config = configs.get("loja");
  configs.update("loja", { ...config, vendas: { ...config.vendas, geraComissaoProduto: false } });
  const lines = {
    produtos: [{ produtoId: "correia", quantidade: 3 }],
    servicos: [{ servicoId: "hora", quantidade: 2 }],
  };
  const repair = { tipo: "os", vendedor: { id: "silvia" }, ...lines };
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: repair });
  configs.update("loja", config);
  expect(pedido.comissaoValor).toBe(8.25);
});

it("owes a mechanic his part of the work that he did, also when his rate or the seller change later", async () => {
  const people = ana.records(PersonSchema);
  people.create({ name: "Tião", vendedor: { comissao: 10 } }, "tiao");
  people.create({ name: "Aprendiz" }, "aprendiz");
  const servicos = ["tiao", "tiao", "aprendiz", ""].map((tecnicoId) => ({
    servicoId: "hora",
    quantidade: 1,
    tecnicoId,
    tecnicoNome: tecnicoId && people.get(tecnicoId).name,
  }));
  const pedido = {
    tipo: "os",
    vendedor: { id: "silvia", nome: "Sílvia" },
    produtos: [{ produtoId: "correia", quantidade: 3 }],
    servicos,
  };
  sale = (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido })).pedido;
  await pay("m", 696.7);
  const all = () =>
    titles(ana)
      .list({ match: { tipo: "pag", situacao: "PENDENTE" } })
      .map(({ pessoaNome, valor }) => [pessoaNome, valor])
      .toSorted();
  const due = [
    ["Sílvia", 4.4],
    ["Sílvia", 8.26],
    ["Tião", 27.5],
  ];
  expect(all()).toEqual(due);
  const part = async (id: string) => {
    const conditions = [
      { fieldName: "id", value: sale.id },
      { fieldName: "vendedor.id", value: id },
    ];
    return ((await readSource(ana, "vendasVendedores", { conditions })) as PedidoJson[]).map(
      ({ vendedor, valorTotal, comissaoValor }) => [vendedor!.nome, valorTotal, comissaoValor],
    );
  };
  expect([...(await part("silvia")), ...(await part("tiao"))]).toEqual([
    ["Sílvia", 421.7, 12.66],
    ["Tião", 275, 27.5],
  ]);
  people.update("tiao", { ...people.get("tiao"), vendedor: {} });
  sell("");
  expect(all()).toEqual([due[0], due[2]]);
  sell("silvia");
  expect(all()).toEqual(due);
});

it("takes what comes back from whoever had sold it", async () => {
  ana.records(PersonSchema).create({ name: "Otto" }, "otto");
  const mixed = {
    tipo: "ped",
    vendedor: { id: "silvia" },
    produtos: [
      { produtoId: "correia", quantidade: 2 },
      { produtoId: "correia", quantidade: 1, vendedorId: "otto", vendedorNome: "Otto" },
    ],
  };
  const {
    pedido: { id: pedidoId, produtos = [] },
  } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: mixed });
  await shop.call(ana, "POST", `/pedidos/${pedidoId}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago: 146.7 }],
  });
  const itens = produtos.map(({ id: vendaItemId }) => ({ vendaItemId, quantidade: 1 }));
  const { devolucao } = await shop.call<{ devolucao: { id: string } }>(ana, "POST", "/devolucao/gera-from-pedido", {
    pedidoId,
    itens,
  });
  await shop.call(ana, "POST", `/devolucao/${devolucao.id}/finaliza`, { devolverDinheiro: true });
  const rows = (await readSource(ana, "vendasVendedores", {
    conditions: [{ fieldName: "id", value: pedidoId }],
  })) as PedidoJson[];
  expect(rows.map(({ vendedor, valorTotal }) => [vendedor!.id, valorTotal])).toEqual([
    ["silvia", 97.8],
    ["otto", 48.9],
    ["silvia", -48.9],
    ["otto", -48.9],
  ]);
});

it("asks whether a representative's own bill is for the commissions that her sales have made payables of", async () => {
  await pay("a", 421.7);
  const bill = (valor: number, descricao = "NFS-e 45") =>
    outcome(
      shop.call(ana, "POST", "/contas", {
        contas: { pessoaId: "silvia", valor, descricao, vencimento: new Date().toISOString() },
        tipo: "pag",
      }),
    );
  expect(await bill(12.65)).toContain("R$ 12,65 em 2 contas a pagar. É a mesma dívida?");
  for (const { id } of titles(ana).list({ match: { tipo: "pag" } })) bookPayment(ana, id!, { id: `paid ${id}` });
  // Of a return since she knows nothing.
  expect(await bill(13.5)).toContain("todas já pagas");
  expect([await bill(150), await bill(12.65, "Salário de março")]).toEqual(["done", "done"]);
});

it("a workshop's sales stand in the reports, cash without its change", async () => {
  await pay("f", 450);
  const conditions = [{ fieldName: "id", value: sale.id }];
  expect(await readSource(ana, "vendas", { conditions })).toMatchObject([{ valorTotal: 421.7, comissaoValor: 12.65 }]);
  expect(await readSource(ana, "vendasPagamentos", { conditions })).toMatchObject([
    { forma: "Dinheiro", valor: 421.7 },
  ]);
  // Nobody has to ask for service orders.
  const ofSilvia = { conditions: [{ fieldName: "numero", value: String(sale.numero) }] };
  expect(await readSource(ana, "vendasPagamentos", ofSilvia)).toMatchObject([{ valor: 421.7 }]);
  expect(await readSource(ana, "vendasProdutos", ofSilvia)).toMatchObject([{ nome: "Correia", valor: 146.7 }]);
});

it.each([
  ["2026-12-23", "n", 30, "2027-01-22"],
  ["2026-12-23", "d", 5, "2027-01-05"],
  ["2027-01-31", "d", 31, "2027-02-28"],
  ["2026-12-03", "d", 5, "2026-12-05"],
])("commissions of %s (%s %i) fall due on %s", (sold, kind, amount, due) =>
  expect(commissionDay(sold, kind, amount)).toBe(due),
);

it("takes who writes the document for its seller, where exactly one is registered under his name", async () => {
  const sellerOf = async (vendedor?: PedidoJson["vendedor"]) =>
    (await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: { vendedor } })).pedido.vendedor?.id ??
    "";
  const register = (value: string) =>
    ana.records(PersonSchema).create({ name: ana.user.name, status: "PERSON_STATUS_ACTIVE", tags: [{ value }] }).id!;
  register("customer");
  expect(await sellerOf()).toBe("");
  const own = register("salesman");
  expect([await sellerOf(), await sellerOf({ id: "silvia" })]).toEqual([own, "silvia"]);
  register("salesman");
  expect(await sellerOf()).toBe("");
});

it("a new sale isn't that of the customer's seller once he has left, or works only in another company", async () => {
  const people = ana.records(PersonSchema);
  const user = shop.system.users.create({ name: "Otávio", orgs: { outra: { orgId: "outra" } } });
  for (const [change, isHere] of [
    [{}, true],
    [{ usuarioId: user.id }, false],
    [{ status: "PERSON_STATUS_INACTIVE" }, false],
  ] as const) {
    const { id: vendedorId } = people.create({ name: "Otávio", vendedor: { comissao: 5 }, ...change });
    const { id } = people.create({ name: "Rui", cliente: { vendedorId } });
    const header = { pessoa: { id }, vendedor: { id: vendedorId } };
    const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: {} });
    const changed = { pedido: { ...pedido, ...header }, updateMask: { paths: ["pessoa", "vendedor"] } };
    const later = await shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${pedido.id}`, changed);
    const whole = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", { pedido: header });
    expect([later, whole].map((answer) => answer.pedido.vendedor?.id === vendedorId)).toEqual([isHere, isHere]);
  }
});
