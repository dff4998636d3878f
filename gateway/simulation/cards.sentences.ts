/*
 * Compares the membership cards that the simulation keeps with their orders in the system. Last
 * day and price are checked apart, because a card has a last day only once it was paid, while its
 * price counts from the beginning until it is cancelled.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";

export const cardYears = sentence("One paid year of a membership card is one year", async (town, compare) => {
  for (const { id, holder, validUntil } of town.cards) {
    if (!validUntil) continue;
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
    compare(`card of ${holder}, valid until`, validUntil, pedido.contract?.recurrenceDueDate?.slice(0, 10) ?? "");
  }
});

export const cardPrices = sentence("A discount on a membership card is for one year", async (town, compare) => {
  for (const { id, holder, price, isCancelled } of town.cards) {
    if (isCancelled) continue;
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "GET", `/pedidos/${id}`);
    compare(`card of ${holder}`, price, cents(pedido.valorTotal));
  }
});
