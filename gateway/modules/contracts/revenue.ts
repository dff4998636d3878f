/** Monthly recurring revenue (MRR): each contract is one run over all of its cycles. */
import type { MrrMonthJson } from "#schema/pedido/contract_dashboard_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addDays, addMonths, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { addCents, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Period } from "../../../src/modules/contracts/shared/cycles.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { firstIdOf } from "./shared/cycles.ts";

/** Factors that convert a price for each period to one for each month. */
const perMonth: Record<string, number> = { DAILY: 365 / 12, WEEKLY: 52 / 12, MONTHLY: 1, YEARLY: 1 / 12 };
export const monthly = (
  total: number | undefined,
  { recurrenceType = "MONTHLY", recurrenceIncrement = 1, courtesy }: ContractJson,
) => (courtesy ? 0 : Math.round((toCents(total) * (perMonth[recurrenceType] ?? 1)) / Math.max(1, recurrenceIncrement)));

/** How long a period of a contract usually is. */
export const usualDays = ({ recurrenceType = "MONTHLY", recurrenceIncrement = 1 }: ContractJson): number =>
  (365 / 12 / (perMonth[recurrenceType] ?? 1)) * Math.max(1, recurrenceIncrement);

/** Monthly values of a cycle with their start: the services of a paid cycle may have changed within it. */
function stepsOf({ contract = {} }: PedidoJson, start: Day): Run["steps"] {
  const { servicesChange: change, fullPeriodTotal } = contract;
  const { since, newTotal, recurrenceType, recurrenceIncrement } = change ?? {};
  const rhythm = recurrenceType && { recurrenceType, recurrenceIncrement };
  return [
    { start, value: monthly(fullPeriodTotal, contract) },
    ...(since ? [{ start: dayOf(since), value: monthly(Number(newTotal), { ...contract, ...rhythm }) }] : []),
  ];
}

export interface Run {
  person: string;
  start: Day;
  /** End of the contract. */
  end?: Day;
  /** Start of a suspension, during which the contract counts nothing. */
  pausedAt?: Day;
  /** Suspensions that are over. */
  pauses?: readonly { from?: Day; until?: Day }[];
  last: PedidoJson;
  status: string;
  /** The contract was merged into another one. */
  isMerged: boolean;
  /** Monthly values, with the days from which they apply. */
  steps: { start: Day; value: Cents }[];
}

export const paidDay = ({ pagamentos = [], dataHoraFechamento }: PedidoJson): Day => {
  const last = pagamentos
    .filter(isEffective)
    .map(({ createdAt = "" }) => createdAt)
    .sort()
    .at(-1);
  return dayOf(last || dataHoraFechamento!);
};

/** The last day on which a payment is in time: the due date, or the end of the previous cycle if that is later. */
export const deadline = ({ contract = {} }: PedidoJson): Day => {
  const [due, start] = [contract.dueDate, contract.previousDueDate].map((moment) => (moment ? dayOf(moment) : ""));
  return due! > start! ? due! : start!;
};

const isPausedOn = ({ pausedAt, pauses = [] }: Run, day: Day): boolean =>
  Boolean(pausedAt && pausedAt <= day) || pauses.some(({ from, until }) => from! <= day && day < until!);

/** The monthly value on a day; 0 before the start, during a suspension, and after the end. */
export const valueOn = (run: Run, day: Day): Cents =>
  run.start > day || (run.end && run.end <= day) || isPausedOn(run, day)
    ? 0
    : (run.steps.findLast((step) => step.start <= day)?.value ?? run.steps[0]?.value ?? 0);

const isLatest = ({ contract }: PedidoJson) => !contract?.recurrenceCreatedId;
/** Whether the cycle was merged, and therefore counts in another contract. */
const isMergedAway = ({ situacao }: PedidoJson) => situacao === "USADO EM MESCLAGEM";

