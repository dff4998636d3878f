/** Which case is open: by a click, by its id or number, and by the page's address. */
import { nextTick, shallowRef, watch } from "vue";
import { isNavigationFailure, useRoute, useRouter } from "vue-router";
import { useLoad } from "@/core/dialogs/useLoad";
import { closeDesktopNotice } from "@/modules/notifications/shared/desktopNotification";
import { type CaseRow, statusLabel } from "../shared/caseRow";
import { ChatService } from "../shared/ChatService";
import { logged } from "../shared/logged";
import type { Console } from "./state";

const TRIES = 6;
const WAIT_MS = 500;
const isNumber = (text: string) => /^\d{1,15}$/.test(text);

export const noticeTag = (caseId: string): string => `supportcenter-${caseId}`;

export interface OpeningHooks {
  /** Loads what belongs to the opened case. */
  opened: (item: CaseRow) => void;
  focus: (item: CaseRow) => void;
}

export function useCaseOpening(desk: Console, reload: () => Promise<unknown>, hooks: OpeningHooks) {
  const { service, state, cases, selected, advanced } = desk;
  const [route, router] = [useRoute(), useRouter()];
  /** Grows with each choice of the operator: what was opened for him meanwhile gives way. */
  let choice = 0;
  let pendingNumber = "";
  let isOpening = false;

  const history = shallowRef<{ rows: CaseRow[]; total: number }>({ rows: [], total: 0 });
  const recalling = useLoad();
  /** The contact's other conversations. */
  async function loadHistory({ id: own, visitorId }: CaseRow) {
    const other = new ChatService();
    await recalling.run(
      () => (visitorId ? other.crudList({ visitorId, limit: 20 }) : []),
      (rows) => {
        const others = rows.filter(({ id }) => id !== own);
        history.value = { rows: others, total: Math.max(other.totalCount - 1, others.length) };
      },
      {
        lost: (error) => {
          logged("carregar o histórico do contato")(error);
          history.value = { rows: [], total: 0 };
        },
      },
    );
  }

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

  function select(item: CaseRow, isByOperator = true) {
    if (isByOperator) choice++;
    if (item.id !== state.selectedId) {
      history.value = { rows: [], total: 0 };
      // Clear the reply channels of the customer before, until this one's are loaded.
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
      // The operator has chosen another case meanwhile.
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
      logged("buscar o atendimento pelo número")(error);
      return false;
    } finally {
      isOpening = false;
    }
  }

  const wasMerged = async (found: CaseRow, number: string) =>
    (await service.mergesInto(found.id).catch(() => [])).some(({ sourceNumber }) => String(sourceNumber) === number);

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

  /** A number that was asked for before the list was there. */
  function openPending() {
    if (state.isActive && pendingNumber && !isOpening) void openByNumber(pendingNumber);
  }

  return { history, loadHistory, toFront, select, unselect, openById, openByNumber, openPending, followAddress };
}
