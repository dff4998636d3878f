/**
 * Automatic messages to customers: automatic replies and those of automations. Their number is limited, since two systems could answer each other
 * for ever, and automatic senders get none.
 */
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { lastWordIn, messagesOf } from "./cases.ts";
import { answerCustomer, type Answer } from "./sending.ts";
import { whileRunning } from "../../core/starting.ts";

const KIND = "supportcenter.OwnWords";
const HOUR = 3_600_000;
/** Rate limit: most automatic messages to a contact in an hour, on all channels together. */
export const MOST_OWN_WORDS = 5;

/** Metadata key of messages that the sender's system has written, such as "Estou de férias até o dia 10". */
export const BY_ITSELF = "auto_submitted";

export const isByItself = ({ channelMetadata }: CaseInteractionJson): boolean =>
  channelMetadata?.[BY_ITSELF] === "true";

/** Whether the customer's last message was an automatic one. */
export function wroteByItself(context: Context, item: CaseJson): boolean {
  const last = lastWordIn(context, item);
  return Boolean(last && isByItself(last));
}

/** Metadata key of automatic messages that answer the customer's question, so that no assistant answers it again. */
export const ANSWERS = "answers";

/** Whether an automation has written since the customer's last message. He gets one automatic answer to each of his messages. */
export function hasHeardRule(context: Context, caseId: string, besidesRun = ""): boolean {
  for (const { authorType, channelMetadata } of messagesOf(context).list({
    match: { caseId },
    orderBy: [{ fieldName: "id", direction: "DESC" }],
    limit: 20,
  })) {
    if (authorType === "CASE_AUTHOR_TYPE_VISITOR") return false;
    if (channelMetadata?.automation_run && channelMetadata.automation_run !== besidesRun) return true;
  }
  return false;
}

const expected = whileRunning(new Map<string, number>());
const keyOf = ({ orgId }: Context, caseId: string) => `${orgId} ${caseId}`;

/** An automation will soon send a better message: the channel's automatic reply waits that long. */
export function expectWords(context: Context, caseId: string, milliseconds: number): void {
  const key = keyOf(context, caseId);
  expected.set(key, Math.max(expected.get(key) ?? 0, Date.now() + milliseconds));
}

export function wordsExpectedUntil(context: Context, caseId: string): number | undefined {
  const key = keyOf(context, caseId);
  const until = expected.get(key) ?? 0;
  expected.delete(key);
  return until > Date.now() ? until : undefined;
}

/** Sends an automatic message, or refuses because the contact has reached the rate limit. */
export function sayByItself(context: Context, item: CaseJson, { facts, ...answer }: Answer): CaseInteractionJson {
  const { store, orgId } = context;
  const id = item.visitorId || item.id!;
  const times = ((store.get(KIND, orgId, id)?.data.times ?? []) as number[]).filter((time) => time > Date.now() - HOUR);
  if (times.length >= MOST_OWN_WORDS)
    throw invalid(`O contato já recebeu ${MOST_OWN_WORDS} mensagens automáticas na última hora.`);
  const { message } = answerCustomer(context, item, { ...answer, facts: { ...facts, automatic: "true" } });
  store.put(KIND, orgId, { id, data: { times: [...times, Date.now()] } });
  return message;
}
