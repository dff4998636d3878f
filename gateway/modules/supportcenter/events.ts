/** Events of the support center for open consoles, and for other modules. */
import { CaseSchema, type CaseInteractionJson, type CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { channelAddress } from "../../../src/core/realtime/channels.ts";
import type { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { publish } from "../../core/realtime.ts";
import { whileRunning } from "../../core/starting.ts";

/** Sends an event to all users who may read conversations. */
export const tellTeam = (context: Context, event: string, data: object): void => {
  const channel = channelAddress("supportcenter", { org: context.orgId });
  context.afterwards(() => publish(channel, event, data));
};

/** Sends an event to the consoles of one operator. */
export const tellOperator = (context: Context, userId: string, event: string, data: object): void => {
  const channel = channelAddress("supportcenter-operator", { org: context.orgId, user: userId });
  context.afterwards(() => publish(channel, event, data));
};

const told = new WeakMap<object, Set<string>>();

/** Sends the changed case to the consoles, once for each transaction and with its final state. */
export function tellCase(context: Context, id: string): void {
  const { store, orgId } = context;
  const ids = told.get(store) ?? new Set();
  told.set(store, ids);
  const key = `${orgId} ${id}`;
  if (ids.has(key)) return;
  ids.add(key);
  context.afterwards(() => {
    ids.delete(key);
    const item = context.records(CaseSchema).find(id);
    publish(
      channelAddress("supportcenter", { org: orgId }),
      "case_updated",
      item ? { case: item } : { case_id: id, deleted: true },
    );
  });
  // After a rollback `afterwards` does not run: forget the case here, so that the next transaction sends it.
  setImmediate(() => ids.delete(key));
}

const senderOf = ({ authorType, isSystem }: CaseInteractionJson) =>
  authorType === "CASE_AUTHOR_TYPE_VISITOR"
    ? "visitor"
    : isSystem || authorType === "CASE_AUTHOR_TYPE_SYSTEM"
      ? "system"
      : "operator";

const assistants = whileRunning(new Map<string, number>());
const keyOf = ({ orgId }: Context, caseId: string) => `${orgId} ${caseId}`;

/** An automation will give the case to an assistant: until then it does not ring for operators. */
export const expectAssistant = (context: Context, caseId: string, milliseconds: number): void =>
  void assistants.set(keyOf(context, caseId), Date.now() + milliseconds);

export function assistantExpectedUntil(context: Context, caseId: string): number | undefined {
  const key = keyOf(context, caseId);
  const until = assistants.get(key) ?? 0;
  if (until > Date.now()) return until;
  assistants.delete(key);
  return undefined;
}

/** Sends a new message to the consoles after the transaction, when it is known whether an assistant answers: then they don't ring. */
export const tellMessage = (context: Context, item: CaseJson, message: CaseInteractionJson): void => {
  const channel = channelAddress("supportcenter", { org: context.orgId });
  context.afterwards(() => {
    const current = context.records(CaseSchema).find(item.id!) ?? item;
    const botActive = current.botActive || Boolean(assistantExpectedUntil(context, item.id!));
    publish(channel, "new_message", messageEvent({ ...current, botActive }, message));
  });
};

/** A message as flat object for the consoles. */
function messageEvent(item: CaseJson, message: CaseInteractionJson): JsonObject {
  const { channelMetadata: facts = {} } = message;
  return {
    case_id: item.id!,
    id: message.id!,
    content: message.content ?? "",
    sender_type: senderOf(message),
    sender_id: message.authorId ?? "",
    sender_name: message.authorName ?? "",
    sender_avatar: message.authorAvatar ?? "",
    created_at: message.createdAt as string,
    channel: (message.channel ?? "") as string,
    channel_id: message.channelId ?? "",
    channel_name: message.channelName ?? "",
    is_bot: message.isBot ?? false,
    is_system: message.isSystem ?? false,
    is_note: Boolean(message.isInternal) && facts.signal !== "true",
    signal: facts.signal === "true",
    attachments: (message.attachments ?? []) as JsonObject[],
    reply_to_interaction_id: message.replyToInteractionId ?? "",
    reply_preview: (message.replyPreview ?? null) as JsonObject | null,
    deleted: message.deleted ?? false,
    forwarded: facts.forwarded === "true",
    gif: facts.gif === "true",
    shared_contact: facts.shared_contact === "true",
    shared_contact_photos: facts.shared_contact_photos ?? "",
    pix: facts.pix === "true",
    ai_suggestion: facts.ai_suggestion ?? "",
    merge_audit_id: facts.merge_audit_id ?? "",
    visitor_merge_audit_id: facts.visitor_merge_audit_id ?? "",
    merge_until: facts.merge_until ?? "",
    delivery_status: facts.delivery_status ?? "",
    call: facts.call_status
      ? Object.fromEntries(Object.entries(facts).filter(([key]) => key.startsWith("call_")))
      : null,
    operator_id: item.operatorId ?? "",
    joined_operator_ids: (item.joinedOperators ?? []).map(({ id = "" }) => id),
    with_ai: item.botActive ?? false,
    visitor_name: item.visitorName || item.title || "",
    is_open: item.status === "CASE_STATUS_WAITING" || item.status === "CASE_STATUS_IN_SERVICE",
  };
}

type Follower = (context: Context, happening: { item: CaseJson; message: CaseInteractionJson; isNew: boolean }) => void;
const followers: Follower[] = [];

/** Calls the follower after each stored message, within its transaction. */
export const followMessages = (follower: Follower): void => void followers.push(follower);
export const passMessage: Follower = (context, happening) => {
  for (const follow of followers) follow(context, happening);
};

type FailureFollower = (context: Context, message: CaseInteractionJson) => void;
const failureFollowers: FailureFollower[] = [];

/** Calls the follower when a channel reports that a message was not delivered. */
export const followFailures = (follower: FailureFollower): void => void failureFollowers.push(follower);
export const passFailure: FailureFollower = (context, message) => {
  for (const follow of failureFollowers) follow(context, message);
};

type Watcher = (context: Context, message: CaseInteractionJson, before: CaseInteractionJson) => void;
const watchers: Watcher[] = [];

/** Calls the watcher when a message is edited, deleted or read, or when its call changes. */
export const followChanges = (watcher: Watcher): void => void watchers.push(watcher);
export const passChange: Watcher = (context, message, before) => {
  for (const watch of watchers) watch(context, message, before);
};
