/*
 * Keeps marketing campaigns for lists and forms, and drives their sending. Answers pass through
 * mapRecord, which converts status and dates and adds display texts; prepareRecord goes the other
 * way and leaves out counters and display texts. Dispatch, schedule, cancel and clone take the
 * open record unless an id is given. After them, refreshCampaignWithHistory can read the campaign
 * again, and take merges it if it is still the open one. Lists of sends and previews stand apart:
 * they return mapped values and leave the open record alone.
 */
import { CampaignService as calls } from "#schema/marketing/campaign/campaign_calls.js";
import type {
  CampaignJson,
  CampaignPreviewJson,
  CampaignSendJson,
  CampaignSettingsJson,
  ClickedLinkJson,
  DispatchEventJson,
  UnsubscribeReasonJson,
} from "#schema/marketing/campaign/campaign_pb.js";
import { type DateValue, dayBound, formatDatetime, toDate, toTimestamp } from "@/core/format/dates";
import { escapeHtml } from "@/core/format/html";
import { countText } from "@/core/format/numbers";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { hasErrorCode } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import {
  campaignStates,
  normalizeCampaignSendStatus,
  normalizeCampaignStatus,
  sendStatusRow,
  type StatusInfo,
  statusRow,
} from "./constants";
import { creativeChannels } from "./CreativeService";
import { campaignFields } from "./fields";

/**
 * Serves the type and the conversion at once: a name added here is typed as a Date in
 * CampaignRecord and converted by mapRecord.
 */
const dates = [
  "createdAt",
  "updatedAt",
  "scheduledAt",
  "sentAt",
  "completedAt",
  "dispatchStartedAt",
  "dispatchFinishedAt",
] as const;
type DateName = (typeof dates)[number];

/**
 * The campaign as the screens hold it, with a numeric status and real dates. The display texts at
 * the end are made by mapRecord and are not sent back by prepareRecord.
 */
export type CampaignRecord = Omit<CampaignJson, "status" | DateName> & { status?: number } & {
  [Name in DateName]?: Date | null;
} & {
  deliveryDisplay?: string;
  senderDisplay?: string;
  dispatchModeLabel?: string;
  sentByDisplay?: string;
};

/**
 * Used twice like `dates`: for the type of CampaignSend and for the conversion in mapCampaignSend.
 */
const sendDates = [
  "sentAt",
  "deliveredAt",
  "firstOpenedAt",
  "lastOpenedAt",
  "firstClickedAt",
  "lastClickedAt",
  "failedAt",
  "bouncedAt",
  "unsubscribedAt",
  "complainedAt",
] as const;
type SendDate = (typeof sendDates)[number];
export type CampaignSend = Omit<CampaignSendJson, "status" | SendDate> & { [Name in SendDate]?: Date | null } & {
  status: number;
  statusLabel: string;
  statusType: StatusInfo["type"];
  channelLabel: string;
  integrationDisplay: string;
};

export interface DispatchProgress {
  campaignId: string;
  executionId: string;
  stage: string;
  processed: number;
  total: number;
  sent: number;
  failed: number;
  message: string;
  timestamp: number;
}

/**
 * toPreviewContact fills `label` and `recipientDisplay` with a fallback text, so neither is left
 * empty; the other fields may be absent.
 */
interface PreviewContact {
  id?: string;
  name?: string;
  email?: string;
  phone?: string;
  recipientValue?: string;
  label: string;
  recipientDisplay: string;
}

/**
 * Spread into the dispatch and schedule requests. Both parts are optional, so a call without them
 * sends the id alone.
 */
interface SeenCampaign {
  seen?: CampaignJson;
  textRevision?: string;
}

export interface CampaignPreview {
  textRevision?: string;
  selectedContact: PreviewContact | null;
  contacts: PreviewContact[];
  missingVariables: string[];
  renderedSubject: string;
  renderedHtml: string;
  renderedText: string;
  recipientValue: string;
  channel: string;
  totalRecipients?: number;
  totalLeftOut?: number;
}

