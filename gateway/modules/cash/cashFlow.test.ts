import "../../core/zone.ts";
import { afterAll, expect, it } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import {
  MovimentoCaixaSchema,
  type DashboardMovimentoCaixaResponseJson,
  type ReportMovimentoCaixaResponseJson,
} from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { makeTestCompanies, outcome } from "../../core/testCompanies.ts";
import "./cashFlow.rules.ts";
import "./chart.rules.ts";
import "./movements.rules.ts";
import { accountOf } from "./shared/accounts.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";

const { findRoute } = await import("../../core/routes.ts");
const { as, call, close } = makeTestCompanies([{ id: "loja", name: "Loja" }], findRoute);
afterAll(close);
const ana = as("loja.admin");
const post = <T>(path: string, body: object) => call<T>(ana, "POST", `/movimento-caixa/${path}`, body);

const bank = ana.records(CaixaSchema).create({ nome: "Banco", tipoMoeda: "BRL" }).id!;
const dollars = ana.records(CaixaSchema).create({ nome: "Dólares", tipoMoeda: "USD" }).id!;
const move = (key: string, account: string, amount: number, day: string) =>
  postMovement(ana, {
    account,
    amount,
    source: "MANUAL",
    sourceId: `record-${key}`,
    key,
    createdAt: `${day}T12:00:00-03:00`,
    descricao: key,
  }).id!;
const ids = [
  move("a", "", 100_00, "2026-03-01"),
  move("b", "", -30_00, "2026-03-02"),
  move("c", bank, 7_50, "2026-03-04"),
  move("d", dollars, 999_00, "2026-03-02"),
];
transferMoney(ana, {
  from: "",
  to: bank,
  items: [{ amount: 20_00 }],
  source: "TRANSFERENCIA",
  sourceId: "t",
  createdAt: "2026-03-02T15:00:00-03:00",
});

it("tells what flowed through the accounts, without counting transfers as money that came or went", async () => {
  const flow = (caixa = "") =>
    post<DashboardMovimentoCaixaResponseJson>("dashboard", {
      dataInicial: "2026-03-02T12:00:00-03:00",
      dataFinal: "2026-03-04T12:00:00-03:00",
      caixa,
    });
  const all = await flow();
  expect(all.contas).toEqual([
    { caixa: bank, caixaNome: "Banco", saldoInicial: 0, entradas: 27.5, saidas: 0, saldoFinal: 27.5 },
    { caixa: accountOf(ana).id, caixaNome: "VENDAS", saldoInicial: 100, entradas: 0, saidas: -50, saldoFinal: 50 },
  ]);
  expect(all.dias).toEqual([
    { dia: "2026-03-02", entradas: 0, saidas: -30, saldo: 70 },
    { dia: "2026-03-03", entradas: 0, saidas: 0, saldo: 70 },
    { dia: "2026-03-04", entradas: 7.5, saidas: 0, saldo: 77.5 },
  ]);
  expect((await flow("VENDAS")).dias![0]).toMatchObject({ saidas: -50, saldo: 50 });
  expect(await outcome(flow("Nenhuma"))).toContain("não existe");
});

it("prints a period with the balances around it, also where nothing moved", async () => {
  const dataOf = async (from: string, to: string) => {
    const { response } = await post<ReportMovimentoCaixaResponseJson>("report", {
      listMovimentoCaixaRequest: {
        caixaNome: "VENDAS",
        createdAtGte: `${from}T12:00:00-03:00`,
        createdAtLte: `${to}T12:00:00-03:00`,
      },
    });
    return JSON.parse(response!.data!);
  };
  expect(await dataOf("2026-03-02", "2026-03-04")).toMatchObject({
    periodo: "02/03/2026 a 04/03/2026",
    saldoAnterior: 100,
    totalEntradas: 0,
    totalSaidas: -50,
    saldoFinal: 50,
  });
  expect(await dataOf("2026-03-04", "2026-03-04")).toMatchObject({
    periodo: "04/03/2026",
    saldoAnterior: 50,
    saldoFinal: 50,
    data: [],
  });
});

it("classifies many movements, all or none", async () => {
  const chart = ana.records(PlanoContaSchema);
  const group = chart.create({ codigo: "1", nome: "Receitas" }).id!;
  const planoContaId = chart.create({ codigo: "1.01", nome: "Vendas", parentId: group }).id!;
  const centroCustoId = ana.records(CentroCustoSchema).create({ nome: "Centro" }).id!;
  const change = (body: object) => post("batch-update", body);
  const of = (id: string) => ana.records(MovimentoCaixaSchema).get(id);
  expect(await outcome(change({ origemIds: ids, planoContaId: group }))).toContain("agrupa outras");
  expect(await outcome(change({ origemIds: [ids[0], "gone"], planoContaId }))).toContain("gone não existe");
  expect(of(ids[0]).planoContaId ?? "").toBe("");
  expect(
    await change({ origemIds: [ids[0], "record-b", ids[0]], planoContaId, planoContaNome: "Other" }),
  ).toMatchObject({ updatedCount: 2 });
  expect(await change({ origemIds: [ids[0]], centroCustoId })).toMatchObject({ updatedCount: 1 });
  expect(of(ids[0])).toMatchObject({ planoContaNome: "Vendas", centroCustoNome: "Centro", valor: 100 });

  // Account and cost centre get new names, also in postings.
  const title = ana.records(ContasSchema).create({ tipo: "pag", centroCustoId, centroCustoNome: "Centro" }).id!;
  await call(ana, "PUT", `/centrocusto/${centroCustoId}`, { centroCusto: { id: centroCustoId, nome: "Filial Sul" } });
  await call(ana, "PUT", `/plano-contas/${planoContaId}`, {
    planoConta: { id: planoContaId, nome: "Vendas no balcão" },
  });
  expect(of(ids[0])).toMatchObject({ planoContaNome: "Vendas no balcão", centroCustoNome: "Filial Sul" });
  expect(ana.records(ContasSchema).get(title).centroCustoNome).toBe("Filial Sul");
  ana.store.put(ConfigSchema.typeName, "loja", { id: "loja", data: { vendas: { centroCustoId } } });
  expect(of(move("e", "", 1_00, "2026-03-05")).centroCustoNome).toBe("Filial Sul");
});
