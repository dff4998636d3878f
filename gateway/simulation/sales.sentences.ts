import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { DashboardVendasResponseJson } from "#schema/pedido/tools_pb.js";
import { Context } from "../core/context.ts";
import { readSource } from "../modules/reports/shared/sources.ts";
import { cents, isClosed, saleText } from "./sales.ts";
import { sentence } from "./story.ts";
import { ORG, staff, type Town } from "./town.ts";

/** The rows of a report on closed sales. */
async function told(town: Town, source: string): Promise<PedidoJson[]> {
  const context = new Context(town.store, { user: new Context(town.store).users.get(staff.Ana.id), orgId: ORG });
  const conditions = [
    { fieldName: "tipo", value: "ped" },
    { fieldName: "situacao", value: "FECHADO" },
  ];
  return (await readSource(context, source, { conditions })) as PedidoJson[];
}

export const oneSum = sentence(
  "The sales panel and the reports on sales and sellers tell one sum",
  async (town, compare) => {
    const { meses = [] } = await town.call<DashboardVendasResponseJson>("Ana", "POST", "/pedidos/dashboard-vendas", {
      documento: "ped",
    });
    const panel = meses.reduce((sum, { faturado }) => sum + cents(faturado?.total), 0);
    for (const source of ["vendas", "vendasVendedores"]) {
      const rows = await told(town, source);
      compare(
        `report “${source}”`,
        panel,
        rows.reduce((sum, { valorTotal }) => sum + cents(valorTotal), 0),
      );
    }
  },
);

export const states = sentence("A sale is open until nothing is to be paid for it any more", async (town, compare) => {
  const found = new Map((await town.list<PedidoJson>("/pedidos/list", { tipo: "ped" })).map((one) => [one.id, one]));
  for (const sale of town.sales) {
    const isPart = town.sales.some((whole) => whole.parts?.includes(sale) && !town.cancelled.has(whole));
    const over = isPart ? "USADO EM MESCLAGEM" : "CANCELADO";
    const expected = town.cancelled.has(sale) ? over : isClosed(town, sale) ? "FECHADO" : "PENDENTE";
    compare(saleText(town, sale), expected, found.get(sale.id)?.situacao ?? "missing");
  }
});