/**
 * Each name must be a key of `byMetric` in listCampaignSends, which translates it into conditions
 * of the request.
 */
export type SendMetric = "all" | "sent" | "opened" | "clicked" | "unsubscribed" | "failed";

interface SendFilters {
  limit?: number;
  skip?: number;
  metric?: SendMetric;
  channel?: string;
  status?: unknown;
  sentAtGte?: DateValue;
  sentAtLte?: DateValue;
  main?: string;
}

interface PreviewOptions {
  limit?: number;
  contactId?: string;
  htmlContent?: string;
  textContent?: string;
}

/**
 * Serves as a lower bound that any real moment passes: `openedAtGte` with this value asks for
 * messages opened at whatever time, which leaves out those never opened.
 */
const EPOCH = "1970-01-01T00:00:00Z";
const dispatchModes: Record<string, string> = {
  manual: "Envio manual",
  scheduled: "Envio programado",
  automation: "Automação",
};

/**
 * A function and not a constant, so that each record gets a `utm` object of its own and a change
 * in one does not show up in another.
 */
const defaultSettings = (): CampaignSettingsJson => ({
  utm: { source: "", medium: "", campaign: "", content: "", term: "" },
});
/**
 * Fills the absent entries of `utm` with empty texts: with only a source given, the other four
 * become "". It runs on loading and on saving and returns nothing but `utm`, so a new kind of
 * setting must be added here or it gets lost both ways.
 */
const normalizeSettings = (settings?: CampaignSettingsJson): CampaignSettingsJson => ({
  utm: { ...defaultSettings().utm, ...settings?.utm },
});

/**
 * 25 of 200 gives "12,5 %". The whole must not be zero; metricCell keeps to this by asking for no
 * share when its base is 0 or absent.
 */
const percent = (part: number, whole: number): string =>
  `${((part / whole) * 100).toLocaleString("pt-BR", { maximumFractionDigits: 1 })} %`;

/** A count with its share, and how often it happened where that differs. */
function metricCell(value = 0, base?: number, events?: number): string {
  // With value 40, base 200 and 55 events the cell shows 40, below it "20 %", and a tooltip with
  // the 55. With 40 events the tooltip is dropped, as it would only repeat the value.
  const share = base ? percent(value, base) : "";
  const hint = events && events > value ? ` title="${countText(events, "vez", "vezes")} ao todo"` : "";
  return `<span${hint} style="display:inline-flex;flex-direction:column;line-height:1.25;font-variant-numeric:tabular-nums"><span>${value.toLocaleString("pt-BR")}</span>${
    share ? `<small style="color:var(--text-muted)">${share}</small>` : ""
  }</span>`;
}

/**
 * Typed over all kinds of StatusInfo, so a new kind does not compile until it has a colour here.
 */
const colors: Record<StatusInfo["type"], string> = {
  default: "var(--text)",
  info: "var(--info)",
  warning: "var(--warning)",
  success: "var(--success)",
  danger: "var(--danger)",
};

/** Name and state in two lines. */
function campaignNameCell(row: CampaignRecord): string {
  const status = normalizeCampaignStatus(row.status);
  const { label, type } = statusRow(status);
  // States 3 and 5 show the day of sending, state 2 the planned day and hour. Each detail also
  // needs its value, and `filter(Boolean)` drops the rest, so a campaign with number 0 shows no
  // "#0".
  const isOut = status === 3 || status === 5;
  const details = [
    isOut && row.sentAt && `Enviada em ${formatDatetime(row.sentAt, "DD/MM/YYYY")}`,
    status === 2 && row.scheduledAt && `Sai em ${formatDatetime(row.scheduledAt, "DD/MM HH:mm")}`,
    row.number && `#${row.number}`,
  ].filter(Boolean);
  const dot =
    '<span style="display:inline-block;width:7px;height:7px;margin-right:5px;border-radius:50%;background:currentColor"></span>';
  // The result is inserted as HTML, so the details, the name and the label are escaped one by one;
  // only the fixed markup goes in as it is.
  const rest = details.length
    ? `<span style="color:var(--text-muted);font-weight:400"> · ${escapeHtml(details.join(" · "))}</span>`
    : "";
  return `<span style="display:inline-flex;flex-direction:column;line-height:1.35"><b>${escapeHtml(row.name || "Campanha")}</b><span style="color:${colors[type]};font-size:12px">${dot}${escapeHtml(label)}${rest}</span></span>`;
}

