/** The dashboard of contracts: monthly recurring revenue (MRR), churn, and late payments. */
import { ContractDashboardService, type ContractShareJson } from "#schema/pedido/contract_dashboard_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { ContractFactsSchema } from "#schema/pedido/contract_facts_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { LoteSchema } from "#schema/readjustmentplan/readjustmentplan_pb.js";
import { isBusinessDay } from "../../../src/core/brazil/holidays.ts";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, daysBetween, toBusinessDay, type Day } from "../../../src/core/money/dueDates.ts";
import { addCents, asPercent, fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { CONTRACT, periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { orders } from "../orders/shared/orders.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { deadline, livesOf, movementOf, paidDay, type Run, sumOn, trendOf, valueOn, withCycle } from "./revenue.ts";
import { firstIdOf } from "./shared/cycles.ts";

/**
 * A status with no entry here is shown under its raw name, since the contract status chart falls
 * back to the key.
 */
const captions: Record<string, string> = {
  CONTRACT_STATUS_ACTIVE: "Ativos",
  CONTRACT_STATUS_SUSPENDED: "Suspensos",
  CONTRACT_STATUS_INACTIVE: "Inativos",
  CONTRACT_STATUS_CANCELED: "Cancelados",
};

/**
 * One unit to be counted. Each entry adds one to `contracts` in its group, so whoever builds the
 * entries decides what is counted.
 */
interface Entry {
  key: string;
  label: string;
  value: Cents;
}
/**
 * Sums stay in cents until the last step. The first entry of a key sets the label of its group,
 * and groups of equal count keep the order in which they first appeared.
 */
const collect = (entries: readonly Entry[]): ContractShareJson[] => {
  const groups = new Map<string, { label: string; contracts: number; cents: Cents }>();
  for (const { key, label, value } of entries) {
    const group = groups.get(key) ?? { label, contracts: 0, cents: 0 };
    groups.set(key, { label, contracts: group.contracts + 1, cents: group.cents + value });
  }
  return [...groups]
    .map(([key, { label, contracts, cents }]) => ({ key, label, contracts, value: fromCents(cents) }))
    .sort((a, b) => b.contracts - a.contracts);
};

/**
 * The search takes the first row whose limit is not below the days left, so the limits must rise:
 * -1 gives "overdue", 0 and 7 give "week", 8 gives "month", 31 gives "later". The Infinity row
 * makes sure that a row is found.
 */
const dueGroups: [days: number, key: string, label: string][] = [
  [-1, "overdue", "Vencidos"],
  [7, "week", "Próximos 7 dias"],
  [30, "month", "Em até 30 dias"],
  [Infinity, "later", "Depois"],
];

/**
 * Restores the order of `dueGroups` after `collect` has sorted by count.
 */
const placeOf = ({ key }: ContractShareJson) => dueGroups.findIndex(([, group]) => group === key);

/** Reads payments and open amounts from all cycles. */
function readCycles(context: Context, now: Day, isWithin: (day: Day) => boolean) {
  // Keyed by the id of a contract's first cycle, so that all its renewals end up in one run.
  const runs = new Map<string, Run>();
  const open: Entry[] = [];
  const late = new Set<string>();
  const punctuality = { paid: 0, onTime: 0 };
  const sold = { cents: 0, count: 0 };
  /** Merged contracts that had been renewed before, and are no new sales. */
  const goingOn = new Set<string>();

  function countOpenSince(cycle: PedidoJson, due: Day, value: Cents) {
    const days = daysBetween(now, due);
    // Holds the first cycle's id, so a contract with several overdue cycles is late once, and
    // `actionsFor` can look it up from its last cycle.
    if (days < 0) late.add(firstIdOf(cycle));
    const [, key, label] = dueGroups.find(([most]) => days <= most)!;
    open.push({ key, label, value });
  }

  function countPunctuality(day: Day, due: Day) {
    // A payment outside the requested period enters neither count, which keeps `onTime` from
    // exceeding `paid`.
    if (!isWithin(day)) return;
    punctuality.paid++;
    if (day <= toBusinessDay(due, isBusinessDay)) punctuality.onTime++;
  }

  /** A cycle that was settled on credit, such as with a boleto, is paid once the customer has paid his debt. */
  function countDebts(cycle: PedidoJson, debts: readonly ContasJson[]) {
    // One open debt is enough to keep the cycle out of punctuality. Each open debt becomes an
    // entry of its own with its own due day, so a cycle with three open instalments adds three to
    // the open groups.
    const owed = debts.filter(({ valorAberto }) => toCents(valorAberto) > 0);
    for (const { vencimento, valorAberto } of owed) countOpenSince(cycle, dayOf(vencimento!), toCents(valorAberto));
    if (owed.length) return;
    // The debt that falls due last stands for the whole cycle, which thus counts once however many
    // instalments it had. This relies on `countPaid`, which passes at least one debt and drops
    // those with no due date.
    const last = debts.toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!)).at(-1)!;
    // Payments that are cancelled or have no date are dropped. If none is left, the cycle does not
    // count for punctuality; otherwise the latest one is compared with the due day.
    const paidAt = last.pagamentos?.flatMap(({ situacao, dataHora }) => (situacao !== "CANCELADO" && dataHora) || []);
    if (paidAt?.length) countPunctuality(dayOf(paidAt.toSorted().at(-1)!), dayOf(last.vencimento!));
  }

  function countPaid(cycle: PedidoJson) {
    const isCredit = cycle.pagamentos?.some((payment) => isEffective(payment) && isOnCredit(payment.tipoPagamento));
    // Without a payment on credit, or when the filter leaves no debt, punctuality comes from the
    // cycle's own paid day and deadline.
    const debts = isCredit
      ? withSuccessors(context, debtsOfSale(context, cycle)).filter(
          ({ baixadoSistema, situacao, vencimento }) => !baixadoSistema && situacao !== "CANCELADO" && vencimento,
        )
      : [];
    if (debts.length) countDebts(cycle, debts);
    else countPunctuality(paidDay(cycle), deadline(cycle));
    // A renewal, or the result of merging a renewed contract, still counts for punctuality but is
    // no new sale.
    const isRenewal = cycle.contract?.renewalNumber || goingOn.has(cycle.id!);
    if (isRenewal || !isWithin(dayOf(cycle.dataHoraFechamento ?? cycle.createdAt!))) return;
    sold.count++;
    sold.cents += toCents(cycle.valorTotal);
  }

  function countOpen(cycle: PedidoJson) {
    // A cycle paid by a credit owes nothing.
    if (!toCents(cycle.divida)) return;
    countOpenSince(cycle, dayOf(cycle.contract?.dueDate ?? cycle.createdAt!), toCents(cycle.divida));
  }

  // The order matters: each cycle is folded into the run built so far, and `goingOn` must hold a
  // merge's result before `countPaid` reads that cycle.
  for (const cycle of orders(context).iterate({ match: { tipo: CONTRACT }, orderBy: [{ fieldName: "numero" }] })) {
    const period = periodOf(cycle);
    if (!period || cycle.contract?.takenBack) continue;
    // Courtesy cycles are left out of payments, sales and open amounts, yet still join their run
    // below.
    if (!cycle.contract?.courtesy && cycle.situacao === "FECHADO") countPaid(cycle);
    if (!cycle.contract?.courtesy && cycle.situacao === "PENDENTE") countOpen(cycle);
    if (cycle.situacao === "USADO EM MESCLAGEM" && cycle.contract?.renewalNumber) goingOn.add(cycle.mesclagemId!);
    const first = firstIdOf(cycle);
    runs.set(first, withCycle(runs.get(first), cycle, period));
  }
  // Runs must be complete by now, as facts whose id has no run are ignored. Only suspensions with
  // an end day become pauses.
  for (const { id = "", stops = [] } of context.records(ContractFactsSchema).iterate()) {
    const run = runs.get(id);
    const pauses = stops.filter(({ kind, until }) => kind === "CONTRACT_STATUS_SUSPENDED" && until);
    if (run && pauses.length) runs.set(id, { ...run, pauses });
  }
  return { all: [...runs.values()], open, late, punctuality, sold };
}

