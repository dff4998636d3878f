/*
 * Drives the chart of accounts through calls and record stores of companies made for the test. The
 * first test creates another company, posts money without naming an account, and reads from the
 * report where it was booked; then it deletes accounts, and loads and removes the examples. The
 * second deletes an account, makes another in its place and restores the first. Both share one set
 * of companies, closed after the last test, but the first works only in the company that it
 * creates.
 */
import "../../core/zone.ts";
import { afterAll, expect, it } from "vitest";
import type { ReportResponseJson } from "#schema/financial/financial_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { makeWholeCompanies, outcome } from "../../core/testCompanies.ts";
import { makeTitles } from "../titles/shared/titles.ts";
import { postMovement } from "./shared/movements.ts";

const { as, call, close } = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
afterAll(close);

it("a new company books its sales on an account, once, and keeps its own chart when it tries the examples", async () => {
  const { org } = await call<{ org: OrgJson }>(as("loja.admin"), "POST", "/orgs", {
    org: { name: "Filial", cpfCnpj: "11222333000181" },
  });
  const own = as("loja.admin", org.id);
  const plan = own.records(PlanoContaSchema);
  const names = () =>
    plan
      .list()
      .map(({ codigo, nome }) => `${codigo} ${nome}`)
      .toSorted();
  // Amounts of movements are in cents, so these are 100.00 in and 30.00 out, while the title below
  // has its value in whole currency units.
  for (const [key, amount] of [
    ["v", 100_00],
    ["d", -30_00],
  ] as const)
    postMovement(own, { amount, source: "MANUAL", sourceId: key, key, descricao: "Balcão" });
  // A form whose account stayed empty names none.
  makeTitles(own, { tipo: "pag", origem: "ENTRADA", origemId: "e" }, [
    { key: "1", descricao: "Entrada nº 1", valor: 20.5, planoContaId: undefined, planoContaNome: "" },
  ]);
  const conditions = [
    { fieldName: "periodo", operator: "GTE", value: today() },
    { fieldName: "periodo", operator: "LTE", value: today() },
  ];
  const { dre } = await call<ReportResponseJson>(own, "POST", "/financial/report", {
    reportType: "REPORT_TYPE_DRE",
    filter: { conditions },
  });
  // Only items without a group are compared. The expense is the movement and the title together:
  // 30.00 + 20.50 = 50.50.
  expect(
    dre!.items!.filter(({ group }) => !group).map(({ chartOfAccountName, realized }) => [chartOfAccountName, realized]),
  ).toEqual([
    ["Vendas de produtos e serviços", 100],
    ["Outras despesas", -50.5],
  ]);

  const remove = (nome: string) => outcome(call(own, "DELETE", `/plano-contas/${plan.first({ match: { nome } })!.id}`));
  expect([await remove("Embalagens"), await remove("Comissões")]).toEqual([
    "done",
    expect.stringContaining("Escolha outra nas configurações"),
  ]);
  // Taken after the deletion, so that the examples would be caught bringing the deleted account
  // back, as well as doubling another.
  const before = names();
  expect(new Set(before).size).toBe(before.length);
  await call(own, "POST", "/onboarding/seed-data");
  expect(names()).toEqual(before);
  await call(own, "DELETE", "/onboarding/seed-data");
  expect(names()).toEqual(before);
});

it("an account that comes back gets a code of its own", async () => {
  const own = as("loja.admin");
  const make = (nome: string, parentId = "") =>
    call<{ planoConta: { id: string; codigo: string } }>(own, "POST", "/plano-contas", {
      planoConta: { nome, tipo: "D", parentId },
    }).then(({ planoConta }) => planoConta);
  const group = await make("Frota");
  const former = await make("Pneus", group.id);
  await call(own, "DELETE", `/plano-contas/${former.id}`);
  const next = await make("Óleo", group.id);
  const plan = own.records(PlanoContaSchema);
  plan.restore(former.id);
  // The new account has taken the code of the deleted one, so the restored one has to move on to
  // the next, which ends in 02.
  expect([next.codigo, plan.get(former.id).codigo]).toEqual([former.codigo, `${group.codigo}.02`]);
});
