/** Which days the next file of controlled medicines holds. */
import type { SngpcEnvioJson } from "#schema/sngpc/sngpc_pb.js";
import { dayOf } from "@/core/money/days";
import { addDays, type Day } from "@/core/money/dueDates";

const arrived = new Set(["TRANSMITIDO", "VALIDADO"]);

export const lastSending = (sendings: readonly SngpcEnvioJson[]): SngpcEnvioJson | undefined =>
  sendings
    .filter(({ tipo, status = "" }) => tipo === "MOVIMENTOS" && arrived.has(status))
    .toSorted((a, b) => a.dataFim!.localeCompare(b.dataFim!))
    .at(-1);

/** Whole days. One that was sent before it was over is looked at once more: what it has sold since is in no file yet. */
export function nextPeriod(last: SngpcEnvioJson | undefined, interval: number, today: Day): { start: Day; end: Day } {
  const { dataFim, transmitidoEm } = last ?? {};
  const wasOver = !transmitidoEm || dayOf(transmitidoEm) > (dataFim ?? "");
  const yesterday = addDays(today, -1);
  const start = dataFim ? addDays(dataFim, wasOver ? 1 : 0) : addDays(today, -interval);
  return { start: start > today ? today : start, end: start > yesterday ? today : yesterday };
}