/** The balance of a contract that no cycle will use up soon: more credit than the next cycle costs, or a contract that has ended. */
const balanceOf = ({ last: { contract = {} }, end, isMerged }: Run): Cents => {
  // Credit is negative. With a full period of 100, a running contract at -150 gives 150, while one
  // at -80 gives 0 because the next cycle can absorb it. An ended contract gives its balance
  // whatever the sign, and a merged one gives 0.
  const cents = toCents(contract.balance);
  return !isMerged && (end || -cents > toCents(contract.fullPeriodTotal)) ? Math.abs(cents) : 0;
};

/** Recommended actions, with their contracts. */
function actionsFor(
  context: Context,
  all: readonly Run[],
  active: readonly Run[],
  late: ReadonlySet<string>,
  now: Day,
) {
  // There is no lower limit, so an active contract whose last cycle ended before today is found
  // too.
  const isEnding = ({ last: { contract } }: Run) =>
    contract?.autoRenewDisabled && dayOf(contract.recurrenceDueDate!) <= addDays(now, 30);
  // A run with no end gets the empty string, which sorts before every day and so fails the
  // comparison.
  const hasLeft = ({ status, end = "", isMerged }: Run) =>
    !isMerged && status === "CONTRACT_STATUS_INACTIVE" && end >= addMonths(now, -3);
  const hasNoPlan = ({ last: { contract } }: Run) => !contract?.readjustment?.planId && !contract?.courtesy;
  const isLate = ({ last }: Run) => late.has(firstIdOf(last));
  /** The monthly value of a contract; of an ended one, on its last day. */
  const worth = (run: Run) => valueOn({ ...run, end: undefined }, run.end ? addDays(run.end, -1) : now);
  // The lists may overlap: a contract that is both late and without a plan is in two of them, so
  // their values must not be added together.
  const monthly = [
    { key: "late", text: "Cobrar contratos em atraso", found: active.filter(isLate) },
    { key: "ending", text: "Renovar à mão: terminam em até 30 dias", found: active.filter(isEnding) },
    { key: "inactive", text: "Reconquistar quem deixou de renovar", found: all.filter(hasLeft) },
    { key: "plan", text: "Definir o plano de reajuste", found: active.filter(hasNoPlan) },
  ].map(({ key, text, found }) => {
    const value = fromCents(found.reduce((sum, run) => sum + worth(run), 0));
    return { key, text, count: found.length, value, once: false };
  });
  const balances = all.map(balanceOf).filter(Boolean);
  // The count is of items within the pending batches, not of batches.
  const waiting = context.records(LoteSchema).list({ match: { situacao: "SITUACAO_PENDENTE" } });
  const rising = waiting.flatMap(({ itens = [] }) => itens);
  const once = [
    { key: "approve", text: "Aprovar reajustes", count: rising.length, value: 0, once: true },
    {
      key: "balance",
      text: "Acertar saldos com clientes",
      count: balances.length,
      value: fromCents(addCents(balances)),
      once: true,
    },
  ];
  // Actions that concern nothing are dropped, and the one-off ones come first.
  return [...once, ...monthly].filter(({ count }) => count);
}

