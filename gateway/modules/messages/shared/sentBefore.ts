/** Two colleagues who have the same record open send the same message: its recipient gets it once. */
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { whileRunning } from "../../../core/starting.ts";

/** Within this time, colleagues who send the same have not known of each other. */
export const JUST_NOW = 5 * 60_000;

/** What it says, and of which version of its document: links to the same may differ each time. */
const wordsOf = ({ content = "", customFields = {} }: MessageJson) =>
  `${content.replace(/https?:\/\/[^\s"<]+/g, "")} ${customFields.version ?? ""}`;

/** Until then it is the second click of a double click. */
const READ = 2000;
const told = whileRunning(new Map<string, number>());

/** Who has read of a colleague's message, and sends his own all the same, means it: it has not arrived, or the customer asks for it again. */
function knowsOf(userId: string, messageId: string): boolean {
  const key = `${userId} ${messageId}`;
  const since = told.get(key);
  if (since === undefined) {
    if (told.size > 1000) told.clear();
    told.set(key, Date.now());
  }
  return since !== undefined && Date.now() - since > READ;
}

const alreadySent = (name: string, to: string) =>
  new Refusal(
    409,
    "JA_ENVIADO",
    `${name} acabou de enviar esta mensagem para ${to}. Se ela não chegou, envie de novo.`,
  );

const mailed = whileRunning(new Map<string, { userId: string; name: string; at: number }>());

/** Refuses a document that a colleague has just mailed to the same address, beside the messages that are kept. */
export function demandNotMailed(context: Context, documentId: string, to: string): void {
  const { id: userId = "", name = "" } = context.caller.user ?? {};
  const key = `${context.orgId} ${documentId} ${to.trim().toLowerCase()}`;
  const [last, at] = [mailed.get(key), Date.now()];
  if (last && last.userId !== userId && at - last.at < JUST_NOW && !knowsOf(userId, key))
    throw alreadySent(last.name, to);
  if (mailed.size > 1000) mailed.clear();
  mailed.set(key, { userId, name, at });
}

/** The message with the name of whoever sends it; refuses one that a colleague has just sent to the same address. */
export function signed(context: Context, message: MessageJson): MessageJson {
  const { user } = context.caller;
  if (!user) return message;
  const since = new Date(Date.now() - JUST_NOW).toISOString();
  const twin = context
    .records(MessageSchema)
    .list({
      match: { documentId: message.documentId },
      conditions: [{ fieldName: "createdAt", operator: "GTE", value: since }],
    })
    .find(
      ({ creatorId, status, participantIds, ...sent }) =>
        creatorId &&
        creatorId !== user.id &&
        status !== "STATUS_FAILED" &&
        participantIds?.join() === message.participantIds?.join() &&
        wordsOf(sent) === wordsOf(message),
    );
  if (twin && !knowsOf(user.id!, twin.id!))
    throw alreadySent(twin.creatorName ?? "", message.participantIds?.join(", ") ?? "");
  return { ...message, creatorId: user.id, creatorName: user.name };
}
