/*
 * Handles the calls of the team chat service: conversations, groups, messages, files, read marks
 * and status. A call about one conversation loads it through getTalk, which turns away whoever has
 * no part in it, then changes records with the helpers of talks.ts and announces the change with
 * tell. Adding a message also changes the stored conversation, so handlers that go on working with
 * it after addLine fetch it again. Sending a message also notifies absent participants, and a
 * stored record of these notifications, shared with deleteGroup, keeps them from being repeated.
 */
import {
  TeamChatService,
  GroupFormSchema,
  type GroupFormJson,
  type TeamMessageJson,
  type TeamTalkJson,
} from "#schema/teamchat/teamchat_pb.js";
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import type { Context } from "../../core/context.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { changeNotices, defineEvent, members, notify } from "../../core/notifications.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { transcribe } from "../ai/shared/hearing.ts";
import { removeFile, signedAddress } from "../files/shared/contents.ts";
import { addOwnerFiles } from "../files/shared/ownerFiles.ts";
import { saveStatus, statusOf } from "./shared/status.ts";
import {
  addLine,
  addMessage,
  changeMessage,
  conversationOf,
  conversationsOf,
  demandColleague,
  FILES,
  getTalk,
  memberOf,
  messagesOf,
  now,
  participantIds,
  participantsOf,
  saveTalk,
  shownPerson,
  takesPart,
  talksOf,
  tell,
  unreadCount,
  withMember,
} from "./talks.ts";

const { method } = TeamChatService;
/**
 * listMessages loads one message more than this to find out whether there are older ones.
 */
const PAGE = 50;
const MOST_AT_ONCE = 500;

// No getTalk is involved here, so support has to be refused explicitly.
rule(method.listConversations, (_, context) => {
  demandColleague(context);
  const conversations = conversationsOf(context);
  const company = members(context);
  const { id = "" } = context.user;
  // Tell the colleagues that the user is online.
  tell(
    context,
    company.map((user) => user.id!).filter((userId) => userId !== id),
    { type: "status", userId: id, status: statusOf(context, id), online: true },
  );
  // This counts conversations with something unread, not messages. It uses the list already at
  // hand, since unreadCount would build all the conversations a second time.
  return {
    conversations,
    unreadCount: conversations.filter(({ unread }) => unread).length,
    people: company.map((user) => shownPerson(context, user)),
  };
});

/** Opens the conversation with a colleague; there is one for each pair. */
rule(method.openPair, ({ userId = "" }, context) =>
  context.transaction(() => {
    demandColleague(context);
    const own = context.user.id!;
    // Refuses the user himself, an empty id and anybody outside the company.
    if (userId === own || !members(context).some(({ id }) => id === userId))
      throw invalid("Escolha um colega da empresa.", "userId");
    // Sorting gives both sides the same key: ana opening bia and bia opening ana both look for
    // "ana bia", so the second call finds the conversation of the first.
    const pair = [own, userId].sort().join(" ");
    // Used for `lastMessageAt` as well, so that a conversation without messages has a place in the
    // list, which is sorted by that field.
    const at = now();
    const talk =
      talksOf(context).first({ match: { pair } }) ??
      talksOf(context).create({
        pair,
        createdById: own,
        createdAt: at,
        lastMessageAt: at,
        members: [
          { userId: own, joinedAt: at },
          { userId, joinedAt: at },
        ],
      });
    return { conversation: conversationOf(context, talk) };
  }),
);

/**
 * Builds the stored form of a group for both creating and updating. An empty `before` means a new
 * group.
 */
function groupOf(
  context: Context,
  { name = "", description, icon, autoAdd, memberIds = [] }: GroupFormJson = {},
  before: TeamTalkJson = {},
): TeamTalkJson {
  // A request without any group gets here with an empty name and is refused too.
  if (!name.trim()) throw invalid("Dê um nome ao grupo.", "group.name");
  // Ids outside this set are dropped without an error, so strangers can't be put into a group.
  const company = new Set(members(context).map(({ id }) => id));
  // Whoever is away for some weeks stays in.
  for (const { userId } of before.members ?? []) company.add(userId);
  // The creator takes part at first, and can leave later.
  const ids = [...new Set([...memberIds, ...(before.id ? [] : [context.user.id!])])].filter((id) => company.has(id));
  const at = now();
  // Spreading `before` keeps the id, the creator and the last message. Members who stay keep their
  // entry with its read mark and sound; only newcomers get a fresh one with the time of joining.
  return {
    ...before,
    isGroup: true,
    name: name.trim(),
    description: description?.trim(),
    icon,
    autoAdd,
    members: ids.map(
      (userId) => before.members?.find((member) => member.userId === userId) ?? { userId, joinedAt: at },
    ),
  };
}

