import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { sentence } from "./story.ts";

export const cardYears = sentence("One paid year of a membership card is one year", async (town, compare) => {
  for (const { id, holder, validUntil } of town.cards) {
    if (!validUntil) continue;
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
    compare(`card of ${holder}, valid until`, validUntil, pedido.contract?.recurrenceDueDate?.slice(0, 10) ?? "");
  }
});
