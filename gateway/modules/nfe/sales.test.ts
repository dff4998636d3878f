import "../../core/zone.ts";
import { unzipSync } from "fflate";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { CidadeSchema } from "#schema/endereco/cidade/cidade_pb.js";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { ConvenioSchema, type FaturaResponseJson } from "#schema/convenio/convenio_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { MessageTemplateSchema } from "#schema/message_template/message_template_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import type { ItensParaDevolverResponseJson, NfeEnviaXmlResponseJson } from "#schema/nfe/service_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { CancelPedidoResponseJson } from "#schema/pedido/service_pb.js";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { CfopSchema } from "#schema/cfop/cfop_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SerialSchema } from "#schema/serial/serial_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { referenceTo } from "../../../src/modules/orders/shared/documentTypes.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { newId } from "../../core/records.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { seal } from "../../core/vault.ts";
import { orders } from "../orders/shared/orders.ts";
import { closeAgreements } from "../titles/agreements.rules.ts";
import { bookPayment, cancelPayment } from "../titles/shared/titles.ts";
import { codeId } from "../tax/shared/standard.ts";
import { issue, pack } from "../settings/shared/certificateSamples.ts";
import { installCertificate } from "../settings/shared/installedCertificate.ts";
import { danfeData } from "./danfe.ts";
import { issueNote } from "./shared/emission.ts";
import { makeNote } from "./shared/notes.ts";
import { followMailed } from "./shared/sending.ts";
import { receiveStock } from "./shared/stock.ts";
import { billedWithSurcharges } from "./shared/noteDebts.ts";
import { xmlOf } from "./shared/noteXml.ts";
import { keepXml, readXmlFile } from "./shared/xmlFiles.ts";
import { moveStock } from "../stock/shared/moveStock.ts";

const address = {
  endCep: "30112010",
  endEndereco: "Rua Pernambuco",
  endNumero: "850",
  endBairro: "Savassi",
  endCidade: "Belo Horizonte",
  endUf: "MG",
};
const pessoa = { nome: "Mercearia", cpfCnpj: "11444777000161", endCidadeCodigo: "3106200", ...address };

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([
    {
      id: "loja",
      name: "Loja",
      cpfCnpj: "12345678000195",
      ie: "0623079040081",
      simples: true,
      endCidadeCodigo: "3106200",
      ...address,
    },
  ]);
  ana = shop.as("loja.admin");
  installCertificate(ana, pack([issue()]), "senha-a1");
  for (const [codigoIbge, nome] of Object.entries({ 3106200: "Belo Horizonte", 3118601: "Contagem" }))
    ana.records(CidadeSchema, "").create({ nome, uf: "MG", codigoIbge });
  ana.records(TributacaoSchema).create({ nome: "Simples", cfopSaida: "5102" }, "plain");
  ana.records(PaymentMethodSchema).create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO" }, "cash");
});
afterAll(() => shop.close());

function settings(vendas: ConfigJson["vendas"], dfe?: ConfigJson["dfe"]): void {
  const config = newConfig();
  const next: ConfigJson = {
    ...config,
    nome: "Loja",
    vendas: { ...config.vendas, ...vendas },
    dfe: { ...config.dfe, regimeTributario: "SIMPLES", tributacaoId: "plain", ...dfe },
  };
  const records = ana.records(ConfigSchema);
  if (records.find("loja")) records.update("loja", next);
  else records.create(next, "loja");
}
const ask = <T = { pedido: PedidoJson }>(verb: string, path: string, body?: object) =>
  shop.call<T>(ana, verb, path, body);
const product = (valorUnitario: number) =>
  ana.records(ProdutoSchema).create({ nome: "Queijo", un: "UN", valorUnitario, ncm: "04069020", situacao: "ATIVO" })
    .id!;
const stockOf = (id: string) => ana.records(ProdutoSchema).get(id).quantidadeEstoqueTotal;
async function sale(lines: object[], { deviceInfo, ...more }: PedidoJson = {}): Promise<PedidoJson> {
  const { id } = (await ask("POST", "/pedidos", { pedido: { tipo: "ped", pessoa, deviceInfo } })).pedido;
  for (const [index, line] of lines.entries())
    await ask("POST", `/pedidos/${id}/produtos`, { productId: `${id}${index}`, product: line });
  const paths = Object.keys(more).map((name) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`));
  return paths.length
    ? (await ask("PUT", `/pedidos/${id}`, { id, pedido: more, updateMask: { paths } })).pedido
    : (await ask("GET", `/pedidos/${id}`)).pedido;
}
async function noteOf(...sales: PedidoJson[]): Promise<NfeJson> {
  const { pedido } = await ask("POST", "/pedidos/gera-nf", { ids: sales.map(({ id }) => id), tipo: "nfe" });
  return (await ask<{ nfe: NfeJson }>("GET", `/nfe/${pedido.nfeId}`)).nfe;
}

it("goods that are billed ahead leave stock once, with the note of their delivery", async () => {
  settings({});
  const produtoId = product(10);
  moveStock(ana, { origem: "AJUSTE", origemId: produtoId }, [{ lineId: "1", produtoId, quantidade: 10 }]);
  const sold = await sale([{ produtoId, quantidade: 6 }]);
  await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 60 }] });
  const { pedido } = await ask("POST", "/pedidos/gera-nf", { ids: [sold.id], tipo: "nfe", apenasGerar: true });
  const { nfe: bill } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${pedido.nfeId}`);
  const [item] = bill.produtos!;
  const produto = { ...item, cfop: "5922" };
  await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: bill.id, id: item!.id, produto });
  await ask("POST", `/nfe/${bill.id}/emitir`);
  const giveBackOne = async () => {
    const itens = [{ vendaItemId: sold.produtos![0]!.id, quantidade: 1 }];
    const body = { pedidoId: sold.id, itens };
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", body);
    await ask("POST", `/devolucao/${devolucao.id}/finaliza`);
    return stockOf(produtoId);
  };
  expect([stockOf(produtoId), await giveBackOne()]).toEqual([10, 10]);
  const goods = { produtoId, quantidade: 5, valorUnitario: 10, cfop: "5117" };
  const { nfe } = await ask<{ nfe: NfeJson }>("POST", "/nfe", { nfe: { pessoa: bill.pessoa, produtos: [goods] } });
  await ask("POST", `/nfe/${nfe.id}/emitir`);
  expect([stockOf(produtoId), await giveBackOne()]).toEqual([5, 6]);
});

