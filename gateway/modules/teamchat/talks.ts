/** Conversations of the team chat, and who gets their events. Only participants know that a conversation exists. */
import {
  TeamMessageSchema,
  TeamTalkSchema,
  type TeamConversationJson,
  type TeamMemberJson,
  type TeamMessageJson,
  type TeamParticipantJson,
  type TeamTalkJson,
} from "#schema/teamchat/teamchat_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import type { Context } from "../../core/context.ts";
import { forbidden, notFound } from "../../core/errors.ts";
import { members } from "../../core/notifications.ts";
import { presence, publish } from "../../core/realtime.ts";
import type { Records } from "../../core/records.ts";
import { guardFiles } from "../files/shared/ownerFiles.ts";
import { messageId } from "../supportcenter/shared/messageId.ts";
import { statusOf } from "./shared/status.ts";

/**
 * The guard below and sendMessage must use this same name, since attachments are stored under it
 * with the conversation's id as their owner.
 */
export const FILES = "team-chat/conversations";

export const talksOf = (context: Context): Records<typeof TeamTalkSchema> => context.records(TeamTalkSchema);
export const messagesOf = (context: Context): Records<typeof TeamMessageSchema> => context.records(TeamMessageSchema);
export const now = (): string => new Date().toISOString();

/**
 * The stored list as it stands, which may still name people who have left the company and need not
 * name everybody in an open group.
 */
const memberIds = ({ members: list = [] }: TeamTalkJson) => list.map(({ userId = "" }) => userId);

/** The participants who still work here. Groups for the whole company include everybody. */
export function participantIds(context: Context, talk: TeamTalkJson): string[] {
  // For a closed group the stored list is cut down to current colleagues: members bia and caio,
  // with caio gone from the company, give only bia. With `autoAdd` the stored list plays no part.
  const company = members(context).map(({ id = "" }) => id);
  return talk.autoAdd ? company : memberIds(talk).filter((id) => company.includes(id));
}

/**
 * Unlike participantIds this doesn't ask whether the user still belongs to the company; it goes by
 * the flag and the stored list alone.
 */
export const takesPart = (context: Context, talk: TeamTalkJson, userId = context.user.id!): boolean =>
  talk.autoAdd === true || memberIds(talk).includes(userId);

// The id is that of the conversation which owns the file, so access to an attachment follows
// access to its conversation. A deleted conversation yields false as well.
guardFiles(FILES, (context, id) => {
  const talk = talksOf(context).find(id);
  return Boolean(talk && !context.support && takesPart(context, talk));
});

/** Refuses the support of the system's maker, which may see the company's records but not its team chat. */
export function demandColleague(context: Context): void {
  if (context.support) throw forbidden("O chat interno é só da equipe da empresa.");
}

/**
 * A conversation that doesn't exist and one the user has no part in give the same error, so an
 * outsider can't learn from the answer that an id is in use.
 */
export function getTalk(context: Context, id = ""): TeamTalkJson {
  demandColleague(context);
  const talk = talksOf(context).find(id);
  if (!talk || !takesPart(context, talk)) throw notFound("Esta conversa não existe mais.");
  return talk;
}

/**
 * People in an open group may have no entry of their own; they get a bare one, without read mark
 * or sound, which counts as nothing read and the default sound.
 */
export const memberOf = ({ members: list = [] }: TeamTalkJson, userId: string): TeamMemberJson =>
  list.find((member) => member.userId === userId) ?? { userId };

/** The conversation with changed settings of a member. */
export function withMember(talk: TeamTalkJson, userId: string, changes: TeamMemberJson): TeamTalkJson {
  // The changes come last and win, while settings they don't name, such as `joinedAt`, are kept.
  const member = { ...memberOf(talk, userId), ...changes };
  // Someone without an entry, as can happen in an open group, gets one appended here, so that a
  // read mark or sound has a place to be kept.
  const isKnown = talk.members?.some((one) => one.userId === userId);
  return {
    ...talk,
    members: isKnown
      ? talk.members!.map((one) => (one.userId === userId ? member : one))
      : [...(talk.members ?? []), member],
  };
}

