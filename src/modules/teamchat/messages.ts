/** Messages of colleagues as the chat view shows them, and whom they name. */
import type { TeamMessageJson, TeamParticipantJson } from "#schema/teamchat/teamchat_pb.js";
import { type ChatMessage, toAttachment } from "../supportcenter/shared/chatMessage";
import type { Mentions } from "./TeamChatService";

/**
 * Stands in for a person in the list of mention words. `mentionsIn` does not put this id among the
 * user ids; it sets `mentionAll` instead.
 */
export const EVERYBODY = { id: "everybody", nome: "todos" };

type Named = Pick<TeamParticipantJson, "id" | "name">;

/** "@Ana Lima" names her, and not Ana. "@todos" is everybody in a group. */
export function mentionsIn(text: string, participants: readonly Named[], isGroup: boolean): Mentions {
  let rest = text;
  const mentionUserIds: string[] = [];
  // Longest name first, on a copy, since `sort` would reorder the caller's list.
  for (const { id = "", name = "" } of [...participants].sort(
    (a, b) => (b.name?.length ?? 0) - (a.name?.length ?? 0),
  )) {
    if (!name || !rest.includes(`@${name}`)) continue;
    mentionUserIds.push(id);
    rest = rest.replaceAll(`@${name}`, "");
  }
  return { mentionAll: isGroup && /@todos(?![\p{L}\d])/u.test(rest), mentionUserIds };
}

/**
 * The words that the view can recognize in a text. People without a name are left out, as a lone
 * "@" would match anywhere.
 */
export const mentionWords = (participants: readonly Named[], isGroup: boolean): { texto: string; id: string }[] => [
  ...participants.filter(({ name }) => name).map(({ id = "", name }) => ({ texto: `@${name}`, id })),
  ...(isGroup ? [{ texto: `@${EVERYBODY.nome}`, id: EVERYBODY.id }] : []),
];

/**
 * Fills the message type that is shared with the support center. Its fields for channels, bots,
 * notes and shared contacts have no counterpart here and get neutral values.
 */
export function toChatMessage(
  message: TeamMessageJson,
  myId: string,
  photo = "",
  mencoes: { texto: string; id: string }[] = [],
  status = "",
): ChatMessage {
  const {
    id = "",
    content = "",
    authorId = "",
    authorName = "",
    system = false,
    replyToMessageId = "",
    replyPreview,
  } = message;
  // The sides are borrowed from support: own messages stand as "operator", those of colleagues as
  // "visitor". A system message is neither, whoever its author is, and carries no delivery status.
  const isMine = authorId === myId;
  return {
    id,
    content,
    authorId,
    mencoes,
    senderType: system ? "system" : isMine ? "operator" : "visitor",
    senderId: authorId,
    senderName: authorName,
    authorAvatar: photo || (message.authorAvatar ?? ""),
    createdAt: message.createdAt ?? "",
    editedAt: message.editedAt ?? "",
    channel: 0,
    channelId: "",
    channelName: "",
    isBot: false,
    isSystem: system,
    isNote: false,
    signal: false,
    deleted: message.deleted ?? false,
    reactions: (message.reactions ?? []).map(({ emoji = "", userName = "", userId = "" }) => ({
      emoji,
      autor: userName,
      autorId: userId,
      daEquipe: true,
    })),
    attachments: (message.attachments ?? []).map((file) => ({ ...toAttachment(file), url: file.link ?? "" })),
    linkPreview: message.linkPreview,
    replyToInteractionId: replyToMessageId,
    replyPreview: replyPreview && {
      interactionId: replyPreview.messageId ?? "",
      authorName: replyPreview.authorName ?? "",
      content: replyPreview.content ?? "",
    },
    deliveryStatus: isMine && !system ? status : "",
    deliveryDetail: "",
    deliveryAt: "",
    forwarded: false,
    gif: false,
    sharedContacts: [],
    aiSuggestion: "",
  };
}