it("who gives up what he has not fetched yet of goods billed ahead brings none back", async () => {
  settings({});
  const produtoId = product(10);
  moveStock(ana, { origem: "AJUSTE", origemId: produtoId }, [{ lineId: "1", produtoId, quantidade: 30 }]);
  const sold = await sale([{ produtoId, quantidade: 30 }]);
  await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 300 }] });
  const { pedido } = await ask("POST", "/pedidos/gera-nf", { ids: [sold.id], tipo: "nfe", apenasGerar: true });
  const { nfe: bill } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${pedido.nfeId}`);
  const [item] = bill.produtos!;
  await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: bill.id, id: item!.id, produto: { ...item, cfop: "5922" } });
  await ask("POST", `/nfe/${bill.id}/emitir`);
  const deliver = async (quantidade: number) => {
    const goods = { produtoId, quantidade, valorUnitario: 10, cfop: "5117" };
    const { nfe } = await ask<{ nfe: NfeJson }>("POST", "/nfe", { nfe: { pessoa: bill.pessoa, produtos: [goods] } });
    const { chave } = ana.records(NfeSchema).get(bill.id!);
    await ask("POST", "/nfe/referencias", { nfeId: nfe.id, referencia: { chave } });
    await ask("POST", `/nfe/${nfe.id}/emitir`);
    return stockOf(produtoId);
  };
  const giveBack = async (quantidade: number) => {
    const itens = [{ vendaItemId: sold.produtos![0]!.id, quantidade }];
    const body = { pedidoId: sold.id, itens };
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", body);
    await ask("POST", `/devolucao/${devolucao.id}/finaliza`);
    return stockOf(produtoId);
  };
  // Ten of thirty are delivered, fifteen given up, three more delivered; of the last five, three come from the customer.
  expect([await deliver(10), await giveBack(15), await deliver(3), await giveBack(5)]).toEqual([20, 20, 17, 20]);
  // Who loads the lorry has lost count.
  expect(await outcome(deliver(1))).toContain("faltam entregar 0 a este cliente, e a remessa leva 1");
});

it("goods billed ahead leave again after nobody took them in, and with one load for several sales", async () => {
  settings({});
  const produtoId = product(10);
  moveStock(ana, { origem: "AJUSTE", origemId: produtoId }, [{ lineId: "1", produtoId, quantidade: 40 }]);
  const billAhead = async () => {
    const sold = await sale([{ produtoId, quantidade: 10 }]);
    await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 100 }] });
    const { pedido } = await ask("POST", "/pedidos/gera-nf", { ids: [sold.id], tipo: "nfe", apenasGerar: true });
    const { nfe } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${pedido.nfeId}`);
    const [item] = nfe.produtos!;
    await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: nfe.id, id: item!.id, produto: { ...item, cfop: "5922" } });
    await ask("POST", `/nfe/${nfe.id}/emitir`);
    return ana.records(NfeSchema).get(nfe.id!);
  };
  const load = async (quantidade: number, ...bills: NfeJson[]) => {
    const goods = { produtoId, quantidade, valorUnitario: 10, cfop: "5117" };
    const { nfe } = await ask<{ nfe: NfeJson }>("POST", "/nfe", {
      nfe: { pessoa: bills[0]!.pessoa, produtos: [goods] },
    });
    for (const { chave } of bills) await ask("POST", "/nfe/referencias", { nfeId: nfe.id, referencia: { chave } });
    await ask("POST", `/nfe/${nfe.id}/emitir`);
    return nfe.id;
  };
  const [first, second] = [await billAhead(), await billAhead()];
  await load(15, first, second);
  const refused = await load(5, second);
  expect(await outcome(load(5, second))).toContain("faltam entregar 0");
  const { itens } = await ask<{ itens: object[] }>("POST", "/nfe/itens-para-devolver", { ids: [refused] });
  const { nfe: back } = await ask<{ nfe: NfeJson }>("POST", "/nfe/gerar-devolucao", {
    ids: [refused],
    itensADevolver: itens,
  });
  await ask("POST", `/nfe/${back.id}/emitir`);
  await load(5, second);
  expect(stockOf(produtoId)).toBe(20);
});

it("goods leave stock once, and have one note, where somebody types it beside the sale or before it", async () => {
  settings({});
  const produtoId = product(10);
  const buyer = { ...pessoa, id: ana.records(PersonSchema).create({ name: "Mercearia", cpfCnpj: pessoa.cpfCnpj }).id! };
  const sell = async (quantidade: number) => {
    const sold = await sale([{ produtoId, quantidade }], { pessoa: buyer });
    await ask("POST", `/pedidos/${sold.id}/payments`, {
      payments: [{ formaPagamentoId: "cash", valorPago: quantidade * 10 }],
    });
    return sold;
  };
  const type = async (quantidade: number) => {
    const goods = { produtoId, quantidade, valorUnitario: 10, cfop: "5102" };
    const note = { pessoa: { ...buyer, endCidadeCod: "3106200" }, produtos: [goods] };
    return (await ask<{ nfe: NfeJson }>("POST", "/nfe", { nfe: note })).nfe;
  };
  const emit = ({ id, total }: NfeJson, more = {}) =>
    outcome(ask("POST", `/nfe/${id}/emitir`, { totalVisto: total, ...more }));
  const sold = await sell(2);
  const beside = await type(2);
  expect(await emit(beside)).toMatch(/^JA_MOVIDO: .*pela venda/);
  expect([await emit(beside, { sameGoods: true }), stockOf(produtoId)]).toEqual(["done", -2]);
  expect((await noteOf(sold)).id).toBe(beside.id);
  // What has its note was bought again.
  expect(await emit(await type(2))).toBe("done");
  const before = await type(3);
  expect(await emit(before)).toBe("done");
  const later = await sell(3);
  const noted = () => outcome(ask("POST", "/pedidos/gera-nf", { ids: [later.id], tipo: "nfe" }));
  expect(await noted()).toMatch(/^NOTA_IGUAL: .*digitada sem a venda/);
  await ask("POST", `/pedidos/${later.id}/vincula-nf-manual`, { nfeId: before.id, nfeTipo: "nfe" });
  expect([await noted(), stockOf(produtoId)]).toEqual(["done", -7]);
});

it("what a reseller had on consignment leaves stock once, and is billed as that", async () => {
  settings({});
  const produtoId = product(10);
  moveStock(ana, { origem: "AJUSTE", origemId: produtoId }, [{ lineId: "1", produtoId, quantidade: 10 }]);
  const reseller = { ...pessoa, id: "reseller", cpfCnpj: "19131243000197" };
  const { endCep: zipCode, endEndereco, endNumero, endBairro, endCidade, endUf, endCidadeCodigo } = reseller;
  const home = { address: endEndereco, number: endNumero, neighborhood: endBairro, city: endCidade, state: endUf };
  const register = { name: "Revenda", cpfCnpj: reseller.cpfCnpj };
  ana
    .records(PersonSchema)
    .create({ ...register, address: [{ ...home, zipCode, cityCode: endCidadeCodigo }] }, "reseller");
  const { nfe: lent } = await ask<{ nfe: NfeJson }>("POST", "/nfe", {
    nfe: {
      pessoa: { ...reseller, endCidadeCod: "3106200" },
      produtos: [{ produtoId, quantidade: 8, valorUnitario: 10, cfop: "5917" }],
    },
  });
  await ask("POST", `/nfe/${lent.id}/emitir`);
  expect(stockOf(produtoId)).toBe(2);
  const sold = await sale([{ produtoId, quantidade: 5 }], { pessoa: reseller });
  expect([(await noteOf(sold)).produtos![0]!.cfop, stockOf(produtoId)]).toEqual(["5114", 2]);
  const left = await ask("POST", "/nfe/itens-para-devolver", { ids: [lent.id] });
  expect(left).toMatchObject({ itens: [{ quantidadeDevolver: 3 }] });
  // More than he has: these are others.
  expect((await noteOf(await sale([{ produtoId, quantidade: 4 }], { pessoa: reseller }))).produtos![0]!.cfop).toBe(
    "5102",
  );
  await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 50 }] });
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: sold.id,
    itens: [{ vendaItemId: sold.produtos![0]!.id, quantidade: 1 }],
  });
  await ask("POST", `/devolucao/${devolucao.id}/finaliza`);
  expect(stockOf(produtoId)).toBe(2 - 4 + 1);
});

