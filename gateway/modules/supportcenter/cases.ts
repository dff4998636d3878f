/** Cases and their messages as they are kept. Everything that happens in a conversation goes through here. */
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

/** The case, or the one into which it went; nothing where that is gone. */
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

/** Where conversations go on, the last one first: of a merged one, the case into which it went. */
export function conversationsOf(context: Context, match: CaseJson, limit = 50): CaseJson[] {
  const found = casesOf(context)
    .list({ match, orderBy: [{ fieldName: "lastActivityAt", direction: "DESC" }], limit })
    .map((item) => (item.mergedIntoCaseId ? findCase(context, item.id) : item))
    .filter((item) => item !== undefined);
  return [...new Map(found.map((item) => [item.id, item])).values()].sort((a, b) =>
    (b.lastActivityAt ?? "").localeCompare(a.lastActivityAt ?? ""),
  );
}

/** The one that somebody has open, wherever it goes on. */
export const openCaseOf = (context: Context, match: CaseJson): CaseJson | undefined =>
  conversationsOf(context, match).find(isOpen);

/** The case and all that went into it. */
export const partsOf = (context: Context, item: CaseJson): CaseJson[] => [
  item,
  ...casesOf(context)
    .list({ match: { mergedIntoCaseId: item.id } })
    .flatMap((part) => partsOf(context, part)),
];

/** What the customer wrote last. */
export const lastWordIn = (context: Context, { id }: CaseJson): CaseInteractionJson | undefined =>
  messagesOf(context).first({
    match: { caseId: id, authorType: "CASE_AUTHOR_TYPE_VISITOR" },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
  });

export const numberText = ({ number, title }: CaseJson): string => (Number(number) ? `#${number}` : (title ?? ""));

/** Steps and counters keep no version: the history tells what people changed. */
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
/** Also one that was deleted while customers were talking there: it opens nothing, and lets them end. On sites nothing is left of it. */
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

/** Stores the files of a message, whose addresses are good for five minutes. */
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

/** Who is signed in, as the author of a message. */
export const ownAuthor = ({ user }: Context): Author => ({
  authorType: "CASE_AUTHOR_TYPE_OPERATOR",
  authorId: user.id,
  authorName: user.name,
  authorAvatar: user.avatarLink,
});

const senderType = ({ authorType }: CaseInteractionJson) =>
  authorType === "CASE_AUTHOR_TYPE_VISITOR" ? "visitor" : "operator";

/** What the list says of the case's last message. */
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

/** The customer has written or called. Where the company began, its first word answers nobody: see `firstAnswerOf`. */
export const hasAsked = ({ lastVisitorMessageAt, waitingSince }: CaseJson): boolean =>
  Boolean(lastVisitorMessageAt || waitingSince);

/** Whether the case came in with a file: then it calls nobody until the customer writes again. */
export const isQuiet = ({ importedAt, lastVisitorMessageAt = "" }: CaseJson): boolean =>
  Boolean(importedAt && lastVisitorMessageAt <= importedAt);

/** How the message changes its case. */
function after(item: CaseJson, message: CaseInteractionJson): CaseJson {
  if (message.isSystem) return {};
  const interactionCount = (item.interactionCount ?? 0) + 1;
  // What goes out by itself answers nobody: the list goes on showing what the customer asked.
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

/** Adds a message, note or line to its case, and tells who has to know. */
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

/** A line such as "Camila assumiu": it belongs to the conversation, and is no message. */
export const addLine = (
  context: Context,
  item: CaseJson,
  content: string,
  facts: Record<string, string> = {},
): CaseJson =>
  addMessage(context, item, {
    content,
    authorType: "CASE_AUTHOR_TYPE_SYSTEM",
    authorName: "Sistema",
    isSystem: true,
    isInternal: true,
    channelMetadata: { signal: "true", ...facts },
  }).item;

/** Edits, reactions and delivery: the same message in a new state. */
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