rule(method.createGroup, ({ group }, context) =>
  context.transaction(() => {
    demandColleague(context);
    const at = now();
    const talk = talksOf(context).create({
      ...groupOf(context, group),
      createdById: context.user.id,
      createdAt: at,
      lastMessageAt: at,
    });
    // This makes the line the last message and moves the creator's read mark, so `talk` is
    // outdated from here on and the answer is built from a fresh copy.
    addLine(context, talk, `${context.user.name} criou o grupo`);
    return { conversation: conversationOf(context, talksOf(context).get(talk.id!)) };
  }),
);

/**
 * Conversations of two have no name or member list to change, and can't be deleted or left.
 */
const demandGroup = (talk: TeamTalkJson) => {
  if (!talk.isGroup) throw invalid("Esta conversa não é um grupo.", "conversationId");
};

/**
 * Joins names the Portuguese way, so two of them read "bia e caio". Users who can't be found any
 * more still get a place in the sentence.
 */
const namesOf = (context: Context, ids: readonly string[]) =>
  new Intl.ListFormat("pt-BR").format(ids.map((id) => context.users.find(id)?.name ?? "um ex-colega"));

/** Changes a group. Only the named members are added or removed, since a colleague may have changed others meanwhile. */
rule(method.updateGroup, ({ conversationId, group: sent = {}, addedIds = [], removedIds = [], updateMask }, context) =>
  context.transaction(() => {
    const before = getTalk(context, conversationId);
    demandGroup(before);
    const { name, description, icon, autoAdd } = before;
    // Only these four fields are taken over from the form. The members are worked out below from
    // `addedIds` and `removedIds`, so a form that shows an older list of members throws nobody
    // out.
    const group = changed(GroupFormSchema, { name, description, icon, autoAdd }, sent, updateMask);
    // The group was for the whole company until now: all of its users become members.
    const wasOpen = before.autoAdd && !group.autoAdd;
    // Closing an open group of ana, bia and caio with caio in `removedIds` leaves ana and bia. The
    // stored members alone wouldn't do, because they needn't include those who took part through
    // `autoAdd`.
    const known = wasOpen ? participantIds(context, before) : (before.members ?? []).map(({ userId = "" }) => userId);
    // The added ids are appended after the filter, so an id that is in both lists ends up in the
    // group.
    const memberIds = [...known.filter((id) => !removedIds.includes(id)), ...addedIds];
    const talk = saveTalk(context, groupOf(context, { ...group, memberIds }, before));
    // Compares who actually takes part, not the stored lists. A member who is on leave is missing
    // from both sides and so isn't announced as removed.
    const [earlier, later] = [participantIds(context, before), participantIds(context, talk)];
    const came = later.filter((id) => !earlier.includes(id));
    const gone = earlier.filter((id) => !later.includes(id));
    // Every line changes the last message and the user's read mark. Fetching the conversation anew
    // for each keeps the next line from writing back what the one before it replaced.
    const tellChange = (text: string) => addLine(context, talksOf(context).get(talk.id!), text);
    // Opening the group gets a single line in place of the names of the whole company.
    if (talk.autoAdd && !before.autoAdd) tellChange(`${context.user.name} abriu o grupo para toda a empresa`);
    else if (came.length) tellChange(`${context.user.name} incluiu ${namesOf(context, came)}`);
    // Not part of the chain above: one update can take people in, remove others and change the
    // name, and then writes a line for each.
    if (gone.length) tellChange(`${context.user.name} tirou ${namesOf(context, gone)} do grupo`);
    if (before.name !== talk.name) tellChange(`${context.user.name} mudou o nome do grupo para ${talk.name}`);
    // Includes those who were removed, whose lists still show the group, and those who have just
    // come in.
    tell(context, [...earlier, ...later], { type: "conversation", conversationId: talk.id });
    // The user may have removed himself, and then gets no view of a group he no longer belongs to.
    if (!takesPart(context, talk)) return {};
    return { conversation: conversationOf(context, talksOf(context).get(talk.id!)) };
  }),
);

