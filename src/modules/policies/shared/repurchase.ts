/** When a customer may want something again: words beside an order's line, and the rows of the reminders' list. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formatDatetime } from "../../../core/format/dates.ts";
import { countText } from "../../../core/format/numbers.ts";

const day = (value: Date | string) => formatDatetime(value, "DD/MM/YYYY");

/** Reminders that only the staff heard of go to the customers too for so long, once the company writes to them. */
export const CAUGHT_UP_DAYS = 30;

/** "(recompra em 30 dias, 05/04/2026)" */
export function textoRecompra(
  line: Pick<PedidoProdutoJson | PedidoServicoJson, "recompraDias" | "recompraEm">,
  order: PedidoJson,
  now = new Date(),
): string {
  const days = Number(line.recompraDias ?? 0);
  if (days <= 0) return "";
  const { id, cpfCnpj, nome = "" } = order.pessoa ?? {};
  if (!id && !cpfCnpj && !nome.trim())
    return `(recompra em ${countText(days, "dia", "dias")}, sem cliente não há lembrete)`;
  if (line.recompraEm) return `(recompra em ${countText(days, "dia", "dias")}, ${day(line.recompraEm)})`;
  if (order.situacao === "FECHADO" || order.situacao === "CANCELADO")
    return `(recompra em ${countText(days, "dia", "dias")})`;
  return `(recompra em ${countText(days, "dia", "dias")}, ${day(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days))})`;
}
