import { expect, it } from "vitest";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { Context } from "../../core/context.ts";
import { Store } from "../../core/store.ts";
import { copyOfSamples } from "../../testData.ts";
import { findPlanReport } from "../reports/shared/planReports.ts";
import "./openTitles.rules.ts";
import "../orders/purchases.rules.ts";

it("tells a customer his own purchases and open bills, and nothing of others", async () => {
  const context = new Context(new Store(await copyOfSamples()), { orgId: "serra-azul" });
  const period = { from: "2000-01-01", to: "2999-12-31" };
  const buyer = context.records(PedidoSchema).first({ match: { situacao: "FECHADO", tipo: "ped" } })!.pessoa!;
  const debtor = context.records(ContasSchema).first({ match: { situacao: "PENDENTE", tipo: "rec" } })!;
  const purchases = () =>
    findPlanReport("cliente_compras")!.build(context, { id: buyer.id, name: buyer.nome }, period)!.conteudo;
  expect(purchases()).toMatch(/Nº \d+.*Total: <b>R\$/s);
  // What came back was not bought.
  for (const sale of context.records(PedidoSchema).list({ match: { "pessoa.id": buyer.id } }))
    context.records(PedidoSchema).update(sale.id!, { ...sale, valorDevolvido: { all: sale.valorTotal! } });
  expect(purchases()).toMatch(/Devolvido do nº \d+.*Total: <b>R\$\s0,00/s);
  expect(
    findPlanReport("cliente_contas_abertas")!.build(context, { id: debtor.pessoaId, name: debtor.pessoaNome }, period)!
      .conteudo,
  ).toContain("R$");
  for (const key of ["cliente_compras", "cliente_contas_abertas"]) {
    expect(findPlanReport(key)!.build(context, { id: "ninguem", name: "Ninguém" }, period)).toBeUndefined();
  }
});
