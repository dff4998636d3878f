/*
 * Tells how long a document has been open as a short label, stopping the clock once it is no
 * longer pending.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** "2d 5h", "40min" */
export function span(milliseconds: number): string {
  const [days, hours, minutes] = [milliseconds / DAY, (milliseconds % DAY) / HOUR, (milliseconds % HOUR) / MINUTE].map(
    Math.floor,
  );
  // Hours are dropped from seven days on: 7 days and 5 hours give "7d".
  if (days > 0) return hours && days < 7 ? `${days}d ${hours}h` : `${days}d`;
  return hours > 0 ? `${hours}h ${minutes}min` : `${minutes}min`;
}

/** How long a document has been open, or was until it was closed or cancelled. */
export function tempoEmAberto(
  order: PedidoJson | null | undefined,
  now = Date.now(),
): { label: string; emAberto: boolean } {
  const start = Date.parse(order?.createdAt || order?.dataHoraRegistro || "");
  const emAberto = order?.situacao === "PENDENTE";
  const end = emAberto ? now : Date.parse(order?.dataHoraFechamento || order?.dataHoraCancelamento || "");
  // A missing or unreadable date gives an empty label; an end before the start gives "0min".
  return { label: Number.isNaN(start) || Number.isNaN(end) ? "" : span(Math.max(0, end - start)), emAberto };
}
