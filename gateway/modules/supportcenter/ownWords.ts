/**
 * What customers get without a person having written it: automatic replies, and what automations say. Two companies whose
 * systems answer each other must not go on for ever, so there is an end to it, and who writes by himself gets nothing.
 */
import type { CaseInteractionJson, CaseJson } from "#schema/supportcenter/case/case_pb.js";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { lastWordIn, messagesOf } from "./cases.ts";
import { answerCustomer, type Answer } from "./sending.ts";
import { whileRunning } from "../../core/starting.ts";

const KIND = "supportcenter.OwnWords";
const HOUR = 3_600_000;
/** Within an hour, on all channels together. */
export const MOST_OWN_WORDS = 5;

/** The fact of a message that its sender's system has written, such as "Estou de férias até o dia 10". */
export const BY_ITSELF = "auto_submitted";

export const isByItself = ({ channelMetadata }: CaseInteractionJson): boolean =>
  channelMetadata?.[BY_ITSELF] === "true";

/** The last thing that came from the customer was no person's. */
export function wroteByItself(context: Context, item: CaseJson): boolean {
  const last = lastWordIn(context, item);
  return Boolean(last && isByItself(last));
}

/** The fact of an automatic message that answers what the customer has asked: an assistant need not do it again. */
export const ANSWERS = "answers";

/** Whether an automation has spoken since the customer wrote last. He reads one automatic answer to each of his messages. */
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

/** An automation is about to say something more fitting than the channel's own reply, which waits so long. */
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

/** Says it, or refuses because the contact has had enough of it. */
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
