/** Sales goals as a register, their copies for later months, and what a seller has reached. */
import {
  GoalSchema,
  SalesTargetService,
  type GoalJson,
  type ListGoalRequestJson,
} from "#schema/salestarget/salestarget_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { goalCurrency } from "../../../src/modules/policies/shared/goalCurrency.ts";
import { inLaterMonth } from "../../../src/modules/policies/shared/months.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { localDay } from "../../core/zone.ts";
import { demandRate } from "../cash/shared/rates.ts";
import { orders } from "../orders/shared/orders.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { defineSource } from "../reports/shared/sources.ts";
import { salesCounter, withProgress } from "./goals.ts";
import { isOver, stateOf } from "../people/shared/goalSellers.ts";

const { method } = SalesTargetService;
const goals = (context: Context) => context.records(GoalSchema);

/** Lists goals. Their state depends on today's date, so it is filtered here and not by the store. */
function listed(
  context: Context,
  { filter = {}, status, startDateGte, startDateLte, onlyActive, teamId, salespersonId }: ListGoalRequestJson,
): GoalJson[] {
  // Paging is taken out of the store's query: cut there, a page would lose goals to the filters
  // below and come out too short.
  const { limit = 0, page = 1, conditions = [], ...others } = filter;
  // One condition may name several states: "'GOAL_STATUS_ACTIVE','GOAL_STATUS_FINISHED'" is split
  // at the comma here and loses its quotes below.
  const asked = conditions
    .filter(({ fieldName }) => fieldName === "status")
    .flatMap(({ value = "" }) => value.split(","));
  const isActiveAsked =
    onlyActive || conditions.some(({ fieldName, value }) => fieldName === "onlyActive" && value === "true");
  // Asking for active goals overrides all other states asked for. An empty list lets every state
  // through.
  const wanted = isActiveAsked
    ? ["GOAL_STATUS_ACTIVE"]
    : [...asked, ...(status && status !== "GOAL_STATUS_UNSPECIFIED" ? [status] : [])].map((state) =>
        state.replaceAll("'", ""),
      );
  const query = {
    ...others,
    conditions: conditions.filter(({ fieldName }) => fieldName !== "status" && fieldName !== "onlyActive"),
  };
  const orderBy = query.orderBy?.length ? query.orderBy : [{ fieldName: "startDate", direction: "DESC" as const }];
  const found = goals(context)
    .list({ ...query, orderBy })
    .filter((goal) => {
      // A goal without a start date gives NaN here, which fails both comparisons, so it drops out
      // as soon as either bound is given. Both bounds concern the start; the goal's end plays no
      // part.
      const start = Date.parse(goal.startDate ?? "");
      return (
        (!wanted.length || wanted.includes(stateOf(goal) ?? "")) &&
        (!startDateGte || start >= localDay(Date.parse(startDateGte)).start) &&
        (!startDateLte || start <= localDay(Date.parse(startDateLte)).end) &&
        (!teamId || goal.teamId === teamId) &&
        (!salespersonId || goal.salespeople?.some((seller) => seller.salespersonId === salespersonId))
      );
    });
  // Put the current goals before their copies for later months.
  const isLater = ({ startDate = "" }: GoalJson) => Number(Date.parse(startDate) > Date.now());
  // The sort is stable, so the newest start still comes first within each half: in March, the
  // goals of May, April, March and February become March, February, May, April. An order given in
  // the request is left alone.
  if (isActiveAsked && !query.orderBy?.length) found.sort((a, b) => isLater(a) - isLater(b));
  // A limit of 0 shows everything, and pages below 1 count as the first. Page 2 with a limit of 20
  // takes the entries 20 to 39.
  const shown = limit ? found.slice((Math.max(1, page) - 1) * limit, Math.max(1, page) * limit) : found;
  // One counter serves the whole answer, and progress is calculated only for the goals on the
  // page.
  const count = salesCounter(context);
  return shown.map((goal) => withProgress(context, goal, count));
}

rule(method.listGoal, (request, context) => ({ goalList: listed(context, request) }));
rule(method.getGoal, ({ id = "" }, context) => ({ goal: withProgress(context, goals(context).get(id)) }));

/**
 * Throws on the first broken rule, otherwise returns the goal as it may be stored. Creating and
 * updating both pass the result of `changed`, not the bare request, so the rules see the goal as
 * it would be saved.
 */
