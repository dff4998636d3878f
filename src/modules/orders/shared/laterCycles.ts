import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText, today } from "@/core/money/days";

/**
 * From when on a changed line of a contract holds, and for how long. Until something was paid or charged, its first cycle is corrected from its
 * first day on, also when a machine comes back in the middle of it.
 */
export function heldFrom(
  { tipo, situacao, valorTotalPago, billing, contract = {} }: PedidoJson,
  isService = false,
): string {
  const { renewalNumber, recurrenceCreatedId, recurrenceType, proporcional, servicesChange } = contract;
  const start = contract.previousDueDate ?? contract.startDate;
  if (tipo !== "TIPO_CONTRACT" || situacao !== "PENDENTE" || !start) return "";
  const hasTerms =
    renewalNumber ||
    recurrenceCreatedId ||
    proporcional ||
    servicesChange ||
    valorTotalPago ||
    billing?.history?.length;
  if (hasTerms) {
    const isComing = recurrenceType === "DAILY" && dayOf(start) > today();
    return `O que mudar aqui vale de ${isComing ? dayText(dayOf(start)) : "hoje"} em diante, também nos próximos ciclos.`;
  }
  if (dayOf(start) >= today()) return "";
  const since = `O que mudar aqui vale desde o início do contrato, em ${dayText(dayOf(start))}.`;
  return isService ? `${since} O que muda só a partir de hoje vai em "Alterar serviços".` : since;
}
