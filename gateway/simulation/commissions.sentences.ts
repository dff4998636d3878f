/*
 * Compares what sellers earn on paper with the system, once for each closed sale and once as the
 * sum of a seller's open titles. What a seller is to get stands on paper as a negative debt, so
 * its sign is turned before it is compared.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { cents, openTitles, saleText } from "./sales.ts";
import { sentence } from "./story.ts";
import { staff } from "./town.ts";

export const sharesOfSales = sentence(
  "A closed sale names the person who sold it, and her share of what the customer keeps",
  async (town, compare) => {
    for (const sale of town.closed) {
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${sale.id}`);
      compare(`seller of ${saleText(town, sale)}`, sale.seller, pedido.vendedor?.nome ?? "");
      if (sale.seller)
        compare(
          `${sale.seller}'s share of ${saleText(town, sale)}`,
          -town.paper.owes(sale.seller, sale),
          cents(pedido.comissaoValor),
        );
    }
  },
);

export const openCommissions = sentence(
  "Open commissions are what a seller has earned with what customers keep, less what she got",
  async (town, compare) => {
    for (const seller of ["Bruna", "Lia"] as const) {
      const titles = await openTitles(town, { tipo: "pag", pessoaId: staff[seller].id });
      const found = titles.reduce((sum, { divida }) => sum + cents(divida), 0);
      // Who got more than she earned has nothing open: 500 earned and 700 paid gives max(0, -200)
      // = 0.
      compare(`owed to ${seller}`, Math.max(0, -town.paper.owes(seller)), found);
    }
  },
);