it("what a reseller had on consignment leaves stock once, also where it is sold without a note or with that of the till", async () => {
  settings({});
  const produtoId = product(10);
  moveStock(ana, { origem: "AJUSTE", origemId: produtoId }, [{ lineId: "1", produtoId, quantidade: 10 }]);
  const reseller = { ...pessoa, id: "dalva", nome: "Dalva" };
  ana.records(PersonSchema).create({ name: "Dalva" }, "dalva");
  const { nfe: lent } = await ask<{ nfe: NfeJson }>("POST", "/nfe", {
    nfe: {
      pessoa: { ...reseller, endCidadeCod: "3106200" },
      produtos: [{ produtoId, quantidade: 6, valorUnitario: 10, cfop: "5917" }],
    },
  });
  await ask("POST", `/nfe/${lent.id}/emitir`);
  const toGiveBack = async () =>
    (await ask<ItensParaDevolverResponseJson>("POST", "/nfe/itens-para-devolver", { ids: [lent.id] })).itens?.[0]
      ?.quantidadeDevolver;
  const settle = (quantidade: number) => sale([{ produtoId, quantidade }], { pessoa: reseller });
  const sold = await settle(3);
  await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 30 }] });
  expect([stockOf(produtoId), await toGiveBack()]).toEqual([4, 3]);
  // Its own note bills it, and counts in place of it.
  const note = await noteOf(sold);
  expect([note.produtos![0]!.cfop, stockOf(produtoId), await toGiveBack()]).toEqual(["5114", 4, 3]);
  await ask("POST", `/nfe/${note.id}/cancelar`, { motivoCancelamento: "Digitada com o valor errado" });
  expect([stockOf(produtoId), await toGiveBack()]).toEqual([4, 3]);

  // Often the customer is named last. What she doesn't have is taken from the shop.
  const { id } = await sale([{ produtoId, quantidade: 2 }]);
  expect(stockOf(produtoId)).toBe(2);
  await ask("PUT", `/pedidos/${id}`, { id, pedido: { pessoa: reseller }, updateMask: { paths: ["pessoa"] } });
  expect([stockOf(produtoId), await toGiveBack()]).toEqual([4, 1]);
  await settle(2);
  expect(stockOf(produtoId)).toBe(2);

  // What was lent with a sale of its own is settled there.
  const { id: other } = await settle(2);
  const draft = await ask("POST", "/pedidos/gera-nf", { ids: [other], tipo: "nfe", apenasGerar: true });
  const { nfe } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${draft.pedido.nfeId}`);
  const [item] = nfe.produtos!;
  const produto = { ...item, cfop: "5917" };
  await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: nfe.id, id: item!.id, produto });
  await ask("POST", `/nfe/${nfe.id}/emitir`);
  await settle(2);
  expect(stockOf(produtoId)).toBe(-2);
});

it("an order whose goods are only lent by its note is earned with its payment, and not with the note", async () => {
  settings({});
  ana.records(CfopSchema).create({ codigo: "5917", descricao: "Consignação", tipoOperacao: "remessa" }, codeId("5917"));
  const notedAt = async (cfop: string) => {
    const { id = "" } = await sale([{ produtoId: product(10), quantidade: 1 }]);
    const draft = await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe", apenasGerar: true });
    const { nfe } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${draft.pedido.nfeId}`);
    const [item] = nfe.produtos!;
    await ask("PUT", `/nfe/produtos/${item!.id}`, { nfeId: nfe.id, id: item!.id, produto: { ...item, cfop } });
    await ask("POST", `/nfe/${nfe.id}/emitir`);
    const { nfeSituacao, notaEm } = (await ask("GET", `/pedidos/${id}`)).pedido;
    return [nfeSituacao, Boolean(notaEm)];
  };
  expect([await notedAt("5102"), await notedAt("5917")]).toEqual([
    ["AUTORIZADA", true],
    ["AUTORIZADA", false],
  ]);
});

it("one note is for as many sales as there are", () => {
  const sales = Array.from({ length: 300 }, (_, index) => ({ tipo: "ped", numero: 200_000 + index }));
  expect(referenceTo(sales).length).toBeLessThan(5000);
  expect(referenceTo(sales)).toMatch(/^Ref\. Pedido Nº 200000, .* e mais 200$/);
});

it("bottled gas is taxed by its kilos, and not by its bottles", async () => {
  settings({});
  ana
    .records(TributacaoSchema)
    .create({ nome: "GLP", cfopSaida: "5656", icmsPorRegime: { SIMPLES: { cst: "61" } } }, "glp");
  const bottle = { nome: "Gás P13", un: "UN", valorUnitario: 115, ncm: "27111910", situacao: "ATIVO" };
  const products = ana.records(ProdutoSchema);
  const { id = "" } = products.create({ ...bottle, codigoAnp: "210203001", tributacaoId: "glp" });
  const sold = await sale([{ produtoId: id, quantidade: 6 }]);
  expect(await outcome(noteOf(sold))).toContain("informe o peso líquido");
  products.update(id, { ...products.get(id), pesoLiquido: 13 });
  const note = await noteOf(sold);
  expect(note.situacao).toBe("AUTORIZADA");
  // 690.00 less ICMS, by 78 kg. The authority takes no note of gas that says nothing of what it is made of.
  expect(xmlOf(ana, note)).toContain("<pGLP>100.0000</pGLP><vPart>7.38</vPart>");
  expect(note.produtos).toMatchObject([
    { quantidade: 6, unTrib: "KG", quantidadeTrib: 78, impostos: { icms: { monofasicoQuantidade: 78 } } },
  ]);
  // Who buys it to sell it on has to know from where it comes.
  const { nfe: toReseller } = await ask<{ nfe: NfeJson }>("POST", "/nfe", {
    nfe: { pessoa: { ...note.pessoa, revenda: true }, produtos: [{ produtoId: id, quantidade: 1, valorUnitario: 90 }] },
  });
  const { nfe: sent } = await ask<{ nfe: NfeJson }>("POST", `/nfe/${toReseller.id}/emitir`);
  expect(xmlOf(ana, sent)).toContain("<origComb><indImport>0</indImport><cUFOrig>31</cUFOrig>");
  // One of them comes back, as the fuel that it is.
  await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 690 }] });
  const itens = [{ vendaItemId: sold.produtos![0]!.id, quantidade: 1 }];
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: sold.id,
    itens,
  });
  await ask("POST", `/devolucao/${devolucao.id}/finaliza`);
  await ask("POST", `/devolucao/${devolucao.id}/nfe`);
  const back = ana.records(NfeSchema).first({ match: { finalidadeEmissao: "dev", "produtos[*].produtoId": id } });
  expect(back).toMatchObject({
    situacao: "AUTORIZADA",
    produtos: [{ cfop: "1662", quantidadeTrib: 13, impostos: { icms: { cst: "61", monofasicoValor: 19.11 } } }],
  });
});

it("orders that go to different places have a note each", async () => {
  settings({});
  const lines = () => [{ produtoId: product(10), quantidade: 1 }];
  const address = { address: "Rua das Flores", number: "9", city: "Contagem", state: "MG", zipCode: "32000000" };
  const [here, there] = [await sale(lines()), await sale(lines(), { delivery: { address } })];
  expect(await outcome(noteOf(here, there))).toContain("endereços diferentes");
  expect(await noteOf(there)).toMatchObject({ localEntrega: { cidade: "Contagem" } });
});

it("a note goes to where its sale is brought, once that place is put right", async () => {
  settings({});
  const address = { address: "Rua das Flores", number: "9", city: "Contagen", state: "MG", zipCode: "32000000" };
  const sold = await sale([{ produtoId: product(10), quantidade: 1 }], { delivery: { address } });
  expect(await outcome(noteOf(sold))).toContain("Falta: cidade válida (Contagen)");
  const delivery = { ...sold.delivery, address: { ...address, city: "Contagem" } };
  await ask("PUT", `/pedidos/${sold.id}`, { id: sold.id, pedido: { delivery }, updateMask: { paths: ["delivery"] } });
  const { xmlAutorizacao } = await noteOf(sold);
  expect(xmlAutorizacao).toContain("<xBairro>Não informado</xBairro><cMun>3118601</cMun><xMun>Contagem</xMun>");
});

it("what a consumer from elsewhere takes along is sold, and comes back, within the state", async () => {
  settings({});
  const visitor = { nome: "Ana Reis", cpfCnpj: "52998224725", ...address, endUf: "SP", endCidadeCodigo: "3550308" };
  const sellTo = (more: PedidoJson) => sale([{ produtoId: product(10), quantidade: 2 }], { pessoa: visitor, ...more });
  const placeOf = ({ xmlAutorizacao, produtos }: NfeJson) => [
    /<idDest>(\d)/.exec(xmlAutorizacao!)?.[1],
    produtos![0]!.cfop,
  ];
  const sold = await sellTo({ deviceInfo: { appType: "APP_TYPE_PDV" } });
  expect(placeOf(await noteOf(sold))).toEqual(["1", "5102"]);
  expect(placeOf(await noteOf(await sellTo({})))).toEqual(["2", "6108"]);
  await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 20 }] });
  const itens = [{ vendaItemId: sold.produtos![0]!.id, quantidade: 1 }];
  const made = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: sold.id,
    itens,
  });
  await ask("POST", `/devolucao/${made.devolucao.id}/finaliza`);
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${made.devolucao.id}/nfe`);
  const { nfe } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${devolucao.nfeId}`);
  expect(placeOf(nfe)).toEqual(["1", "1202"]);
});

it("a note tells the sizes of a product apart by their own codes", async () => {
  settings({});
  const variations = Object.fromEntries(
    ["P", "M"].map((Tamanho) => [Tamanho, { attributes: { Tamanho }, sku: `CAM-${Tamanho}` }]),
  );
  const { produto } = await ask<{ produto: ProdutoJson }>("POST", "/produtos", {
    produto: { nome: "Camiseta", codigoProduto: "CAM", ncm: "61091000", valorUnitario: 50, variations },
  });
  const sizes = Object.values(produto.variations!).map(({ id }) => ({
    produtoId: produto.id,
    variationProductId: id,
    codigo: "CAM",
    quantidade: 1,
  }));
  expect((await noteOf(await sale(sizes))).produtos!.map(({ codigo }) => codigo).toSorted()).toEqual([
    "CAM-M",
    "CAM-P",
  ]);
});

