import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { collect } from "../../core/collect.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let shop: TestCompanies;
let ana: Context;

beforeAll(async () => {
  await collect("rules");
  const { findRoute } = await import("../../core/routes.ts");
  shop = makeTestCompanies([{ id: "loja", name: "Loja" }], findRoute);
  ana = shop.as("loja.admin");
  ana.records(ProdutoSchema).create({ nome: "Vinho", un: "UN", valorUnitario: 100, situacao: "ATIVO" }, "vinho");
  const methods = ana.records(PaymentMethodSchema);
  methods.create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
  methods.create({ nome: "Crédito", tipoPagamento: "CARTAO CREDITO", lancarContasReceber: true, taxaAdm: 3, naoMovimentaCaixa: true, adquirenteNome: "Rede" }, "credit");
  methods.create({ nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true }, "house");
  ana.records(PersonSchema).create({ name: "Rita Prado" }, "rita");
});
afterAll(() => shop.close());

const post = (path: string, body: object) => shop.call<{ pedido: PedidoJson }>(ana, "POST", `/pedidos${path}`, body).then(({ pedido }) => pedido);
const sale = async (pessoa = {}) => {
  const { id = "" } = await post("", { pedido: { tipo: "ped", pessoa } });
  await post(`/${id}/produtos`, { productId: `${id}-1`, product: { produtoId: "vinho", quantidade: 1 } });
  return id;
};
const pay = (id: string, ...payments: object[]) => post(`/${id}/payments`, { payments });
const cash = () => ana.records(MovimentoCaixaSchema).sum("valor");
const debts = (payment: string) =>
  ana.records(ContasSchema).list({ match: { origemId: [`${payment}-1`, `${payment}-2`], situacao: "PENDENTE" } }).map(({ valor, pessoaNome }) => [pessoaNome, valor]);

it("moves the money of a payment once, without the change, and takes it back", async () => {
  const id = await sale();
  const before = cash();
  await pay(id, { id: "a", formaPagamentoId: "cash", valorPago: 30 });
  await pay(id, { id: "b", formaPagamentoId: "cash", valorPago: 100 });
  await pay(id, { id: "b", formaPagamentoId: "cash", valorPago: 100 });
  expect(cash()).toBe(before + 100);
  await post(`/${id}/payments/a/cancel`, { reason: "Engano" });
  expect(cash()).toBe(before + 70);
  await post(`/${id}/cancel`, { reason: "Desistiu" });
  expect(cash()).toBe(before);
});

it("gives change also of what was in the till before a discount closed the sale", async () => {
  const id = await sale();
  const before = cash();
  await pay(id, { id: "c", formaPagamentoId: "cash", valorPago: 50 });
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "PUT", `/pedidos/${id}`, { id, pedido: { descontoValor: 60 }, updateMask: { paths: ["desconto_valor"] } });
  expect([pedido.situacao, cash()]).toEqual(["FECHADO", before + 40]);
  await post(`/${id}/cancel`, { reason: "Desistiu" });
  expect(cash()).toBe(before);
});

it("lets the acquirer owe cards less its fee, and the customer everything else", async () => {
  const id = await sale();
  expect(await outcome(pay(id, { id: "d", formaPagamentoId: "house", valorPago: 100 }))).toMatch("Informe o cliente");
  await pay(id, { id: "e", formaPagamentoId: "credit", valorPago: 100, numeroParcelas: 2 });
  expect(debts("e")).toEqual([["Rede", 48.5], ["Rede", 48.5]]);
  await post(`/${id}/payments/e/cancel`, { reason: "Engano" });
  expect(debts("e")).toEqual([]);
  const own = await sale({ id: "rita", nome: "Rita Prado" });
  await pay(own, { id: "f", formaPagamentoId: "house", valorPago: 100 });
  expect(debts("f")).toEqual([["Rita Prado", 100]]);
});
