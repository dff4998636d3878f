/** Cells of serial number lists. Numbers come from suppliers and scanners, so their texts are escaped. */
import type { SerialJson } from "#schema/serial/serial_pb.js";
import { type BadgeKind, escapeHtml, recordLinkHtml, statusBadgeHtml } from "@/core/format/html";
import "./choice.css";

/**
 * Keys are the status codes as records carry them. A code without a row is shown as it came, in
 * the default kind.
 */
const statuses: Record<string, [label: string, kind: BadgeKind, icon: string]> = {
  SERIAL_STATUS_AVAILABLE: ["Disponível", "success", "fa-check-circle"],
  SERIAL_STATUS_SOLD: ["Baixado", "default", "fa-box"],
  SERIAL_STATUS_BLOCKED: ["Bloqueado", "danger", "fa-ban"],
  SERIAL_STATUS_LOANED: ["Em Comodato", "warning", "fa-handshake"],
  SERIAL_STATUS_LOST: ["Perdido", "danger", "fa-triangle-exclamation"],
  SERIAL_STATUS_DAMAGED: ["Danificado", "warning", "fa-screwdriver-wrench"],
};

/**
 * Styles the status and the serial number. For other columns, or without a row, undefined comes
 * back.
 */
export function styleSerialCell(column: string, row?: SerialJson): string | undefined {
  if (!row) return undefined;
  if (column === "status") {
    // A unit without a status counts as available and reads "Disponível".
    const { status = "SERIAL_STATUS_AVAILABLE" } = row;
    const [label, kind, icon] = statuses[status] ?? [status, "default", false];
    return statusBadgeHtml(label, kind, icon);
  }
  if (column !== "serialNumber") return undefined;
  // Components without a number of their own are left out, as there would be nothing to show for
  // them.
  const parts = (row.components ?? []).filter(({ serialNumber }) => serialNumber);
  // With a description "Motor" and number "A1" the line reads "Motor: A1"; without a description
  // it is just "A1". Escaping covers the joined text, so both parts are included.
  const lines = parts.map(
    ({ description, serialNumber }) =>
      `<small>${escapeHtml(description ? `${description}: ${serialNumber}` : serialNumber)}</small>`,
  );
  // The components' lines follow the unit's own link inside one span, so they share its cell.
  return `<span class="batch-link serial-lines">${recordLinkHtml(row.serialNumber, row.id, "open-serial")}${lines.join("")}</span>`;
}