function checked(context: Context, goal: GoalJson): GoalJson {
  const { name, startDate, endDate, teamConfiguration: targets = {}, salespeople = [] } = goal;
  if (!name?.trim()) throw invalid("Informe o nome da meta.", "goal.name");
  if (!startDate || !endDate) throw invalid("Informe o início e o fim da meta.", "goal.startDate");
  // Compares the end of the last day with the start of the first, so a goal for a single day is
  // valid.
  if (localDay(Date.parse(endDate)).end < localDay(Date.parse(startDate)).start)
    throw invalid("A meta termina antes de começar.", "goal.endDate");
  // Only an explicit false makes the goal count sales; a missing value means money. Targets of the
  // other kind don't satisfy the check below.
  const byValue = targets.useValueAsCriteria !== false;
  const own = byValue
    ? [targets.dailyValueGoal, targets.weeklyValueGoal, targets.monthlyValueGoal]
    : [targets.dailySalesQuantity, targets.weeklySalesQuantity, targets.monthlySalesQuantity];
  if (!own.some((target) => Number(target ?? 0) > 0))
    throw invalid(
      byValue ? "Informe ao menos uma meta em valor." : "Informe ao menos uma meta em quantidade de vendas.",
      "goal.teamConfiguration",
    );
  // Goals in a foreign currency need a rate.
  if (byValue) demandRate(context, goalCurrency(goal));
  // Progress of a seller is looked up with `find`, which would see only the first of two entries.
  // Two entries without an id count as duplicates too.
  const ids = salespeople.map(({ salespersonId }) => salespersonId);
  if (new Set(ids).size < ids.length) throw invalid("O mesmo vendedor está duas vezes na meta.", "goal.salespeople");
  // Progress is calculated on each query, and never stored.
  const { progress: _1, ...plain } = goal;
  return { ...plain, salespeople: salespeople.map(({ progress: _2, achievedRewards: _3, ...seller }) => seller) };
}

rule(method.createGoal, ({ goal = {} }, context) => {
  const { id: userId, name: userName } = context.user;
  const record = checked(context, changed(GoalSchema, {}, goal));
  // The user comes after the record, so the one who is signed in replaces whatever the request
  // says.
  return { goal: withProgress(context, goals(context).create({ ...record, userId, userName })) };
});

rule(method.updateGoal, ({ id = "", goal = {}, updateMask }, context) => {
  const stored = goals(context).get(id || goal.id || "");
  const next = checked(context, changed(GoalSchema, stored, goal, updateMask));
  // The page sends "finished" for a goal that is merely over: keep the stored state.
  const isOnlyOver = next.status === "GOAL_STATUS_FINISHED" && stored.status === "GOAL_STATUS_ACTIVE" && isOver(stored);
  return {
    goal: withProgress(
      context,
      goals(context).update(stored.id!, isOnlyOver ? { ...next, status: stored.status } : next),
    ),
  };
});

rule(method.recalculateProgress, ({ goalId = "" }, context) => {
  const goal = withProgress(context, goals(context).get(goalId));
  return { goal, vendasConsideradas: goal.progress?.achievedQuantity ?? 0 };
});

/** Progress is calculated from the sales; this answers the current one, with the rewards reached by the given sale. */
rule(method.updateProgress, ({ goalId = "", salespersonId = "", saleId = "" }, context) => {
  // To find the rewards that one sale brought, progress is calculated twice, with and without that
  // sale, and the two lists of rewards are compared.
  const stored = goals(context).get(goalId);
  const count = salesCounter(context);
  const sellerIn = (goal: GoalJson) => goal.salespeople?.find((entry) => entry.salespersonId === salespersonId);
  const goal = withProgress(context, stored, count);
  const seller = sellerIn(goal);
  const sale = saleId ? orders(context).find(saleId) : undefined;
  // A sale that is missing or not closed brings no rewards. If the seller is not in the goal, the
  // answer holds the progress of the whole goal.
  if (!seller || sale?.situacao !== "FECHADO") return { updatedProgress: (seller ?? goal).progress, newRewards: [] };
  const closedAt = Date.parse(sale.dataHoraFechamento!);
  // Stands in for `count` and takes the sale off only where it was counted: 5 sales of 1000.00
  // less one of 200.00 give 80000 cents and 4 sales. Without a list of sellers, everybody's sales
  // count.
  const without: typeof count = (sellers, span) => {
    const sold = count(sellers, span);
    const isIn =
      closedAt >= span.start && closedAt <= span.end && (!sellers || sellers.includes(sale.vendedor?.id ?? ""));
    return isIn ? { cents: sold.cents - toCents(sale.valorTotal), count: sold.count - 1 } : sold;
  };
  const known = sellerIn(withProgress(context, stored, without))?.achievedRewards?.length ?? 0;
  // Relies on the rewards keeping their order, with new ones at the end: if 2 are reached without
  // the sale and 3 with it, the third is new.
  return { updatedProgress: seller.progress, newRewards: seller.achievedRewards?.slice(known) };
});

