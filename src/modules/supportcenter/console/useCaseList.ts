/** The console's list: loading, order, groups, pins, and opening a case by its id or number. */
import { computed, nextTick, ref, shallowRef, watch } from "vue";
import { isNavigationFailure, useRoute, useRouter } from "vue-router";
import { $alert } from "@/core/dialogs";
import { filterService } from "@/core/filters/FilterService";
import { closeDesktopNotice } from "@/modules/notifications/shared/desktopNotification";
import { getErrorMessage } from "@/core/services/errors";
import { serverNow } from "@/core/services/serverClock";
import { type CaseRow, statusLabel } from "../shared/caseRow";
import { ChatService } from "../shared/ChatService";
import { buildConversationList, type FacetValue, groupConversations } from "../shared/inbox";
import { OperatorService } from "../shared/registers";
import { rebuildRings } from "./rings";
import type { Console, Tab } from "./state";

const PAGE = 50;
const TRIES = 6;
const WAIT_MS = 500;
const isNumber = (text: string) => /^\d{1,15}$/.test(text);

export const noticeTag = (caseId: string): string => `supportcenter-${caseId}`;

interface Hooks {
  /** Loads what belongs to the opened case. */
  opened: (item: CaseRow) => void;
  focus: (item: CaseRow) => void;
}

