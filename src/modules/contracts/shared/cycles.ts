/** The cycles of a contract: each is a sales document of its own, with the days that it covers and what they cost. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../core/money/days.ts";
import { addDays, addMonths, daysBetween, type Day } from "../../../core/money/dueDates.ts";
import { toCents, type Cents } from "../../../core/money/money.ts";
import { nextCycleDay } from "../../orders/shared/recurrence.ts";

export const CONTRACT = "TIPO_CONTRACT";
export const POST_PAID = "CONTRACT_TYPE_POST_PAID";

export interface Period {
  /** Its first day. */
  start: Day;
  /** The day after its last one, on which the next cycle begins. */
  end: Day;
  /** Days of a full period that begins on the same day. */
  days: number;
}

/** The days that a cycle covers, or nothing where the contract does not come back. */
export function periodOf({ contract, createdAt }: Pick<PedidoJson, "contract" | "createdAt">): Period | undefined {
  const first = contract?.previousDueDate ?? contract?.startDate ?? createdAt;
  if (!first || !contract?.recurrenceDueDate) return undefined;
  const start = dayOf(first);
  return { start, end: dayOf(contract.recurrenceDueDate), days: daysBetween(start, nextCycleDay(contract, start)) };
}

/** What so many days cost of an amount for a full period; it is negative for days that go. Half a cent goes up on both sides. */
export const costOf = (full: Cents, days: number, { days: all }: Pick<Period, "days">): Cents =>
  Math.sign(full * days) * Math.round(Math.abs(full * days) / Math.max(1, all)) || 0;

/** What the days are worth that a moved due date has added to the period, or taken from it. */
export const shiftCost = (full: Cents, { start, end, days }: Period, more = 0): Cents =>
  costOf(full, daysBetween(start, end) + more - days, { days });

/** The same of a cycle as it stands, from the value of its items: discounts are given apart from it. */
export const movedCents = ({ contract, createdAt, valorSubtotal, servicos }: PedidoJson): Cents => {
  const period = periodOf({ contract, createdAt });
  if (contract?.movedValue !== undefined) return toCents(contract.movedValue);
  return period ? shiftCost(toCents(valorSubtotal) - onceCents({ servicos }), period) : 0;
};

/** Paid before the period or after it. */
export const dueDayOf = ({ type }: ContractJson, start: Day, end: Day): Day => (type === POST_PAID ? end : start);

/** Without those that are charged once, such as an installation. */
export const lastingServices = ({ servicos = [] }: Pick<PedidoJson, "servicos">) =>
  servicos.filter(({ thisCycleOnly }) => !thisCycleOnly);
export const onceServices = ({ servicos = [] }: Pick<PedidoJson, "servicos">) =>
  servicos.filter(({ thisCycleOnly }) => thisCycleOnly);
/** What they cost. */
export const onceCents = (order: Pick<PedidoJson, "servicos">): Cents =>
  onceServices(order).reduce((cents, { total }) => cents + toCents(total), 0);

export const fullCents = ({ contract }: PedidoJson): Cents => toCents(contract?.fullPeriodTotal);

/** Other services than were paid: they can be taken back until the paid cycle has ended. */
export const openChange = (order: PedidoJson): ContractJson["servicesChange"] => {
  const { servicesChange, recurrenceCreatedId } = order.contract ?? {};
  return !recurrenceCreatedId || (periodOf(order)?.end ?? "") > today() ? servicesChange : undefined;
};

/** Neither renewed nor charged. */
export const isHalted = ({ status }: ContractJson): boolean =>
  status === "CONTRACT_STATUS_SUSPENDED" || status === "CONTRACT_STATUS_CANCELED";

/** What customers see of a cycle, and what they may do with it. */
export interface CycleView {
  situacao: PedidoJson["situacao"];
  status: ContractJson["status"];
  /** The last day that it covers. */
  validade: Day | "";
  /** When it is to be paid. */
  prazoPagamento: Day | "";
  /** The cycle after it, where there is one. */
  renovacaoId: string;
  podeRenovar: boolean;
}

export function cycleView(order: PedidoJson): CycleView {
  const { contract = {}, situacao } = order;
  const period = periodOf(order);
  return {
    situacao,
    status: contract.status ?? "CONTRACT_STATUS_ACTIVE",
    validade: period ? addDays(period.end, -1) : "",
    prazoPagamento: contract.dueDate ? dayOf(contract.dueDate) : "",
    renovacaoId: contract.recurrenceCreatedId ?? "",
    podeRenovar: Boolean(period) && !isHalted(contract) && !contract.recurrenceCreatedId && !contract.takenBack,
  };
}

const MOST_YEARS = 100;

/** What has gone by before a contract came into the system was billed elsewhere: its first cycle is the one that runs. */
export function firstCycle({ contract = {}, createdAt }: Pick<PedidoJson, "contract" | "createdAt">): ContractJson {
  const { startDate = createdAt ?? startOf(today()), recurrenceDueDate, previousDueDate: _, ...terms } = contract;
  const begun = dayOf(startDate);
  const wanted = recurrenceDueDate && dayOf(recurrenceDueDate);
  const endOf = (start: Day) => nextCycleDay({ ...terms, startDate }, start);
  // A period that was typed holds; else the current one, or the first one that is still to come.
  const isOver = (end: Day) => (wanted ? end < wanted : end <= today());
  let [start, end] = [begun, endOf(begun)];
  if (begun > addMonths(today(), -12 * MOST_YEARS)) while (isOver(end)) [start, end] = [end, endOf(end)];
  const until = wanted || end;
  return {
    ...terms,
    startDate,
    recurrenceDueDate: startOf(until),
    ...(start > begun && { previousDueDate: startOf(start) }),
    dueDate: terms.dueDate ?? startOf(dueDayOf(terms, start, until)),
  };
}