it("what is made after a customer was put right bears his number of today; what was typed into the sale stays", async () => {
  settings({});
  const people = ana.records(PersonSchema);
  const wallet = { nome: "Principal", banco: "341", agencia: "1234", conta: "56789", numero: "109" };
  await ask("POST", "/carteiras", { carteira: wallet });
  const credit = { nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true, naoMovimentaCaixa: true };
  ana.records(PaymentMethodSchema).create(credit, "house");
  const contacts = [{ id: "1", email: "rta@x.example" }];
  const { id } = people.create({ name: "Rta Prado", cpfCnpj: "12345678909", contacts });
  const sell = async (more: PedidoJson["pessoa"] = {}) => {
    const { id: sold } = await sale([{ produtoId: product(10), quantidade: 3 }], {
      pessoa: {
        id,
        nome: "Rta Prado",
        cpfCnpj: "12345678909",
        email: "rta@x.example",
        endCidadeCodigo: "3106200",
        ...address,
        ...more,
      },
    });
    return sold!;
  };
  const pay = (sold: string) =>
    outcome(ask("POST", `/pedidos/${sold}/payments`, { payments: [{ formaPagamentoId: "house", valorPago: 30 }] }));
  const [sold, typed, left] = [await sell(), await sell({ cpfCnpj: "11144477735" }), await sell()];
  expect(await pay(sold)).toBe("done");
  people.update(id!, { name: "Rita Prado", cpfCnpj: "52998224725", contacts: [{ id: "1", email: "rita@x.example" }] });
  const right = { nome: "Rita Prado", cpfCnpj: "52998224725", email: "rita@x.example" };
  const [note, other] = [await noteOf({ id: sold }), await noteOf({ id: typed })];
  expect([note.pessoa, other.pessoa]).toMatchObject([right, { ...right, cpfCnpj: "11144477735" }]);
  const [title] = ana.records(ContasSchema).list({ match: { pessoaId: id } });
  const { boletoList } = await ask<{ boletoList: object[] }>("POST", "/boletos/gerar", { contaIds: [title!.id] });
  expect(boletoList).toMatchObject([{ pessoaNome: right.nome, pessoaCpfCnpj: right.cpfCnpj }]);
  // Who is in no list owes nothing that anybody would see.
  people.hide(id!);
  expect(await pay(left)).toContain("não está mais no cadastro");
});

it("goods leave stock once, whether the note or the closing comes first", async () => {
  settings({ baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  const produtoId = product(10);
  const order = await sale([{ produtoId, quantidade: 3 }]);
  expect(stockOf(produtoId)).toBeFalsy();
  const note = await noteOf(order);
  expect([note.situacao, stockOf(produtoId)]).toEqual(["AUTORIZADA", -3]);
  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: "a", formaPagamentoId: "cash", valorPago: 30 }],
  });
  expect(stockOf(produtoId)).toBe(-3);
  await ask("POST", `/nfe/${note.id}/cancelar`, { motivoCancelamento: "Cliente desistiu da compra" });
  expect(stockOf(produtoId)).toBe(-3);

  // A note that was typed by hand has taken the goods; the sale that it is tied to later must not take them again.
  const { nfe: typed } = await ask<{ nfe: NfeJson }>("POST", "/nfe", {
    nfe: { pessoa: { ...pessoa, endCidadeCod: "3106200" }, produtos: [{ produtoId, quantidade: 2 }] },
  });
  await ask("POST", `/nfe/${typed.id}/emitir`);
  expect(stockOf(produtoId)).toBe(-5);
  const later = await sale([{ produtoId, quantidade: 2 }]);
  await ask("POST", `/pedidos/${later.id}/vincula-nf-manual`, { id: later.id, nfeId: typed.id, nfeTipo: "nfe" });
  expect(stockOf(produtoId)).toBe(-5);
});

it("a note that was authorised stays so, even when its sale cannot take the goods from stock", async () => {
  settings({ baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  const produtoId = product(10);
  const order = await sale([{ produtoId, quantidade: 1 }]);
  // Meanwhile it has got variations, and nobody said which one was sold.
  ana.records(ProdutoSchema).update(produtoId, {
    ...ana.records(ProdutoSchema).get(produtoId),
    variations: { red: { id: "red", active: true } },
  });
  expect(await noteOf(order)).toMatchObject({ situacao: "AUTORIZADA" });
  expect((await ask("GET", `/pedidos/${order.id}`)).pedido).toMatchObject({ nfeSituacao: "AUTORIZADA" });
});

it("a note costs what its sale costs, with surcharges of lines and of the whole, discounts and freight", async () => {
  settings({});
  const produtoId = product(33.33);
  const order = await sale([{ produtoId, quantidade: 3, acrescimoValor: 1.11 }], {
    acrescimoValor: 7.77,
    descontoValor: 3.33,
    valorFrete: 12.5,
  });
  const note = await noteOf(order);
  expect(note).toMatchObject({ situacao: "AUTORIZADA", total: order.valorTotal });
});

it("on a note of several sales, freight and surcharge of one raise no tax of another", async () => {
  settings({});
  ana.records(TributacaoSchema).create(
    {
      nome: "Substituta",
      cfopSaida: "5405",
      icmsStMargemValorAdicional: 40,
      icmsPorUf: { MG: { aliquota: 18, stAliquota: 18 } },
      icmsPorRegime: { SIMPLES: { cst: "202" } },
    },
    "substitute",
  );
  const taxed = product(100);
  ana.records(ProdutoSchema).update(taxed, { ...ana.records(ProdutoSchema).get(taxed), tributacaoId: "substitute" });
  const reseller = { pessoa: { ...pessoa, revenda: true } };
  const near = () => sale([{ produtoId: taxed, quantidade: 1 }], reseller);
  const alone = await noteOf(await near());
  const far = await sale([{ produtoId: product(50), quantidade: 1 }], {
    ...reseller,
    valorFrete: 80,
    acrescimoValor: 20,
  });
  const joined = await noteOf(await near(), far);
  expect(alone.valorIcmsSt).toBeGreaterThan(0);
  expect(joined).toMatchObject({ situacao: "AUTORIZADA", valorIcmsSt: alone.valorIcmsSt, totalFrete: 80 });
  expect(joined.total).toBe(Number(alone.total) + 150);
});

it("is printed with what each line was charged, and a whole price per litre", async () => {
  settings({});
  const produtoId = product(7.283);
  const order = await sale([
    { produtoId, quantidade: 64.05, acrescimoValor: 0.03 },
    { produtoId, quantidade: 10, descontoValor: 0.01 },
  ]);
  const note = await noteOf(order);
  const { produtos, cobrado, emitente } = danfeData(ana, note);
  expect(produtos.map(({ unitarioTexto, valorCobrado }) => [unitarioTexto, valorCobrado])).toEqual([
    ["7,283", 466.51],
    ["7,283", 72.82],
  ]);
  expect(cobrado).toEqual({ subtotal: 539.33, desconto: 0, acrescimo: 0 });
  // The company has moved since: its note stays as it was signed.
  const org = ana.orgs.get(ana.orgId);
  ana.orgs.update(org.id!, { ...org, endEndereco: "Rua Nova" });
  expect(danfeData(ana, note).emitente).toEqual(emitente);
  ana.orgs.update(org.id!, org);
});

it("who looks after a consumer note hears that its sale was paid in another way after all", async () => {
  settings({}, { nfceConfig: { csc: seal(shop.store, "settings", "SEGREDO"), cscId: "1" } });
  const card = ana.records(PaymentMethodSchema).create({ nome: "Débito", tipoPagamento: "CARTAO DEBITO" }).id!;
  const { id } = await sale([{ produtoId: product(10), quantidade: 1 }]);
  const pay = (key: string, formaPagamentoId: string) =>
    ask("POST", `/pedidos/${id}/payments`, { payments: [{ id: key, formaPagamentoId, valorPago: 10 }] });
  const told = () =>
    inboxOf(ana, ana.user.id!).filter(({ title }) => title!.includes("outra forma de pagamento")).length;
  await pay("first", "cash");
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfce" });
  const [line] = orders(ana).get(id!).produtos!;
  expect(await outcome(ask("DELETE", `/pedidos/${id}/produtos/${line!.id}`))).toMatch(
    /cancele antes a NFC-e \d+ e um pagamento, ou faça uma devolução/,
  );
  const first = orders(ana).get(id!).pagamentos![0]!.id;
  await ask("POST", `/pedidos/${id}/payments/${first}/cancel`, { reason: "Foi no débito" });
  expect(told()).toBe(0);
  await pay("second", card);
  expect([orders(ana).get(id!).situacao, told()]).toEqual(["FECHADO", 1]);

  // Goods that come back change no payment.
  const itens = [{ vendaItemId: orders(ana).get(id!).produtos![0]!.id, quantidade: 1 }];
  const { devolucao } = await ask<{ devolucao: { id: string } }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: id,
    itens,
  });
  await ask("POST", `/devolucao/${devolucao.id}/finaliza`, {});
  expect(told()).toBe(1);
});