export function useCaseList(desk: Console, hooks: Hooks) {
  const { service, state, cases, selected, user, advanced } = desk;
  const [route, router] = [useRoute(), useRouter()];
  const facetValues = shallowRef<FacetValue[]>([]);
  const now = ref(Date.now());
  const history = shallowRef<{ rows: CaseRow[]; total: number }>({ rows: [], total: 0 });
  const operatorService = new OperatorService();
  let sequence = 0;
  /** Grows with each choice of the operator: what was opened for him meanwhile gives way. */
  let choice = 0;
  let pendingNumber = "";
  let isOpening = false;

  async function loadGroupCounts() {
    const field = state.groupField;
    if (!field || state.tab !== "all") return void (facetValues.value = []);
    const { conditions = [], orConditions = [] } = advanced.value;
    const filter = {
      ...(state.search && { main: state.search }),
      ...(conditions.length && { conditions }),
      ...(orConditions.length && { orConditions }),
    };
    try {
      const { fields = [] } = await filterService.fetchFacets({
        module: "supportcenter.case",
        filter,
        facetFields: [field],
      });
      if (field === state.groupField)
        facetValues.value = fields.find(({ fieldName }) => fieldName === field)?.values ?? [];
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao carregar a contagem por grupo:", error);
      facetValues.value = [];
    }
  }

  /** What the visitor's record told of a case is not in the list. */
  function withKnown(rows: CaseRow[]): CaseRow[] {
    const known = new Map(cases.value.map((item) => [item.id, item]));
    return rows.map((row) => ({ ...known.get(row.id), ...row }));
  }

  async function reload(): Promise<void> {
    const own = ++sequence;
    state.isLoading = true;
    const { tab, search, limit, order } = state;
    try {
      const rows = withKnown(
        await service.crudList({
          main: search,
          advanced: advanced.value,
          operatorId: tab === "mine" ? user.id : "",
          queue: tab,
          limit,
          orderBy:
            order === "aguardando"
              ? [{ fieldName: "waitingSince", direction: "ASC" }]
              : [{ fieldName: "lastActivityAt", direction: "DESC" }],
        }),
      );
      if (own !== sequence) return;
      state.hasFailed = false;
      state.totals = { ...service.tabTotals };
      state.totalCount = service.totalCount;
      state.hasMore = rows.length >= limit;
      const open = selected.value;
      if (open && !rows.some(({ id }) => id === open.id) && !desk.isFiltered.value && desk.belongs(open))
        rows.push(open);
      cases.value = rows;
      const fresh = open && rows.find(({ id }) => id === open.id);
      if (fresh && selected.value?.id === fresh.id) selected.value = { ...selected.value, ...fresh };
      if (state.groupField) void loadGroupCounts();
      if (state.isActive && pendingNumber && !isOpening) void openByNumber(pendingNumber);
      desk.rings.value = rebuildRings(desk.rings.value, rows, user.id, serverNow());
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao carregar conversas:", error);
      if (own === sequence) state.hasFailed = true;
    } finally {
      if (own === sequence) state.isLoading = false;
    }
  }

  let waiting: ReturnType<typeof setTimeout> | undefined;
  /** What happens in a busy minute loads the list once a second. */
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

  async function updateAddress(isByOperator: boolean) {
    if (!state.isActive || route.name !== "SupportCenterChat") return;
    const number = Number(selected.value?.number) ? String(BigInt(selected.value!.number!)) : "";
    // The details of a contact belong to the conversation beside which they were opened.
    const { caseId, conversationId, org, detalhes: _, ...query } = route.query;
    if ((route.params.number ?? "") === number && !caseId && !conversationId && !org) return;
    const target = { name: "SupportCenterChat", params: number ? { number } : {}, query };
    const failure = await (isByOperator && number ? router.push(target) : router.replace(target)).catch(
      (error: unknown) => error,
    );
    if (failure && !isNavigationFailure(failure, 16))
      console.warn("[SupportCenter Chat] Endereço do atendimento não atualizado:", failure);
  }

  /** Whoever clicks on a notice wants to see the console, whatever page he works on. */
  async function toFront() {
    if (state.isActive) return;
    await router.push({ name: "SupportCenterChat" });
    for (let wait = 0; !state.isActive && wait < 40; wait++) await new Promise((done) => setTimeout(done, 50));
  }

  async function loadHistory(item: CaseRow) {
    if (!item.visitorId) return void (history.value = { rows: [], total: 0 });
    try {
      const other = new ChatService();
      const rows = await other.crudList({ visitorId: item.visitorId, limit: 20 });
      if (state.selectedId !== item.id) return;
      const others = rows.filter(({ id }) => id !== item.id);
      history.value = { rows: others, total: Math.max(other.totalCount - 1, others.length) };
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao carregar o histórico do contato:", error);
      if (state.selectedId === item.id) history.value = { rows: [], total: 0 };
    }
  }

  function select(item: CaseRow, isByOperator = true) {
    if (isByOperator) choice++;
    if (item.id !== state.selectedId) {
      history.value = { rows: [], total: 0 };
      // Until its own are known, the last customer's ways of answering must not serve.
      desk.replyChannels.value = [];
      desk.visitor.value = undefined;
    }
    void closeDesktopNotice(noticeTag(item.id));
    state.selectedId = item.id;
    selected.value = item;
    if (item.number === pendingNumber) pendingNumber = "";
    void updateAddress(isByOperator);
    void nextTick(() => hooks.focus(item));
    hooks.opened(item);
    void loadHistory(item);
  }

  function unselect() {
    choice++;
    state.selectedId = "";
    selected.value = undefined;
    void updateAddress(true);
  }

  const putFirst = (item: CaseRow) => {
    cases.value = [item, ...cases.value.filter(({ id }) => id !== item.id)];
  };

  async function openById(id: string, isByOperator = true): Promise<boolean> {
    if (!id) return false;
    if (isNumber(id)) return openByNumber(id, isByOperator);
    const own = isByOperator ? ++choice : choice;
    for (let attempt = 0; attempt < TRIES; attempt++) {
      // Who chose another case by now stays there.
      if (own !== choice) return false;
      const known = cases.value.find((item) => item.id === id);
      const found = known ?? (await service.crudGet(id).catch(() => undefined));
      if (own !== choice) return false;
      if (found?.id) {
        if (!known) putFirst({ ...found, statusLabel: statusLabel(found.status) });
        select(found, false);
        return true;
      }
      console.warn("[SupportCenter Chat] Conversa ainda indisponivel, tentando novamente...");
      await new Promise((done) => setTimeout(done, WAIT_MS));
      await reload();
    }
    return false;
  }

  async function openByNumber(number: string, isByOperator = false): Promise<boolean> {
    const own = isByOperator ? ++choice : choice;
    const isAsked = (item?: CaseRow) => Boolean(item) && String(item!.number) === String(BigInt(number));
    const loaded = cases.value.find(isAsked);
    if (loaded) {
      select(loaded, false);
      return true;
    }
    isOpening = true;
    try {
      const [found] = await new ChatService().crudList({ main: number, limit: 1 });
      pendingNumber = "";
      // A merged case answers under the number of the one that it went into.
      if (own !== choice || !found || (!isAsked(found) && !(await wasMerged(found, number)))) return false;
      if (!desk.belongs(found)) {
        state.search = "";
        advanced.value = {};
        state.tab = "all";
        await reload();
        if (own !== choice) return false;
      }
      const row = cases.value.find(({ id }) => id === found.id);
      if (!row) putFirst(found);
      select(row ?? found, false);
      return true;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao buscar o atendimento pelo número:", error);
      return false;
    } finally {
      isOpening = false;
    }
  }

  const wasMerged = async (found: CaseRow, number: string) =>
    (await service.mergesInto(found.id).catch(() => [])).some(({ sourceNumber }) => String(sourceNumber) === number);

  async function togglePin(id = state.selectedId) {
    if (!id) return;
    let before = state.preferences.pinnedCaseIds;
    try {
      if (!state.hasPreferences) {
        // Pins that never loaded would be lost with the first new one.
        before = (await operatorService.getMyPreferences()).pinnedCaseIds ?? [];
        state.hasPreferences = true;
      }
      const pinnedCaseIds = before.includes(id) ? before.filter((one) => one !== id) : [...before, id];
      state.preferences.pinnedCaseIds = pinnedCaseIds;
      await operatorService.updateMyPreferences({ pinnedCaseIds }, ["pinned_case_ids"]);
    } catch (error) {
      state.preferences.pinnedCaseIds = before;
      void $alert({
        title: "Fixar atendimento",
        text: getErrorMessage(error, "Não foi possível fixar o atendimento."),
        icon: "error",
      });
    }
  }

  function setTab(tab: Tab) {
    state.limit = PAGE;
    state.tab = tab;
    // Until its own have come, the others' cases must not pass for them.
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

  /** The case that the address names: when the console opens, and when somebody goes back in it. */
  function followAddress() {
    if (!state.isActive || route.name !== "SupportCenterChat") return;
    const id = String(route.query.caseId ?? route.query.conversationId ?? "");
    const number = String(route.params.number ?? "");
    if (id) void openById(id, true);
    else if (number && number !== selected.value?.number) {
      pendingNumber = number;
      if (cases.value.length || !state.isLoading) void openByNumber(number, true);
    }
  }
  watch(
    () => [route.params.number, route.query.caseId],
    ([number, id]) => {
      const isList = state.isActive && route.name === "SupportCenterChat" && !number && !id;
      // Back from a conversation is the list. One without a number has no address of its own.
      if (isList && Number(selected.value?.number)) unselect();
      else followAddress();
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
    history,
    focus: hooks.focus,
    reload,
    reloadSoon,
    select,
    unselect,
    toFront,
    openById,
    openByNumber,
    togglePin,
    setTab,
    followAddress,
    more: () => void (state.limit += PAGE),
    loadHistory,
    stop,
  };
}

export type CaseList = ReturnType<typeof useCaseList>;
