/*
 * Backs the sales-goal screens by plugging goal calls, grid columns and filters into the generic
 * CRUD base. List parameters pass through `crudList`, which trims them to the request; the rows
 * that come back are turned into status badges and progress bars by `styleCell`. A record starts
 * from `getModel`, has its missing nested parts filled by `setModel`, and is reshaped by
 * `prepareRecord` into the form a request takes. The `states` table is the shared source for badge
 * texts and for the status choices of filter and form.
 */
import { defineAsyncComponent, markRaw } from "vue";
import { SalesTargetService as calls } from "#schema/salestarget/salestarget_calls.js";
import type {
  GoalJson,
  GoalStatusJson,
  ListGoalRequestJson,
  RecalculateProgressResponseJson,
  ReplicateGoalResponseJson,
  RewardJson,
} from "#schema/salestarget/salestarget_pb.js";
import { type Fields, OF } from "@/core/fields/fields";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";

/**
 * `satisfies` checks the keys against `GoalJson` while keeping the literal types. The status
 * labels here are written out separately from `states`, so a new or renamed status has to be
 * entered in both places to read the same everywhere.
 */
export const goalFields = {
  [OF]: "salestarget.Goal",
  name: { caption: "Nome" },
  status: {
    caption: "Status",
    options: [
      { value: "GOAL_STATUS_ACTIVE", label: "Ativa" },
      { value: "GOAL_STATUS_INACTIVE", label: "Inativa" },
      { value: "GOAL_STATUS_FINISHED", label: "Finalizada" },
    ],
  },
  startDate: { caption: "Data Início", type: "date" },
  endDate: { caption: "Data Fim", type: "date" },
  teamName: { caption: "Time" },
  description: { caption: "Descrição" },
} satisfies Fields<GoalJson>;

/**
 * Each status code maps to its text, badge kind and icon, in that order, since `styleCell` unpacks
 * the tuple by position. The order of the entries is also the order of the choices in the status
 * lists built from it.
 */
const states: Record<string, [text: string, kind: "success" | "default" | "info", icon: string]> = {
  GOAL_STATUS_ACTIVE: ["Ativa", "success", "ri-check-line"],
  GOAL_STATUS_INACTIVE: ["Inativa", "default", "ri-pause-line"],
  GOAL_STATUS_FINISHED: ["Finalizada", "info", "ri-flag-2-line"],
};

interface Band {
  color: string;
  hint: string;
}

/**
 * Thresholds are tested from the highest down and the first match wins, so their order matters:
 * 100 is "Meta batida", 80 is "Quase lá", 79.9 falls to the band of 50. Negative values and NaN
 * fail each comparison and end in the last band.
 */
export function bandOf(percentage: number): Band {
  if (percentage >= 100) return { color: "var(--app-color-success, #19914B)", hint: "Meta batida" };
  if (percentage >= 80) return { color: "#4ade80", hint: "Quase lá: 80% ou mais da meta" };
  if (percentage >= 50) return { color: "var(--info, #3b82f6)", hint: "Em ritmo: metade ou mais da meta" };
  return { color: "var(--app-color-danger, #DC2828)", hint: "Abaixo da metade da meta" };
}

/**
 * Rounds to one decimal and swaps the point for a comma, without a thousands separator: 1234.56
 * gives "1234,6%". The rounding affects the text alone, so 99.96 reads "100,0%" while `bandOf`
 * still puts it in the band of 80.
 */
export const percentText = (percentage: number): string => `${percentage.toFixed(1).replace(".", ",")}%`;

function progressHtml({ progress }: GoalJson): string {
  // A goal without progress gets a muted zero and no bar, unlike one whose progress exists with a
  // percentage of 0, which shows an empty track and the hint of the lowest band.
  if (!progress) return '<span style="color: var(--text-muted)">0,0%</span>';
  const percentage = Number(progress.achievedPercentage ?? 0);
  const { color, hint } = bandOf(percentage);
  // Only the bar is clamped to its track. At 130 the width is 100% while the text beside it still
  // says "130,0%"; at -5 the width is 0%.
  const width = Math.min(100, Math.max(0, percentage));
  // The hint goes into a quoted attribute, hence the escaping. The other inserted values are the
  // fixed colours of `bandOf`, a clamped number and formatted digits.
  return `<span title="${escapeHtml(hint)}" style="display: flex; align-items: center; gap: 8px; height: 100%"><span style="flex: 1; height: 8px; border-radius: 4px; overflow: hidden; background: var(--surface-sunken)"><span style="display: block; width: ${width}%; height: 100%; background: ${color}"></span></span><span>${percentText(percentage)}</span></span>`;
}

