/** Tables and consumption cards: one set of rules for panels, the counter and the gateway. */
import type { ConsumptionControlJson, ConsumptionSectorJson } from "#schema/config/sales_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, toCents } from "../../../core/money/money.ts";
import { openCents } from "../../orders/shared/totals.ts";

export const ConsumptionType = { TABLE: "table", CARD: "consumption_card" } as const;
export const ConsumptionStatus = {
  FREE: "FREE",
  OCCUPIED: "OCCUPIED",
  RESERVED: "RESERVED",
  BLOCKED: "BLOCKED",
  CLOSING: "CLOSING",
} as const;
export type ConsumptionStatus = keyof typeof ConsumptionStatus;

export const MAIN_SECTOR = { code: "PRINCIPAL", name: "Principal" };
const USUAL_COUNT = 20;

export const unitLabel = (type = ""): string => (type === ConsumptionType.CARD ? "Cartão" : "Mesa");
export const unitName = (type: string | undefined, number: number): string => `${unitLabel(type)} ${number}`;

const words: Record<string, ConsumptionStatus> = {
  "2": "OCCUPIED",
  OCCUPIED: "OCCUPIED",
  OCUPADA: "OCCUPIED",
  "3": "RESERVED",
  RESERVED: "RESERVED",
  RESERVADA: "RESERVED",
  "4": "BLOCKED",
  BLOCKED: "BLOCKED",
  BLOQUEADA: "BLOCKED",
  "5": "CLOSING",
  CLOSING: "CLOSING",
  FECHAMENTO: "CLOSING",
};

/** Names of several generations and numbers; everything else reads as free. */
export const readStatus = (status: unknown): ConsumptionStatus =>
  words[
    String(status ?? "")
      .toUpperCase()
      .replace("CONSUMPTION_STATUS_", "")
  ] ?? "FREE";

export interface Sector {
  code: string;
  name: string;
  start: number;
  end: number;
}

const toSector = ({ code, name, startNumber = 0, endNumber = 0 }: ConsumptionSectorJson): Sector => ({
  code: (code || name || MAIN_SECTOR.code).trim().toUpperCase(),
  name: name || code || MAIN_SECTOR.name,
  start: Number(startNumber) || 1,
  end: Math.max(Number(endNumber) || 0, Number(startNumber) || 1),
});

export function sectorsOf(consumo: ConsumptionControlJson | undefined): Sector[] {
  const active = (consumo?.sectors ?? []).filter(({ active }) => active).map(toSector);
  return active.length ? active : [{ ...MAIN_SECTOR, start: 1, end: USUAL_COUNT }];
}

/** Why nobody can sit at this number; nothing: it exists. */
export function missingUnit(number: number, consumo: ConsumptionControlJson | undefined): string {
  const sectors = sectorsOf(consumo);
  if (sectors.some(({ start, end }) => number >= start && number <= end)) return "";
  const known = sectors.map(({ name, start, end }) => `${name}, de ${start} a ${end}`).join("; ");
  return `${unitName(consumo?.type, number)} não existe. Números: ${known}.`;
}

/** A number belongs to the sector whose range holds it. */
export const sectorOf = (number: number, consumo: ConsumptionControlJson | undefined): Pick<Sector, "code" | "name"> =>
  sectorsOf(consumo).find(({ start, end }) => number >= start && number <= end) ?? MAIN_SECTOR;

/**
 * Where a unit stands: in the sector that is named, as long as that has its number, else in the one that holds it now.
 * A company may change its sectors while guests sit there.
 */
export function placeOf(
  number: number,
  named: string | undefined,
  consumo: ConsumptionControlJson | undefined,
): Pick<Sector, "code" | "name"> {
  const code = (named ?? "").trim().toUpperCase() || MAIN_SECTOR.code;
  const wanted = sectorsOf(consumo).find((entry) => entry.code === code);
  return wanted && number >= wanted.start && number <= wanted.end ? wanted : sectorOf(number, consumo);
}

/** Minutes since the opening as "1h 5m" or "12min"; a text that tells a time already stays. */
export function timeOpen(value: unknown, now = Date.now()): string {
  if (!value) return "--";
  if (typeof value === "string" && /min|h/.test(value)) return value;
  const seconds = (value as { seconds?: number }).seconds;
  const since = seconds === undefined ? Date.parse(String(value)) : Number(seconds) * 1000;
  if (Number.isNaN(since)) return typeof value === "string" ? value : "--";
  const minutes = Math.max(0, Math.floor((now - since) / 60_000));
  return minutes >= 60 ? `${Math.floor(minutes / 60)}h ${minutes % 60}m` : `${minutes}min`;
}

// --- Cells of the panel

