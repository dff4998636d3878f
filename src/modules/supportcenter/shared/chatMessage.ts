/** Messages as the chat view shows them, whatever they came from. */
import type { CaseInteractionJson, CaseLinkPreviewJson } from "#schema/supportcenter/case/case_pb.js";
import { callFromMetadata, type CallRecord } from "./calls";
import { channelNumber } from "./channelKinds";
import { parseSharedContacts, type SharedContact } from "./contacts";
import { parsePix, type PixPayment } from "./pixText";

export interface ChatAttachment {
  id: string;
  name: string;
  url: string;
  fileHash: string;
  format: string;
  size: number;
  transcription: string;
  /** The file's content in base64, where it travels with the message. */
  data?: string;
}

/**
 * Filled by fromInteraction alone; messages from events start with an empty list.
 */
interface ChatReaction {
  emoji: string;
  autor: string;
  autorId: string;
  daEquipe: boolean;
}

export interface ReplyPreview {
  interactionId: string;
  authorName: string;
  content: string;
  /**
   * 0 when the quoted message names no known channel, since toQuote converts it.
   */
  channel?: number;
}

/**
 * Both fromInteraction and fromEvent build this shape, from differently named sources, so a new
 * member usually needs a line in each of them.
 */
export interface ChatMessage {
  id: string;
  content: string;
  /**
   * A bot's stored message counts as "operator" here; `isBot` tells it apart.
   */
  senderType: "operator" | "visitor" | "system";
  senderId: string;
  /**
   * Both converters give this the same value as `senderId`.
   */
  authorId: string;
  senderName: string;
  authorAvatar: string;
  createdAt: string;
  editedAt: string;
  channel: number;
  channelId: string;
  channelName: string;
  isBot: boolean;
  isSystem: boolean;
  /**
   * In stored messages a signal is never a note, even where it is marked as internal; events bring
   * both flags separately.
   */
  isNote: boolean;
  /** A line such as "Camila assumiu": no note, no sound. */
  signal: boolean;
  deleted: boolean;
  attachments: ChatAttachment[];
  replyToInteractionId: string;
  replyPreview?: ReplyPreview;
  reactions: ChatReaction[];
  linkPreview?: CaseLinkPreviewJson;
  deliveryStatus: string;
  deliveryDetail: string;
  deliveryAt: string;
  forwarded: boolean;
  gif: boolean;
  /**
   * Read out of `content` only where the message is flagged as a shared contact; otherwise empty.
   */
  sharedContacts: SharedContact[];
  pix?: PixPayment;
  aiSuggestion: string;
  call?: CallRecord;
  /** In a line that tells of merged cases: the id by which the merge can be undone until `mergeUntil`. */
  mergeAuditId?: string;
  /** In a line that tells of merged contacts: the id by which the merge can be undone until `mergeUntil`. */
  visitorMergeAuditId?: string;
  /**
   * One time limit for both kinds of merge, whichever of the two ids is there.
   */
  mergeUntil?: string;
  /**
   * Neither converter here sets it.
   */
  mencoes?: { texto: string; id: string }[];
}

/** Who looks at the conversation, and whose it is. */
export interface Reader {
  /**
   * Compared with the author's id, so that the reader's own messages can bear his name when none
   * came along.
   */
  userId: string;
  userName: string;
  /**
   * Needed only for stored messages whose author type says nothing: senderOf then compares the
   * author with it.
   */
  visitorId?: string;
}

// eslint-disable-next-line @typescript-eslint/no-explicit-any -- as files travel in interactions, events and the team's own chat
export const toAttachment = (file: any): ChatAttachment => ({
  id: file.fileId ?? file.file_id ?? file.id ?? "",
  name: file.name ?? "",
  url: file.url ?? "",
  fileHash: file.fileHash ?? "",
  format: file.contentType ?? file.content_type ?? file.format ?? "",
  size: Number(file.size ?? 0),
  transcription: file.transcription ?? "",
  ...(file.data && { data: file.data as string }),
});

// eslint-disable-next-line @typescript-eslint/no-explicit-any
const toQuote = (quote: any): ReplyPreview | undefined =>
  quote && (quote.interactionId || quote.content)
    ? {
        interactionId: quote.interactionId ?? "",
        authorName: quote.authorName ?? "",
        content: quote.content ?? "",
        channel: channelNumber(quote.channel),
      }
    : undefined;

/**
 * Decides in steps from the surest fact to the weakest: the author type, then the system flag,
 * then the author's id. With an unspecified type, a visitorId of "v1" and no flag, the author "v1"
 * or none at all gives "visitor", and "u7" gives "operator".
 */
function senderOf(
  { authorType = "CASE_AUTHOR_TYPE_UNSPECIFIED", isSystem, authorId }: CaseInteractionJson,
  visitorId = "",
): ChatMessage["senderType"] {
  // Looks for the word within the longer enum name, so the prefix of the type does not matter.
  if (authorType.includes("VISITOR")) return "visitor";
  if (authorType.includes("SYSTEM")) return "system";
  if (authorType.includes("OPERATOR") || authorType.includes("BOT")) return "operator";
  if (isSystem) return "system";
  // Reached only when type and flag are silent. Without a `visitorId` from the reader, every
  // author who has an id counts as an operator.
  return !authorId || authorId === visitorId ? "visitor" : "operator";
}