it("a consumer note goes along with goods that are paid at the door", async () => {
  settings({}, { nfceConfig: { csc: seal(shop.store, "settings", "SEGREDO"), cscId: "1" } });
  const { id } = await sale([{ produtoId: product(10), quantidade: 1 }]);
  await ask("POST", `/pedidos/${id}/payments`, {
    payments: [{ formaPagamentoId: "cash", valorPago: 10 }],
    skipFinancialPostings: true,
  });
  const { endEndereco, endNumero: number, endBairro: neighborhood, endCidade: city, endUf: state } = address;
  const to = { address: endEndereco, number, neighborhood, city, state, zipCode: address.endCep };
  const buyer = { nome: "Rita", cpfCnpj: "52998224725" };
  orders(ana).update(id!, { ...orders(ana).get(id!), pessoa: buyer, delivery: { address: to } });
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfce" });
  expect(orders(ana).get(id!)).toMatchObject({ situacao: "PENDENTE", nfceSituacao: "AUTORIZADA" });
  const { xmlAutorizacao } = (await ask<{ nfe: NfeJson }>("GET", `/nfce/${orders(ana).get(id!).nfceId}`)).nfe;
  expect(xmlAutorizacao).toMatch(
    /<indPres>4<.*<dest>.*<xLgr>Rua Pernambuco<.*<modFrete>3<.*<transporta><CNPJ>12345678000195</,
  );
});

