import "../../core/zone.ts";
import { afterAll, expect, it } from "vitest";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { WarrantyDashboardResponseJson } from "#schema/pedido/tools_pb.js";
import { warrantyOf } from "../../../src/modules/orders/shared/warranty.ts";
import { makeWholeCompanies } from "../../core/testCompanies.ts";

const shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
afterAll(() => shop.close());

it("counts the items whose warranty has not ended, and in how many of the next months it goes on", async () => {
  const ana = shop.as("loja.admin");
  const ago = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  const sell = (more: PedidoJson) => {
    const order = { tipo: "ped", situacao: "FECHADO", dataHoraFechamento: ago(10), ...more };
    ana.records(PedidoSchema).create({ ...order, warranty: warrantyOf(order) });
  };
  sell({ produtos: [{ valorTotal: 100, diasGarantia: 3650 }, { valorTotal: 5 }, { valorTotal: 7, diasGarantia: 9 }] });
  sell({ diasGarantia: 10, produtos: [{ valorTotal: 20 }], servicos: [{ total: 30.1, diasGarantia: 1 }] });
  sell({ produtos: [{ valorTotal: 1 }] });
  sell({ situacao: "PENDENTE", produtos: [{ valorTotal: 1, diasGarantia: 90 }] });
  // Its sale stands there already.
  sell({ tipo: "orc", diasGarantia: 90, produtos: [{ valorTotal: 20 }] });
  const answer = await shop.call<WarrantyDashboardResponseJson>(ana, "POST", "/pedidos/dashboard-garantia");
  expect(answer).toMatchObject({ totalItens: 3, totalPedidos: 2, valorTotal: 150.1 });
  const months = answer.breakdownMensal!;
  expect([months.length, months[0]!.itens, months[11]!.itens, months[11]!.valor]).toEqual([12, 3, 1, 100]);
});
