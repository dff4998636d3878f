/*
 * Reads, sends and follows messages, and turns each stored one into a row that lists and
 * dashboards can show. Rows pass through mapRecord, which derives the short recipient text and the
 * failure reason from the message itself. The methods that work on the open message wait for the
 * server and then check that the same message is still open before they write to the shared
 * record. The column settings, option lists and badge styles come from the vocabulary, so that
 * codes are worded alike everywhere they are used.
 */
import { MessageService as calls } from "#schema/apps/message/message_calls.js";
import type { MessageJson, StatusJson } from "#schema/apps/message/message_pb.js";
import { formatPhone } from "@/core/format/text";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type OnceKey, OnceKeys } from "@/core/services/once";
import { isPhoneNumber, phoneDigits } from "./addresses";
import { computeDashboardMetrics } from "../metrics";
import { plainTextOf } from "./plainText";
import { badgeStyle, channels, historyTexts, priorityOptions, statuses, typeOptions } from "./vocabulary";

/**
 * Both added fields are derived by mapRecord from the participants and the tracking events; they
 * are worked out again from those rather than edited.
 */
export interface MessageRow extends MessageJson {
  /** Names the recipients in short. */
  recipientsSummary?: string;
  /** Why the sending failed; empty when nothing did. */
  failureReason?: string;
}

/** So many messages a dashboard shows by themselves. */
export const MOST_RECENT = 10;
/**
 * Left out of the dashboard's long query to keep it light. A row without these fields has an empty
 * headline and an empty recipient summary, so only code that counts by other fields can use it.
 */
const WORDS = ["participantIds", "participantNames", "title", "content", "interactions", "customFields"];

/**
 * Participants may be names, e-mail addresses or phones. Only what passes as a phone is reduced to
 * its digits and formatted; the rest is shown as it is.
 */
const readable = (address: string) => (isPhoneNumber(address) ? formatPhone(phoneDigits(address)) : address);

/**
 * The count comes from the ids, while the name shown is the first one known: three ids with the
 * names ["Ana"] give "Ana e mais 2".
 */
function summaryOf({ participantIds = [], participantNames = [] }: MessageJson): string {
  // An empty name falls through to the id, because || skips empty strings as well as missing ones.
  const first = readable(participantNames[0] || participantIds[0] || "");
  // Without ids this is -1, which the test below treats like a single recipient: no suffix is
  // added.
  const others = participantIds.length - 1;
  return others > 0 ? `${first} e mais ${others}` : first;
}

/**
 * A message can gather several failure events; the last one in the list explains the present
 * state. Old failures are ignored once the status is no longer failed.
 */
const failureOf = ({ status, trackingEvents = [] }: MessageJson): string =>
  status === "STATUS_FAILED"
    ? (trackingEvents.findLast(({ type }) => type === "TRACKING_EVENT_TYPE_FAILED")?.detail ?? "")
    : "";

/** A message in one line, without its greeting. */
export const headlineOf = ({ title, content = "", channel }: MessageJson): string =>
  title ||
  (channel === "CHANNEL_EMAIL" ? plainTextOf(content) : content)
    .replace(/^(olá|oi)[ ,!][^\n]*\n+/i, "")
    .replace(/\s+/g, " ")
    .slice(0, 160);

export class MessageService extends BaseCrudService<MessageRow> {
  static readonly typeOptions = typeOptions;
  static readonly priorityOptions = priorityOptions;
  static readonly badgeStyle = badgeStyle;
  /**
   * The cast lets any string in, so an unknown or missing status gives undefined, and callers must
   * allow for that.
   */
  static readonly statusMeta = (status?: string) => statuses[status as StatusJson];
  static readonly channelMeta = (channel?: string) => channels[channel as keyof typeof channels];