rule(method.replicateGoal, ({ goalId = "", months = 0 }, context) =>
  context.transaction(() => {
    // Id and times stay behind, as each copy is a record of its own; targets and sellers are
    // carried over.
    const { id, createdAt: _1, updatedAt: _2, ...goal } = goals(context).get(goalId);
    const start = new Date(goal.startDate!);
    // Without a number, copy up to December, and from December through the next year.
    const count = months || 11 - start.getMonth() || 12;
    // Numbers the months across years, so that December 2030 (24371) and January 2031 (24372) are
    // neighbours and the same month of two years differs.
    const monthOf = (date: Date) => date.getFullYear() * 12 + date.getMonth();
    // Months that already have a goal of this name and team are skipped, so a repeated call makes
    // no second copies. `count` is therefore the number of months looked at, and fewer goals may
    // be made.
    const taken = new Set(
      goals(context)
        .list({ match: { name: goal.name } })
        .filter(({ teamId = "" }) => teamId === (goal.teamId ?? ""))
        .map(({ startDate }) => monthOf(new Date(startDate!))),
    );
    const { id: userId, name: userName } = context.user;
    const made = Array.from({ length: count }, (_, index) => index + 1)
      .filter((step) => !taken.has(monthOf(inLaterMonth(start, step))))
      .map((step) =>
        goals(context).create({
          ...goal,
          status: "GOAL_STATUS_ACTIVE",
          startDate: inLaterMonth(start, step).toISOString(),
          endDate: inLaterMonth(new Date(goal.endDate!), step).toISOString(),
          replicatedFromId: id,
          userId,
          userName,
        }),
      );
    return { goals: made };
  }),
);

rule(method.getSalespersonProgress, ({ salespersonId = "", startDate, endDate, includeRewardsHistory }, context) => {
  if (!salespersonId) throw invalid("A chamada não diz de qual vendedor são as metas.", "salespersonId");
  // Without dates the span runs from 1970 until now, which leaves out goals that start later.
  const from = startDate ? localDay(Date.parse(startDate)).start : 0;
  const until = endDate ? localDay(Date.parse(endDate)).end : Date.now();
  const count = salesCounter(context);
  // Keeps goals that overlap the span, even if they begin before it or end after it.
  const found = goals(context)
    .list()
    .filter(
      (goal) =>
        goal.salespeople?.some((seller) => seller.salespersonId === salespersonId) &&
        Date.parse(goal.startDate!) <= until &&
        localDay(Date.parse(goal.endDate!)).end >= from,
    )
    .map((goal) => withProgress(context, goal, count));
  const own = found.map((goal) => goal.salespeople!.find((seller) => seller.salespersonId === salespersonId)!);
  // Counted once over the span asked for, not added up from the goals: a sale within two
  // overlapping goals would count twice.
  const sold = count([salespersonId], { start: from, end: until });
  // A goal without progress counts as 0 and lowers the average. 50, 75.5 and 100 give 75.2,
  // rounded to one decimal.
  const percentages = own.map(({ progress }) => Number(progress?.achievedPercentage ?? 0));
  return {
    salespersonGoals: found,
    totalAchievedValue: sold.cents / 100,
    totalAchievedQuantity: sold.count,
    averageAchievedPercentage: percentages.length
      ? Math.round((percentages.reduce((sum, value) => sum + value, 0) / percentages.length) * 10) / 10
      : 0,
    rewardsHistory: includeRewardsHistory ? own.flatMap(({ achievedRewards = [] }) => achievedRewards) : [],
  };
});

// --- Printing

const states: Record<string, string> = {
  GOAL_STATUS_ACTIVE: "Ativa",
  GOAL_STATUS_INACTIVE: "Inativa",
  GOAL_STATUS_FINISHED: "Finalizada",
};

const rowsOf = (found: GoalJson[]) =>
  found.map((goal) => {
    const { teamConfiguration: targets = {}, progress = {} } = goal;
    // The row shows one target: the monthly one if set, else the weekly, else the daily.
    const alvo = targets.monthlyValueGoal || targets.weeklyValueGoal || targets.dailyValueGoal;
    const sales = targets.monthlySalesQuantity || targets.weeklySalesQuantity || targets.dailySalesQuantity;
    // Callers pass both the amount and the number of sales, and the goal's criterion decides which
    // is printed.
    const text = (value: number | string | undefined, count: number | undefined) =>
      targets.useValueAsCriteria === false
        ? countText(Number(count ?? 0), "venda", "vendas")
        : formataDinheiro(Number(value ?? 0), goalCurrency(goal));
    // The plain numbers stay beside their texts. A percentage of 80 becomes "80,0%".
    return {
      ...goal,
      situacao: states[goal.status ?? ""] ?? "",
      alvo,
      alvoTexto: text(alvo, sales),
      realizado: progress.achievedValue,
      realizadoTexto: text(progress.achievedValue, progress.achievedQuantity),
      percentual: `${Number(progress.achievedPercentage ?? 0).toLocaleString("pt-BR", { minimumFractionDigits: 1 })}%`,
    };
  });

defineSource("metasDeVendas", {
  permission: "vendas.meta.consulta",
  // Uses the same listing as the screen, so states, order and paging in the filter work alike in
  // print.
  run: (context, filter) => rowsOf(listed(context, { filter })),
});

// A limit in the request applies here too: only that page of goals is printed.
rule(method.reportGoal, async ({ reportType, listGoalRequest = {}, mail }, context) => ({
  response: await reportAnswer(context, {
    modulo: "salestarget_relatorios",
    name: reportType,
    data: { data: rowsOf(listed(context, listGoalRequest)) },
    mail,
  }),
}));
