/** The console's list: its cards, their order and their groups. */
import { formatDatetime } from "@/core/format/dates";
import { formatPhone } from "@/core/format/text";
import type { CaseRow } from "./caseRow";
import { durationText } from "./calls";
import { CHANNEL_KINDS, kindOfChannel } from "./channelKinds";
import { priorities, statuses } from "./states";

/**
 * "atividade" puts the latest activity first; "aguardando" puts whoever has waited longest first.
 */
export type ListOrder = "atividade" | "aguardando";

/**
 * The three values of `headerMeta` stand on the card a second time. `buildConversationCard` fills
 * both from one object, so they agree as long as nobody changes only one of them.
 */
export interface ConversationCard extends CaseRow {
  /**
   * The time the list was sorted by. In the order "aguardando" it is undefined for a case without
   * `waitingSince`, and `updatedAtLabel` is then "-".
   */
  activityTimestamp?: string;
  startedAt?: string;
  durationLabel: string;
  updatedAtLabel: string;
  headerMeta: { currentPageLink: string; channelLabel: string; lastActivityLabel: string };
  currentPageLink: string;
  channelLabel: string;
  lastActivityLabel: string;
  displayName: string;
  contactName: string;
  statusClass: string;
  previewText: string;
  unreadCount: number;
  /**
   * Set by `buildConversationList`; a card built directly lacks it.
   */
  fixada?: boolean;
}

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** "agora", "5 min", "3 h", "ontem", "12/10". */
export function agoText(time: string | undefined, now = Date.now()): string {
  if (!time) return "-";
  const passed = now - Date.parse(time);
  // A time slightly in the future, as when two clocks differ, gives a negative number and so also
  // "agora".
  if (passed < MINUTE) return "agora";
  if (passed < 60 * MINUTE) return `${Math.floor(passed / MINUTE)} min`;
  const day = (moment: number) => formatDatetime(moment, "YYYY-MM-DD");
  // From one hour on, a time of the same calendar day is shown as its clock time, such as "14:05".
  if (day(Date.parse(time)) === day(now)) return formatDatetime(time, "HH:mm");
  // Calendar days count, not 24 hours: at 10:00, something from 23:30 the evening before is
  // "ontem" after only ten and a half hours.
  if (day(Date.parse(time)) === day(now - DAY)) return "ontem";
  // The year is left out below 300 days, well before the same day and month could come round
  // again.
  return formatDatetime(time, passed < 300 * DAY ? "DD/MM" : "DD/MM/YYYY");
}

/** Visitors of a site may have no name yet. */
export const visitorDisplayName = ({ visitorName, visitorPhone, visitorEmail }: Partial<CaseRow>): string =>
  visitorName?.trim() || formatPhone(visitorPhone) || visitorEmail || "";

export function buildConversationCard(
  item: CaseRow,
  activityTimestamp: string | undefined,
  now = Date.now(),
): ConversationCard {
  const { createdAt: startedAt, closedAt, resolvedAt } = item;
  const contact = visitorDisplayName(item);
  // With the title "Pedido" and the contact "Rita", the card shows both. Without a title, "Rita"
  // moves up to `displayName` and `contactName` stays empty, so that the name is not shown twice.
  const title = item.title?.trim() ?? "";
  const headerMeta = {
    currentPageLink: item.currentPage ?? "",
    channelLabel: kindOfChannel(item.lastMessageChannel || item.channelOrigin)?.label ?? "",
    lastActivityLabel: agoText(item.lastActivityAt ?? item.updatedAt, now),
  };
  // `Date.parse("")` is NaN, so a case neither resolved nor closed is measured up to now. The
  // difference is in milliseconds and is divided by 1000 below: 30 minutes become 1800 seconds.
  const end = Date.parse(resolvedAt ?? closedAt ?? "") || now;
  return {
    ...item,
    activityTimestamp,
    startedAt,
    durationLabel: startedAt ? durationText((end - Date.parse(startedAt)) / 1000) : "-",
    updatedAtLabel: activityTimestamp ? agoText(activityTimestamp, now) : "-",
    headerMeta,
    ...headerMeta,
    displayName: title || contact || "Visitante",
    contactName: title && contact !== title ? contact : "",
    statusClass: statuses.find(({ value }) => value === item.status)?.color ?? "gray",
    previewText: item.lastMessagePreview || "Sem mensagem recente",
    unreadCount: item.unreadCount ?? 0,
  };
}