it("goods whose freight a consumer pays are brought to his own address", async () => {
  settings({}, { nfceConfig: { csc: seal(shop.store, "settings", "SEGREDO"), cscId: "1" } });
  const { id } = await sale([{ produtoId: product(10), quantidade: 1 }]);
  const buyer = { nome: "Rita", cpfCnpj: "52998224725", ...address };
  orders(ana).update(id!, { ...orders(ana).get(id!), pessoa: buyer });
  await ask("PUT", `/pedidos/${id}`, { id, pedido: { valorFrete: 5 }, updateMask: { paths: ["valorFrete"] } });
  await ask("POST", `/pedidos/${id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 15 }] });
  await ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfce" });
  const { xmlAutorizacao } = (await ask<{ nfe: NfeJson }>("GET", `/nfce/${orders(ana).get(id!).nfceId}`)).nfe;
  expect(xmlAutorizacao).toMatch(/<indPres>4<.*<xLgr>Rua Pernambuco<.*<vFrete>5.00<.*<modFrete>0</);
});

it("a monthly customer's note bears the day of its closing, though it leaves once that day is over", async () => {
  settings({});
  const yesterday = addDays(today(), -1);
  const weekday = new Date(`${yesterday}T12:00:00`).getDay() || 7;
  const { id: notaDoConvenioId } = ana
    .records(ConvenioSchema)
    .create({ pessoaId: "fleet", pessoaNome: "Frota", ativo: true, fechamento: 1, diaFechamento: weekday });
  const records = ana.records(ProdutoSchema);
  const { ncm, ...unfinished } = records.get(product(10));
  records.update(unfinished.id!, unfinished);
  const { id = "" } = await sale([{ produtoId: unfinished.id, quantidade: 1 }]);
  await ask("POST", `/pedidos/${id}/payments`, { payments: [{ id: "p", formaPagamentoId: "cash", valorPago: 10 }] });
  orders(ana).update(id, { ...orders(ana).get(id), notaDoConvenioId, dataHoraFechamento: `${yesterday}T12:00:00Z` });
  await closeAgreements(ana);
  const told = () => {
    const note = ana.records(NfeSchema).get(orders(ana).get(id).nfeId!);
    return [note.situacao, dayOf(note.dataHoraEmissao!)];
  };
  expect(told()).toEqual(["INCONSISTENTE", yesterday]);
  for (const [code, situation] of [
    ["99999999", "REJEITADA"],
    [ncm, "AUTORIZADA"],
  ]) {
    records.update(unfinished.id!, { ...unfinished, ncm: code });
    await outcome(ask("POST", "/pedidos/gera-nf", { ids: [id], tipo: "nfe" }));
    expect(told()).toEqual([situation, yesterday]);
  }
});

it("a monthly customer's note that was denied is told, and not asked for again each night", async () => {
  settings({});
  const yesterday = addDays(today(), -1);
  const weekday = new Date(`${yesterday}T12:00:00`).getDay() || 7;
  const terms = { ativo: true, fechamento: 1, diaFechamento: weekday, formaPagamentoId: "cash" };
  const { id: notaDoConvenioId } = ana
    .records(ConvenioSchema)
    .create({ ...terms, pessoaId: "denied", pessoaNome: "Irregular" });
  const buyer = { ...pessoa, cpfCnpj: "11222333000181" };
  const { id = "" } = await sale([{ produtoId: product(10), quantidade: 1 }], { pessoa: buyer });
  await ask("POST", `/pedidos/${id}/payments`, { payments: [{ id: "p", formaPagamentoId: "cash", valorPago: 10 }] });
  orders(ana).update(id, { ...orders(ana).get(id), notaDoConvenioId, dataHoraFechamento: `${yesterday}T12:00:00Z` });
  const told = () => [
    ana.records(NfeSchema).count({ match: { situacao: "DENEGADA" } }),
    inboxOf(ana, ana.user.id!).filter(({ body }) => body!.includes("Irregularidade fiscal")).length,
  ];
  await closeAgreements(ana);
  await closeAgreements(ana);
  expect(told()).toEqual([1, 1]);
  // Services have no note of goods, so there is none to wait for.
  const servicoNfse = { codigoServicoCodigo: "0901" };
  const { id: produtoId } = ana
    .records(ProdutoSchema)
    .create({ nome: "Hospedagem", valorUnitario: 10, situacao: "ATIVO", servicoNfse });
  const night = await sale([{ produtoId, quantidade: 1 }]);
  expect(night).toMatchObject({ temProdutoServico: true, semMercadoria: true });
  const closed = { situacao: "FECHADO", notaDoConvenioId, dataHoraFechamento: `${yesterday}T12:00:00Z` };
  orders(ana).update(night.id!, { ...orders(ana).get(night.id!), ...closed });
  await closeAgreements(ana);
  expect(inboxOf(ana, ana.user.id!).filter(({ title }) => title!.includes("Irregular"))).toHaveLength(1);
  const { avisos } = await ask<FaturaResponseJson>("POST", `/convenios-frota/${notaDoConvenioId}/fatura`);
  expect([avisos, told()]).toEqual([[expect.stringContaining("não foi autorizada")], [2, 1]]);
});

it("goods that were given away cost nothing on the note", async () => {
  settings({});
  const [bought, gift] = [product(20), product(5)];
  const { id, produtos } = await sale([
    { produtoId: bought, quantidade: 1 },
    { produtoId: gift, quantidade: 1 },
  ]);
  const { pedido: order } = await ask("PUT", `/pedidos/${id}/produtos/${produtos![1]!.id}`, {
    product: { ...produtos![1], valorUnitario: 0 },
  });
  expect([order.valorTotal, (await noteOf(order)).total]).toEqual([20, 20]);
});

it("a sale's note that was refused goes out once its product is put right, under the same number", async () => {
  settings({});
  const produtoId = product(10);
  const records = ana.records(ProdutoSchema);
  records.update(produtoId, { ...records.get(produtoId), ncm: "99999999" });
  const order = await sale([{ produtoId, quantidade: 1 }]);
  expect(await outcome(noteOf(order))).toContain("Rejeicao 778");
  const refused = ana.records(NfeSchema).first({ match: { situacao: "REJEITADA" } })!;
  records.update(produtoId, { ...records.get(produtoId), ncm: "22021000" });
  expect(await noteOf(order)).toMatchObject({
    situacao: "AUTORIZADA",
    numero: refused.numero,
    produtos: [{ ncm: "22021000" }],
  });
});

it("a refused note follows what changes in its sale, and keeps what was typed about the rest", async () => {
  settings({});
  const order = await sale([
    { produtoId: product(10), quantidade: 1 },
    { produtoId: product(20), quantidade: 1 },
  ]);
  const { nfeId } = (await ask("POST", "/pedidos/gera-nf", { ids: [order.id], tipo: "nfe", apenasGerar: true })).pedido;
  const change = (line: PedidoProdutoJson, more: object) =>
    ask("PUT", `/pedidos/${order.id}/produtos/${line.id}`, { product: { ...line, ...more } });
  const {
    nfe: { produtos: [typed] = [] },
  } = await ask<{ nfe: NfeJson }>("GET", `/nfe/${nfeId}`);
  await ask("PUT", `/nfe/produtos/${typed!.id}`, { nfeId, id: typed!.id, produto: { ...typed, cfop: "5949" } });
  await change(order.produtos![1]!, { quantidade: 3 });
  await ask("POST", `/pedidos/${order.id}/produtos`, {
    productId: `${order.id}new`,
    product: { produtoId: product(7.77), quantidade: 1 },
  });
  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: `${order.id}paid`, formaPagamentoId: "cash", valorPago: 50 }],
  });
  expect(await noteOf(order)).toMatchObject({
    id: nfeId,
    situacao: "AUTORIZADA",
    total: 77.77,
    totalPago: 50,
    produtos: [
      { id: typed!.id, cfop: "5949", quantidade: 1 },
      { cfop: "5102", quantidade: 3 },
      { quantidade: 1, total: 7.77 },
    ],
  });
  expect(await outcome(change(order.produtos![0]!, { quantidade: 2 }))).toContain("Cancele a nota antes");
});

/** A product with five pieces in each of two batches, A and B. */
function serum() {
  const produtoId = ana.records(ProdutoSchema).create({
    nome: "Soro",
    un: "UN",
    valorUnitario: 10,
    ncm: "04069020",
    situacao: "ATIVO",
    hasBatchControl: true,
  }).id!;
  const batch = (batchNumber: string, year: number) => ({
    batchNumber,
    manufacturingDate: "2026-01-10T03:00:00Z",
    expirationDate: `${year}-01-10T03:00:00Z`,
  });
  const entry = [batch("A", 2031), batch("B", 2032)].map((own, index) => ({
    lineId: String(index),
    produtoId,
    quantidade: 5,
    batch: own,
  }));
  const [, second] = moveStock(ana, { origem: "MANUAL", origemId: produtoId }, entry);
  return { produtoId, second };
}

it("what comes back from a reseller goes into the batch from which it had left", async () => {
  settings({});
  const { produtoId } = serum();
  const produtos = [{ produtoId, quantidade: 2, valorUnitario: 10, cfop: "5917" }];
  const { nfe: lent } = await ask<{ nfe: NfeJson }>("POST", "/nfe", {
    nfe: { pessoa: { ...pessoa, endCidadeCod: "3106200" }, produtos },
  });
  await ask("POST", `/nfe/${lent.id}/emitir`);
  const { itens } = await ask<{ itens: object[] }>("POST", "/nfe/itens-para-devolver", { ids: [lent.id] });
  const { nfe: back } = await ask<{ nfe: NfeJson }>("POST", "/nfe/gerar-devolucao", {
    ids: [lent.id],
    itensADevolver: itens,
  });
  await ask("POST", `/nfe/${back.id}/emitir`);
  const batches = ana.records(BatchSchema).list({ match: { productId: produtoId } });
  expect(batches.map(({ quantity }) => quantity)).toEqual([5, 5]);
});

it("a note that was not sent yet names the batches that leave with its sale, whatever changes", async () => {
  settings({ baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  const { produtoId, second } = serum();
  const order = await sale([{ produtoId, quantidade: 2 }]);
  const { nfeId } = (await ask("POST", "/pedidos/gera-nf", { ids: [order.id], tipo: "nfe", apenasGerar: true })).pedido;
  const lots = async () =>
    (await ask<{ nfe: NfeJson }>("GET", `/nfe/${nfeId}`)).nfe.produtos![0]!.rastro?.map(({ lote, quantidade }) => [
      lote,
      quantidade,
    ]);
  const change = async (more: object) => {
    const { pedido } = await ask("GET", `/pedidos/${order.id}`);
    await ask("PUT", `/pedidos/${order.id}/produtos/${order.produtos![0]!.id}`, {
      product: { ...pedido.produtos![0], ...more },
    });
  };
  expect(await lots()).toBeUndefined();
  const { id } = second!.lotes![0]!;
  await change({ batch: { id, batchNumber: "B" } });
  expect(await lots()).toEqual([["B", 2]]);
  await change({ quantidade: 3 });
  expect(await lots()).toEqual([["B", 3]]);
  await change({ batch: {} });
  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: newId(), formaPagamentoId: "cash", valorPago: 30 }],
  });
  expect(await lots()).toEqual([["A", 3]]);
});

it("the note names the units that were sold", async () => {
  const produtoId = ana.records(ProdutoSchema).create({
    nome: "Celular",
    un: "UN",
    valorUnitario: 900,
    ncm: "85171300",
    situacao: "ATIVO",
    hasSerialControl: true,
  }).id!;
  moveStock(ana, { origem: "MANUAL", origemId: "phones" }, [
    { lineId: "1", produtoId, quantidade: 2, serial: { serialNumbers: ["356842117301015", "356842117301387"] } },
  ]);
  const unit = ana.records(SerialSchema).first({ match: { serialNumber: "356842117301387" } })!;
  const order = await sale([
    { produtoId, quantidade: 1, obs: "Cor preta", serial: { ids: [unit.id], serialNumbers: [unit.serialNumber] } },
  ]);
  // At the till the customer is often named last.
  ana.records(PersonSchema).create({ name: "Maria" }, "maria");
  await ask("PUT", `/pedidos/${order.id}`, {
    id: order.id,
    pedido: { pessoa: { ...pessoa, id: "maria", nome: "Maria" } },
    updateMask: { paths: ["pessoa"] },
  });
  expect(ana.records(SerialSchema).first({ match: { serialNumber: "356842117301387" } })).toMatchObject({
    personName: "Maria",
  });
  const { pedidoList } = await ask<{ pedidoList: PedidoJson[] }>("POST", "/pedidos/list", {
    filter: { main: "356842117301387" },
  });
  expect(pedidoList.map(({ id }) => id)).toEqual([order.id]);
  const { produtos } = await noteOf(order);
  expect(produtos![0].obs).toBe("Nº de série 356842117301387. Cor preta");

  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: newId(), formaPagamentoId: "cash", valorPago: 900 }],
  });
  const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
    pedidoId: order.id,
    itens: [{ vendaItemId: order.produtos![0].id, quantidade: 1 }],
  });
  await ask("POST", `/devolucao/${devolucao.id}/finaliza`, {});
  const back = (await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${devolucao.id}/nfe`)).devolucao;
  expect((await ask<{ nfe: NfeJson }>("GET", `/nfe/${back.nfeId}`)).nfe.produtos![0].obs).toBe(
    "Nº de série 356842117301387",
  );
});