/**
 * The choice uses `||`, so an empty text passes on to the next candidate just as an absent one
 * does. A contact with nothing but a phone is labelled with that phone and has it as recipient
 * too.
 */
const toPreviewContact = (contact: AnyRecord): PreviewContact => ({
  ...contact,
  label: contact.name || contact.recipientValue || contact.email || contact.phone || "Contato sem nome",
  recipientDisplay: contact.recipientValue || contact.email || contact.phone || "-",
});

/**
 * "email" gives "E-mail". A channel that is not in the list keeps its raw value, so it stays
 * visible, and an absent one gives an empty text.
 */
export const getChannelLabel = (channel?: string): string =>
  creativeChannels.find(({ value }) => value === channel)?.text ?? channel ?? "";

/** Campaigns: one creative for the contacts of one segment. */
export class CampaignService extends BaseCrudService<CampaignRecord> {
  private readonly once = new OnceKeys();

  /**
   * The status filter skips the first of `campaignStates` with `slice(1)`, so `index + 1` is again
   * the number of the state: the entry at position 1 gets the label of statusRow(1). Without the
   * skip, or without the + 1, names and labels would be shifted against each other.
   */
  constructor() {
    super({
      calls,
      collectionPath: "/marketing/campaigns",
      entityKey: "campaign",
      filterModule: "marketing.campaign",
      fields: campaignFields,
      findViewModes: ["list", "report", { id: "mkt-dashboard", icon: "ri-pie-chart-2-line", hint: "Dashboard" }],
      findGridColumns: [
        { name: "name", caption: "Campanha", width: 280, cellTemplate: (_cell, { data }) => campaignNameCell(data) },
        {
          name: "channelLabel",
          sortBy: "channel",
          caption: "Canal",
          width: 100,
          cellTemplate: "custom-column-channel",
          calculateCellValue: ({ channel }) => getChannelLabel(channel),
        },
        { name: "folderName", caption: "Pasta", width: 150 },
        {
          name: "totalRecipients",
          caption: "Destinatários",
          width: 110,
          alignment: "center",
          cellTemplate: (_cell, { data }) => metricCell(data.totalRecipients),
        },
        {
          name: "totalOpened",
          caption: "Abriram",
          width: 100,
          alignment: "center",
          // The share is taken of the messages sent, not of the recipients: 30 opened of 120 sent
          // is 25 %, even where the campaign has 150 recipients.
          cellTemplate: (_cell, { data }) => metricCell(data.totalOpened, data.totalSent, data.totalOpenEvents),
        },
        {
          name: "totalClicked",
          caption: "Clicaram",
          width: 100,
          alignment: "center",
          cellTemplate: (_cell, { data }) => metricCell(data.totalClicked, data.totalSent, data.totalClickEvents),
        },
        {
          name: "totalUnsubscribed",
          caption: "Descadastros",
          width: 120,
          alignment: "center",
          cellTemplate: (_cell, { data }) => metricCell(data.totalUnsubscribed, data.totalSent),
        },
        { name: "segmentName", caption: "Segmento", width: 160 },
      ],
      findFilters: [
        { name: "main", type: "textbox", width: 340, label: "Buscar por número, campanha, segmento ou criativo" },
        {
          name: "channel",
          type: "combobox",
          label: "Canal",
          options: [{ value: "", text: "Todos" }, ...creativeChannels],
        },
        {
          name: "status",
          type: "combobox",
          label: "Status",
          options: [
            { value: "", text: "Todos" },
            ...campaignStates
              .slice(1)
              .map((name, index) => ({ value: `CAMPAIGN_STATUS_${name}`, text: statusRow(index + 1).label })),
          ],
        },
        { name: "scheduledAtGte", type: "date", label: "Agendada de" },
        { name: "scheduledAtLte", type: "date", label: "Agendada até" },
      ],
    });
    this.setRecord();
  }

