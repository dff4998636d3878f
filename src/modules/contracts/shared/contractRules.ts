/** How contracts are told to people: when they come back, and whether a cycle is paid. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { BadgeKind } from "@/core/format/html";
import { dayOf, startOf, today } from "@/core/money/days";
import { addDays, addMonths, daysBetween } from "@/core/money/dueDates";
import { isEffective } from "@/modules/orders/shared/totals";
import { rhythmText } from "@/modules/orders/shared/recurrence";
import { isFreeCycle } from "./cycles";

export const tipoRecorrenciaOpcoes = [
  { value: "DAILY", text: "Diário" },
  { value: "WEEKLY", text: "Semanal" },
  { value: "MONTHLY", text: "Mensal" },
  { value: "YEARLY", text: "Anual" },
];
export const tipoContratoOpcoes = [
  { value: "CONTRACT_TYPE_PRE_PAID", text: "Pré-pago" },
  { value: "CONTRACT_TYPE_POST_PAID", text: "Pós-pago" },
];

/** The day on which something comes back, at its local midnight. A month that lacks the day ends with its last one. */
export function nextRecurrenceDate(from?: unknown, type = "YEARLY", count = 1): string {
  // Only a valid Date is used as the start. Anything else, a date string included, makes the count
  // begin today.
  const start = dayOf(from instanceof Date && !Number.isNaN(from.getTime()) ? from : new Date());
  // Zero and negative counts become 1, so the result lies after the start.
  const steps = count > 0 ? count : 1;
  // Weeks are counted as days (2 weeks are 14 days) and years as months (2 years are 24). A type
  // that is not daily, weekly or yearly is treated as monthly.
  const next =
    type === "DAILY"
      ? addDays(start, steps)
      : type === "WEEKLY"
        ? addDays(start, 7 * steps)
        : addMonths(start, type === "YEARLY" ? 12 * steps : steps);
  // Built from its parts to get local midnight. Parsing "2024-05-10" directly would mean midnight
  // in UTC, which in Brazil is still 9 May.
  const [year = 0, month = 1, day = 1] = next.split("-").map(Number);
  return new Date(year, month - 1, day).toISOString();
}

export const dayCount = (days: number): string => (days === 1 ? "1 dia" : `${days} dias`);

/** "Mensal", or "A cada 3 meses". */
export function recurrenceLabel(type: unknown, increment = 1): string {
  // Numeric types count from 1 in the order of the options, so 3 gives "Mensal"; a number outside
  // the list gives an empty text.
  if (typeof type === "number") return tipoRecorrenciaOpcoes[type - 1]?.text ?? "";
  const name = String(type ?? "").replace("RECURRENCE_TYPE_", "");
  const known = tipoRecorrenciaOpcoes.find(({ value }) => value === name);
  const several = rhythmText({ recurrenceType: name as "MONTHLY", recurrenceIncrement: increment });
  // Only the first letter of the rhythm text is replaced, by a capital A. An unknown type gives an
  // empty text whatever the increment.
  return known && increment > 1 ? `A${several.slice(1)}` : (known?.text ?? "");
}

/**
 * Works on the text of the day: "2024-05-09" becomes "09/05".
 */
const shortDay = (day: string) => `${day.slice(8, 10)}/${day.slice(5, 7)}`;

/** Whether nothing is owed of the cycle any more, also of what was put on credit, such as by boleto. */
export const isPaid = ({ situacao, contract }: PedidoJson): boolean => situacao === "FECHADO" && !contract?.aReceberAte;

/** The day on which the cycle was paid in full. */
export function paidOn({ pagamentos = [], dataHoraFechamento, situacao, contract }: PedidoJson): string | undefined {
  // A recorded receipt date wins over the payments and is returned even if the order is not
  // closed.
  if (contract?.recebidoEm) return contract.recebidoEm;
  // Timestamps are compared as text, which follows time as long as they share one ISO format. A
  // payment without a date becomes an empty string and sorts first, so it is picked only when no
  // other has a date.
  const last = pagamentos
    .filter(isEffective)
    .map(
      ({ dataHoraRegistro, createdAt }: { dataHoraRegistro?: string; createdAt?: string }) =>
        dataHoraRegistro ?? createdAt ?? "",
    )
    .sort()
    .at(-1);
  // Falls back to the closing time when no payment carries a date. A cycle that is still open has
  // no such day.
  return situacao === "FECHADO" ? last || dataHoraFechamento : undefined;
}

interface PaymentBadge {
  label: string;
  detail: string;
  type: BadgeKind;
  icon: string;
  daysDiff: number;
  dueDate: string;
}

export function contractPaymentBadge(cycle: PedidoJson): PaymentBadge | undefined {
  // The date by which credit is to be received takes precedence over the due date of the cycle.
  const due = cycle.contract?.aReceberAte ?? cycle.contract?.dueDate;
  if (!due || cycle.situacao === "CANCELADO") return undefined;
  const day = dayOf(due);
  // Positive while the due day lies ahead, 0 on the day itself and negative once it has passed.
  const daysDiff = daysBetween(today(), day);
  const rest = { daysDiff, dueDate: startOf(day) };
  // The order of the checks matters: a courtesy or free cycle must be caught before the due date
  // is judged, or it would be shown as late.
  if (cycle.contract?.courtesy)
    return { label: "Cortesia", detail: "Não é cobrado", type: "default", icon: "fa-gift", ...rest };
  if (isFreeCycle(cycle))
    return { label: "Nada a pagar", detail: shortDay(day), type: "success", icon: "fa-circle-check", ...rest };
  if (isPaid(cycle)) {
    const paid = paidOn(cycle);
    // Compared only once the due day has passed; until then a paid cycle just says "Pago". With a
    // due day of 10 May, payment on 8 May gives 2, "Pago 2 dias antes", and on 12 May gives -2,
    // "Pago 2 dias depois".
    const early = paid && daysDiff < 0 ? daysBetween(dayOf(paid), day) : undefined;
    const label =
      early === undefined
        ? "Pago"
        : early === 0
          ? "Pago no prazo"
          : `Pago ${dayCount(Math.abs(early))} ${early > 0 ? "antes" : "depois"}`;
    return { label, detail: shortDay(day), type: "success", icon: "fa-circle-check", ...rest };
  }
  if (daysDiff === 0) return { label: "Pagar hoje", detail: shortDay(day), type: "warning", icon: "fa-clock", ...rest };
  if (daysDiff > 0)
    return {
      label: `Pagar até ${shortDay(day)}`,
      detail: dayCount(daysDiff),
      type: "info",
      icon: "fa-calendar-day",
      ...rest,
    };
  // Only past due days get here, so daysDiff is negative and is turned around for the text: -3
  // reads "há 3 dias".
  return {
    label: `Pagamento atrasado há ${dayCount(-daysDiff)}`,
    detail: shortDay(day),
    type: "danger",
    icon: "fa-exclamation-circle",
    ...rest,
  };
}

/**
 * The active status has no entry on purpose of the lookup in contractBadge, which goes on to the
 * payment badge when it finds nothing here.
 */
export const contractStates: Partial<Record<NonNullable<ContractJson["status"]>, { text: string; kind: BadgeKind }>> = {
  CONTRACT_STATUS_SUSPENDED: { text: "Suspenso", kind: "warning" },
  CONTRACT_STATUS_CANCELED: { text: "Cancelado", kind: "danger" },
  CONTRACT_STATUS_INACTIVE: { text: "Inativo", kind: "default" },
};
