/** A station whose pumps no program reads: its sales are typed at the nozzles, and its tanks are measured with a stick. */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { ResumoPorBicoResponseJson } from "#schema/abastecimento/abastecimento_pb.js";
import { BicoSchema } from "#schema/bico/bico_pb.js";
import { BombaSchema } from "#schema/bomba/bomba_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { LmcSchema, type LmcJson } from "#schema/lmc/lmc_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, type TestCompanies } from "../../core/testCompanies.ts";
import { changeProduct } from "../products/shared/change.ts";
import { fillUps } from "./fillUps.ts";
import { readNozzles } from "./readings.ts";

let station: TestCompanies;
let ana: Context;
const post = <T = Record<string, never>>(path: string, body: object = {}) => station.call<T>(ana, "POST", path, body);

beforeAll(async () => {
  station = await makeWholeCompanies([{ id: "posto", name: "Posto" }]);
  ana = station.as("posto.admin");
});
afterAll(() => station.close());
beforeEach(() => void vi.useRealTimers());

const clock = (moment: string) => vi.useFakeTimers({ now: Date.parse(moment), toFake: ["Date"] });
const makeFuel = () =>
  ana.records(ProdutoSchema).create({ nome: "Gasolina", codigoAnp: "320102001", valorUnitario: 6, un: "LT" }).id!;

it("the book knows what was sold by hand since the tank was measured in the morning", async () => {
  const produtoId = makeFuel();
  const cash = ana
    .records(PaymentMethodSchema)
    .create({ nome: "Dinheiro", tipoPagamento: "DINHEIRO", naoMovimentaCaixa: true }).id;
  await post("/posto/tanques/create", { tanque: { numero: 1, nome: "T1", produtoId } });
  await post("/bicos/create", { bico: { numero: 1, numBomba: "1", numTanque: "1", produtoId } });
  const sell = async (quantidade: number, postoNumBico?: string) => {
    const { pedido } = await post<{ pedido: PedidoJson }>("/pedidos", { pedido: { tipo: "ped" } });
    const product = { id: `l${pedido.id}`, produtoId, quantidade, valorUnitario: 6, postoNumBico };
    await post(`/pedidos/${pedido.id}/produtos`, { product });
    const payment = { formaPagamentoId: cash, tipoPagamento: "DINHEIRO", valorPago: quantidade * 6 };
    const payments = [{ id: `p${pedido.id}`, ...payment }];
    return (await post<{ pedido: PedidoJson }>(`/pedidos/${pedido.id}/payments`, { payments })).pedido;
  };
  const sheets: LmcJson[] = [];
  for (const [day, volume, quantidade] of [
    ["2027-04-05", 10_000, 500],
    ["2027-04-06", 9500, 900],
    ["2027-04-07", 8590, 300],
  ] as const) {
    clock(`${day}T06:00:00-03:00`);
    await post("/posto/medicoes/create", { medicao: { tanqueNumero: 1, volume } });
    clock(`${day}T12:00:00-03:00`);
    const wrong = await sell(quantidade, "1");
    const itens = wrong.produtos!.map(({ id }) => ({ vendaItemId: id, quantidade }));
    const { devolucao } = await post<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
      pedidoId: wrong.id,
      itens,
    });
    await post(`/devolucao/${devolucao.id}/finaliza`, { devolverDinheiro: true });
    await sell(quantidade);
    clock(`${day}T23:59:00-03:00`);
    sheets.push((await post<{ lmc: LmcJson }>("/posto/lmc/preenche", { data: day, produtoId })).lmc);
    await post("/posto/lmc/create", { lmc: sheets.at(-1) });
  }
  expect(sheets).toMatchObject([
    { estoqueFechamento: 9500, vendasDiaQtde: 500, vendasDiaValor: 3000, perdaSobra: 0 },
    { estoqueFechamento: 8600, vendas: [{ abertura: 500, fechamento: 1400 }], perdaSobra: 0 },
    { estoqueFechamento: 8290, vendas: [{ abertura: 1400, fechamento: 1700 }], perdaSobra: -10 },
  ]);
  const { bicos } = await post<ResumoPorBicoResponseJson>("/posto/abastecimentos/resumo-por-bico", {
    dataHoraInicial: "2027-04-05T00:00:00-03:00",
    dataHoraFinal: "2027-04-08T00:00:00-03:00",
  });
  expect(bicos).toMatchObject([{ litrosVendidos: 1700, valorVendido: 10_200, diferenca: 0 }]);
});

it.each([
  ["after its day was closed", 5, true],
  ["days later, before any was closed", 12, false],
])(
  "fuel that the tank had in the evening, and whose note is accepted %s, is neither gain nor loss",
  async (_, numero, isClosed) => {
    const produtoId = makeFuel();
    await post("/posto/tanques/create", { tanque: { numero, nome: `T${numero}`, produtoId } });
    const day = (shift: number) => `2027-06-${String(numero + shift).padStart(2, "0")}`;
    for (const [shift, volume] of [
      [-1, 3000],
      [0, 7995],
      [1, 7995],
      [2, 7995],
    ] as const) {
      clock(`${day(shift)}T22:00:00-03:00`);
      await post("/posto/medicoes/create", { medicao: { tanqueNumero: numero, volume } });
    }
    const close = async (data: string) => {
      const { lmcs } = await post<{ lmcs: LmcJson[] }>("/posto/lmc/fecha-dia", { data });
      return lmcs.find((sheet) => sheet.produtoId === produtoId)!;
    };
    clock(`${day(3)}T08:00:00-03:00`);
    await close(day(-1));
    if (isClosed) expect((await close(day(0))).perdaSobra).toBe(4995);
    ana.records(NfeSchema).create({
      tipo: "nfeentrada",
      situacao: "ACEITA",
      numero: 70 + numero,
      dataHoraEmissao: `${day(0)}T13:00:00-03:00`,
      entradaDataHoraAceiteRejeicao: `${day(isClosed ? 1 : 2)}T09:00:00-03:00`,
      produtos: [{ id: "1", produtoId, quantidade: 5000 }],
    });
    for (const shift of [0, 1, 2]) await close(day(shift));
    const sheets = ana.records(LmcSchema).list({ match: { produtoId }, orderBy: [{ fieldName: "data" }] });
    expect(sheets.map(({ totalRecebido, perdaSobra }) => [totalRecebido, perdaSobra])).toEqual([
      [0, 0],
      [5000, -5],
      [0, 0],
      [0, 0],
    ]);
  },
);

