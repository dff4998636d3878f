/** Cases and their messages. Every change of a conversation goes through here. */
import {
  CaseInteractionSchema,
  CaseSchema,
  type CaseAttachmentJson,
  type CaseAttachmentUploadJson,
  type CaseInteractionJson,
  type CaseJson,
  type CaseStatusJson,
} from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema, type SupportChannelJson } from "#schema/supportcenter/channel/channel_pb.js";
import { listPreview } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { eachOnce } from "../../core/pick.ts";
import { invalid, notFound } from "../../core/errors.ts";
import type { Records } from "../../core/records.ts";
import { addOwnerFiles } from "../files/shared/ownerFiles.ts";
import { passChange, passMessage, tellCase, tellMessage, tellTeam } from "./events.ts";
import { messageId } from "./shared/messageId.ts";

export { messageId };

export const OPEN: CaseStatusJson[] = ["CASE_STATUS_WAITING", "CASE_STATUS_IN_SERVICE"];
export const isOpen = ({ status }: CaseJson): boolean => OPEN.includes(status!);

export const casesOf = (context: Context): Records<typeof CaseSchema> => context.records(CaseSchema);
export const messagesOf = (context: Context): Records<typeof CaseInteractionSchema> =>
  context.records(CaseInteractionSchema);

export const now = () => new Date().toISOString();

/** The case, or the one into which it was merged; undefined if that was deleted. */
export function findCase(context: Context, id = ""): CaseJson | undefined {
  const seen = new Set<string>();
  for (let item = casesOf(context).find(id); item; item = casesOf(context).find(item.mergedIntoCaseId!)) {
    if (!item.mergedIntoCaseId || seen.has(item.id!)) return item;
    seen.add(item.id!);
  }
  return undefined;
}

export function getCase(context: Context, id = ""): CaseJson {
  const item = findCase(context, id);
  if (!item) throw notFound("Este atendimento não existe mais.");
  return item;
}

/** The conversations that match, newest first. A merged one is replaced by the case into which it was merged. */
export function conversationsOf(context: Context, match: CaseJson, limit = 50): CaseJson[] {
  const found = casesOf(context)
    .list({ match, orderBy: [{ fieldName: "lastActivityAt", direction: "DESC" }], limit })
    .map((item) => (item.mergedIntoCaseId ? findCase(context, item.id) : item))
    .filter((item) => item !== undefined);
  return eachOnce(found).sort((a, b) => (b.lastActivityAt ?? "").localeCompare(a.lastActivityAt ?? ""));
}

/** The open conversation that matches, also if it was merged. */
export const openCaseOf = (context: Context, match: CaseJson): CaseJson | undefined =>
  conversationsOf(context, match).find(isOpen);

/** The case and all cases that were merged into it. */
export const partsOf = (context: Context, item: CaseJson): CaseJson[] => [
  item,
  ...casesOf(context)
    .list({ match: { mergedIntoCaseId: item.id } })
    .flatMap((part) => partsOf(context, part)),
];

/** The customer's last message. */
export const lastWordIn = (context: Context, { id }: CaseJson): CaseInteractionJson | undefined =>
  messagesOf(context).first({
    match: { caseId: id, authorType: "CASE_AUTHOR_TYPE_VISITOR" },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
  });

export const numberText = ({ number, title }: CaseJson): string => (Number(number) ? `#${number}` : (title ?? ""));

/** Changes a case without a new version in its history, which shows only what people edit. */
export function changeCase(context: Context, id: string, changes: CaseJson): CaseJson {
  const before = casesOf(context).get(id);
  const after = { ...before, ...changes };
  const people = [after.operatorId, ...(after.joinedOperators ?? []).map((operator) => operator.id)];
  const stored = casesOf(context).update(
    id,
    { ...after, participantIds: [...new Set(people.filter(Boolean) as string[])] },
    { version: false },
  );
  tellCase(context, id);
  return stored;
}

export const channelOf = (context: Context, id = ""): SupportChannelJson | undefined =>
  context.records(SupportChannelSchema).find(id);
/**
 * The channel; also a deleted one as long as customers have open conversations there, but inactive, so that no new ones begin. Chats of sites end
 * at once.
 */
export function usableChannel(context: Context, id = ""): SupportChannelJson | undefined {
  const { store, orgId } = context;
  const known = channelOf(context, id);
  const gone = known ? undefined : (store.get(SupportChannelSchema.typeName, orgId, id)?.data as SupportChannelJson);
  if (!gone || gone.type === "CHANNEL_WEB") return known;
  const isTalkedOn = casesOf(context).exists({ match: { channelId: id, status: OPEN } });
  return isTalkedOn ? { ...gone, id, active: false } : undefined;
}
export const isActive = ({ active = true }: { active?: boolean }): boolean => active;

const MOST_FILES = 10;
const MOST_BYTES = 20 * 1024 * 1024;