/** The contract's status, as its latest cycle has it. */
function statusOf(cycle: PedidoJson, known?: Run): string {
  if (isMergedAway(cycle)) return "CONTRACT_STATUS_INACTIVE";
  if (!isLatest(cycle)) return known?.status ?? "CONTRACT_STATUS_ACTIVE";
  const own = cycle.situacao === "CANCELADO" ? "CONTRACT_STATUS_CANCELED" : "CONTRACT_STATUS_ACTIVE";
  return cycle.contract?.status ?? own;
}

function endOf(cycle: PedidoJson, status: string, period: Period): Day | undefined {
  if (isMergedAway(cycle)) return period.start;
  const isOver = isLatest(cycle) && ["CONTRACT_STATUS_CANCELED", "CONTRACT_STATUS_INACTIVE"].includes(status);
  const { statusChangedAt } = cycle.contract ?? {};
  return isOver ? (statusChangedAt ? dayOf(statusChangedAt) : period.end) : undefined;
}

/** Adds the next cycle to a run. */
export function withCycle(known: Run | undefined, cycle: PedidoJson, period: Period): Run {
  const { contract = {}, pessoa, createdAt = "" } = cycle;
  const status = statusOf(cycle, known);
  const isPaused = isLatest(cycle) && status === "CONTRACT_STATUS_SUSPENDED";
  return {
    pausedAt: isPaused ? dayOf(contract.statusChangedAt ?? createdAt) : undefined,
    person: pessoa?.id || pessoa?.nome || firstIdOf(cycle),
    start: known?.start ?? dayOf(contract.startDate ?? createdAt),
    end: endOf(cycle, status, period),
    last: cycle,
    status,
    isMerged: isMergedAway(cycle),
    steps: [...(known?.steps ?? []).filter((step) => step.start < period.start), ...stepsOf(cycle, period.start)],
  };
}

export const sumOn = (runs: readonly Run[], day: Day): Cents => runs.reduce((sum, run) => sum + valueOn(run, day), 0);

/** New, increased, reduced and lost revenue between two days. */
export function movementOf(runs: readonly Run[], from: Day, to: Day) {
  const movement = { before: 0, gained: 0, expansion: 0, contraction: 0, lost: 0, after: 0 };
  for (const run of runs) {
    const [before, after] = [valueOn(run, addDays(from, -1)), valueOn(run, to)];
    movement.before += before;
    movement.after += after;
    const difference = after - before;
    if (!before && !isPausedOn(run, addDays(from, -1))) movement.gained += after;
    else if (!after && !isPausedOn(run, to)) movement.lost += before;
    else if (difference > 0) movement.expansion += difference;
    else movement.contraction -= difference;
  }
  return movement;
}

/** The revenue at the end of this month and of the twelve before it. */
export const trendOf = (runs: readonly Run[], now: Day): MrrMonthJson[] =>
  Array.from({ length: 13 }, (_, index) => {
    const month = addMonths(`${now.slice(0, 7)}-01`, index - 12);
    const end = addDays(addMonths(month, 1), -1);
    const values = runs.map((run) => valueOn(run, end < now ? end : now)).filter(Boolean);
    return {
      month: month.slice(0, 7),
      value: fromCents(addCents(values)),
      contracts: values.length,
    };
  });

/** How long customers stay; one is lost when his last contract ends. */
export function livesOf(runs: readonly Run[], customers: ReadonlySet<string>, now: Day) {
  const lives = [...Map.groupBy(runs, ({ person }) => person)].map(([person, own]) => {
    const start = own.reduce((earliest, run) => (run.start < earliest ? run.start : earliest), now);
    const isLost = !customers.has(person) && own.every(({ end }) => end);
    const end = isLost ? own.reduce((latest, run) => (run.end! > latest ? run.end! : latest), "") : now;
    return { start, end, isLost };
  });
  return {
    lost: lives.filter(({ isLost }) => isLost),
    months: lives.reduce((sum, { start, end }) => sum + Math.max(0, daysBetween(start, end)) / (365.25 / 12), 0),
  };
}