it("a note without a sale takes the units that it names, and who receives it gets them with their numbers", async () => {
  const produtoId = ana.records(ProdutoSchema).create({
    nome: "Tablet",
    un: "UN",
    valorUnitario: 700,
    ncm: "84713012",
    situacao: "ATIVO",
    hasSerialControl: true,
  }).id!;
  moveStock(ana, { origem: "MANUAL", origemId: "tablets" }, [
    { lineId: "1", produtoId, quantidade: 3, serial: { serialNumbers: ["T1", "T2", "T3"] } },
  ]);
  const send = (obs: string) =>
    issueNote(
      ana,
      makeNote(ana, "nfe", {
        pessoa: { ...pessoa, endCidadeCod: "3106200" },
        naturezaOperacao: "TRANSFERENCIA",
        produtos: [{ produtoId, quantidade: 2, obs }],
      }).id!,
    );
  const there = () =>
    ana
      .records(SerialSchema)
      .list({ match: { productId: produtoId, status: "SERIAL_STATUS_AVAILABLE" } })
      .map(({ serialNumber }) => serialNumber);
  expect(await outcome(send("Nº de série T2, T9. Usado"))).toContain("a série T9 não está no estoque");
  expect(await outcome(send("Nº de série T2"))).toContain("há 1 número de série para a quantidade 2");
  await send("Nº de série T2, T3. Usado");
  expect([stockOf(produtoId), there()]).toEqual([1, ["T1"]]);
  for (let turn = 0; turn < 2; turn++)
    receiveStock(
      ana,
      { id: "in", tipo: "nfeentrada", produtos: [{ id: "1", produtoId, quantidade: 2, obs: "Nº de série T2, T8" }] },
      [{ lineId: "1", produtoId, quantidade: 2 }],
    );
  expect([stockOf(produtoId), there().sort()]).toEqual([3, ["T1", "T2", "T8"]]);
});

it("a sale that is paid in part gets its note as well", async () => {
  settings({});
  const order = await sale([{ produtoId: product(100), quantidade: 1 }]);
  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: "a", formaPagamentoId: "cash", valorPago: 30 }],
  });
  expect(await noteOf(order)).toMatchObject({ situacao: "AUTORIZADA", total: 100, totalPago: 30 });
});

it("of instalments that pay for services too, the note names what is for the goods", async () => {
  ana.records(PaymentMethodSchema).create(
    {
      nome: "Boleto 3x",
      tipoPagamento: "BOLETO",
      lancarContasReceber: true,
      parcelas: [30, 60, 90].map((dias, index) => ({ numeroParcela: index + 1, dias })),
    },
    "bill",
  );
  const { id } = ana.records(PersonSchema).create({ name: "Mercearia", cpfCnpj: "11444777000161" });
  const paid = async (payments: object[]) => {
    const order = await sale([{ produtoId: product(100), quantidade: 1 }], { pessoa: { ...pessoa, id } });
    await ask("POST", `/pedidos/${order.id}/servicos`, {
      serviceId: newId(),
      service: { servicoNome: "Montagem", un: "UN", quantidade: 1, valorUnitario: 400 },
    });
    await ask("POST", `/pedidos/${order.id}/payments`, { payments });
    return order;
  };
  const noteAfter = async (...payments: object[][]) => {
    const sales = await Promise.all(payments.map(paid));
    const { situacao, total, pagamentos = [], duplicatas = [] } = await noteOf(...sales);
    return [situacao, total, pagamentos.map(({ valor }) => valor), duplicatas.map(({ valor }) => valor)];
  };
  const bill = { formaPagamentoId: "bill", numeroParcelas: 3 };
  expect(await noteAfter([{ id: "a", ...bill, valorPago: 500 }])).toEqual([
    "AUTORIZADA",
    100,
    [100],
    [33.34, 33.33, 33.33],
  ]);
  expect(
    await noteAfter([
      { id: "a", formaPagamentoId: "cash", valorPago: 200 },
      { id: "b", ...bill, valorPago: 300 },
    ]),
  ).toEqual(["AUTORIZADA", 100, [100], []]);
  // One note for what a customer had in a month.
  const month = [1, 2, 3].map((turn) => [{ id: `m${turn}`, ...bill, valorPago: 500 }]);
  expect(await noteAfter(...month)).toEqual(["AUTORIZADA", 300, [100, 100, 100], [100.02, 99.99, 99.99]]);
});

it("what is hired is no sale: the note has the other goods, and what was paid for them", async () => {
  const stand = { produtoId: product(320), quantidade: 1, valorUnitario: 90, locacao: true };
  const order = await sale([{ produtoId: product(100), quantidade: 1 }, stand]);
  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: "a", formaPagamentoId: "cash", valorPago: 190 }],
  });
  const { situacao, total, produtos, pagamentos } = await noteOf(order);
  expect([situacao, total, produtos!.length, pagamentos!.map(({ valor }) => valor)]).toEqual([
    "AUTORIZADA",
    100,
    1,
    [100],
  ]);
  expect(await outcome(noteOf(await sale([stand])))).toMatch("locação e comodato não são venda");
});