rule(method.deleteGroup, ({ conversationId }, context) =>
  context.transaction(() => {
    const talk = getTalk(context, conversationId);
    demandGroup(talk);
    // getTalk has already run, so even a user with this right must take part in the group to
    // delete it.
    if (talk.createdById !== context.user.id && !context.can("sistema.grupo.altera"))
      throw forbidden("Só quem criou o grupo ou um administrador pode apagá-lo.");
    // Collected first, because the event goes out to them after the conversation is gone.
    const everybody = participantIds(context, talk);
    // Copied into an array first, since the loop removes messages from the very records it would
    // be iterating over. The files go before the message, which is what names them.
    for (const message of [...messagesOf(context).iterate({ match: { conversationId: talk.id } })]) {
      dropFiles(context, message);
      messagesOf(context).remove(message.id!);
    }
    talksOf(context).remove(talk.id!);
    // The record of who was notified is kept under the conversation's id and would otherwise
    // outlive it.
    context.store.remove(CALLED, context.orgId, talk.id!);
    tell(context, everybody, { type: "conversation", conversationId: talk.id, deleted: true });
    return {};
  }),
);

rule(method.leaveGroup, ({ conversationId }, context) =>
  context.transaction(() => {
    const talk = getTalk(context, conversationId);
    demandGroup(talk);
    // Leaving would have no effect here: with `autoAdd` everybody takes part, whatever the member
    // list says.
    if (talk.autoAdd) throw invalid("Este grupo é de toda a empresa. Silencie-o, se preferir.", "conversationId");
    // Taken while the user is still a member, so that he gets the event too and other windows of
    // his can drop the group.
    const everybody = participantIds(context, talk);
    // The line must come before the removal. addMessage stores a read mark for the author, and
    // would put a user who has already been removed back into the list.
    addLine(context, talk, `${context.user.name} saiu do grupo`);
    // Fetched again to keep the last message that the line has just set.
    const { members: list = [], ...rest } = talksOf(context).get(talk.id!);
    saveTalk(context, { ...rest, members: list.filter(({ userId }) => userId !== context.user.id) });
    tell(context, everybody, { type: "conversation", conversationId: talk.id });
    return {};
  }),
);

rule(method.listMessages, ({ conversationId, offset = 0, afterId = "" }, context) => {
  const talk = getTalk(context, conversationId);
  const participants = participantsOf(context, talk);
  const messages = messagesOf(context);
  const match = { conversationId: talk.id };
  // Catching up after a lost connection: everything later than a known message, oldest first. With
  // more than 500 missed messages `hasMore` is true, and the next call can continue from the last
  // one received.
  if (afterId) {
    const found = messages.list({
      match,
      conditions: [{ fieldName: "id", operator: "GT", value: afterId }],
      orderBy: [{ fieldName: "id" }],
      limit: MOST_AT_ONCE + 1,
    });
    return { messages: found.slice(0, MOST_AT_ONCE), participants, hasMore: found.length > MOST_AT_ONCE };
  }
  // `offset` counts from the newest message.
  const found = messages
    .list({ match, orderBy: [{ fieldName: "id", direction: "DESC" }], limit: offset + PAGE + 1 })
    .slice(offset);
  // With 121 messages and offset 100, the query returns all 121, the slice leaves the 21 oldest
  // and `hasMore` is false. The query runs newest first, so the page is reversed to read from old
  // to new.
  return { messages: found.slice(0, PAGE).reverse(), participants, hasMore: found.length > PAGE };
});

const called = defineEvent({
  key: "chat.mensagem",
  name: "Mensagem de um colega",
  description: "Alguém escreveu para você no chat interno, e o sistema não está aberto",
  group: "sistema",
});

const MOST_FILES = 10;

