import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import type {
  AcertoJson,
  ConciliacaoResponseJson,
  ImportaResponseJson,
  VendaCartaoJson,
  WebhooksResponseJson,
} from "#schema/vendacartao/venda_cartao_pb.js";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import { moneyFaults } from "../../checkMoney.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { daySpan } from "../../core/zone.ts";
import { bookPayment, cancelPayment, titles } from "../titles/shared/titles.ts";
import { accountOf } from "./shared/accounts.ts";
import { cardSales } from "./cardSales.ts";
import { balanceOf } from "./shared/balances.ts";
import { postMovement, reverseMovement } from "./shared/movements.ts";
import { TILL_SURPLUS } from "./shared/standardChart.ts";

let shop: TestCompanies;
let ana: Context;
let credit: string;
let bank: string;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  const machine = { adquirenteNome: "Serra Pagamentos", adquirenteCnpj: "12.345.678/0001-95" };
  credit = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Crédito maquininha", tipoPagamento: "CARTAO CREDITO", ...machine }).id!;
  ana.records(PaymentMethodSchema).create({ nome: "Débito maquininha", tipoPagamento: "CARTAO DEBITO", ...machine });
  bank = ana.records(CaixaSchema).create({ nome: "Banco", tipoMoeda: "BRL" }).id!;
});
afterAll(() => shop.close());

const call = <T>(path: string, body: object = {}) => shop.call<T>(ana, "POST", `/vendas-cartao/${path}`, body);
const till = (tipoPagamento: string) => fromCents(balanceOf(ana, accountOf(ana).id!, undefined, { tipoPagamento }));
const both = () => [till("DINHEIRO"), till("CARTAO CREDITO")];
const now = new Date().toISOString();
const dayOfCards = () => call<ConciliacaoResponseJson>("conciliacao", { data: now, adquirenteCnpj: "12345678000195" });
const sell = (key: string, amount: number, tipoPagamento: string) =>
  postMovement(ana, { amount, tipoPagamento, source: "PEDIDO", sourceId: key, key, descricao: `Venda ${key}` });
const head =
  "Relatório de vendas\n\nData da venda;Hora da venda;Modalidade;Valor da venda;Valor da taxa;Parcelas;NSU/DOC;Status;Bandeira";
const file = (...lines: string[]) => ({
  arquivo: [head.split("\n")[2], ...lines].join("\n"),
  adquirenteNome: "Serra Pagamentos",
});
const start = new Date(Date.now() - 1000).toLocaleTimeString("pt-BR");
const line = (type: string, amount: string, fee: string, parts: number, nsu: string, status = "Aprovada") =>
  `${dayText(today())};${start};${type};${amount};${fee};${parts};${nsu};${status};Visa`;
const settle = (vendaIds: string[], tipos = ["CARTAO CREDITO"]) =>
  call<{ acerto: AcertoJson }>("acerta", {
    data: now,
    usuarioCaixaId: "loja.admin",
    usuarioCaixaNome: "Ana",
    vendaIds,
    formas: tipos.map((tipoPagamento) => ({ tipoPagamento, formaPagamentoId: credit })),
  }).then(({ acerto }) => acerto);

