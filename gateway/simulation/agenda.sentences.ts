/*
 * Reads the order of each visit back through the gateway and compares it with what the town's
 * notes expect.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { reais } from "./paper.ts";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";

export const sessions = sentence(
  "Who changes or ends a series changes coming days only: past ones keep their price, and the share of who served",
  async (town, compare) => {
    const text = (price: number, share: number) => `${reais(price)}, of which ${reais(share)} go on`;
    for (const { id, series, price, share, isCancelled } of town.visits) {
      const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
      const { situacao, valorTotal, servicos } = pedido;
      // A cancelled visit is compared by that word alone, whatever its amounts. For the others
      // price and share stand in one text, so a difference in either shows.
      compare(
        `session of ${series.customer}`,
        isCancelled ? "cancelled" : text(price, share),
        situacao === "CANCELADO" ? "cancelled" : text(cents(valorTotal), cents(servicos![0]!.repasseValor)),
      );
    }
  },
);