rule(
  method.sendMessage,
  (
    { conversationId, content = "", attachments = [], replyToMessageId = "", mentionAll, mentionUserIds = [] },
    context,
  ) =>
    context.transaction(() => {
      const talk = getTalk(context, conversationId);
      const text = content.trim();
      // A message may consist of files alone, but white space doesn't count as text.
      if (!text && !attachments.length) throw invalid("Escreva a mensagem ou anexe um arquivo.", "content");
      if (attachments.length > MOST_FILES)
        throw invalid(`Uma mensagem leva até ${MOST_FILES} arquivos.`, "attachments");
      // Looked up within this conversation, so a reply can't quote text from another one.
      const quoted = replyToMessageId ? messageOf(context, talk, replyToMessageId) : undefined;
      const everybody = participantIds(context, talk);
      // In a pair whose other member has left the company, only the sender remains among the
      // participants. Groups are let through even when he is alone in them.
      if (!talk.isGroup && everybody.every((id) => id === context.user.id))
        throw invalid(
          `${conversationOf(context, talk).title} está sem acesso ao sistema e não leria a mensagem. Escreva a outro colega.`,
          "conversationId",
        );
      // The format may carry parameters: "Audio/WAV; rate=8000" is stored as "audio/wav".
      const files = attachments.map(({ name = "arquivo", format = "", data }) => ({
        name,
        fileName: name,
        contentType: format.split(";")[0].trim().toLowerCase(),
        base64Content: data,
        restricted: true,
      }));
      // Stored under the conversation's id, which is what the guard in talks.ts receives when
      // somebody asks for a file.
      const stored = addOwnerFiles(
        context,
        { resource: FILES, id: talk.id!, pathTable: "teamchat_attachments" },
        files,
      );
      // The quoted text is copied into the reply, which is why replaceElsewhere has to update it
      // later. Mentions of people outside the conversation are dropped, and `mentionAll` has an
      // effect in groups only.
      const message = addMessage(context, talk, {
        content: text,
        attachments: stored.map(({ id, fileName, contentType, fileSize = 0 }) => ({
          fileId: id,
          name: fileName,
          contentType,
          size: String(fileSize),
        })),
        ...(quoted && {
          replyToMessageId: quoted.id,
          replyPreview: {
            messageId: quoted.id,
            authorName: quoted.authorName,
            content: quoted.content || (quoted.attachments?.[0]?.name ?? ""),
          },
        }),
        mentionAll: mentionAll === true && talk.isGroup === true,
        mentionUserIds: mentionUserIds.filter((id) => everybody.includes(id)),
      });
      // `talk` dates from before addMessage, which changed the read mark of the author only, and
      // tellAbsent skips him anyway.
      tellAbsent(context, talk, message, everybody);
      return { message };
    }),
);

/**
 * Also serves as the key by which the read method finds the notices of a conversation, so both
 * must build it here.
 */
const addressOf = ({ id }: TeamTalkJson) => `/chat-interno?conversa=${id}`;

/** By conversation: up to where each participant had read it when he was last notified. */
const CALLED = "teamchat.Called";

/** Notifies participants who are offline, once until they have read the conversation. */
function tellAbsent(context: Context, talk: TeamTalkJson, message: TeamMessageJson, everybody: string[]): void {
  const { store, orgId } = context;
  const before = store.get(CALLED, orgId, talk.id!)?.data ?? {};
  const readBy = (id: string) => memberOf(talk, id).readId ?? "";
  const absent = participantsOf(context, talk).filter(({ id = "", online, status }) => {
    // The default sound asks for every message, the mentions setting only for messages that name
    // the user, and any other value for none.
    const { sound = "TEAM_SOUND_ALL" } = memberOf(talk, id);
    const isNamed = message.mentionAll || message.mentionUserIds?.includes(id);
    const wants = sound === "TEAM_SOUND_ALL" || (sound === "TEAM_SOUND_MENTIONS" && isNamed);
    // Bia has read nothing: the first message finds no entry for her and notifies her, storing "".
    // The second finds "" equal to her mark and stays quiet. Once she reads, her mark differs from
    // the stored one and the next message notifies her again. Being named gets past this check,
    // but not past the others.
    const isFirst = before[id] !== readBy(id);
    return (
      id !== message.authorId &&
      everybody.includes(id) &&
      !online &&
      wants &&
      (isFirst || isNamed) &&
      status?.availability !== "UNAVAILABLE"
    );
  });
  if (!absent.length) return;
  const told = Object.fromEntries(absent.map(({ id = "" }) => [id, readBy(id)]));
  // Merged with the earlier entries, so that participants who weren't notified this time keep
  // theirs.
  store.put(CALLED, orgId, { id: talk.id!, data: { ...before, ...told } });
  const title = talk.isGroup ? `${message.authorName} em ${talk.name}` : (message.authorName ?? "");
  // `messageId` in the data lets replaceElsewhere find this notice when the message is edited or
  // deleted.
  notify(
    context,
    {
      event: called,
      title,
      body: message.content || "Mandou um arquivo",
      actionUrl: addressOf(talk),
      tag: `teamchat-${talk.id}`,
      data: { messageId: message.id! },
    },
    absent.map(({ id = "" }) => id),
  );
}

