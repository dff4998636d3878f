/** The recurring revenue: what contracts bring in a month, who stays, who pays in time. */
import {
  ContractDashboardService,
  type ContractShareJson,
  type MrrMonthJson,
} from "#schema/pedido/contract_dashboard_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { asPercent, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { CONTRACT, fullCents, periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { rule } from "../../core/rules.ts";
import { orders } from "../orders/shared/orders.ts";
import { firstIdOf } from "./shared/cycles.ts";

/** Of a contract that comes back so often, the part of a month. */
const perMonth: Record<string, number> = { DAILY: 365 / 12, WEEKLY: 52 / 12, MONTHLY: 1, YEARLY: 1 / 12 };
const monthly = (cycle: PedidoJson): Cents => {
  const { recurrenceType = "MONTHLY", recurrenceIncrement = 1, courtesy } = cycle.contract ?? {};
  return courtesy
    ? 0
    : Math.round((fullCents(cycle) * (perMonth[recurrenceType] ?? 1)) / Math.max(1, recurrenceIncrement));
};

interface Run {
  person: string;
  start: Day;
  /** Nobody renews it any more. */
  end?: Day;
  /** Suspended, it brings nothing in until it is taken up again. */
  pausedAt?: Day;
  last: PedidoJson;
  status: string;
  /** Another contract took it over. */
  isMerged: boolean;
  cycles: { start: Day; value: Cents }[];
}

const paidDay = ({ pagamentos = [], dataHoraFechamento }: PedidoJson): Day => {
  const last = pagamentos
    .filter(isEffective)
    .map(({ createdAt = "" }) => createdAt)
    .sort()
    .at(-1);
  return dayOf(last || dataHoraFechamento!);
};

/** The end of the cycle before, and never before the cycle's own due date: who pays afterwards is not late. */
const deadline = ({ contract = {} }: PedidoJson): Day => {
  const [due, start] = [contract.dueDate, contract.previousDueDate].map((moment) => (moment ? dayOf(moment) : ""));
  return due! > start! ? due! : start!;
};

const valueOn = ({ cycles, start, end, pausedAt }: Run, day: Day): Cents =>
  start > day || (end && end <= day) || (pausedAt && pausedAt <= day)
    ? 0
    : (cycles.findLast((cycle) => cycle.start <= day)?.value ?? 0);

const captions: Record<string, string> = {
  CONTRACT_STATUS_ACTIVE: "Ativos",
  CONTRACT_STATUS_SUSPENDED: "Suspensos",
  CONTRACT_STATUS_INACTIVE: "Inativos",
  CONTRACT_STATUS_CANCELED: "Cancelados",
};

const collect = (entries: { key: string; label: string; value: Cents }[]): ContractShareJson[] => {
  const groups = new Map<string, { label: string; contracts: number; cents: Cents }>();
  for (const { key, label, value } of entries) {
    const group = groups.get(key) ?? { label, contracts: 0, cents: 0 };
    groups.set(key, { label, contracts: group.contracts + 1, cents: group.cents + value });
  }
  return [...groups]
    .map(([key, { label, contracts, cents }]) => ({ key, label, contracts, value: fromCents(cents) }))
    .sort((a, b) => b.contracts - a.contracts);
};

