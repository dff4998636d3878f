/** The cycles of a contract: each is a sales document of its own, with the days that it covers and what they cost. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../core/money/dueDates.ts";
import { nextCycleDay } from "../../orders/shared/recurrence.ts";

export const CONTRACT = "TIPO_CONTRACT";
export const POST_PAID = "CONTRACT_TYPE_POST_PAID";

export interface Period {
  /** The period's first day. */
  start: Day;
  /** The day after its last one, on which the next cycle begins. */
  end: Day;
}

/** The days that a cycle covers, or nothing where the contract does not come back. */
export function periodOf({ contract, createdAt }: Pick<PedidoJson, "contract" | "createdAt">): Period | undefined {
  const first = contract?.previousDueDate ?? contract?.startDate ?? createdAt;
  if (!first || !contract?.recurrenceDueDate) return undefined;
  return { start: dayOf(first), end: dayOf(contract.recurrenceDueDate) };
}

/** The usual due date: the period's first day, or the day after its end for post-paid contracts. */
export const dueDayOf = ({ type }: ContractJson, start: Day, end: Day): Day => (type === POST_PAID ? end : start);

/** Whether the due date is the usual one, and not typed by somebody. */
export const isUsualDue = (order: Pick<PedidoJson, "contract" | "createdAt">): boolean => {
  const { contract = {} } = order;
  const period = periodOf(order);
  return !contract.dueDate || !period || dayOf(contract.dueDate) === dueDayOf(contract, period.start, period.end);
};

/** Services that are charged in every cycle, without those charged once, such as an installation. */
export const lastingServices = ({ servicos = [] }: Pick<PedidoJson, "servicos">) =>
  servicos.filter(({ thisCycleOnly }) => !thisCycleOnly);

/** Goods that every cycle has, without those of one month's box alone. */
export const lastingProducts = ({ produtos = [] }: Pick<PedidoJson, "produtos">) =>
  produtos.filter(({ thisCycleOnly }) => !thisCycleOnly);

/** Other services than were paid: they can be taken back until the paid cycle has ended. */
export const openChange = (order: PedidoJson): ContractJson["servicesChange"] => {
  const { servicesChange, recurrenceCreatedId } = order.contract ?? {};
  return !recurrenceCreatedId || (periodOf(order)?.end ?? "") > today() ? servicesChange : undefined;
};

/** The services and the rhythm from which a change sets out. */
export const agreedOn = (order: PedidoJson): NonNullable<ContractJson["servicesChange"]> => {
  const [change, { recurrenceType, recurrenceIncrement } = {}] = [openChange(order), order.contract];
  return {
    services: change?.services?.length ? change.services : lastingServices(order),
    recurrenceType: change?.recurrenceType || recurrenceType || "MONTHLY",
    recurrenceIncrement: change?.recurrenceIncrement || recurrenceIncrement || 1,
  };
};

/** A cycle whose days cost nothing, or were paid by a credit: nobody has to pay anything. */
export const isFreeCycle = ({ situacao, valorTotal, contract, servicos, produtos }: PedidoJson): boolean =>
  situacao === "PENDENTE" &&
  !Number(valorTotal) &&
  Number(contract?.proporcional) < 0 &&
  Boolean(servicos?.length || produtos?.length);

/** Not renewed. */
export const isHalted = ({ status }: ContractJson): boolean =>
  status === "CONTRACT_STATUS_SUSPENDED" || status === "CONTRACT_STATUS_CANCELED";

/** What customers see of a cycle, and what they may do with it. */
interface CycleView {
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

/**
 * What has gone by before a contract came into the system was billed elsewhere: its first cycle is the one that runs. If
 * the typed due date lies after that one, it was paid in advance, and a later one is due then.
 */
export function firstCycle({ contract = {}, createdAt }: Pick<PedidoJson, "contract" | "createdAt">): ContractJson {
  const { startDate = createdAt ?? startOf(today()), recurrenceDueDate, previousDueDate: _, ...terms } = contract;
  const begun = dayOf(startDate);
  const wanted = recurrenceDueDate && dayOf(recurrenceDueDate);
  const endOf = (start: Day) => nextCycleDay({ ...terms, startDate }, start);
  // A period that was typed holds; else the current one, or the first one that is still to come.
  const isOver = (end: Day) => (wanted ? end < wanted : end <= today());
  let [start, end] = [begun, endOf(begun)];
  const goOn = () => void ([start, end] = [end, endOf(end)]);
  if (begun > addMonths(today(), -12 * MOST_YEARS)) while (isOver(end)) goOn();
  const due = terms.dueDate ? dayOf(terms.dueDate) : "";
  const isOlder = begun < dayOf(createdAt ?? startOf(today()));
  const isPaidAhead = !wanted && (isOlder || start > begun) && terms.type !== POST_PAID;
  if (isPaidAhead && due < addMonths(today(), 12 * MOST_YEARS)) while (end <= due) goOn();
  const until = wanted || end;
  return {
    ...terms,
    startDate,
    recurrenceDueDate: startOf(until),
    ...(start > begun && { previousDueDate: startOf(start) }),
    dueDate: terms.dueDate ?? startOf(dueDayOf(terms, start, until)),
  };
}

/** Whether a contract becomes free of charge with this change. A renewed one keeps what was approved. */
export const becomesCourtesy = ({ contract }: PedidoJson, before: PedidoJson | undefined): boolean =>
  Boolean(contract?.courtesy && !(before ? before.contract?.courtesy : contract.renewalNumber));