/** Who waits for us is ordered by his waiting; the others come after them. */
const activityOf = (item: CaseRow, order: ListOrder): string | undefined =>
  order === "aguardando" ? item.waitingSince : (item.lastActivityAt ?? item.updatedAt ?? item.createdAt);

interface ListOptions {
  limit?: number;
  now?: number;
  selectedId?: string;
  ordem?: ListOrder;
  /** Pinned cases. */
  fixadas?: readonly string[];
}

export function buildConversationList(
  cases: readonly CaseRow[],
  { limit = 50, now = Date.now(), selectedId = "", ordem = "atividade", fixadas = [] }: ListOptions = {},
): { visible: ConversationCard[]; hiddenCount: number; total: number } {
  // NaN and Infinity fall back to 50, and a negative limit shows none but the selected case.
  const most = Number.isFinite(limit) ? Math.max(0, limit) : 50;
  const pinned = new Set(fixadas);
  const entries = cases.map((item, place) => {
    const time = activityOf(item, ordem);
    // A missing time becomes NaN, which the sort must treat apart, since comparisons with NaN
    // would leave the order undefined.
    return { item, place, time, moment: time ? Date.parse(time) : NaN, isPinned: pinned.has(item.id) };
  });
  const direction = ordem === "aguardando" ? 1 : -1;
  // Pinned cases come first, then those with a time, then those without. Equal moments keep the
  // order in which they came, through `place`. For moments 100 and 200, "atividade" yields (100 -
  // 200) * -1 = 100, so the later one goes first.
  entries.sort((a, b) => {
    if (a.isPinned !== b.isPinned) return a.isPinned ? -1 : 1;
    const [isLate, isOther] = [Number.isNaN(a.moment), Number.isNaN(b.moment)];
    if (isLate !== isOther) return isLate ? 1 : -1;
    return (isLate ? 0 : (a.moment - b.moment) * direction) || a.place - b.place;
  });
  const shown = entries.slice(0, most);
  // The selected case stays in the list even beyond the limit, so there may be one card more than
  // `most`. Of 60 cases with a limit of 50 and the 55th selected, 51 are visible and 9 hidden.
  const selected = selectedId ? entries.slice(most).find(({ item }) => item.id === selectedId) : undefined;
  if (selected) shown.push(selected);
  return {
    visible: shown.map(({ item, time, isPinned }) => ({ ...buildConversationCard(item, time, now), fixada: isPinned })),
    hiddenCount: Math.max(0, cases.length - shown.length),
    total: cases.length,
  };
}

/** Stands for the group of those without a value. */
const EMPTY_GROUP = "__vazio__";

interface GroupField {
  key?: (value: unknown) => string;
  value?: (item: CaseRow) => unknown;
  label?: (key: string) => string;
  /** Member of the case that holds the group's name. */
  nameField?: keyof CaseRow;
  defaultLabel: string;
  emptyLabel: string;
}

/**
 * Brings an enum's name and its number to one key, the number as text. An unknown name and the
 * number 0 give "", the key of those without a value.
 */
const numberKey = (table: readonly { value: number; name: string }[]) => (value: unknown) =>
  String(
    typeof value === "string" && Number.isNaN(Number(value))
      ? (table.find(({ name }) => name === value)?.value ?? "")
      : value || "",
  );