/** "vip, , norte" as a list. */
const tagsOf = (tags: unknown): string[] =>
  typeof tags === "string"
    ? tags
        .split(",")
        .map((tag) => tag.trim())
        .filter(Boolean)
    : ((tags as string[] | undefined) ?? []);

export const rewardTypeOptions = [
  { value: "REWARD_TYPE_BRONZE", text: "Bronze" },
  { value: "REWARD_TYPE_SILVER", text: "Prata" },
  { value: "REWARD_TYPE_GOLD", text: "Ouro" },
];

/**
 * Filters that may come straight from the form: an empty string, null and undefined all mean "not
 * filtered" and are left out of the request by `crudList`.
 */
interface GoalListParams extends ListParams {
  status?: GoalStatusJson | "";
  startDateGte?: string | null;
  startDateLte?: string | null;
  onlyActive?: boolean;
  teamId?: string;
  salespersonId?: string;
}

/** What a team and its salespeople are to sell. */
export class SalesTargetService extends BaseCrudService<GoalJson> {
  /**
   * The keys match the `name` of each entry in `findFilters` and the parameters that `crudList`
   * reads, so renaming a filter means changing all three.
   */
  filtersModel = { main: "", status: "", startDateGte: null, startDateLte: null, onlyActive: null };
  /**
   * `defineAsyncComponent` delays loading the dashboard until it is first rendered, and `markRaw`
   * keeps Vue from wrapping the component definition in a reactive proxy if this list becomes part
   * of reactive state.
   */
  extraFindViewModes = [
    {
      id: "metas-painel",
      icon: "ri-pie-chart-2-line",
      hint: "Painel de metas",
      keepToolbar: true,
      component: markRaw(defineAsyncComponent(() => import("./SalesTargetDashboard.vue"))),
    },
  ];
  readonly statusOptions = Object.entries(states).map(([value, [text]]) => ({ value, text }));
  readonly currencyOptions = [
    { value: "CURRENCY_TYPE_BRL", text: "Real (BRL)" },
    { value: "CURRENCY_TYPE_USD", text: "Dolar (USD)" },
    { value: "CURRENCY_TYPE_EUR", text: "Euro (EUR)" },
  ] as const;
  readonly rewardTypeOptions = rewardTypeOptions;
  getReportConfig = () => [{ grpcReportCategory: "salestarget_relatorios" }];

  constructor() {
    // Field initialisers of this class run only after `super` returns, so the base constructor
    // cannot yet see `filtersModel`, `statusOptions` and the like. That is why the filter's status
    // choices are built from `states` here and not taken from `this.statusOptions`.
    super({
      calls: {
        list: calls.listGoal,
        get: calls.getGoal,
        create: calls.createGoal,
        update: calls.updateGoal,
        delete: calls.deleteGoal,
      },
      entityKey: "goal",
      filterModule: "salestarget",
      fields: goalFields,
      findGridColumns: [
        { name: "name", caption: "Nome", width: 200, openRecordLink: true },
        { name: "status", caption: "Status", width: 120 },
        { name: "startDate", caption: "Data Início", type: "date", width: 120 },
        { name: "endDate", caption: "Data Fim", type: "date", width: 120 },
        { name: "teamName", caption: "Time", width: 150 },
        { name: "progress", caption: "Progresso", width: 150, allowSorting: false, onCard: true },
        { name: "salespeople", caption: "Vendedores", width: 135, minWidth: 135, allowSorting: false },
      ],
      findFilters: [
        { name: "main", type: "textbox", label: "Buscar por nome", width: "300px" },
        {
          name: "status",
          type: "combobox",
          label: "Status",
          default: "",
          options: [
            { value: "", text: "Todos" },
            ...Object.entries(states).map(([value, [text]]) => ({ value, text })),
          ],
        },
        { name: "startDateGte", type: "date", label: "Início De", extraFilter: true },
        { name: "startDateLte", type: "date", label: "Início Até", extraFilter: true },
        { name: "onlyActive", type: "checkbox", label: "Apenas Ativas", extraFilter: true },
      ],
    });
    // Comes after `super`, when the fields of this class are already in place.
    this.setRecord();
  }

  /**
   * Builds new nested objects and arrays on each call, so editing the sellers or rewards of one
   * blank goal cannot leak into the next.
   */
  override getModel(): GoalJson {
    // These start as null, which `GoalJson` does not accept, hence the separate object and the
    // cast through `unknown` below.
    const empty = {
      id: null,
      createdAt: null,
      updatedAt: null,
      userId: null,
      startDate: null,
      endDate: null,
      teamId: null,
      progress: null,
    };
    return {
      ...(empty as unknown as GoalJson),
      basis: "GOAL_BASIS_DOCUMENT",
      userName: "",
      name: "",
      description: "",
      status: "GOAL_STATUS_ACTIVE",
      currencyType: "CURRENCY_TYPE_BRL",
      teamName: "",
      teamConfiguration: {
        dailyValueGoal: 0,
        weeklyValueGoal: 0,
        monthlyValueGoal: 0,
        dailySalesQuantity: 0,
        weeklySalesQuantity: 0,
        monthlySalesQuantity: 0,
        useValueAsCriteria: true,
      },
      salespeople: [],
      rewards: [],
    };
  }

