/** The console's list: loading, order, groups, pins, and opening a case by its id or number. */
import { computed, ref, shallowRef, watch } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { filterService } from "@/core/filters/FilterService";
import { serverNow } from "@/core/services/serverClock";
import type { CaseRow } from "../shared/caseRow";
import { buildConversationList, type FacetValue, groupConversations } from "../shared/inbox";
import { OperatorService } from "../shared/registers";
import { logged } from "../shared/logged";
import { rebuildRings } from "./rings";
import type { Console, Tab } from "./state";
import { type OpeningHooks, useCaseOpening } from "./useCaseOpening";

const PAGE = 50;
export function useCaseList(desk: Console, hooks: OpeningHooks) {
  const { service, state, cases, selected, user, advanced } = desk;
  const facetValues = shallowRef<FacetValue[]>([]);
  const now = ref(Date.now());
  const operatorService = new OperatorService();
  const opening = useCaseOpening(desk, reload, hooks);

  const counting = useLoad();
  async function loadGroupCounts() {
    const field = state.groupField;
    if (!field || state.tab !== "all") {
      counting.drop();
      return void (facetValues.value = []);
    }
    const { conditions = [], orConditions = [] } = advanced.value;
    const filter = {
      ...(state.search && { main: state.search }),
      ...(conditions.length && { conditions }),
      ...(orConditions.length && { orConditions }),
    };
    const facets = { module: "supportcenter.case", filter, facetFields: [field] };
    await counting.run(
      () => filterService.fetchFacets(facets),
      ({ fields = [] }) => (facetValues.value = fields.find(({ fieldName }) => fieldName === field)?.values ?? []),
      {
        lost: (error) => {
          logged("carregar a contagem por grupo")(error);
          facetValues.value = [];
        },
      },
    );
  }

  /** Keeps members that came from the visitor's record, and that the list does not have. */
  function withKnown(rows: CaseRow[]): CaseRow[] {
    const known = new Map(cases.value.map((item) => [item.id, item]));
    return rows.map((row) => ({ ...known.get(row.id), ...row }));
  }

  function listCases() {
    const { tab, search: main, limit, order } = state;
    const orderBy =
      order === "aguardando"
        ? [{ fieldName: "waitingSince", direction: "ASC" as const }]
        : [{ fieldName: "lastActivityAt", direction: "DESC" as const }];
    const operatorId = tab === "mine" ? user.id : "";
    return service.crudList({ main, advanced: advanced.value, operatorId, queue: tab, limit, orderBy });
  }

  function takeList(found: CaseRow[], limit: number) {
    const rows = withKnown(found);
    state.hasFailed = false;
    state.totals = { ...service.tabTotals };
    state.totalCount = service.totalCount;
    state.hasMore = rows.length >= limit;
    const open = selected.value;
    if (open && !rows.some(({ id }) => id === open.id) && !desk.isFiltered.value && desk.belongs(open)) rows.push(open);
    cases.value = rows;
    const fresh = open && rows.find(({ id }) => id === open.id);
    if (fresh && selected.value?.id === fresh.id) selected.value = { ...selected.value, ...fresh };
    if (state.groupField) void loadGroupCounts();
    opening.openPending();
    desk.rings.value = rebuildRings(desk.rings.value, rows, user.id, serverNow());
  }

  const loading = useLoad();
  async function reload(): Promise<void> {
    state.isLoading = true;
    const { limit } = state;
    await loading.run(listCases, (found) => takeList(found, limit), {
      lost: (error) => {
        logged("carregar conversas")(error);
        state.hasFailed = true;
      },
    });
    state.isLoading = loading.isBusy;
  }

  let waiting: ReturnType<typeof setTimeout> | undefined;
  /** Reloads the list at most once a second (throttle). */
  function reloadSoon() {
    waiting ??= setTimeout(() => {
      waiting = undefined;
      void reload();
    }, 1000);
  }

  const list = computed(() => {
    const built = buildConversationList(cases.value, {
      limit: state.limit,
      now: now.value,
      selectedId: state.selectedId,
      ordem: state.order,
      fixadas: state.preferences.pinnedCaseIds,
    });
    const number = /^\s*#?0*(\d+)\s*$/.exec(state.search)?.[1];
    const asked = number && built.visible.find((card) => card.number === number);
    // Whoever types a number wants this case, whatever else holds the digits.
    return asked ? { ...built, visible: [asked, ...built.visible.filter((card) => card !== asked)] } : built;
  });
  const groups = computed(() =>
    state.groupField && state.tab === "all"
      ? groupConversations(list.value.visible, state.groupField, facetValues.value)
      : [],
  );

  const pinning = useWork("Fixar atendimento");
  async function togglePin(id = state.selectedId) {
    if (!id) return;
    let before = state.preferences.pinnedCaseIds;
    const pin = async () => {
      if (!state.hasPreferences) {
        // The pinned cases may not be loaded yet: load them first, or the first new pin would delete them.
        before = (await operatorService.getMyPreferences()).pinnedCaseIds ?? [];
        state.hasPreferences = true;
      }
      const pinnedCaseIds = before.includes(id) ? before.filter((one) => one !== id) : [...before, id];
      state.preferences.pinnedCaseIds = pinnedCaseIds;
      await operatorService.updateMyPreferences({ pinnedCaseIds }, ["pinned_case_ids"]);
    };
    await pinning.run(pin, {
      failed: "Não foi possível fixar o atendimento.",
      lost: () => (state.preferences.pinnedCaseIds = before),
    });
  }

  function setTab(tab: Tab) {
    state.limit = PAGE;
    state.tab = tab;
    // Hide cases of the former tab until those of the new one are loaded.
    cases.value = cases.value.filter(desk.belongs);
  }

  let typed: ReturnType<typeof setTimeout> | undefined;
  watch(
    () => [state.tab, state.order, state.limit, state.groupField, advanced.value],
    () => void reload(),
  );
  watch(
    () => state.search,
    () => {
      clearTimeout(typed);
      typed = setTimeout(() => void reload(), 300);
    },
  );

  const clock = setInterval(() => (now.value = Date.now()), 30_000);
  const stop = () => {
    clearInterval(clock);
    clearTimeout(waiting);
    clearTimeout(typed);
  };

  return {
    list,
    groups,
    focus: hooks.focus,
    reload,
    reloadSoon,
    ...opening,
    togglePin,
    setTab,
    more: () => void (state.limit += PAGE),
    stop,
  };
}

export type CaseList = ReturnType<typeof useCaseList>;