  /**
   * mapRecord lays this under each answer, so a field that the server leaves out takes the value
   * given here. A new campaign thus starts in state 1 with tracking of openings switched on.
   */
  override getModel(): CampaignRecord {
    return {
      id: "",
      number: 0,
      name: "",
      segmentId: "",
      segmentName: "",
      folderId: "",
      folderName: "",
      channel: "",
      creativeId: "",
      creativeName: "",
      integrationId: "",
      integrationName: "",
      status: 1,
      subject: "",
      senderName: "",
      senderEmail: "",
      trackOpens: true,
      cost: 0,
      totalRecipients: 0,
      totalSent: 0,
      totalDelivered: 0,
      totalBounced: 0,
      totalOpened: 0,
      totalOpenEvents: 0,
      totalClicked: 0,
      totalClickEvents: 0,
      totalFailed: 0,
      totalUnsubscribed: 0,
      totalComplained: 0,
      clickedLinks: [],
      unsubscribeReasons: [],
      avgTimeToFirstOpenSeconds: 0,
      sentBy: "",
      sentByName: "",
      dispatchMode: "",
      errorMessage: "",
      createdAt: null,
      updatedAt: null,
      scheduledAt: null,
      sentAt: null,
      completedAt: null,
      automationId: "",
      settings: defaultSettings(),
      dispatchExecutionId: "",
      dispatchMonitorUrl: "",
      dispatchStartedAt: null,
      dispatchFinishedAt: null,
      dispatchProgressTotal: 0,
      dispatchProgressProcessed: 0,
      dispatchProgressSent: 0,
      dispatchProgressFailed: 0,
      dispatchLastError: "",
      sendHistory: [],
    };
  }

  override mapRecord(received: AnyRecord): CampaignRecord {
    const listOf = <Item>(value: unknown): Item[] => (Array.isArray(value) ? (value as Item[]) : []);
    // An empty id never counts as open, or two unsaved campaigns would be taken for the same one.
    // `record` may not be set yet when this runs, hence the `?.`.
    const isOpen = Boolean(received.id) && received.id === this.record?.id;
    // An answer without a history does not erase the one on screen: for the open campaign the
    // known entries are kept, for another one the history starts empty. An empty array in the
    // answer does replace it.
    const history = Array.isArray(received.sendHistory) ? received.sendHistory : isOpen ? this.record.sendHistory : [];
    // The order counts: the model comes first, the answer over it, and the converted fields last,
    // as they must replace the raw ones. An absent `trackOpens` means off for a stored campaign,
    // which has an id, but on for a new one.
    const record: CampaignRecord = {
      ...this.getModel(),
      ...received,
      status: normalizeCampaignStatus(received.status),
      ...Object.fromEntries(dates.map((name) => [name, toDate(received[name])])),
      sendHistory: listOf<DispatchEventJson>(history),
      clickedLinks: listOf<ClickedLinkJson>(received.clickedLinks),
      unsubscribeReasons: listOf<UnsubscribeReasonJson>(received.unsubscribeReasons),
      trackOpens: received.id ? received.trackOpens === true : received.trackOpens !== false,
      settings: normalizeSettings(received.settings as CampaignSettingsJson | undefined),
    };
    // Built from `record` and not from `received`, so the defaults are already in place. Empty
    // parts are dropped before joining: channel "email" without an account gives "E-mail", and
    // with neither it is "-".
    return {
      ...record,
      deliveryDisplay: [getChannelLabel(record.channel), record.integrationName].filter(Boolean).join(" · ") || "-",
      senderDisplay:
        [record.senderName, record.senderEmail && `<${record.senderEmail}>`].filter(Boolean).join(" ") || "-",
      dispatchModeLabel: dispatchModes[record.dispatchMode ?? ""] ?? record.dispatchMode ?? "",
      sentByDisplay: record.sentByName || record.sentBy || "-",
    };
  }