  /**
   * Changes the given goal in place. `??=` replaces only null and undefined, so an existing empty
   * list stays the same array. A configuration added here carries no targets; `figuresOf` counts
   * such missing targets as 0.
   */
  override setModel(goal: GoalJson): void {
    goal.teamConfiguration ??= { useValueAsCriteria: true };
    goal.salespeople ??= [];
    goal.rewards ??= [];
  }

  override async crudList(params: GoalListParams = {}): Promise<GoalJson[]> {
    const {
      main,
      conditions,
      orConditions,
      limit,
      page,
      ids,
      orderBy,
      status,
      startDateGte,
      startDateLte,
      onlyActive,
      teamId,
      salespersonId,
    } = params;
    // Spreading a falsy value adds no key, so an empty status, a null date, an unticked
    // `onlyActive` or a `page` of 0 is omitted and not sent as a value. An empty `ids` array is
    // truthy and is still sent. The condition lists are copied, which leaves the caller's arrays
    // apart from the request.
    const request: ListGoalRequestJson = {
      filter: {
        main: main ?? "",
        conditions: [...(conditions ?? [])],
        orConditions: [...(orConditions ?? [])],
        ...(limit && { limit }),
        ...(page && { page }),
        ...(ids && { ids }),
        ...(orderBy && { orderBy }),
      },
      ...(status && { status }),
      ...(startDateGte && { startDateGte: this.toTimestamp(startDateGte) }),
      ...(startDateLte && { startDateLte: this.toTimestamp(startDateLte) }),
      ...(onlyActive && { onlyActive }),
      ...(teamId && { teamId }),
      ...(salespersonId && { salespersonId }),
    };
    try {
      // The `await` has to stay inside the `try`: returning the bare promise would let a rejection
      // bypass the `catch`. A response without a list counts as no goals.
      return (await this.call(calls.listGoal, request)).goalList ?? [];
    } catch (failure) {
      // Logged and thrown again, so the caller can tell a failed search from an empty one.
      console.error("Erro ao listar metas de vendas:", failure);
      throw failure;
    }
  }

  /**
   * Works on a shallow copy, so the goal being edited keeps its own dates and tag text. An empty
   * date becomes undefined. Tags typed as "vip, , norte" become ["vip", "norte"] on a copied
   * reward, while a reward whose tags are already a list is passed on as the same object.
   */
  override prepareRecord(goal: GoalJson): AnyRecord {
    const { startDate, endDate, salespeople, rewards } = goal;
    return {
      ...goal,
      startDate: startDate ? this.toTimestamp(startDate) : undefined,
      endDate: endDate ? this.toTimestamp(endDate) : undefined,
      salespeople: salespeople ?? [],
      rewards: (rewards ?? []).map((reward): RewardJson =>
        typeof reward.tags === "string" ? { ...reward, tags: tagsOf(reward.tags) } : reward,
      ),
    };
  }

  /**
   * Returns an HTML string for the three drawn columns and an empty object for the rest.
   */
  styleCell(column: string, row: GoalJson): string | object {
    if (column === "status") {
      if (!row.status) return {};
      // A status missing from `states` shows its raw code in a neutral badge with a question icon,
      // so an unfamiliar value neither breaks the grid nor disappears.
      const [text, kind, icon] = states[row.status] ?? [row.status, "default", "ri-question-line"];
      return statusBadgeHtml(text, kind, icon);
    }
    if (column === "progress") return progressHtml(row);
    if (column === "salespeople") return statusBadgeHtml(`${row.salespeople?.length ?? 0} vendedor(es)`);
    return {};
  }

  /**
   * Hands the response back as it is; the record held by this service is not updated here, so
   * showing new figures is up to the caller.
   */
  recalcular(goalId: string): Promise<RecalculateProgressResponseJson> {
    return this.call(calls.recalculateProgress, { goalId });
  }

  /**
   * `once` travels in the call's options, apart from the request body, and is simply undefined
   * when the caller gives none.
   */
  replicar(goalId: string, once?: OnceKey): Promise<ReplicateGoalResponseJson> {
    return this.call(calls.replicateGoal, { goalId }, { once });
  }
}