/**
 * Comparing the conversation matters: getTalk has checked the user's part in `talk` only, and an
 * id from another conversation must not get through.
 */
function messageOf(context: Context, talk: TeamTalkJson, id = ""): TeamMessageJson {
  const message = messagesOf(context).find(id);
  if (!message || message.conversationId !== talk.id) throw notFound("Esta mensagem não existe mais.");
  return message;
}

/**
 * System lines carry the id of the user who caused them, so the check of the author alone would
 * let him rewrite them.
 */
function ownMessage(context: Context, conversationId?: string, messageId?: string) {
  const talk = getTalk(context, conversationId);
  const message = messageOf(context, talk, messageId);
  if (message.authorId !== context.user.id || message.system)
    throw forbidden("Só quem escreveu a mensagem pode alterá-la.");
  return { talk, message };
}

/**
 * A file that no longer has a record is passed over, so it doesn't stop the deletion of the
 * message.
 */
function dropFiles(context: Context, { attachments = [] }: TeamMessageJson): void {
  for (const { fileId = "" } of attachments)
    if (context.records(FileSchema).find(fileId)) removeFile(context, fileId, true);
}

/** Replaces the text of a message where else it can be read: in notices, and in answers that quote it. */
function replaceElsewhere(context: Context, talk: TeamTalkJson, { id }: TeamMessageJson, content: string): void {
  // Empty content stands for a deletion. Notices then show this text, while quotes are left empty.
  const body = content || "Mensagem apagada";
  changeNotices(context, participantIds(context, talk), ({ data }) => data?.messageId === id, { body });
  // Goes through changeMessage, so that participants are sent each changed answer and the preview
  // is renewed if one of them is the last message.
  for (const quoting of messagesOf(context).list({ match: { conversationId: talk.id, replyToMessageId: id } }))
    changeMessage(context, talk, quoting, { replyPreview: { ...quoting.replyPreview, content } });
}

rule(method.editMessage, ({ conversationId, messageId, content = "" }, context) => {
  const { talk, message } = ownMessage(context, conversationId, messageId);
  if (message.deleted) throw invalid("Esta mensagem foi apagada.", "messageId");
  // Editing can't empty a message, not even one with files; that takes a deletion.
  if (!content.trim()) throw invalid("Escreva a mensagem.", "content");
  return {
    message: context.transaction(() => {
      replaceElsewhere(context, talk, message, content.trim());
      return changeMessage(context, talk, message, { content: content.trim(), editedAt: now() });
    }),
  };
});

rule(method.deleteMessage, ({ conversationId, messageId }, context) => {
  const { talk, message } = ownMessage(context, conversationId, messageId);
  return {
    message: context.transaction(() => {
      // The files have to go first, since the change below empties the list that names them.
      dropFiles(context, message);
      replaceElsewhere(context, talk, message, "");
      // The record stays as an empty shell and keeps its place in the conversation. Clearing
      // `replyToMessageId` matters too: replaceElsewhere searches by it, and a later edit of the
      // quoted message would otherwise write a quote back into this one.
      return changeMessage(context, talk, message, {
        deleted: true,
        content: "",
        attachments: [],
        reactions: [],
        replyPreview: undefined,
        replyToMessageId: "",
        linkPreview: undefined,
        mentionAll: false,
        mentionUserIds: [],
      });
    }),
  };
});

rule(method.react, ({ conversationId, messageId, emoji = "" }, context) => {
  const talk = getTalk(context, conversationId);
  const message = messageOf(context, talk, messageId);
  if (message.deleted || message.system) throw invalid("Não há como reagir a esta mensagem.", "messageId");
  const { id, name } = context.user;
  // A user has at most one reaction to a message. Sending the same emoji again withdraws it, and
  // another emoji replaces it.
  const others = (message.reactions ?? []).filter(({ userId }) => userId !== id);
  const had = message.reactions?.find(({ userId }) => userId === id);
  return {
    message: context.transaction(() =>
      changeMessage(context, talk, message, {
        reactions: had?.emoji === emoji ? others : [...others, { emoji, userId: id, userName: name }],
      }),
    ),
  };
});

