/** On which days a billing plan charges a document. */
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { isWorkday, nationalHoliday } from "../../../core/brazil/holidays.ts";
import { dayOf } from "../../../core/money/days.ts";
import { addDays, addMonths, type Day, dayInMonth, toBusinessDay } from "../../../core/money/dueDates.ts";

/** Sending ends so many days after the document's date, where the plan says nothing. */
export const DEFAULT_LIMIT = 60;

/** Whether documents of this kind are charged around their due date; others have none, and count from their creation. */
export const countsFromDue = (tipoDocumento = ""): boolean =>
  ["", "TIPO_CONTRACT", "contareceber"].includes(tipoDocumento);

const limitOf = ({ diasLimite = 0 }: BillingPlanJson) => diasLimite || DEFAULT_LIMIT;

const isMonthly = ({ agenda }: BillingPlanJson): boolean => agenda === "AGENDA_DIA_DO_MES";

/** Whether a plan charges anything at all: one that does not takes no document from others. */
export const hasCharges = (plan: BillingPlanJson): boolean =>
  Boolean((isMonthly(plan) ? plan.diasDoMes : chargeOffsets(plan))?.length);

/** Why a plan cannot be kept like this; nothing where it can. */
export function planProblem(plan: BillingPlanJson): string | undefined {
  const { diasDeEnvio = [], situacao, tipoDocumento } = plan;
  if (!isMonthly(plan) && diasDeEnvio.length) {
    const [limit, last] = [limitOf(plan), Math.max(...diasDeEnvio)];
    if (last > limit)
      return `A cobrança do dia ${last} não sai: o envio automático para depois de ${limit} dias. Tire esse dia ou aumente "Parar após".`;
    if (!countsFromDue(tipoDocumento) && diasDeEnvio.some((day) => day < 0))
      return "Estes documentos são cobrados a partir da criação: tire os dias antes dela.";
  }
  if (situacao === "SITUACAO_INATIVO" || hasCharges(plan)) return undefined;
  return isMonthly(plan)
    ? "Escolha os dias do mês em que a cobrança sai."
    : "Escolha os dias em que a cobrança sai, ou de quanto em quanto tempo.";
}

/** The charges of one document, in days from its date. */
export function chargeOffsets(plan: BillingPlanJson): number[] {
  const { diasDeEnvio = [], startDays = 0, intervalDays = 0, maxBillings = 0, tipoDocumento } = plan;
  const limit = limitOf(plan);
  if (diasDeEnvio.length) return [...new Set(diasDeEnvio)].filter((day) => day <= limit).sort((a, b) => a - b);
  const offsets: number[] = [];
  if (intervalDays < 1 && maxBillings !== 1) return offsets;
  let next = countsFromDue(tipoDocumento) ? -startDays : startDays;
  while (next <= limit && (!maxBillings || offsets.length < maxBillings)) {
    offsets.push(next);
    next += Math.max(1, intervalDays);
  }
  return offsets;
}

function shifted({ pularFimDeSemana, pularFeriados }: BillingPlanJson, day: Day): Day {
  const weekday = new Date(`${day}T00:00:00Z`).getUTCDay();
  const waits = (pularFimDeSemana && (weekday === 0 || weekday === 6)) || (pularFeriados && nationalHoliday(day));
  return waits ? toBusinessDay(day, isWorkday) : day;
}

/** Every fixed day of the months after the document's date; a month that lacks it takes its last. */
function monthDays({ diasDoMes = [] }: BillingPlanJson, from: Day, until: Day): Day[] {
  const days: Day[] = [];
  for (let month = `${from.slice(0, 7)}-01`; month <= until; month = addMonths(month, 1)) {
    for (const day of diasDoMes) days.push(dayInMonth(month, day));
  }
  return [...new Set(days)].filter((day) => day > from && day <= until).sort();
}

/** All days on which a document of this day is charged while it is not paid. */
export function chargeDays(plan: BillingPlanJson, date: Day): Day[] {
  // The form has this date for fixed days alone: elsewhere nobody would know why a customer is left out.
  if (isMonthly(plan) && plan.cobrarAPartirDe && date < dayOf(plan.cobrarAPartirDe)) return [];
  const days = isMonthly(plan)
    ? monthDays(plan, date, addDays(date, limitOf(plan)))
    : chargeOffsets(plan).map((offset) => addDays(date, offset));
  return [...new Set(days.map((day) => shifted(plan, day)))];
}
