/** What the parts of the console share. One console has one of these. */
import { computed, reactive, shallowReactive, shallowRef } from "vue";
import type { OperatorJson, OperatorPreferencesJson } from "#schema/supportcenter/operator/operator_pb.js";
import type { QuickReplyJson } from "#schema/supportcenter/quickreply/quickreply_pb.js";
import type { CaseReplyChannelJson } from "#schema/supportcenter/case/case_pb.js";
import type { VisitorJson } from "#schema/supportcenter/visitor/visitor_pb.js";
import { useAppStore } from "@/core/stores/app";
import { type CaseRow } from "../shared/caseRow";
import { ChatService } from "../shared/ChatService";
import type { ListOrder } from "../shared/inbox";
import type { PhraseMemory } from "../shared/phrases";
import type { SupportChannel } from "../shared/SupportChannelService";
import { VisitorService } from "../shared/VisitorService";
import { knownTone, MESSAGE_TONE, messageTones, RING_TONE, ringTones, VOLUME } from "../shared/tones";
import { makeDrafts } from "./consoleDrafts";
import { useMessageStore } from "./messageStore";
import { isTransfer, type Ring, takesPart } from "./rings";

export type Tab = "inbox" | "mine" | "ai" | "triage" | "all";

export interface Preferences {
  muteSound: boolean;
  desktopNotifications: boolean;
  autoAccept: boolean;
  /** Missing: the company's setting decides. */
  signWithName?: boolean;
  openNextOnResolve: boolean;
  pinnedCaseIds: string[];
  ringTone: string;
  messageTone: string;
  soundVolume: number;
}

export const appliedPreferences = (record: OperatorPreferencesJson = {}): Preferences => ({
  muteSound: record.muteSound === true,
  desktopNotifications: record.desktopNotifications !== false,
  autoAccept: record.autoAccept === true,
  signWithName: typeof record.signWithName === "boolean" ? record.signWithName : undefined,
  openNextOnResolve: record.openNextOnResolve === true,
  pinnedCaseIds: record.pinnedCaseIds ?? [],
  ringTone: knownTone(record.ringTone, ringTones, RING_TONE),
  messageTone: knownTone(record.messageTone, messageTones, MESSAGE_TONE),
  soundVolume: record.soundVolume ?? VOLUME,
});

const belongsTo: Record<Tab, (item: CaseRow, userId: string) => boolean> = {
  inbox: (item) => item.status <= 2 && !item.operatorId && !item.botActive && !item.triageMode,
  mine: (item, userId) => item.status <= 2 && takesPart(item, userId),
  ai: (item) => item.status <= 2 && Boolean(item.botActive),
  triage: (item) => item.status <= 2 && Boolean(item.triageMode),
  all: () => true,
};

export function makeConsoleState() {
  const { infoLogin } = useAppStore();
  const service = new ChatService();
  const state = reactive({
    tab: "mine" as Tab,
    search: "",
    /** In the queue, whoever waits longest is the next one. */
    orders: { inbox: "aguardando" } as Partial<Record<Tab, ListOrder>>,
    get order(): ListOrder {
      return this.orders[this.tab] ?? "atividade";
    },
    set order(order: ListOrder) {
      this.orders[this.tab] = order;
    },
    limit: 50,
    groupField: "",
    totals: { inbox: 0, mine: 0, mineUnread: 0, ai: 0, triage: 0 },
    totalCount: 0,
    hasMore: false,
    /** Until the first list has come, nobody is told that it is empty. */
    isLoading: true,
    /** The last reload of the list failed, so that it may be out of date. */
    hasFailed: false,
    /** The console is the screen in front. */
    isActive: true,
    /** The operator has paused ringing. */
    isPaused: false,
    selectedId: "",
    preferences: appliedPreferences(),
    hasPreferences: false,
    autoCloseTimeoutMinutes: 0,
    alertTeamOnAiCases: false,
    phrases: { minhas: [], equipe: [] } as PhraseMemory,
  });
  const cases = shallowRef<CaseRow[]>([]);
  const selected = shallowRef<CaseRow>();
  const rings = shallowRef<Ring[]>([]);
  const operators = shallowRef<Record<string, OperatorJson>>({});
  const channels = shallowRef<Record<string, SupportChannel>>({});
  const quickReplies = shallowRef<QuickReplyJson[]>([]);
  const replyChannels = shallowRef<CaseReplyChannelJson[]>([]);
  const visitor = shallowRef<VisitorJson>();
  const advanced = shallowRef<{ conditions?: object[]; orConditions?: object[] }>({});
  const { discardDrafts, ...drafts } = makeDrafts();
  /** The reply channel that the operator has chosen, by conversation. */
  const chosenChannels = shallowReactive(new Map<string, CaseReplyChannelJson>());
  /** What was typed beside a conversation and is not saved yet, by its case and contact. */
  const keptDetails = new Map<string, object>();
  const typing = shallowReactive(new Map<string, { state: string; channel: number; until: number }>());
  const user = { id: infoLogin.userId, name: infoLogin.name };

  /** Drops the drafts of a deleted case, or the operator would be asked about them on leaving. */
  function dropDrafts(id: string) {
    discardDrafts(id);
    chosenChannels.delete(id);
    for (const key of keptDetails.keys()) if (key.startsWith(`${id} `)) keptDetails.delete(key);
  }

  /** Merges a case's newer state into its row; what came from the visitor's record stays. */
  function updateRow(id: string, changes: Partial<CaseRow>) {
    if (cases.value.some((item) => item.id === id))
      cases.value = cases.value.map((item) => (item.id === id ? { ...item, ...changes } : item));
    if (selected.value?.id === id) selected.value = { ...selected.value, ...changes };
  }

  const isFiltered = computed(() =>
    Boolean(state.search || advanced.value.conditions?.length || advanced.value.orConditions?.length),
  );
  const belongs = (item: CaseRow) => !item.mergedIntoCaseId && belongsTo[state.tab](item, user.id);
  /** The separate window that shows the open conversation. */
  const ownWindow = shallowRef<Window>();
  const isInView = () =>
    ownWindow.value
      ? ownWindow.value.document.hasFocus()
      : state.isActive && document.visibilityState === "visible" && document.hasFocus();

  return {
    service,
    visitors: new VisitorService(),
    messages: useMessageStore(),
    state,
    cases,
    selected,
    rings,
    operators,
    channels,
    quickReplies,
    replyChannels,
    visitor,
    advanced,
    ...drafts,
    chosenChannels,
    keptDetails,
    typing,
    user,
    dropDrafts,
    updateRow,
    isFiltered,
    belongs,
    ownWindow,
    isInView,
    isTransfer,
  };
}

export type Console = ReturnType<typeof makeConsoleState>;
