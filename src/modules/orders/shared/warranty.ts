/** How long a sale is under warranty. One file for client and gateway. */
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson, WarrantyJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText, startOf } from "../../../core/money/days.ts";
import { addDays, type Day, daysBetween } from "../../../core/money/dueDates.ts";
import { type Cents, fromCents, toCents } from "../../../core/money/money.ts";
import { documentType } from "./documentTypes.ts";

type WarrantyStatus =
  | { status: "active"; end: Day; daysLeft: number }
  | { status: "expired"; end: Day; daysOver: number }
  | { status: "none" };

interface Terms {
  /** An end that was fixed. */
  dataFimGarantia?: string;
  /**
   * Without a fixed end, the warranty runs `diasGarantia` days from the closing, the last day included; from the day on which the
   * customer got the goods, if he had paid before.
   */
  dataHoraFechamento?: string;
  dataHoraEntrega?: string;
  diasGarantia?: number;
}

const beginOf = ({ dataHoraFechamento = "", dataHoraEntrega }: Terms): Day => {
  const [closed, handedOver] = [dayOf(dataHoraFechamento), dataHoraEntrega ? dayOf(dataHoraEntrega) : ""];
  return handedOver > closed ? handedOver : closed;
};

function warrantyStatus(terms: Terms, now = new Date()): WarrantyStatus {
  const { dataFimGarantia, dataHoraFechamento, diasGarantia = 0 } = terms;
  const end = dataFimGarantia
    ? dayOf(dataFimGarantia)
    : dataHoraFechamento && diasGarantia > 0
      ? addDays(beginOf(terms), diasGarantia)
      : "";
  if (!end) return { status: "none" };
  const days = daysBetween(dayOf(now), end);
  return days >= 0 ? { status: "active", end, daysLeft: days } : { status: "expired", end, daysOver: -days };
}

interface WarrantySummary {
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
  return warranty.status === "expired"
    ? `Expirada há ${count(warranty.daysOver)}`
    : `${count(days)} a partir do fechamento`;
}

type Item = Pick<PedidoProdutoJson | PedidoServicoJson, "diasGarantia"> & { dataFimGarantia?: string };

/** The warranty that covers an item: the document's own hides that of its items. */
export function warrantySummary(
  order: PedidoJson | null | undefined,
  item: Item | null | undefined,
  now = new Date(),
): WarrantySummary {
  if (!order || !item) return { show: false };
  const ofOrder = Number(order.diasGarantia ?? 0);
  const ofItem = Number(item.diasGarantia ?? 0);
  const isOrders = ofOrder > 0;
  if (!isOrders && ofItem <= 0 && !item.dataFimGarantia) return { show: false };
  const { dataHoraFechamento, dataHoraEntrega } = order;
  const days = isOrders ? ofOrder : ofItem;
  const warranty = warrantyStatus(
    {
      dataFimGarantia: isOrders ? order.dataFimGarantia : item.dataFimGarantia,
      dataHoraFechamento,
      dataHoraEntrega,
      diasGarantia: days,
    },
    now,
  );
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

/** The items that the customer has kept. A quote has sold none, also once it has become a sale. */
export function keptItems({ tipo, produtos = [], servicos = [], valorDevolvido }: PedidoJson) {
  if (documentType(tipo).isOffer) return [];
  const items = [
    ...produtos.map((line) => ({ line, total: line.valorTotal })),
    ...servicos.map((line) => ({ line, total: line.total })),
  ];
  return items.filter(({ line, total }) => {
    const returned = toCents(valorDevolvido?.[line.id ?? ""]);
    return !returned || returned < toCents(total) - toCents(line.descontoRateado);
  });
}

/** The last day on which an item is under warranty; nothing where that is not fixed yet. */
export function warrantyEnd(order: PedidoJson, line: Item): Day | "" {
  const { dataHoraFechamento, dataHoraEntrega } = order;
  const { dataFimGarantia, diasGarantia }: Item = Number(order.diasGarantia ?? 0) > 0 ? order : line;
  const warranty = warrantyStatus({ dataFimGarantia, diasGarantia, dataHoraFechamento, dataHoraEntrega });
  return warranty.status === "none" ? "" : warranty.end;
}

/** The last day of each item that has a warranty with an end, and the price of what the customer has kept. */
export function coveredItems(order: PedidoJson): { end: Day; cents: Cents }[] {
  return keptItems(order).flatMap(({ line, total }) => {
    const end = warrantyEnd(order, line);
    return end ? [{ end, cents: toCents(total) - toCents(order.valorDevolvido?.[line.id ?? ""]) }] : [];
  });
}

/** What a closed document keeps of its warranties, so that they are found among many others. */
export function warrantyOf(order: PedidoJson): WarrantyJson | undefined {
  const items = order.situacao === "FECHADO" ? coveredItems(order) : [];
  if (!items.length) return undefined;
  const last = items
    .map(({ end }) => end)
    .toSorted()
    .at(-1)!;
  return {
    activeUntil: startOf(last),
    itemsCount: items.length,
    value: fromCents(items.reduce((sum, { cents }) => sum + cents, 0)),
  };
}

/** Of the items' warranties the one that ends last, for a line of a list. */
export function orderWarranty(order: PedidoJson, now = new Date()): WarrantySummary {
  const ends = keptItems(order)
    .map(({ line }) => warrantySummary(order, line, now))
    .filter(({ show, status }) => show && status !== "none");
  const day = ({ dataFim = "" }: WarrantySummary) => dataFim.split("/").reverse().join("");
  return ends.toSorted((a, b) => day(b).localeCompare(day(a)))[0] ?? { show: false };
}