/**
 * Requires the file to belong to the given message, so that access to one message opens no files
 * of another.
 */
const attachmentOf = ({ attachments = [] }: TeamMessageJson, id?: string) => {
  const attachment = attachments.find(({ fileId }) => fileId === id);
  if (!attachment) throw notFound("Este arquivo não existe mais.");
  return attachment;
};

rule(method.transcribe, async ({ conversationId, messageId, attachmentId }, context) => {
  const known = attachmentOf(messageOf(context, getTalk(context, conversationId), messageId), attachmentId);
  // The first transcription is stored with the attachment and serves all participants, without
  // asking the service again.
  if (known.transcription) return { transcription: known.transcription };
  // Awaited outside the transaction, which begins only once the text is there. If this fails
  // nothing is stored, and the next call tries again.
  const transcription = await transcribe(context, known.fileId!);
  return context.transaction(() => {
    // Read the message again: it may have been changed or deleted meanwhile.
    const talk = getTalk(context, conversationId);
    // A deleted message has no attachments left, so the lookup after this throws and the text
    // isn't written back into it.
    const message = messageOf(context, talk, messageId);
    const { fileId } = attachmentOf(message, attachmentId);
    changeMessage(context, talk, message, {
      attachments: message.attachments!.map((one) => (one.fileId === fileId ? { ...one, transcription } : one)),
    });
    return { transcription };
  });
});

// The link is signed only after the conversation, the message and the attachment have each been
// checked, in that order.
rule(method.fileLink, ({ conversationId, messageId, fileId }, context) => ({
  link: signedAddress(
    context,
    attachmentOf(messageOf(context, getTalk(context, conversationId), messageId), fileId).fileId!,
  ),
}));

rule(method.read, ({ conversationId }, context) =>
  context.transaction(() => {
    const talk = getTalk(context, conversationId);
    const { id = "" } = context.user;
    // Without messages, or when the user is already at the last one, nothing is written and the
    // others get no second receipt.
    if (talk.lastMessageId && memberOf(talk, id).readId !== talk.lastMessageId) {
      const readAt = now();
      changeNotices(context, [id], (notice) => !notice.read && notice.actionUrl === addressOf(talk), { read: true });
      saveTalk(context, withMember(talk, id, { readId: talk.lastMessageId, readAt }));
      tell(
        context,
        participantIds(context, talk).filter((userId) => userId !== id),
        { type: "receipt", conversationId: talk.id, userId: id, readId: talk.lastMessageId, readAt },
      );
    }
    // Runs even when nothing was new, so that the answer and the user's other windows get the
    // current count. It has to follow saveTalk to take the new read mark into account.
    const count = unreadCount(context);
    tell(context, [id], { type: "read", conversationId: talk.id, unreadCount: count });
    return { unreadCount: count };
  }),
);

// Stores nothing; the event is all there is.
rule(method.type, ({ conversationId }, context) => {
  const talk = getTalk(context, conversationId);
  const { id, name } = context.user;
  tell(
    context,
    participantIds(context, talk).filter((userId) => userId !== id),
    { type: "typing", conversationId: talk.id, userId: id, name },
  );
  return {};
});

rule(method.setSound, ({ conversationId, sound }, context) => {
  const talk = getTalk(context, conversationId);
  // In an open group this may create the member's entry. Such an entry survives until the group is
  // closed and its participants become stored members.
  saveTalk(context, withMember(talk, context.user.id!, { sound }));
  tell(context, [context.user.id!], { type: "conversation", conversationId: talk.id });
  return {};
});

rule(method.setStatus, ({ status = {} }, context) => {
  demandColleague(context);
  const { id = "" } = context.user;
  saveStatus(context, id, { ...status, message: status.message?.trim() });
  // Sent to the user himself as well, so that his other windows show the new status.
  tell(
    context,
    members(context).map((user) => user.id!),
    { type: "status", userId: id, status: statusOf(context, id) },
  );
  return {};
});
