/*
 * Sends the user's chat requests and hands back either the session or the whole response. Creating
 * a session and sending a message carry an idempotency key that is renewed only after success, so
 * a failed try can go out again under the same one. Renaming and pinning share one update call and
 * differ in the field they name.
 */
import { ChatService as calls } from "#schema/ai/chat/chat_calls.js";
import type { ChatAttachmentJson, ChatSessionJson, SendMessageResponseJson } from "#schema/ai/chat/chat_pb.js";
import { BaseService } from "@/core/services/BaseService";
import { orAsItStands } from "@/core/services/errors";
import { OnceKeys } from "@/core/services/once";
import { getSelectedAiIntegrationId } from "../shared/aiSelection";

/** Conversations of the user with the assistant. */
export class AiChatService extends BaseService<ChatSessionJson> {
  override calls = calls;
  override entityKey = "chatSession";
  private readonly once = new OnceKeys();

  override async crudCreate(session: ChatSessionJson = this.record): Promise<{ record: ChatSessionJson }> {
    const { chatSession = {} } = await this.call(calls.create, { chatSession: session }, { once: this.creation });
    this.creation.renew();
    return { record: chatSession };
  }

  async listSessions() {
    return (await this.call(calls.list, { status: "SESSION_STATUS_ACTIVE" })).chatSessionList ?? [];
  }

  /**
   * A response without a session becomes an empty object, so callers must look at its `id` before
   * using it.
   */
  async open(id: string) {
    return (await this.call(calls.get, { id }, { skipDedup: true })).chatSession ?? {};
  }

  /** Retrying the same message reuses its idempotency key; a new text gets a new one. */
  async sendMessage(
    sessionId: string,
    content: string,
    attachments: ChatAttachmentJson[] = [],
  ): Promise<SendMessageResponseJson> {
    const once = this.once.of(sessionId, content);
    // Built once, outside `ask`, so that both tries name the same integration even if the
    // selection changes in between.
    const request = { sessionId, content, attachments, integrationId: getSelectedAiIntegrationId(), enableTools: true };
    const ask = () => this.call(calls.sendMessage, request, { once, timeout: 60_000 });
    // Asked again under the same key, the server tells what it has stored.
    const answer = await orAsItStands(ask, ask);
    once.renew();
    return answer;
  }

  async rename(id: string, title: string) {
    // The mask names the one field to write, so fields absent from this partial session are not
    // taken as cleared.
    return (await this.call(calls.update, { id, chatSession: { id, title }, updateMask: { paths: ["title"] } }))
      .chatSession;
  }

  async pin(id: string, pinned: boolean) {
    return (await this.call(calls.update, { id, chatSession: { id, pinned }, updateMask: { paths: ["pinned"] } }))
      .chatSession;
  }

  generateTitle(id: string) {
    return this.call(calls.generateTitle, { id });
  }

  /**
   * Gives undefined when the response holds no session; `useAiChat` then keeps the messages it
   * has.
   */
  async answerAction(sessionId: string, actionId: string, approved: boolean) {
    return (await this.call(calls.answerAction, { sessionId, actionId, approved }, { timeout: 60_000 })).chatSession;
  }
}
