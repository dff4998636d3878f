import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText, today } from "@/core/money/days";

/** From when on a changed line of a contract holds, and for how long; nothing while its first cycle is still being made. */
export function heldFrom({ tipo, situacao, contract = {} }: PedidoJson): string {
  const { renewalNumber, recurrenceCreatedId, recurrenceType, previousDueDate, startDate } = contract;
  if (tipo !== "TIPO_CONTRACT" || situacao !== "PENDENTE" || !(renewalNumber || recurrenceCreatedId)) return "";
  const start = previousDueDate ?? startDate;
  const isComing = recurrenceType === "DAILY" && start && dayOf(start) > today();
  return `O que mudar aqui vale de ${isComing ? dayText(dayOf(start)) : "hoje"} em diante, também nos próximos ciclos.`;
}