  /**
   * Names each field that is sent, so a new editable field has to be added here as well or it is
   * not saved. Counters, progress and the dates other than `scheduledAt` stay out. A status that
   * normalizes to 0 goes out as 1, and texts typed by hand are trimmed.
   */
  override prepareRecord(record: CampaignRecord): AnyRecord {
    const {
      id = "",
      segmentId = "",
      folderId = "",
      folderName = "",
      channel = "",
      creativeId = "",
      integrationId = "",
      integrationName = "",
      creativeName = "",
      segmentName = "",
      automationId = "",
    } = record;
    return {
      id,
      name: record.name?.trim() ?? "",
      segmentId,
      folderId,
      folderName,
      channel,
      creativeId,
      integrationId,
      integrationName,
      status: normalizeCampaignStatus(record.status) || 1,
      subject: record.subject?.trim() ?? "",
      senderName: record.senderName?.trim() ?? "",
      senderEmail: record.senderEmail?.trim() ?? "",
      trackOpens: record.trackOpens !== false,
      creativeName,
      segmentName,
      scheduledAt: toTimestamp(record.scheduledAt),
      automationId,
      settings: normalizeSettings(record.settings),
    };
  }

  getChannelLabel = getChannelLabel;
  getCampaignSendStatusInfo = sendStatusRow;

  /**
   * Makes a complete progress from a partial message: what the payload lacks becomes 0 or an empty
   * text, and what it has wins. A null in the payload would win too.
   */
  mapDispatchProgress(payload: AnyRecord = {}): DispatchProgress {
    return {
      campaignId: "",
      executionId: "",
      stage: "",
      processed: 0,
      total: 0,
      sent: 0,
      failed: 0,
      message: "",
      timestamp: 0,
      ...payload,
    };
  }

  // --- Sending. Each carries a key of its own: whatever is pressed twice or answered late, it goes out once.

  /** What the user has before his eyes: a sending that means it is refused where a colleague has changed it since. */
  asSeen(preview?: CampaignPreview): SeenCampaign {
    // Goes through prepareRecord, so it has the same form as a save and includes what is typed but
    // not yet saved. Without a preview the text revision is undefined.
    return { seen: this.prepareRecord(this.record), textRevision: preview?.textRevision };
  }

  /** Starts the sending now; it goes on by itself. */
  dispatchCampaign(id = this.record.id, seen: SeenCampaign = {}) {
    // With the empty default for `seen` the request holds the id alone, so there is no earlier
    // state to compare with. Pass the result of asSeen to have that comparison.
    return this.call(calls.dispatch, { id, ...seen }, { timeout: 60_000, once: this.once.of("dispatch", id) });
  }

  /** The answer to a dispatch may have got lost: then the campaign tells whether it went out. */
  async hasGoneOut(id: string, failure: unknown): Promise<boolean> {
    // Any other failure is an answer in itself, so the campaign is not read for it and counts as
    // not sent.
    if (!hasErrorCode(failure, "NO_RESPONSE")) return false;
    // States 2 to 5 count as gone out; 1 and anything from 6 upwards do not. If this reading fails
    // as well, its error reaches the caller, who then still does not know the outcome.
    const status = normalizeCampaignStatus((await this.read(id)).campaign?.status);
    return status > 1 && status < 6;
  }

  /** The campaign goes out at the record's `scheduledAt`. */
  scheduleDispatch(id = this.record.id, seen: SeenCampaign = {}) {
    return this.call(calls.schedule, { id, ...seen }, { timeout: 60_000 });
  }

  /** Takes a schedule back, or stops what is being sent. */
  cancelDispatch(id = this.record.id) {
    return this.call(calls.cancel, { id }, { timeout: 60_000 });
  }