it("moves a sale that was rung up as cash to the card once, and back", async () => {
  await shop.call(ana, "POST", "/fechamento-caixa/abertura", {});
  sell("1", 300_00, "DINHEIRO");
  sell("2", 80_00, "CARTAO CREDITO");
  const lines = [
    line("Crédito parcelado", "300,00", "-9,00", 3, "000123"),
    line("Crédito à vista", "80,00", "2,00", 1, "124"),
    line("Débito", "15,00", "0,20", 1, "125", "Cancelada"),
  ];
  expect(
    await call<ImportaResponseJson>("importa", file(...lines, "31/02/2026;10:00;Crédito;1;0;1;9;;")),
  ).toMatchObject({ importadas: 2, repetidas: 0, canceladas: 1, ignoradas: 1 });
  expect(await call<ImportaResponseJson>("importa", file(...lines))).toMatchObject({
    importadas: 0,
    repetidas: 3,
    canceladas: 0,
  });

  const before = await dayOfCards();
  expect(before.tipos).toEqual([
    { tipoPagamento: "CARTAO CREDITO", adquirente: 380, caixa: 80, diferenca: 300, aAcertar: 300, acertado: 0 },
  ]);
  const find = (nsu: string) => before.vendas!.find((sale) => sale.nsu === nsu)!;
  expect([find("000123").situacao, find("124").situacao]).toEqual(["SITUACAO_PENDENTE", "SITUACAO_CONCILIADA"]);
  expect(await outcome(settle([find("124").id!]))).toContain("já está no caixa como cartão");
  expect(await outcome(settle([find("000123").id!], ["PIX"]))).toContain("não recebe Pix");

  const closing = (
    await shop.call<{ fechamentoCaixa: FechamentoCaixaJson }>(ana, "POST", "/fechamento-caixa/rapido", {
      dinheiro: 0,
      cartaoCredito: 380,
    })
  ).fechamentoCaixa;
  const differences = async () => {
    const { fechamentoCaixa } = await shop.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
      ana,
      "GET",
      `/fechamento-caixa/${closing.id}`,
    );
    return fechamentoCaixa.apuracoes!.map(({ diferenca }) => diferenca);
  };
  expect(await differences()).toEqual([-300, 300]);
  expect(both()).toEqual([300, 80]);
  const ids = [find("000123").id!];
  const results = await Promise.all([settle(ids), outcome(settle(ids))]);
  expect(results[1]).toContain("já foi acertada");
  expect([both(), await differences(), results[0].valor]).toEqual([[0, 380], [0, 0], 300]);
  const owed = () =>
    titles(ana).list({ match: { situacao: "PENDENTE", origem: "CARTAO" }, orderBy: [{ fieldName: "vencimento" }] });
  expect(owed().map(({ valor, vencimento, pessoaNome }) => [valor, dayOf(vencimento!), pessoaNome])).toEqual(
    [30, 60, 90].map((days) => [97, addDays(today(), days), "Serra Pagamentos"]),
  );

  // The acquirer pays: what it stood for leaves the till's cards, and the settlement has to stay.
  const { payment } = bookPayment(ana, owed()[0].id!, { caixaId: bank });
  expect([both(), fromCents(balanceOf(ana, bank))]).toEqual([[0, 280], 97]);
  const undo = () => call<{ acerto: AcertoJson }>("desfaz-acerto", { id: results[0].id });
  expect(await outcome(undo())).toContain("tem pagamentos");
  cancelPayment(ana, titles(ana).first({ match: { origem: "CARTAO", totalPago: 97 } })!.id!, payment.id!, "Engano");
  // A contested instalment leaves the till at once, and not again with the settlement.
  const { id: contested } = owed()[0];
  await shop.call(ana, "POST", "/contas/cancelar", { id: contested, motivo: "Contestada pelo portador" });
  await shop.call(ana, "DELETE", `/contas/${contested}`, { hard: true });
  expect(both()).toEqual([0, 280]);
  await undo();
  await undo();
  expect([both(), await differences(), owed().length]).toEqual([[300, 80], [-300, 300], 0]);

  // An accepted closing has made cards of 295.00 already, and a loss of 5.00: both are taken back, and the sale moves once.
  await shop.call(ana, "PUT", "/fechamento-caixa/apuracao", {
    fechamentoCaixaId: closing.id,
    id: "CARTAO CREDITO",
    apuracao: { informado: 375 },
  });
  ana.records(PlanoContaSchema).create({ codigo: "9", nome: TILL_SURPLUS, tipo: "R" });
  const surplus = () =>
    ana.records(MovimentoCaixaSchema).sum("valor", { match: { source: "ACERTO", planoContaNome: TILL_SURPLUS } });
  await shop.call(ana, "POST", "/fechamento-caixa/aceita", { id: closing.id, lancaFalta: true });
  expect([both(), surplus()]).toEqual([[0, 375], 0]);
  await settle(ids);
  expect([both(), owed().length, surplus()]).toEqual([[0, 380], 3, 0]);
});

it("a file that was read for another company is read anew for the right one, with each sale once", async () => {
  const arquivo = `Data;Hora;Tipo;Valor;NSU;Autorização\n${dayText(today())};00:00;Crédito;41,50;777001;Z9Y8X7`;
  const read = (adquirenteNome: string) => call<ImportaResponseJson>("importa", { arquivo, adquirenteNome });
  expect([await read("Outra"), await read("Serra Pagamentos")]).toMatchObject([{ importadas: 1 }, { repetidas: 1 }]);
  const [sale, ...others] = cardSales(ana).list({ match: { nsu: "777001" } });
  expect([sale!.adquirenteNome, others]).toEqual(["Serra Pagamentos", []]);
  cardSales(ana).remove(sale!.id!);
});