it.each([
  ["in the evenings", 21, "T22:00:00-03:00", [0, 5000, 0]],
  ["each morning", 22, "T06:00:00-03:00", [0, 0, 5000]],
])("fuel whose note is accepted a day before it comes is no loss, measured %s", async (_, numero, hour, received) => {
  const produtoId = makeFuel();
  await post("/posto/tanques/create", { tanque: { numero, nome: `T${numero}`, produtoId } });
  ana.records(NfeSchema).create({
    tipo: "nfeentrada",
    situacao: "ACEITA",
    numero: 70 + numero,
    dataHoraEmissao: "2027-07-05T10:00:00-03:00",
    entradaDataHoraAceiteRejeicao: "2027-07-05T11:00:00-03:00",
    produtos: [{ id: "1", produtoId, quantidade: 5000 }],
  });
  // The truck comes on the sixth, at noon.
  for (const day of ["05", "06", "07", "08"]) {
    const at = `2027-07-${day}${hour}`;
    clock(at);
    const volume = Date.parse(at) > Date.parse("2027-07-06T12:00:00-03:00") ? 7995 : 3000;
    await post("/posto/medicoes/create", { medicao: { tanqueNumero: numero, volume } });
  }
  for (const day of ["05", "06", "07"]) await post("/posto/lmc/fecha-dia", { data: `2027-07-${day}` });
  const sheets = ana.records(LmcSchema).list({ match: { produtoId }, orderBy: [{ fieldName: "data" }] });
  expect(sheets.map(({ totalRecebido }) => totalRecebido)).toEqual(received);
  expect(sheets.map(({ perdaSobra }) => perdaSobra)).toEqual(received.map((litres) => (litres ? -5 : 0)));
});

it("nozzles follow the price of their fuel, but for one with a price of its own", async () => {
  const produtoId = makeFuel();
  const place = (numero: number, precoAvista?: number) =>
    post("/bicos/create", { bico: { numero, numBomba: "3", numTanque: "3", produtoId, precoAvista } });
  await place(31);
  await place(32);
  await place(33, 5.9);
  changeProduct(ana, produtoId, { valorUnitario: 6.4 });
  // What the shop beside the pumps earns on its goods is no price for fuel.
  ana.records(ConfigSchema).create({ nome: "Posto", vendas: { margemLucroPadrao: 35 } }, "posto");
  const produtos = [
    { id: "1", produtoId, cfop: "5655", un: "LT", quantidade: 5000, valorUnitario: 5.3, total: 26_500 },
  ];
  const note = ana.records(NfeSchema).create({ tipo: "nfeentrada", situacao: "PENDENTE", numero: 9, produtos });
  const terms = { naturezaOperacao: "Compra para revenda", entradaAplicaCalculoVendaCusto: true };
  await post("/nfe-entrada/aceitar", { id: note.id, ...terms });
  const nozzles = ana.records(BicoSchema).list({ match: { produtoId }, orderBy: [{ fieldName: "numero" }] });
  expect(nozzles.map(({ precoAvista }) => precoAvista)).toEqual([6.4, 6.4, 5.9]);
});

it.each([
  ["at its hour", "2027-05-05T18:00:00-03:00"],
  ["with its day alone", "2027-05-05T00:00:00-03:00"],
  ["the next morning", "2027-05-06T10:00:00-03:00"],
])("a totaliser that was replaced in the evening sells no litres by that, written down %s", (_, data) => {
  const numBico = Number(Date.parse(data) / 3_600_000);
  const leituras = [{ numeroBico: numBico, encerranteAntes: 80_100, encerranteDepois: 0 }];
  ana.records(BombaSchema).create({ numero: String(numBico), intervencoes: [{ data, leituras }] });
  for (const [dataHora, encerranteInicial, volume] of [
    ["2027-05-05T14:00:00-03:00", 80_000, 100],
    ["2027-05-06T08:00:00-03:00", 0, 50],
  ] as const)
    fillUps(ana).create({ numBico, dataHora, volume, encerranteInicial, encerranteFinal: encerranteInicial + volume });
  const sold = ["2027-05-05", "2027-05-06", "2027-05-07"].map((day) => {
    const [from, until] = [`${day}T00:00:00-03:00`, `${day}T23:59:59-03:00`].map((at) => new Date(at).toISOString());
    const { litros, saltos } = readNozzles(ana, [numBico], from!, until!).find((one) => one.numBico === numBico)!;
    return [litros, saltos.length];
  });
  expect(sold).toEqual([
    [100, 0],
    [50, 0],
    [0, 0],
  ]);
});