/** Stores the files of a message. Their addresses are valid for five minutes. */
export function storeFiles(
  context: Context,
  caseId: string,
  uploads: readonly CaseAttachmentUploadJson[] = [],
): CaseAttachmentJson[] {
  if (uploads.length > MOST_FILES) throw invalid(`Uma mensagem leva até ${MOST_FILES} arquivos.`, "attachments");
  if (uploads.some(({ base64Content }) => !base64Content))
    throw invalid("Um dos arquivos chegou sem conteúdo.", "attachments");
  const bytes = uploads.reduce((sum, { base64Content = "" }) => sum + base64Content.length * 0.75, 0);
  if (bytes > MOST_BYTES + 100) throw invalid("Os arquivos de uma mensagem têm até 20 MB juntos.", "attachments");
  const files = uploads.map(({ name = "arquivo", contentType = "", base64Content }) => ({
    fileName: name,
    contentType: contentType.split(";")[0].trim().toLowerCase(),
    base64Content,
    restricted: true,
  }));
  return addOwnerFiles(
    context,
    { resource: "supportcenter/cases", id: caseId, pathTable: "support_case_attachments" },
    files,
  ).map((file) => ({
    fileId: file.id,
    name: file.fileName,
    contentType: file.contentType,
    size: String(file.fileSize ?? 0),
  }));
}

export type Author = Pick<CaseInteractionJson, "authorType" | "authorId" | "authorName" | "authorAvatar">;

/** The signed-in user as author of a message. */
export const ownAuthor = ({ user }: Context): Author => ({
  authorType: "CASE_AUTHOR_TYPE_OPERATOR",
  authorId: user.id,
  authorName: user.name,
  authorAvatar: user.avatarLink,
});

const senderType = ({ authorType }: CaseInteractionJson) =>
  authorType === "CASE_AUTHOR_TYPE_VISITOR" ? "visitor" : "operator";

/** What lists show of a case's last message. */
export const lastOf = (message: CaseInteractionJson): CaseJson => ({
  lastMessagePreview: listPreview({
    ...message,
    senderType: senderType(message),
    senderName: message.isBot ? "Assistente" : message.authorName,
  }),
  lastMessageChannel: message.channel,
  lastMessageInteractionId: message.id,
  lastMessageDeliveryStatus: message.channelMetadata?.delivery_status ?? "",
});

/** Whether the customer has written or called. If the company began, its first message is no answer: see `firstAnswerOf`. */
export const hasAsked = ({ lastVisitorMessageAt, waitingSince }: CaseJson): boolean =>
  Boolean(lastVisitorMessageAt || waitingSince);

/** Whether the case was imported and the customer has not written since: then it rings for nobody. */
export const isQuiet = ({ importedAt, lastVisitorMessageAt = "" }: CaseJson): boolean =>
  Boolean(importedAt && lastVisitorMessageAt <= importedAt);

/** What a new message changes in its case. */
function after(item: CaseJson, message: CaseInteractionJson): CaseJson {
  if (message.isSystem) return {};
  const interactionCount = (item.interactionCount ?? 0) + 1;
  // Notes and automatic messages are no answer: the list still shows the customer's question.
  if (message.isInternal || message.channelMetadata?.automatic === "true") return { interactionCount };
  const at = message.createdAt;
  const common = { ...lastOf(message), interactionCount, lastActivityAt: at };
  if (message.authorType === "CASE_AUTHOR_TYPE_VISITOR") {
    return {
      ...common,
      unreadCount: (item.unreadCount ?? 0) + 1,
      waitingSince: item.waitingSince ?? at,
      lastVisitorMessageAt: at,
    };
  }
  if (message.isBot) return { ...common, lastAnswerAt: at, waitingSince: undefined, aiSuggestion: undefined };
  return {
    ...common,
    unreadCount: 0,
    waitingSince: undefined,
    lastAnswerAt: at,
    firstResponseAt: item.firstResponseAt ?? (hasAsked(item) ? at : item.createdAt),
    rescuing: false,
    autoRepliedAt: undefined,
    aiSuggestion: undefined,
  };
}

/** Adds a message, note or system line to its case, and tells the open pages. */
export function addMessage(
  context: Context,
  item: CaseJson,
  given: CaseInteractionJson,
  isNew = false,
): { item: CaseJson; message: CaseInteractionJson } {
  return context.transaction(() => {
    const createdAt = given.createdAt ?? now();
    const message = messagesOf(context).create(
      { ...given, caseId: item.id, createdAt },
      messageId(Date.parse(createdAt)),
    );
    const changed = changeCase(context, item.id!, after(casesOf(context).get(item.id!), message));
    tellMessage(context, changed, message);
    passMessage(context, { item: changed, message, isNew });
    return { item: changed, message };
  });
}

/** Adds a system line such as "Camila assumiu", which the conversation shows but which is no message. */
export const addLine = (
  context: Context,
  item: CaseJson,
  content: string,
  facts: Record<string, string> = {},
  more: CaseInteractionJson = {},
): CaseJson =>
  addMessage(context, item, {
    ...more,
    content,
    authorType: "CASE_AUTHOR_TYPE_SYSTEM",
    authorName: "Sistema",
    isSystem: true,
    isInternal: true,
    channelMetadata: { signal: "true", ...facts },
  }).item;

/** Stores a changed message: an edit, a reaction or its delivery. */
export function changeMessage(
  context: Context,
  message: CaseInteractionJson,
  changes: CaseInteractionJson,
): CaseInteractionJson {
  const stored = messagesOf(context).update(message.id!, { ...message, ...changes }, { version: false });
  const item = casesOf(context).find(stored.caseId!);
  if (item?.lastMessageInteractionId === stored.id) changeCase(context, item!.id!, lastOf(stored));
  tellTeam(context, "message_updated", { case_id: stored.caseId, interaction: stored });
  passChange(context, stored, message);
  return stored;
}

export function getMessage(context: Context, caseId: string, id = ""): CaseInteractionJson {
  const message = messagesOf(context).find(id);
  if (!message || message.caseId !== caseId) throw notFound("Esta mensagem não existe mais.");
  return message;
}