/**
 * Takes the whole conversation. A caller whose object dates from before an addMessage would write
 * the earlier last message and read marks back, so it must fetch the conversation again first.
 */
export const saveTalk = (context: Context, talk: TeamTalkJson): TeamTalkJson =>
  talksOf(context).update(talk.id!, talk, { version: false });

const channel = ({ orgId }: Context, user: string) => channelAddress("team-chat", { org: orgId, user });

/**
 * Publishing is handed to `context.afterwards` instead of being done on the spot. The Set gives
 * each user one event even when lists overlap, as in updateGroup, which passes the earlier and the
 * later participants together.
 */
export function tell(context: Context, userIds: readonly string[], data: object): void {
  context.afterwards(() => {
    for (const userId of new Set(userIds)) publish(channel(context, userId), "team-chat", data);
  });
}

/**
 * Limits what is loaded to count unread messages, so the number shown for a conversation can't
 * exceed it.
 */
const MOST_UNREAD = 500;

function unreadOf(
  context: Context,
  { id, lastMessageId = "" }: TeamTalkJson,
  { readId = "" }: TeamMemberJson,
  userId: string,
): TeamMessageJson[] {
  // Ids are compared as strings, which relies on them sorting in the order of sending. A
  // conversation that is empty or read to its end is settled here without a query.
  if (!lastMessageId || lastMessageId <= readId) return [];
  const conditions = readId ? [{ fieldName: "id", operator: "GT", value: readId } as const] : [];
  // The filter runs after the limit: if 20 of the 500 newest messages are the user's own, 480 are
  // counted. Own messages, system lines and deleted messages never make a conversation unread.
  return messagesOf(context)
    .list({
      match: { conversationId: id },
      conditions,
      orderBy: [{ fieldName: "id", direction: "DESC" }],
      limit: MOST_UNREAD,
    })
    .filter(({ authorId, system, deleted }) => authorId !== userId && !system && !deleted);
}

const isForMe = ({ mentionAll, mentionUserIds = [] }: TeamMessageJson, userId: string) =>
  mentionAll === true || mentionUserIds.includes(userId);

/** A conversation as one of its participants sees it. */
export function conversationOf(context: Context, talk: TeamTalkJson, userId = context.user.id!): TeamConversationJson {
  const own = memberOf(talk, userId);
  const unread = unreadOf(context, talk, own, userId);
  // In a pair of ana and bia, ana gets bia here and bia gets ana. If no other member is found, the
  // user's own id is used; groups have an empty one.
  const otherId = talk.isGroup ? "" : (memberIds(talk).find((id) => id !== userId) ?? userId);
  const other = otherId ? context.users.find(otherId) : undefined;
  // `unread` runs from newest to oldest, so the first hit for `lastMentionAt` is the latest unread
  // mention. Once the conversation is read the field is undefined.
  return {
    conversationId: talk.id,
    title: talk.isGroup ? talk.name : (other?.name ?? "Ex-colega"),
    description: talk.description,
    icon: talk.icon,
    photoLink: other?.avatarLink ?? "",
    autoAdd: talk.autoAdd,
    unread: unread.length > 0,
    unreadMessages: unread.length,
    lastMessageAt: talk.lastMessageAt,
    lastMessageAuthorId: talk.lastMessageAuthorId,
    lastMessagePreview: talk.lastMessagePreview,
    lastMentionAt: unread.find((message) => isForMe(message, userId))?.createdAt,
    isGroup: talk.isGroup,
    userId: otherId,
    sound: own.sound ?? "TEAM_SOUND_ALL",
    createdById: talk.createdById,
    memberCount: participantIds(context, talk).length,
  };
}

/**
 * Sorted by the latest message first. Each conversation the user takes part in may cost a query of
 * its own for the unread messages.
 */