  async cloneCampaign(id = this.record.id): Promise<{ record: CampaignRecord }> {
    const { campaign } = await this.call(calls.clone, { id }, { once: this.once.of("clone", id) });
    const record = this.mapRecord(campaign ?? {});
    // An answer without a campaign maps to the empty model, whose id is "". The list and the open
    // record then stay as they were, and the caller gets that empty record.
    if (record.id) {
      // The copy goes to the top, and a row with the same id is taken out first, so a repeated
      // answer does not list it twice. Index 0 belongs to this position: whoever puts the copy
      // elsewhere must change `currentIndex` too.
      this.list = [record, ...this.list.filter((row) => row.id !== record.id)];
      this.isNewRecord = false;
      this.currentIndex = 0;
      this.setRecord(record);
    }
    return { record };
  }

  /**
   * Returns the raw answer and changes nothing here; take is what brings it into the open record.
   */
  read(id = this.record.id) {
    return this.call(calls.get, { id });
  }

  /** A newer state of the open record; what was typed and not saved stays. */
  take({ campaign }: { campaign?: CampaignJson }): void {
    // The ids are compared when the answer arrives, not when it was asked for: if the user has
    // opened another campaign meanwhile, the answer is dropped. mapRecord runs while the record is
    // still open, so a history missing from the answer is kept.
    if (campaign?.id && this.record.id === campaign.id) this.mergeRecord(this.mapRecord(campaign));
  }

  async refreshCampaignWithHistory(id = this.record.id): Promise<void> {
    if (id) this.take(await this.read(id));
  }

  // --- What became of each message

  mapCampaignSend(item: AnyRecord): CampaignSend {
    // Label and type come from the raw status, while the row itself gets the normalized number;
    // the spread of `item` must stand before them so that it does not bring the raw values back.
    const { label, type } = sendStatusRow(item.status);
    return {
      ...item,
      status: normalizeCampaignSendStatus(item.status),
      ...Object.fromEntries(sendDates.map((name) => [name, toDate(item[name])])),
      statusLabel: label,
      statusType: type,
      channelLabel: getChannelLabel(item.channel),
      integrationDisplay: item.integrationName || item.integrationId || "-",
    };
  }

  async listCampaignSends(
    campaignId = "",
    { limit, skip = 0, metric = "all", channel = "", status, sentAtGte, sentAtLte, main = "" }: SendFilters = {},
  ): Promise<{ items: CampaignSend[]; hasNextPage: boolean }> {
    if (!campaignId) return { items: [], hasNextPage: false };
    // The page size stays between 1 and 100: no limit or 0 gives 50, 500 gives 100, and -3 gives
    // 1.
    const size = Math.min(Math.max(limit || 50, 1), 100);
    const bounds = {
      ...(sentAtGte && { sentAtGte: toTimestamp(sentAtGte) }),
      ...(sentAtLte && { sentAtLte: dayBound(sentAtLte, "to") }),
    };
    // Opened and clicked ask for a moment of that kind, unsubscribed and failed for a status
    // number. "all" adds no condition.
    const byMetric = {
      all: {},
      sent: { sentAtGte: EPOCH },
      opened: { openedAtGte: EPOCH },
      clicked: { clickedAtGte: EPOCH },
      unsubscribed: { status: 8 },
      failed: { status: 7 },
    }[metric];
    // One row more than the page is asked for, only to learn whether another page follows.
    // `byMetric` is spread last, so the status of "failed" or "unsubscribed" replaces the one
    // passed in.
    const request: AnyRecord = {
      campaignId,
      channel,
      status: normalizeCampaignSendStatus(status),
      ...bounds,
      filter: { limit: size + 1, skip: Math.max(0, skip), main: main.trim() },
      ...byMetric,
    };
    const answer: AnyRecord = await this.call(calls.listSends, request);
    // The list is accepted under either spelling of its name, and an answer without it counts as
    // empty.
    const list: AnyRecord[] = answer.campaignSendList ?? answer.campaign_send_list ?? [];
    // With a size of 50, an answer of 51 rows gives 50 items and a next page; 50 rows or fewer
    // mean that this is the last one. The extra row is not returned.
    return { items: list.slice(0, size).map((item) => this.mapCampaignSend(item)), hasNextPage: list.length > size };
  }