it("notes are mailed with their files, in the words and from the account that were chosen", async () => {
  settings({});
  const note = await noteOf(await sale([{ produtoId: product(12.5), quantidade: 2 }]));
  const accounts = ana.records(IntegrationSchema);
  accounts.create({ name: "Financeiro", channel: "CHANNEL_EMAIL", status: "INTEGRATION_STATUS_CONNECTED" }, "mail");
  ana.records(MessageTemplateSchema).create(
    {
      name: "Curto",
      eventType: "fiscal.nota.emitida",
      channel: "CHANNEL_EMAIL",
      subject: "NF {{nota.numero}}",
      content: "São {{nota.valor}}.",
    },
    "short",
  );
  const now = Date.now();
  vi.useFakeTimers({ toFake: ["Date"], now });
  const send = (more: object) =>
    ask<NfeEnviaXmlResponseJson>("POST", "/nfe/envia-xml", { ids: [note.id], tipoDocumento: "nfe", ...more });
  const toRita = { email: "rita@x.example", emailIntegrationId: "mail", messageTemplateId: "short" };
  await send(toRita);
  const [mail] = mailsTo(shop.store, "rita@x.example");
  expect(mail).toMatchObject({
    subject: `NF ${note.numero}`,
    files: [{ name: `nfe-${note.chave}.xml` }, { name: `nfe-${note.chave}.pdf` }],
  });
  expect(mail.text).toMatch(/São R\$\s25,00\./);
  const { id: bia = "" } = shop.system.users.create({ ...ana.user, id: "", name: "Bia", username: "bia@x.example" });
  const again = { ids: [note.id], tipoDocumento: "nfe", ...toRita };
  expect(await outcome(shop.call(shop.as(bia), "POST", "/nfe/envia-xml", again))).toContain("acabou de enviar");
  expect(ana.records(MessageSchema).list()).toMatchObject([{ integrationName: "Financeiro" }]);
  expect((await send({ whatsappNumero: "31988887777" })).whatsappWebMessage).toContain(`nota fiscal ${note.numero}`);
  await send({ email: "loja@recusa.example" });
  await send({ email: "loja@quieto.example" });
  const signs = async () =>
    (await ask<{ nfe: NfeJson }>("GET", `/nfe/${note.id}`)).nfe.eventos!.flatMap(({ codigo, descricao = "" }) =>
      /^(EMAIL|WHATS)/.test(codigo!) ? `${codigo} ${descricao.replace(/.* para /, "")}` : [],
    );
  // A mail has got through once the other side says so.
  expect(await signs()).toEqual(["WHATSAPP 31988887777"]);
  vi.setSystemTime(now + 60_000);
  expect(await signs()).toEqual(
    expect.arrayContaining([
      "EMAIL_FALHA loja@recusa.example: Esta caixa postal não aceita mensagens.",
      "EMAIL_ENVIADO loja@quieto.example",
    ]),
  );
  expect(await signs()).toHaveLength(4);
  // What is refused on one way leaves on no other: she tries again.
  accounts.create({ name: "Balcão", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" }, "zap");
  const byChat = { whatsappNumero: "31977776666", whatsappIntegrationId: "zap" };
  await send(byChat);
  const both = { ids: [note.id], tipoDocumento: "nfe", ...byChat, email: "nova@x.example" };
  expect(await outcome(shop.call(shop.as(bia), "POST", "/nfe/envia-xml", both))).toContain("acabou de enviar");
  expect(mailsTo(shop.store, "nova@x.example")).toEqual([]);
  vi.useRealTimers();
});

it("many notes are mailed as one file, and nobody waits for them", async () => {
  settings({});
  const first = await noteOf(await sale([{ produtoId: product(10), quantidade: 1 }]));
  const xml = readXmlFile(shop.store, ana.orgId, "authorised", first.chave!);
  const ids = Array.from({ length: 300 }, (_, index) => {
    const chave = String(5000 + index).padStart(44, "0");
    keepXml(shop.store, ana.orgId, "authorised", chave, xml);
    return ana.records(NfeSchema).create({ ...first, numero: 5000 + index, chave }).id!;
  });
  let turns = 0;
  const others = setInterval(() => turns++, 0);
  await ask("POST", "/nfe/envia-xml", { ids, tipoDocumento: "nfe", email: "livros@quieto.example" });
  const [mail] = mailsTo(shop.store, "livros@quieto.example");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
  followMailed(ana);
  await vi.waitFor(() => expect(ana.records(NfeSchema).get(ids[299]!).eventos?.at(-1)?.codigo).toBe("EMAIL_ENVIADO"));
  vi.useRealTimers();
  clearInterval(others);
  expect(mail).toMatchObject({ subject: "Nota fiscal 5000 e mais 299 notas", files: [{ name: "300-notas.zip" }] });
  expect(Object.keys(unzipSync(readFileSync(join(shop.store.folder, "mail", mail.files![0].id))))).toHaveLength(300);
  expect(turns).toBeGreaterThan(3);
});

it("goods of a sale come back once, by its return, which makes the note", async () => {
  settings({ baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" });
  const produtoId = product(10);
  const order = await sale([{ produtoId, quantidade: 5 }]);
  const note = await noteOf(order);
  await ask("POST", `/pedidos/${order.id}/payments`, {
    payments: [{ id: "a", formaPagamentoId: "cash", valorPago: 50 }],
  });
  const [{ id: line }] = order.produtos!;
  const giveBack = async (quantidade: number) => {
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", {
      pedidoId: order.id,
      itens: [{ vendaItemId: line, quantidade }],
    });
    await ask("POST", `/devolucao/${devolucao.id}/finaliza`, {});
    return devolucao.id!;
  };
  const byNote = (quantidadeDevolver: number) =>
    ask<{ nfe: NfeJson }>("POST", "/nfe/gerar-devolucao", {
      ids: [note.id],
      force: true,
      itensADevolver: [{ id: note.produtos![0].id, un: "UN", quantidadeDevolver }],
    });

  const devolucao = await giveBack(2);
  expect(stockOf(produtoId)).toBe(-3);
  expect(await outcome(byNote(2))).toContain("já voltaram ao estoque");
  const noteFor = async (id: string) =>
    (await ask<{ devolucao: DevolucaoJson }>("POST", `/devolucao/${id}/nfe`)).devolucao.nfeSituacao;
  expect([await noteFor(devolucao), stockOf(produtoId)]).toEqual(["AUTORIZADA", -3]);
  // Companies that look at each note before they send it.
  settings({ baixaEstoqueMomento: "BAIXA_ESTOQUE_MOMENTO_FECHAMENTO" }, { tipoGeracaoNfe: 2 });
  expect(await noteFor(await giveBack(1))).toBe("DIGITADA");

  // The note alone would leave what was paid where it is.
  expect(await outcome(byNote(1))).toContain("Gere a devolução pela venda");
});

it("the instalments on a note make up what the buyer owes, with its taxes on top, however often it is sent", () => {
  const note: NfeJson = {
    tipo: "nfe",
    origens: ["pedido:1"],
    produtos: [{ impostos: { ipi: { valor: 5 }, icms: { stValor: 7.5 } } }],
    duplicatas: [1, 2].map((month) => ({
      id: String(month),
      numero: String(month),
      valor: 50,
      vencimento: `2027-0${month}-20T12:00:00Z`,
    })),
  };
  const billed = billedWithSurcharges(note);
  expect(billed).toMatchObject([
    { numero: "1", valor: 50 },
    { numero: "2", valor: 12.5, vencimento: "2027-01-20T12:00:00Z" },
    { numero: "3", valor: 50 },
  ]);
  expect(billedWithSurcharges({ ...note, duplicatas: billed })).toEqual(billed);
  expect(billedWithSurcharges({ ...note, origens: [] })).toEqual(note.duplicatas);
});

it("what keeps a sale from being cancelled says so before its note is gone, and who else loses it", async () => {
  settings({});
  const credit = { nome: "Crediário", tipoPagamento: "CREDIARIO", lancarContasReceber: true } as const;
  ana.records(PaymentMethodSchema).create(credit, "credit");
  const buyer = { pessoa: { ...pessoa, id: ana.records(PersonSchema).create({ name: pessoa.nome }).id } };
  const sales = [await sale([{ produtoId: product(90) }], buyer), await sale([{ produtoId: product(10) }], buyer)];
  const [{ id = "" }, other] = sales;
  const payments = [{ id: "owed", formaPagamentoId: "credit", valorPago: 90, numeroParcelas: 3 }];
  await ask("POST", `/pedidos/${id}/payments`, { payments });
  const note = await noteOf(...sales);
  const { id: titleId = "" } = ana.records(ContasSchema).first({ match: { origemId: "owed-1" } })!;
  bookPayment(ana, titleId, { id: "first", formaPagamentoId: "cash" });
  const check = () =>
    ask<CancelPedidoResponseJson>("POST", `/pedidos/${id}/cancel`, { id, reason: "Desistiu", onlyCheck: true });
  expect(await outcome(check())).toMatch("pagamento");
  cancelPayment(ana, titleId, "first", "Engano");
  expect(await check()).toMatchObject({ otherSales: [`Pedido Nº ${other!.numero}`], pedido: { situacao: "FECHADO" } });
  expect((await ask<{ nfe: NfeJson }>("GET", `/nfe/${note.id}`)).nfe.situacao).toBe("AUTORIZADA");
  expect(readXmlFile(shop.store, "loja", "cancelled", note.chave!)).toBe("");
  // Beyond the authority's term a return takes the place of the cancellation.
  const dataHoraAutorizacao = new Date(Date.now() - 25 * 3_600_000).toISOString();
  ana.records(NfeSchema).update(note.id!, { ...ana.records(NfeSchema).get(note.id!), dataHoraAutorizacao });
  expect(await outcome(check())).toMatch("24 horas");
});

it("a farmer's notes bear the registration of the farm that bought, also when it gives goods back", async () => {
  settings({});
  const farm = (id: string, address: string, stateIdent = "") => ({
    ...{ id, address, stateIdent, number: "1", neighborhood: "Zona Rural", zipCode: "30112010" },
    ...{ city: "Belo Horizonte", cityCode: "3106200", state: "MG" },
  });
  const farmer = ana.records(PersonSchema).create({
    ...{ name: "José Lima", cpfCnpj: "39053344705", ies: { MG: "0623079040081" } },
    address: [farm("a", "Fazenda Boa Vista"), farm("b", "Sítio Alegre", "0623079040162")],
  });
  const bought = async (farmId: string) => {
    const sold = await sale([{ produtoId: product(10), quantidade: 2 }], { pessoa: customerOf(farmer, farmId) });
    await ask("POST", `/pedidos/${sold.id}/payments`, { payments: [{ formaPagamentoId: "cash", valorPago: 20 }] });
    const note = await noteOf(sold);
    const itens = [{ vendaItemId: sold.produtos![0]!.id, quantidade: 1 }];
    const body = { pedidoId: sold.id, itens };
    const { devolucao } = await ask<{ devolucao: DevolucaoJson }>("POST", "/devolucao/gera-from-pedido", body);
    await ask("POST", `/devolucao/${devolucao.id}/finaliza`);
    await ask("POST", `/devolucao/${devolucao.id}/nfe`);
    const backs = ana.records(NfeSchema).list({ match: { finalidadeEmissao: "dev", "pessoa.id": farmer.id } });
    const back = backs.find(({ referencias }) => referencias?.[0]?.chave === note.chave);
    return [note, back].map((one) => [one?.pessoa?.ie, one?.pessoa?.endEndereco].join(" "));
  };
  const [first, second] = ["0623079040081 Fazenda Boa Vista", "0623079040162 Sítio Alegre"];
  expect([await bought("b"), await bought("a")]).toEqual([
    [second, second],
    [first, first],
  ]);
});