it("takes what acquirers send to their secret address once, and finds the payment that came later", async () => {
  const { webhooks } = await call<WebhooksResponseJson>("webhooks");
  expect(webhooks).toHaveLength(1);
  expect((await call<WebhooksResponseJson>("webhooks")).webhooks).toEqual(webhooks);
  const path = new URL(webhooks![0].url!).pathname.replace("/api", "");
  const send = (to: string, body: object) => shop.call<Record<string, number>>(shop.system, "POST", to, body);
  const sale = {
    nsu: "900",
    dataHora: now,
    tipoPagamento: "debit",
    valorBruto: 42,
    id: "x",
    situacao: "APPROVED",
    movimentoCaixaId: "stolen",
  };
  expect(await outcome(send(path.slice(0, -3), sale))).toContain("não existe");
  expect(await send(path, sale)).toMatchObject({ recebidas: 1 });
  expect(await send(path, { vendas: [sale] })).toMatchObject({ recebidas: 0, repetidas: 1 });
  const state = async () => {
    const found = (await dayOfCards()).vendas!.find(({ nsu }) => nsu === "900") as VendaCartaoJson;
    return [found.situacao, found.movimentoCaixaId ?? ""];
  };
  expect(await state()).toEqual(["SITUACAO_PENDENTE", ""]);
  const movement = sell("9", 42_00, "CARTAO DEBITO");
  expect(await state()).toEqual(["SITUACAO_CONCILIADA", movement.id]);
  reverseMovement(ana, movement.id!, "Venda cancelada");
  expect(await state()).toEqual(["SITUACAO_PENDENTE", ""]);
  await send(path, { ...sale, situacao: "refunded" });
  expect((await state())[0]).toBe("SITUACAO_CANCELADA");
});

it("finds a sale of the last minute in what was rung up after midnight", async () => {
  const { start } = daySpan(addDays(today(), -1))!;
  const at = (minutes: number) => new Date(start + minutes * 60_000).toISOString();
  const make = (dataHora: string, nsu: string) =>
    shop.call(ana, "POST", "/vendas-cartao", {
      vendaCartao: { dataHora, valorBruto: 37, tipoPagamento: "CARTAO DEBITO", nsu },
    });
  // The same amount an hour before is another sale.
  await make(at(-1), "m1");
  await make(at(-60), "m2");
  const { id } = postMovement(ana, {
    amount: 37_00,
    tipoPagamento: "CARTAO DEBITO",
    source: "PEDIDO",
    sourceId: "m",
    key: "m",
    createdAt: at(1),
  });
  const { vendas } = await call<ConciliacaoResponseJson>("conciliacao", { data: at(-1) });
  expect(vendas!.map(({ nsu, movimentoCaixaId }) => [nsu, movimentoCaixaId ?? ""])).toEqual([
    ["m2", ""],
    ["m1", id],
  ]);
});

it("settles no card sale as cash whose payment was made again by card", async () => {
  const orders = ana.records(PedidoSchema);
  const payment = { id: "p1", situacao: "EFETIVADO", tipoPagamento: "DINHEIRO", valorPago: 64 };
  const { id = "" } = orders.create({ tipo: "ped", situacao: "FECHADO", numero: 7, pagamentos: [payment] });
  const { vendaCartao } = await shop.call<{ vendaCartao: VendaCartaoJson }>(ana, "POST", "/vendas-cartao", {
    vendaCartao: { dataHora: now, valorBruto: 64, tipoPagamento: "CARTAO CREDITO", nsu: "64" },
  });
  await call("vincula", { id: vendaCartao.id, pedidoId: id, pagamentoId: "p1" });
  orders.update(id, { ...orders.get(id), pagamentos: [{ ...payment, situacao: "CANCELADO" }] });
  sell("64", 64_00, "CARTAO CREDITO");
  const before = both();
  expect(await outcome(settle([vendaCartao.id!]))).toContain("já está no caixa como cartão");
  expect(both()).toEqual(before);
});

it("leaves books that add up", () => expect(moneyFaults(ana)).toEqual([]));

it("finds the card of a corrected payment on its own day, though the sale keeps its month", async () => {
  const day = "2027-02-10T15:00:00.000Z";
  const payment = {
    id: "card",
    situacao: "EFETIVADO",
    valorPago: 71.3,
    tipoPagamento: "CARTAO CREDITO",
    createdAt: now,
  };
  const sale = ana.records(PedidoSchema).create({
    tipo: "ped",
    numero: 71,
    situacao: "FECHADO",
    dataHoraFechamento: day,
    fechadoDeNovoEm: now,
    pagamentos: [{ ...payment, formaPagamentoId: credit }],
  });
  await call("importa", file(line("Crédito à vista", "71,30", "1,00", 1, "7130")));
  const found = (await dayOfCards()).vendas!.find(({ nsu }) => nsu === "7130");
  expect(found).toMatchObject({ situacao: "SITUACAO_CONCILIADA", pedidoId: sale.id });
});