const shares = (runs: readonly Run[], now: Day, nameOf: (run: Run) => [key: string, label: string]) =>
  collect(
    runs.map((run) => {
      const [key, label] = nameOf(run);
      return { key, label, value: valueOn(run, now) };
    }),
  );

rule(ContractDashboardService.method.get, (request, context) => {
  const now = today();
  const to = request.to ? dayOf(request.to) : now;
  const from = request.from ? dayOf(request.from) : addMonths(to, -1);
  const isWithin = (day: Day) => day >= from && day <= to;
  const { all, open, late, punctuality, sold } = readCycles(context, now, isWithin);
  const active = all.filter(({ status }) => status === "CONTRACT_STATUS_ACTIVE");
  const standing = all.filter(({ isMerged }) => !isMerged);
  // Sets count a customer with several contracts once.
  const customers = new Set(active.map(({ person }) => person));
  // An active contract that starts after today makes its person a customer, but does not enter the
  // divisor of the average revenue.
  const running = new Set(active.flatMap(({ person, start }) => (start <= now ? person : [])));
  const arpu = running.size ? Math.round(sumOn(active, now) / running.size) : 0;
  const { lost, months } = livesOf(all, customers, now);
  // The churn base adds these to the present customers: 2 lost and 38 present gives 2 of 40.
  const lostNow = lost.filter(({ end }) => isWithin(end)).length;

  // The lifetime value is average revenue times average months of the lost: 10000 cents, 30 months
  // and 4 lost give 10000 * 30 / 4 = 75000 cents. With nobody lost there is no average to take, so
  // it is 0.
  return {
    kpis: {
      arpu: fromCents(arpu),
      ltv: lost.length ? fromCents(Math.round((arpu * months) / lost.length)) : 0,
      churnRate: lostNow ? asPercent(lostNow, customers.size + lostNow, 1) : 0,
      punctuality,
      newSales: { value: fromCents(sold.cents), count: sold.count },
    },
    mrrMovement: Object.fromEntries(
      Object.entries(movementOf(all, from, to)).map(([name, cents]) => [name, fromCents(cents)]),
    ),
    mrrTrend: trendOf(all, now),
    planDistribution: shares(active, now, ({ last: { contract } }) => [
      contract?.readjustment?.planId || "",
      contract?.readjustment?.planName || "Sem plano",
    ]),
    contractStatus: shares(standing, now, ({ status }) => [status, captions[status] ?? status]),
    actions: actionsFor(context, all, active, late, now),
    openCycles: collect(open).toSorted((a, b) => placeOf(a) - placeOf(b)),
  };
});