rule(ContractDashboardService.method.get, (request, context) => {
  const now = today();
  const to = request.to ? dayOf(request.to) : now;
  const from = request.from ? dayOf(request.from) : addMonths(to, -1);
  const isWithin = (day: Day) => day >= from && day <= to;

  const runs = new Map<string, Run>();
  const open: { key: string; label: string; value: Cents }[] = [];
  const late = new Set<string>();
  let [paid, onTime, soldCents, soldCount] = [0, 0, 0, 0];
  for (const cycle of orders(context).iterate({ match: { tipo: CONTRACT }, orderBy: [{ fieldName: "numero" }] })) {
    const { contract = {}, situacao, pessoa } = cycle;
    const period = periodOf(cycle);
    if (!period || contract.takenBack) continue;
    const first = firstIdOf(cycle);
    if (situacao === "FECHADO" && !contract.courtesy) {
      const day = paidDay(cycle);
      if (isWithin(day)) {
        paid++;
        if (day <= deadline(cycle)) onTime++;
      }
      if (!contract.renewalNumber && isWithin(dayOf(cycle.dataHoraFechamento ?? cycle.createdAt!))) {
        soldCount++;
        soldCents += toCents(cycle.valorTotal);
      }
    }
    if (situacao === "PENDENTE" && !contract.courtesy) {
      const days = daysBetween(now, dayOf(contract.dueDate ?? cycle.createdAt!));
      if (days < 0) late.add(first);
      const [key, label] =
        days < 0
          ? ["overdue", "Vencidos"]
          : days <= 7
            ? ["week", "Próximos 7 dias"]
            : days <= 30
              ? ["month", "Em até 30 dias"]
              : ["later", "Depois"];
      open.push({ key: key!, label: label!, value: toCents(cycle.divida) });
    }
    const known = runs.get(first);
    const cycles = [
      ...(known?.cycles ?? []),
      { start: period.start, value: situacao === "CANCELADO" && !contract.recurrenceCreatedId ? 0 : monthly(cycle) },
    ];
    const isLatest = !contract.recurrenceCreatedId;
    // What was merged counts in the contract that took it over.
    const isMerged = situacao === "USADO EM MESCLAGEM";
    const status = isMerged
      ? "CONTRACT_STATUS_INACTIVE"
      : isLatest
        ? (contract.status ?? (situacao === "CANCELADO" ? "CONTRACT_STATUS_CANCELED" : "CONTRACT_STATUS_ACTIVE"))
        : (known?.status ?? "CONTRACT_STATUS_ACTIVE");
    const isOver =
      isMerged || (isLatest && (status === "CONTRACT_STATUS_CANCELED" || status === "CONTRACT_STATUS_INACTIVE"));
    const end = isMerged
      ? period.start
      : isOver
        ? contract.statusChangedAt
          ? dayOf(contract.statusChangedAt)
          : period.end
        : undefined;
    const pausedAt =
      isLatest && status === "CONTRACT_STATUS_SUSPENDED"
        ? dayOf(contract.statusChangedAt ?? cycle.createdAt!)
        : undefined;
    runs.set(first, {
      pausedAt,
      person: pessoa?.id || pessoa?.nome || first,
      start: known?.start ?? dayOf(contract.startDate ?? cycle.createdAt!),
      end,
      last: cycle,
      status,
      isMerged,
      cycles,
    });
  }

  const all = [...runs.values()];
  const active = all.filter(({ status }) => status === "CONTRACT_STATUS_ACTIVE");
  const mrr = active.reduce((sum, run) => sum + (run.cycles.at(-1)?.value ?? 0), 0);
  const customers = new Set(active.map(({ person }) => person));
  const arpu = customers.size ? Math.round(mrr / customers.size) : 0;

  // A customer is lost with his last contract.
  const lives = [...Map.groupBy(all, ({ person }) => person)].map(([person, own]) => {
    const start = own.reduce((earliest, run) => (run.start < earliest ? run.start : earliest), now);
    const isLost = !customers.has(person) && own.every(({ end }) => end);
    const end = isLost ? own.reduce((latest, run) => (run.end! > latest ? run.end! : latest), "") : now;
    return { start, end, isLost };
  });
  const lost = lives.filter(({ isLost }) => isLost);
  const lostNow = lost.filter(({ end }) => isWithin(end)).length;
  const months = lives.reduce((sum, { start, end }) => sum + Math.max(0, daysBetween(start, end)) / (365.25 / 12), 0);

  const movement = { before: 0, gained: 0, expansion: 0, contraction: 0, lost: 0, after: 0 };
  for (const run of all) {
    const [before, after] = [valueOn(run, addDays(from, -1)), valueOn(run, to)];
    movement.before += before;
    movement.after += after;
    const difference = after - before;
    if (!before) movement.gained += after;
    else if (!after && !run.pausedAt) movement.lost += before;
    else if (difference > 0) movement.expansion += difference;
    else movement.contraction -= difference;
  }
  const mrrTrend = Array.from({ length: 13 }, (_, index): MrrMonthJson => {
    const month = addMonths(`${now.slice(0, 7)}-01`, index - 12);
    const end = addDays(addMonths(month, 1), -1);
    const values = all.map((run) => valueOn(run, end < now ? end : now)).filter(Boolean);
    return {
      month: month.slice(0, 7),
      value: fromCents(values.reduce((sum, value) => sum + value, 0)),
      contracts: values.length,
    };
  });

  const shares = (runsOf: Run[], keyOf: (run: Run) => [string, string]) =>
    collect(runsOf.map((run) => ({ key: keyOf(run)[0], label: keyOf(run)[1], value: run.cycles.at(-1)?.value ?? 0 })));
  const valueOf = (found: Run[]) => fromCents(found.reduce((sum, run) => sum + (run.cycles.at(-1)?.value ?? 0), 0));
  const lateRuns = active.filter(({ last }) => late.has(firstIdOf(last)));
  const ending = active.filter(
    ({ last }) => last.contract?.autoRenewDisabled && dayOf(last.contract.recurrenceDueDate!) <= addDays(now, 30),
  );
  const withoutPlan = active.filter(({ last }) => !last.contract?.readjustment?.planId && !last.contract?.courtesy);
  const standing = all.filter(({ isMerged }) => !isMerged);
  const inactive = standing.filter(
    ({ status, end = "" }) => status === "CONTRACT_STATUS_INACTIVE" && end >= addMonths(now, -3),
  );
  const actions = [
    { key: "late", text: "Cobrar contratos em atraso", found: lateRuns },
    { key: "ending", text: "Renovar à mão: terminam em até 30 dias", found: ending },
    { key: "inactive", text: "Reconquistar quem deixou de renovar", found: inactive },
    { key: "plan", text: "Definir o plano de reajuste", found: withoutPlan },
  ]
    .filter(({ found }) => found.length)
    .map(({ key, text, found }) => ({ key, text, count: found.length, value: valueOf(found) }));

  return {
    kpis: {
      arpu: fromCents(arpu),
      ltv: lost.length ? fromCents(Math.round((arpu * months) / lost.length)) : 0,
      churnRate: lostNow ? asPercent(lostNow, customers.size + lostNow, 1) : 0,
      punctuality: { paid, onTime },
      newSales: { value: fromCents(soldCents), count: soldCount },
    },
    mrrMovement: Object.fromEntries(Object.entries(movement).map(([name, cents]) => [name, fromCents(cents)])),
    mrrTrend,
    planDistribution: shares(active, ({ last }) => [
      last.contract?.readjustment?.planId || "",
      last.contract?.readjustment?.planName || "Sem plano",
    ]),
    contractStatus: shares(standing, ({ status }) => [status, captions[status] ?? status]),
    actions,
    openCycles: collect(open),
  };
});