/** By which fields the list can be grouped. */
export const groupFields: Record<string, GroupField & { caption: string }> = {
  status: {
    caption: "Situação",
    key: numberKey(statuses),
    label: (key) => statuses.find(({ value }) => String(value) === key)?.text ?? "",
    defaultLabel: "Situação",
    emptyLabel: "Sem situação",
  },
  operatorId: { caption: "Operador", nameField: "operatorName", defaultLabel: "Operador", emptyLabel: "Sem operador" },
  departmentId: {
    caption: "Departamento",
    nameField: "departmentName",
    defaultLabel: "Departamento",
    emptyLabel: "Sem departamento",
  },
  lastMessageChannel: {
    caption: "Canal",
    key: (value) => String(kindOfChannel(value)?.value ?? ""),
    label: (key) => CHANNEL_KINDS.find(({ value }) => String(value) === key)?.label ?? "",
    defaultLabel: "Canal",
    emptyLabel: "Sem canal",
  },
  priority: {
    caption: "Prioridade",
    key: numberKey(priorities),
    label: (key) => priorities.find(({ value }) => String(value) === key)?.text ?? "",
    defaultLabel: "Prioridade",
    emptyLabel: "Sem prioridade",
  },
};

export interface FacetValue {
  value?: string;
  count?: number | string;
  label?: string;
}

interface ConversationGroup<Item extends CaseRow = CaseRow> {
  key: string;
  label: string;
  count: number;
  items: Item[];
  channel: number;
}

export function groupConversations<Item extends CaseRow>(
  cases: readonly Item[],
  field: string,
  values: readonly FacetValue[] = [],
): ConversationGroup<Item>[] {
  const config = groupFields[field];
  if (!config) return [];
  // Cases and facets must pass through the same function, or one group would appear twice under
  // different keys.
  const keyOf = (value: unknown) =>
    value === EMPTY_GROUP || value == null || value === "" ? "" : (config.key ?? String)(value);
  const items = new Map<string, Item[]>();
  for (const item of cases) {
    const key = keyOf(config.value ? config.value(item) : item[field as keyof CaseRow]);
    items.set(key, [...(items.get(key) ?? []), item]);
  }
  const facets = new Map<string, { count: number; label: string }>();
  // Values that lead to the same key are added up: counts of 3 and "2" make 5. `Number` is needed
  // because a count may come as text. The first label that is not empty stays.
  for (const { value, count, label = "" } of values) {
    const key = keyOf(value);
    const known = facets.get(key);
    facets.set(key, { count: (known?.count ?? 0) + Number(count ?? 0), label: known?.label || label });
  }
  // The group without a value leads, then the facets in their given order, then keys found only
  // among the cases.
  return [...new Set(["", ...facets.keys(), ...items.keys()])].flatMap((key) => {
    const own = items.get(key) ?? [];
    // A facet may count more cases than are at hand, and the cases at hand may outnumber a facet:
    // 10 counted with 3 here gives 10, none counted with 3 here gives 3.
    const count = Math.max(facets.get(key)?.count ?? 0, own.length);
    if (!count) return [];
    const name = config.nameField ? String(own[0]?.[config.nameField] ?? "").trim() : "";
    // `name` is read from the group's first case, so it is empty for a group known only from its
    // facet.
    const label = key
      ? config.label?.(key) || facets.get(key)?.label || name || config.defaultLabel
      : config.emptyLabel;
    return [
      {
        key: key || EMPTY_GROUP,
        label,
        count,
        items: own,
        channel: field === "lastMessageChannel" && key ? Number(key) : 0,
      },
    ];
  });
}

/** Cases that can be linked to this one or merged with it, the likely ones first. */
export function linkCandidates<Item extends Pick<CaseRow, "id"> & Partial<CaseRow>>(
  item: Pick<CaseRow, "id" | "linkedCases">,
  suggested: readonly Item[],
  searched: readonly Item[],
): (Item & { sugerido: boolean })[] {
  // The case itself and those already linked to it are taken from the start.
  const taken = new Set<string | undefined>([item.id, ...(item.linkedCases ?? []).map(({ id }) => id)]);
  const all = [
    ...suggested.map((one) => ({ ...one, sugerido: true })),
    ...searched.map((one) => ({ ...one, sugerido: false })),
  ];
  // The filter notes each id it lets through, so the order of `all` matters: a case both suggested
  // and searched keeps its first entry, with `sugerido` true.
  return all.filter(({ id, mergedIntoCaseId }) => {
    if (!id || mergedIntoCaseId || taken.has(id)) return false;
    taken.add(id);
    return true;
  });
}