export function conversationsOf(context: Context, userId = context.user.id!): TeamConversationJson[] {
  return talksOf(context)
    .list({ orderBy: [{ fieldName: "lastMessageAt", direction: "DESC" }] })
    .filter((talk) => takesPart(context, talk, userId))
    .map((talk) => conversationOf(context, talk, userId));
}

export const unreadCount = (context: Context, userId = context.user.id!): number =>
  conversationsOf(context, userId).filter(({ unread }) => unread).length;

/**
 * Somebody counts as online when there is presence on the same channel that tell publishes to.
 * Without `member` the read marks stay undefined, as in the list of colleagues.
 */
export const shownPerson = (
  context: Context,
  { id = "", name, avatarLink }: UserJson,
  member: TeamMemberJson = {},
): TeamParticipantJson => ({
  id,
  name,
  avatarLink,
  status: statusOf(context, id),
  online: presence(channel(context, id)).length > 0,
  readAt: member.readAt,
  readId: member.readId,
});

/**
 * Goes through the company's users and not the ids, so the order is that of the company's list,
 * and each person comes with his own read mark.
 */
export const participantsOf = (context: Context, talk: TeamTalkJson): TeamParticipantJson[] => {
  const ids = new Set(participantIds(context, talk));
  return members(context)
    .filter(({ id = "" }) => ids.has(id))
    .map((user) => shownPerson(context, user, memberOf(talk, user.id!)));
};

/**
 * Runs of white space, line breaks too, become one space before the cut to 160 characters. Only a
 * message without text falls back to the name of its first file.
 */
const previewOf = ({ deleted, content = "", attachments = [] }: TeamMessageJson): string =>
  deleted
    ? "Mensagem apagada"
    : content.replace(/\s+/g, " ").trim().slice(0, 160) ||
      (attachments.length ? `Arquivo: ${attachments[0].name}` : "");

/** Adds a message to the conversation, and notifies its participants. */
export function addMessage(context: Context, talk: TeamTalkJson, given: TeamMessageJson): TeamMessageJson {
  const { id = "", name = "", avatarLink = "" } = context.user;
  const createdAt = given.createdAt ?? now();
  // The author's fields stand before `given` and can be replaced by it; the conversation and time
  // stand after it and can't. The id is built from the same `createdAt`, so that the order of ids
  // follows the time.
  const message = messagesOf(context).create(
    { authorId: id, authorName: name, authorAvatar: avatarLink, ...given, conversationId: talk.id, createdAt },
    messageId(Date.parse(createdAt)),
  );
  const last = {
    lastMessageAt: createdAt,
    lastMessageId: message.id,
    lastMessageAuthorId: message.authorId,
    lastMessagePreview: previewOf(message),
  };
  // The author has read all earlier messages.
  saveTalk(context, { ...withMember(talk, message.authorId!, { readId: message.id, readAt: createdAt }), ...last });
  tell(context, participantIds(context, talk), { type: "message", conversationId: talk.id, message });
  return message;
}

/**
 * The acting user is stored as the author of a system line too, so his read mark moves with it.
 * `system` keeps the line out of unread counts.
 */
export const addLine = (context: Context, talk: TeamTalkJson, content: string): TeamMessageJson =>
  addMessage(context, talk, { content, system: true });

export function changeMessage(
  context: Context,
  talk: TeamTalkJson,
  message: TeamMessageJson,
  changes: TeamMessageJson,
): TeamMessageJson {
  const stored = messagesOf(context).update(message.id!, { ...message, ...changes }, { version: false });
  // The conversation holds a copy of the last message's preview, which would go on showing the old
  // text after an edit or a deletion.
  if (talk.lastMessageId === stored.id) saveTalk(context, { ...talk, lastMessagePreview: previewOf(stored) });
  tell(context, participantIds(context, talk), { type: "updated", conversationId: talk.id, message: stored });
  return stored;
}
