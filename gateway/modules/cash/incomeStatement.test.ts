import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import type { ReportResponseJson } from "#schema/financial/financial_pb.js";
import { PlanoContaSchema, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { statementCsv } from "../../../src/modules/cash/shared/incomeStatement.ts";
import { collect } from "../../core/collect.ts";
import type { Context } from "../../core/context.ts";
import { makeTestCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { bookPayment, makeTitles } from "../titles/shared/titles.ts";
import { postMovement, transferMoney } from "./shared/movements.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  await collect("rules");
  const { findRoute } = await import("../../core/routes.ts");
  shop = makeTestCompanies([{ id: "loja", name: "Loja" }, { id: "outra", name: "Outra" }], findRoute);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

const report = (regime: string, more = {}) =>
  shop.call<ReportResponseJson>(ana, "POST", "/financial/report", {
    reportType: "REPORT_TYPE_DRE",
    filter: { conditions: [{ fieldName: "periodo", operator: "GTE", value: dayOf(new Date(Date.now() - 86_400_000)) }, { fieldName: "periodo", operator: "LTE", value: today() }, { fieldName: "regime", value: regime }] },
    ...more,
  });

it("counts each sale, title and cost once, under either regime, and no money that only moved", async () => {
  const plan = ana.records(PlanoContaSchema);
  const account = (codigo: string, nome: string, tipo: string, parentId = "") => plan.create({ codigo, nome, tipo, parentId }).id!;
  const [income, costs] = [account("1", "Receitas", "R"), account("2", "Despesas", "D")];
  const places = { sales: account("1.01", "Vendas", "R", income), rent: account("2.1", "Aluguel", "D", costs), energy: account("2.2", "=Energia", "D", costs) };
  const bank = ana.records(CaixaSchema).create({ nome: "Banco", tipoMoeda: "BRL" }).id!;
  postMovement(ana, { amount: 10_000_00, source: "PEDIDO", sourceId: "s", key: "s", descricao: "Vendas", planoContaId: places.sales });
  const bills = makeTitles(ana, { tipo: "pag", origem: "X", origemId: "1" }, [
    { key: "1", descricao: "Aluguel", valor: 2000, planoContaId: places.rent },
    { key: "2", descricao: "Energia", valor: 350.5, planoContaId: places.energy },
  ]);
  postMovement(ana, { account: bank, amount: -35_90, source: "EXTRATO", sourceId: "f", key: "f", descricao: "Tarifa" });
  transferMoney(ana, { from: "", to: bank, items: [{ amount: 900_00 }], source: "TRANSFERENCIA", sourceId: "t" });
  bookPayment(ana, bills[0].id!, { caixaId: bank });

  const { dre } = await report("COMPETENCIA");
  expect(dre).toMatchObject({ income: 10_000, result: 7613.6 });
  expect(dre!.items!.map(({ chartOfAccountName, realized }) => [chartOfAccountName, realized])).toEqual([
    ["Receitas", 10_000], ["Vendas", 10_000], ["Despesas", -2350.5], ["Aluguel", -2000], ["=Energia", -350.5], ["Sem categoria", -35.9],
  ]);
  expect(statementCsv(dre!)).toContain('"2.1";"Aluguel";"1";"-20,00%";"-2000,00"\n"2.2";"\'=Energia"');
  expect((await report("CAIXA")).dre).toMatchObject({ result: 7964.1 });
  expect((await report("COMPETENCIA", { chartOfAccountId: costs })).entries!.map(({ value }) => value).toSorted()).toEqual([-2000, -350.5]);
  const move = (id: string, parentId = "", afterId = "") => shop.call<{ changed: PlanoContaJson[] }>(ana, "POST", "/plano-contas/move", { id, parentId, afterId }).then(({ changed }) => changed);
  expect(await outcome(move(costs, places.rent))).toContain("abaixo de si mesma");
  expect((await move(places.energy, costs)).map(({ codigo, nome }) => [codigo, nome])).toEqual([["2.01", "=Energia"], ["2.02", "Aluguel"]]);
  expect((await report("COMPETENCIA")).dre).toMatchObject({ income: 10_000, result: 7613.6 });
  expect(await outcome(shop.call(ana, "DELETE", `/plano-contas/${places.rent}`))).toContain("tem lançamentos");
  expect(await outcome(report("CAIXA", { orgIds: ["loja", "outra"] }))).toContain("acesso a esta empresa");
});