  readonly historyTexts = historyTexts;
  /**
   * Gives addInteraction its once key, looked up by message id and text together.
   */
  private readonly notes = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "message",
      filterModule: "message",
      findGridColumns: [
        { name: "createdAt", caption: "Data", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 140 },
        {
          name: "title",
          caption: "Mensagem",
          width: "*",
          minWidth: 220,
          openRecordLink: true,
          calculateCellValue: headlineOf,
        },
        { name: "recipientsSummary", caption: "Destinatário", width: 200, allowSorting: false },
        { name: "status", caption: "Situação", width: 100 },
        { name: "channel", caption: "Canal", width: 140 },
        { name: "failureReason", caption: "Motivo da falha", width: 210, allowSorting: false },
        { name: "type", caption: "Tipo", width: 140, visible: false },
        { name: "creatorName", caption: "Enviada por", width: 150, visible: false },
        { name: "integrationName", caption: "Conta de envio", width: 170, visible: false },
        { name: "priority", caption: "Prioridade", width: 110, visible: false },
      ],
      findFilters: [{ name: "main", label: "Buscar texto, destinatário ou quem enviou", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): MessageRow {
    return { title: "", content: "", participantIds: [], participantNames: [], interactions: [], trackingEvents: [] };
  }

  /**
   * The derived fields are spread last, so they replace fields of the same name in the incoming
   * message.
   */
  override mapRecord(message: AnyRecord): MessageRow {
    return { ...message, recipientsSummary: summaryOf(message), failureReason: failureOf(message) };
  }

  /**
   * The caller's parameters are spread after the default, so an orderBy of their own replaces the
   * newest-first order.
   */
  override buildListRequest(params: ListParams): AnyRecord {
    return super.buildListRequest({ orderBy: [{ fieldName: "createdAt", direction: "DESC" }], ...params });
  }

  getLabelFromOptions<Value>(options: readonly { value: Value; text: string }[], value: unknown): string | undefined {
    return options.find((option) => option.value === value)?.text;
  }

  /**
   * The messages of a period, newest first. Bounds are date-times; an empty one leaves the period open. Only the latest have their words and
   * recipients: whoever reads those of all has the customers' register, and is told of.
   */
  async listForDashboard({
    from = "",
    to = "",
    limit,
  }: {
    from?: string;
    to?: string;
    limit: number;
  }): Promise<MessageRow[]> {
    // Both conditions test the same field, so together they enclose the period.
    const bounds = [
      { fieldName: "createdAt", fieldType: "DATE_TIME", operator: "GTE", value: from },
      { fieldName: "createdAt", fieldType: "DATE_TIME", operator: "LTE", value: to },
    ];
    // Drops a condition whose bound is an empty string; with both empty, the whole register is
    // asked for, up to the limit.
    const conditions = bounds.filter(({ value }) => value);
    // Both requests use the same conditions and run side by side. The first fetches up to 10
    // messages in full, the second up to limit messages without their words. If either fails, the
    // whole call fails.
    const [latest, counted] = await Promise.all([
      this.crudList({ conditions, limit: MOST_RECENT }),
      this.crudList({ conditions, limit, excludeFields: WORDS }),
    ]);
    const whole = new Map(latest.map((message) => [message.id, message]));
    // The second list decides order and length, and full messages only take the place of their
    // light versions. With 300 counted and 10 full ones among them, 300 rows come back, 10 of them
    // with text.
    return counted.map((message) => whole.get(message.id) ?? message);
  }

  computeDashboardMetrics = computeDashboardMetrics;

  /** Shows how far the open message has come by now. */
  async follow(): Promise<void> {
    // The id is kept from before the wait. If the user opens another message meanwhile, the answer
    // is dropped instead of overwriting that one. A new message has no id and causes no request.
    const { id } = this.record;
    const [message] = id ? await this.crudListByIds([id]) : [];
    if (!message || this.record.id !== id) return;
    const { status, trackingEvents, failureReason } = message;
    // Only these three fields are copied, so whatever else the open record holds stays untouched.
    Object.assign(this.record, { status, trackingEvents, failureReason });
    this.syncBaseline();
  }

  /** Adds an interaction to the message that is open. */
  async addInteraction(text: string): Promise<void> {
    // Holds on to the record itself, since this.record may point to another message when the
    // answer arrives.
    const message = this.record;
    const request = { messageId: message.id, interaction: { content: text } };
    const { interaction } = await this.call(calls.addInteraction, request, { once: this.notes.of(message.id, text) });
    // Meanwhile another message may have been opened.
    if (this.record.id !== message.id || !interaction) return;
    // Builds a new list instead of pushing, which also covers a record that has no interactions
    // yet.
    this.record.interactions = [...(this.record.interactions ?? []), interaction];
    this.syncBaseline();
  }

  /** Sends messages that are given whole. */
  async send(messages: MessageJson[], once: OnceKey): Promise<MessageRow[]> {
    // The key comes from the caller here, so it is the caller who decides which attempts count as
    // the same sending.
    const { messages: sent = [] } = await this.call(calls.send, { messages }, { once });
    return this.mapList(sent);
  }
}