  // --- How it looks

  mapCampaignPreview(answer: CampaignPreviewJson = {}): CampaignPreview {
    // Called without an answer it gives an empty but complete preview, which getCreativePreview
    // returns when there is nothing to ask for. The contacts come after the spread, as they
    // replace the raw ones.
    return {
      missingVariables: [],
      renderedSubject: "",
      renderedHtml: "",
      renderedText: "",
      recipientValue: "",
      channel: "",
      ...answer,
      selectedContact: answer.selectedContact ? toPreviewContact(answer.selectedContact) : null,
      contacts: (answer.contacts ?? []).map(toPreviewContact),
    };
  }

  async getCreativePreview(
    creativeId = "",
    segmentId = "",
    { limit, contactId, htmlContent, textContent }: PreviewOptions = {},
  ): Promise<CampaignPreview> {
    // A preview needs both a text and somebody to read it, so until both are chosen no request is
    // made.
    if (!creativeId || !segmentId) return this.mapCampaignPreview();
    // Empty values are left out instead of sent as empty texts, so an empty editor does not pass
    // for content of its own.
    const given = {
      ...(contactId && { contactId }),
      ...(htmlContent && { htmlContent }),
      ...(textContent && { textContent }),
    };
    return this.mapCampaignPreview(
      await this.call(calls.previewCreative, { creativeId, segmentId, filter: { limit: limit || 20 }, ...given }),
    );
  }

  async getCampaignPreview(
    id = this.record.id,
    { contactId, limit = 20 }: PreviewOptions = {},
  ): Promise<CampaignPreview> {
    // The content cannot be replaced here as in getCreativePreview: of the options only the
    // contact and the limit are used.
    return this.mapCampaignPreview(await this.call(calls.preview, { id, limit, ...(contactId && { contactId }) }));
  }

  async simulateCreativeSend(
    creativeId = "",
    segmentId = "",
    { destination = "", contactId, htmlContent, textContent }: PreviewOptions & { destination?: string } = {},
  ): Promise<{ message?: string; destination?: string }> {
    // As in the preview, no request without both ids. The empty object carries no message, which
    // is how the caller can tell that nothing was tried.
    if (!creativeId || !segmentId) return {};
    const given = {
      ...(contactId && { contactId }),
      ...(htmlContent && { htmlContent }),
      ...(textContent && { textContent }),
    };
    return this.call(calls.simulateCreativeSend, { creativeId, segmentId, destination: destination.trim(), ...given });
  }

  simulateCampaignSend(
    id = this.record.id,
    { destination = "", contactId }: { destination?: string; contactId?: string } = {},
  ): Promise<{ message?: string; destination?: string }> {
    return this.call(calls.simulate, { id, destination: destination.trim(), ...(contactId && { contactId }) });
  }

  /** How many a campaign would reach by this channel and account. */
  /** Of a campaign that was stopped, only those who are left count. */
  countAudience(segmentId = "", channel = "", integrationId = "", campaignId = "") {
    return this.call(calls.countAudience, { segmentId, channel, integrationId, campaignId });
  }

  getDashboard(range: { from?: string; to?: string; channel?: string }) {
    return this.call(calls.dashboard, range);
  }

  override buildListRequest(params: ListParams): AnyRecord {
    // "Todos" sets no filter. The newest campaigns come first.
    const asked = Object.fromEntries(Object.entries(params).filter(([, value]) => value !== ""));
    // The default order applies only if the caller names none; an empty `orderBy` counts as none.
    // A request for given ids gets no order added. `asked` is spread first, so that the default
    // can replace an empty order.
    return super.buildListRequest({
      ...asked,
      ...(!params.ids && !params.orderBy?.length && { orderBy: [{ fieldName: "number", direction: "DESC" }] }),
    });
  }
}
