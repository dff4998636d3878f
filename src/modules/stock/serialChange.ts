/** A unit gets another number, as after a repair: what it was before stays with it. */
import type { ComponentJson, SerialJson } from "#schema/serial/serial_pb.js";
import { formatDatetime } from "@/core/format/dates";

interface Change {
  serialNumber: string;
  reason: string;
  /** The components as the editor shows them. */
  components?: ComponentJson[];
}

/** What the record holds after the change; nothing while the new number or the reason is missing. */
export function withNewSerial(
  unit: SerialJson,
  change: Change,
  today = new Date(),
): Pick<SerialJson, "serialNumber" | "components" | "notes"> | undefined {
  const serialNumber = change.serialNumber.replace(/\s/g, "");
  const reason = change.reason.trim();
  if (!serialNumber || !reason) return undefined;
  const before = unit.serialNumber ?? "";
  const line = `${formatDatetime(today, "DD/MM/YYYY")}: série alterada de ${before} para ${serialNumber}. Motivo: ${reason}`;
  return {
    serialNumber,
    components: [
      ...(change.components ?? unit.components ?? []),
      { description: "Série anterior", serialNumber: before },
    ],
    notes: unit.notes ? `${unit.notes}\n${line}` : line,
  };
}