export interface UnitCell {
  number: number;
  sector: string;
  sector_name: string;
  display_name: string;
  status: ConsumptionStatus;
  order_id: string | null;
  order_number: number | null;
  order_total: number;
  items_count: number;
  guests_count: number;
  openedAt: unknown;
  elapsedTime: unknown;
  customer_name: string | null;
  seller_name: string | null;
  closing_requested: boolean;
  reservation_id: string;
  reserved_by: string;
  reserved_from: string;
  reserved_until: string;
  notes: string;
}

// Orders and status items come in two ways of writing.
interface Loose {
  [member: string]: unknown;
  pessoa?: { nome?: string };
  vendedor?: { nome?: string };
  produtos?: readonly unknown[];
}
const first = (...values: unknown[]) =>
  values.find((value) => value !== undefined && value !== null && value !== "") ?? null;

function filled(cell: UnitCell, entry: Loose, control: Loose): UnitCell {
  const order_id = first(entry.id, entry.order_id) as string | null;
  const status = readStatus(first(control.status, entry.status, entry.situacao, entry.status_venda));
  return {
    ...cell,
    display_name: String(first(control.displayName, control.display_name, entry.displayName, cell.display_name)),
    status: status === "FREE" && order_id ? "OCCUPIED" : status,
    order_id,
    order_number: first(entry.numero, entry.order_number) as number | null,
    order_total: Number(first(entry.valorTotal, entry.orderTotal, entry.order_total, 0)),
    items_count: Number(first(entry.produtos?.length, entry.itemsCount, entry.items_count, 0)),
    guests_count: Number(first(control.guestsCount, control.guests_count, entry.guestsCount, entry.guests_count, 0)),
    openedAt: first(
      control.openedAt,
      control.opened_at,
      entry.openedAt,
      entry.createdAt,
      entry.opened_at,
      entry.created_at,
      entry.data_hora_registro,
      entry.dataHoraRegistro,
    ),
    elapsedTime: first(
      control.elapsedTime,
      control.elapsed_time,
      entry.elapsed_time,
      entry.elapsedTime,
      entry.tempo_decorrido,
      entry.tempoDecorrido,
    ),
    customer_name: first(entry.pessoa?.nome, entry.customerName, entry.customer_name, entry.pessoa_nome) as
      string | null,
    seller_name: first(entry.vendedor?.nome, entry.sellerName, entry.seller_name) as string | null,
    closing_requested: Boolean(
      first(control.closingRequested, control.closing_requested, entry.closingRequested, entry.closing_requested),
    ),
    reservation_id: String(entry.reservationId ?? ""),
    reserved_by: String(entry.reservedBy ?? ""),
    reserved_from: String(entry.reservedFrom ?? ""),
    reserved_until: String(entry.reservedUntil ?? ""),
    notes: String(entry.notes ?? ""),
  };
}

/** The sector's own numbers, with what the server tells of them, and open orders whose number is no longer there. */
export function cellsOf(sector: Sector, type: string | undefined, entries: readonly object[]): UnitCell[] {
  const free = (number: number): UnitCell => ({
    number,
    sector: sector.code,
    sector_name: sector.name,
    display_name: unitName(type, number),
    status: "FREE",
    order_id: null,
    order_number: null,
    order_total: 0,
    items_count: 0,
    guests_count: 0,
    openedAt: null,
    elapsedTime: null,
    customer_name: null,
    seller_name: null,
    closing_requested: false,
    reservation_id: "",
    reserved_by: "",
    reserved_from: "",
    reserved_until: "",
    notes: "",
  });
  const cells = Array.from({ length: sector.end - sector.start + 1 }, (_, index) => free(sector.start + index));
  for (const entry of entries as readonly Loose[]) {
    const control = (entry.consumptionControl ?? entry.consumption_control ?? {}) as Loose;
    const number = Number.parseInt(String(first(control.number, entry.number)), 10);
    const place = String(first(control.sector, entry.sector, MAIN_SECTOR.code)).toUpperCase();
    const at = cells.findIndex(
      (cell) => cell.number === number && (place === MAIN_SECTOR.code || place === cell.sector),
    );
    if (at >= 0) cells[at] = filled(cells[at]!, entry, control);
    else if (number && place === sector.code && first(entry.id, entry.order_id))
      cells.push(filled(free(number), entry, control));
  }
  return cells;
}

/** What the guests still share: whoever has paid his part, and left, is out of it. A closed bill shows its whole. */
export const toShare = (order: PedidoJson): number => fromCents(openCents(order) || toCents(order.valorTotal));

/** An amount in whole cents among so many; the first ones take the odd cents. */
export const perPerson = (total: number, people: number): number =>
  Math.ceil(Math.round(total * 100) / Math.max(1, people)) / 100;
