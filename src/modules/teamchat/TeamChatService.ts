/*
 * Wraps the calls of the internal chat: conversations, messages, files, groups, sound and status.
 * The methods mostly unpack the answer, so that callers get the message or conversation itself and
 * not its envelope. Nothing is kept between calls; what is shown lives with the callers. Sending a
 * message and creating a group take a `OnceKey`, which has to stay the same when the same attempt
 * is repeated.
 */
import { TeamChatService as calls } from "#schema/teamchat/teamchat_calls.js";
import type { GroupFormJson, TeamMessageJson, TeamSoundJson, TeamStatusJson } from "#schema/teamchat/teamchat_pb.js";
import { BaseService, serverUrl } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import type { PendingAttachment } from "../supportcenter/shared/drafts";

/** An AI listens to the whole recording first. */
const THINKING = 90_000;

/**
 * Whom a message names. It is spread into the request of `sendMessage`, so these names have to
 * match the fields of the schema.
 */
export interface Mentions {
  mentionAll: boolean;
  mentionUserIds: string[];
}

/** Conversations of the company's own people. */
export class TeamChatService extends BaseService<object> {
  listConversations() {
    return this.call(calls.listConversations, {}, { skipDedup: true });
  }

  /** A page, the oldest first; `offset` messages from the newest are there already. */
  async listMessages(conversationId: string, offset = 0, afterId = "") {
    // Missing fields become empty lists and false, so callers can go through them without a check.
    const {
      messages = [],
      participants = [],
      hasMore = false,
    } = await this.call(calls.listMessages, { conversationId, offset, afterId }, { skipDedup: true });
    return { messages, participants, hasMore };
  }

  /** Sends a message; retries with the same idempotency key deliver it once. */
  async sendMessage(
    conversationId: string,
    content: string,
    attachments: readonly PendingAttachment[],
    replyToMessageId: string,
    mentions: Mentions,
    once?: OnceKey,
  ): Promise<TeamMessageJson> {
    // Picks the four fields that the request takes and leaves behind whatever else the draft
    // holds. The size travels as text: 2048 becomes "2048".
    const files = attachments.map(({ name, format, size, data }) => ({ name, format, size: String(size), data }));
    return (
      await this.call(
        calls.sendMessage,
        { conversationId, content: content.trim(), attachments: files, replyToMessageId, ...mentions },
        { once },
      )
    ).message!;
  }

  /**
   * The result may be undefined, unlike that of `sendMessage`: the caller has to check it before
   * using it.
   */
  async editMessage(conversationId: string, messageId: string, content: string) {
    return (await this.call(calls.editMessage, { conversationId, messageId, content })).message;
  }

  async deleteMessage(conversationId: string, messageId: string) {
    return (await this.call(calls.deleteMessage, { conversationId, messageId })).message;
  }

  async react(conversationId: string, messageId: string, emoji: string) {
    return (await this.call(calls.react, { conversationId, messageId, emoji }, { skipDedup: true })).message;
  }

  /**
   * Waits up to 90 seconds, as the text comes only after the whole recording was heard. No
   * transcription gives an empty string.
   */
  async transcribeAudio(conversationId: string, messageId: string, attachmentId: string): Promise<string> {
    return (
      (await this.call(calls.transcribe, { conversationId, messageId, attachmentId }, { timeout: THINKING }))
        .transcription ?? ""
    );
  }

  /** The content of a file that only participants may load. */
  async download(conversationId: string, messageId: string, fileId: string): Promise<Blob> {
    // The link is asked for at each download and not kept. One that begins with "/" is a path on
    // the server and gets its address put in front; another one is used as it is.
    const { link = "" } = await this.call(calls.fileLink, { conversationId, messageId, fileId });
    const answer = await fetch(link.startsWith("/") ? serverUrl(link) : link);
    // `fetch` does not fail on an answer such as 404, and its error page would be handed on as the
    // file.
    if (!answer.ok) throw new Error("O arquivo não foi carregado.");
    return answer.blob();
  }

  /**
   * Gives the unread count that the server answers with; a missing one is 0.
   */
  async markRead(conversationId: string): Promise<number> {
    return (await this.call(calls.read, { conversationId }, { skipDedup: true })).unreadCount ?? 0;
  }

  async tellTyping(conversationId: string) {
    await this.call(calls.type, { conversationId }, { skipDedup: true });
  }

  async openPair(userId: string) {
    return (await this.call(calls.openPair, { userId })).conversation!;
  }

  async createGroup(group: GroupFormJson, once?: OnceKey) {
    return (await this.call(calls.createGroup, { group }, { once })).conversation!;
  }

  /** Sends what differs from the group as it was shown: a colleague may have changed the rest meanwhile. */
  async updateGroup(conversationId: string, { memberIds = [], ...group }: GroupFormJson, shown: GroupFormJson) {
    const { memberIds: known = [], ...before } = shown;
    // Members go as differences and not as a list. If a, b was shown and b, c is wanted, c is
    // added and a is removed, while d, whom a colleague added meanwhile, stays.
    const addedIds = memberIds.filter((id) => !known.includes(id));
    const removedIds = known.filter((id) => !memberIds.includes(id));
    // Left the name in the form, right the path in the mask. The two differ for `autoAdd`, so a
    // new field needs its entry here or its change is not sent.
    const names = { name: "name", description: "description", icon: "icon", autoAdd: "auto_add" } as const;
    // Missing, empty and false count as equal, so a field that was never filled is no change. A
    // name that was emptied is one.
    const paths = (Object.keys(names) as (keyof typeof names)[])
      .filter((name) => (group[name] || "") !== (before[name] || ""))
      .map((name) => names[name]);
    // A mask without paths would mean the whole group.
    const updateMask = { paths: [...paths, "member_ids"] };
    return (await this.call(calls.updateGroup, { conversationId, group, addedIds, removedIds, updateMask }))
      .conversation;
  }

  async deleteGroup(conversationId: string) {
    await this.call(calls.deleteGroup, { conversationId });
  }

  async leaveGroup(conversationId: string) {
    await this.call(calls.leaveGroup, { conversationId });
  }

  async setSound(conversationId: string, sound: TeamSoundJson) {
    await this.call(calls.setSound, { conversationId, sound });
  }

  /**
   * Belongs to the user and not to a conversation, hence no conversation id.
   */
  async setStatus(status: TeamStatusJson) {
    await this.call(calls.setStatus, { status });
  }
}