/**
 * The name that came along wins; then "Sistema" for system lines, then the reader's own name. The
 * author's id must not be empty, or a message without an author would match a reader without an
 * id. Otherwise the name stays "", for the view to deal with.
 */
const nameOf = (name: string | undefined, sender: string, authorId: string, { userId, userName }: Reader) =>
  name || (sender === "system" ? "Sistema" : authorId && authorId === userId ? userName : "");

/**
 * Converts a stored message. What the schema has no member for, such as delivery state, calls, Pix
 * and merges, is read from its channel metadata.
 */
export function fromInteraction(message: CaseInteractionJson, reader: Reader): ChatMessage {
  // Metadata values are text, hence the comparisons with "true" below: a plain truth test would
  // take "false" for true.
  const { channelMetadata: facts = {}, authorId = "", content = "" } = message;
  // Settled first, because the name and `isSystem` both depend on it.
  const sender = senderOf(message, reader.visitorId);
  // Kept apart because it also decides that the message is not a note.
  const signal = facts.signal === "true";
  return {
    id: message.id ?? "",
    content,
    senderType: sender,
    senderId: authorId,
    authorId,
    senderName: nameOf(message.authorName, sender, authorId, reader),
    authorAvatar: message.authorAvatar ?? "",
    createdAt: message.createdAt ?? "",
    editedAt: message.editedAt ?? "",
    channel: channelNumber(message.channel),
    channelId: message.channelId ?? "",
    channelName: message.channelName ?? "",
    isBot: Boolean(message.isBot) || Boolean(message.authorType?.includes("BOT")),
    isSystem: Boolean(message.isSystem) || sender === "system",
    isNote: Boolean(message.isInternal) && !signal,
    signal,
    deleted: Boolean(message.deleted),
    attachments: (message.attachments ?? []).map(toAttachment),
    replyToInteractionId: message.replyToInteractionId ?? "",
    replyPreview: toQuote(message.replyPreview),
    reactions: (message.reactions ?? []).map(({ emoji = "", authorName = "", authorId: autorId = "", authorType }) => ({
      emoji,
      autor: authorName,
      autorId,
      daEquipe: !authorType?.includes("VISITOR"),
    })),
    linkPreview: message.linkPreview,
    deliveryStatus: facts.delivery_status ?? "",
    deliveryDetail: facts.delivery_detail ?? "",
    deliveryAt: facts.delivery_at ?? "",
    forwarded: facts.forwarded === "true",
    gif: facts.gif === "true",
    sharedContacts: facts.shared_contact === "true" ? parseSharedContacts(content, facts.shared_contact_photos) : [],
    pix: facts.pix === "true" ? parsePix(content) : undefined,
    aiSuggestion: facts.ai_suggestion ?? "",
    call: callFromMetadata(facts, message.id ?? "") ?? undefined,
    mergeAuditId: facts.merge_audit_id,
    visitorMergeAuditId: facts.visitor_merge_audit_id,
    mergeUntil: facts.merge_until,
  };
}

/** An event of the realtime hub, whose keys are written in snake case. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any
export function fromEvent(data: any, reader: Reader): ChatMessage {
  // Events state the sender directly, so senderOf is not used; a missing or empty type counts as
  // the visitor.
  const sender: ChatMessage["senderType"] = data.sender_type || "visitor";
  const content: string = data.content ?? "";
  // An event without a time is dated now, so that it still has a place in the conversation.
  const createdAt: string = data.created_at ?? new Date().toISOString();
  const authorId: string = data.sender_id ?? "";
  // The call's facts come in an object of their own, with the same "call_" keys as in the
  // metadata. Without a `call_status` the result is null, which becomes undefined below.
  const call = data.call && callFromMetadata(data.call, data.id ?? "");
  // Without any id, one is made of the event's own time and the text, not of `createdAt`: the
  // current time would give the same event a new id on each conversion. Two events that lack id
  // and time and have the same text therefore share one, such as "|Oi".
  return {
    id: data.id ?? data.message_id ?? `${data.created_at ?? ""}|${content}`,
    content,
    senderType: sender,
    senderId: authorId,
    authorId,
    senderName: nameOf(data.sender_name, sender, authorId, reader),
    authorAvatar: data.sender_avatar ?? "",
    createdAt,
    editedAt: "",
    channel: channelNumber(data.channel),
    channelId: data.channel_id ?? "",
    channelName: data.channel_name ?? "",
    isBot: Boolean(data.is_bot),
    isSystem: Boolean(data.is_system),
    isNote: Boolean(data.is_note),
    signal: Boolean(data.signal),
    deleted: Boolean(data.deleted),
    attachments: (data.attachments ?? []).map(toAttachment),
    replyToInteractionId: data.reply_to_interaction_id ?? "",
    replyPreview: toQuote(data.reply_preview),
    reactions: [],
    deliveryStatus: data.delivery_status ?? "",
    deliveryDetail: "",
    deliveryAt: "",
    forwarded: Boolean(data.forwarded),
    gif: Boolean(data.gif),
    sharedContacts: data.shared_contact ? parseSharedContacts(content, data.shared_contact_photos) : [],
    pix: data.pix ? parsePix(content) : undefined,
    aiSuggestion: data.ai_suggestion ?? "",
    mergeAuditId: data.merge_audit_id,
    visitorMergeAuditId: data.visitor_merge_audit_id,
    mergeUntil: data.merge_until,
    call: call ?? undefined,
  };
}
