/** How long a sale is under warranty. One file for client and gateway. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText } from "../../../core/money/days.ts";
import { addDays, type Day, daysBetween } from "../../../core/money/dueDates.ts";

export type WarrantyStatus = { status: "active"; end: Day; daysLeft: number } | { status: "expired"; end: Day; daysOver: number } | { status: "none" };

interface Terms {
  /** An end that was fixed. */
  dataFimGarantia?: string;
  /** Else it is counted from the closing, so many days; the last day belongs to it. */
  dataHoraFechamento?: string;
  diasGarantia?: number;
}

export function warrantyStatus({ dataFimGarantia, dataHoraFechamento, diasGarantia = 0 }: Terms, now = new Date()): WarrantyStatus {
  const end = dataFimGarantia ? dayOf(dataFimGarantia) : dataHoraFechamento && diasGarantia > 0 ? addDays(dayOf(dataHoraFechamento), diasGarantia) : "";
  if (!end) return { status: "none" };
  const days = daysBetween(dayOf(now), end);
  return days >= 0 ? { status: "active", end, daysLeft: days } : { status: "expired", end, daysOver: -days };
}

export interface WarrantySummary {
  show: boolean;
  source?: "pedido" | "item";
  diasGarantia?: number;
  /** "31/12/2026"; empty while no end is fixed. */
  dataFim?: string;
  status?: WarrantyStatus["status"];
  statusLabel?: string;
}

const count = (days: number) => `${days} ${days === 1 ? "dia" : "dias"}`;

function labelOf(warranty: WarrantyStatus, days: number): string {
  if (warranty.status === "active") return `Em garantia — faltam ${count(warranty.daysLeft)}`;
  return warranty.status === "expired" ? `Expirada há ${count(warranty.daysOver)}` : `${count(days)} a partir do fechamento`;
}

type Item = Pick<PedidoProdutoJson | PedidoServicoJson, "diasGarantia"> & { dataFimGarantia?: string };

/** The warranty that covers an item: the document's own hides that of its items. */
export function warrantySummary(order: PedidoJson | null | undefined, item: Item | null | undefined, now = new Date()): WarrantySummary {
  if (!order || !item) return { show: false };
  const ofOrder = Number(order.diasGarantia ?? 0);
  const ofItem = Number(item.diasGarantia ?? 0);
  const isOrders = ofOrder > 0;
  if (!isOrders && ofItem <= 0 && !item.dataFimGarantia) return { show: false };
  const { dataHoraFechamento } = order;
  const days = isOrders ? ofOrder : ofItem;
  const warranty = warrantyStatus({ dataFimGarantia: isOrders ? order.dataFimGarantia : item.dataFimGarantia, dataHoraFechamento, diasGarantia: days }, now);
  if (isOrders && warranty.status === "none") return { show: false };
  return {
    show: true,
    source: isOrders ? "pedido" : "item",
    diasGarantia: days,
    dataFim: warranty.status === "none" ? "" : dayText(warranty.end),
    status: warranty.status,
    statusLabel: labelOf(warranty, days),
  };
}

/** Of the items' warranties the one that ends last, for a line of a list. */
export function orderWarranty(order: PedidoJson, now = new Date()): WarrantySummary {
  const items: Item[] = [...(order.produtos ?? []), ...(order.servicos ?? [])];
  const ends = items.map((item) => warrantySummary(order, item, now)).filter(({ show, status }) => show && status !== "none");
  const day = ({ dataFim = "" }: WarrantySummary) => dataFim.split("/").reverse().join("");
  return ends.toSorted((a, b) => day(b).localeCompare(day(a)))[0] ?? { show: false };
}
