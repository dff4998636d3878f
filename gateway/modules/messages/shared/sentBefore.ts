/** Two colleagues who have the same record open send the same message: its recipient gets it once. */
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";

/** Within this time, colleagues who send the same have not known of each other. */
export const JUST_NOW = 5 * 60_000;

/** What it says, and of which version of its document: links to the same may differ each time. */
const wordsOf = ({ content = "", customFields = {} }: MessageJson) =>
  `${content.replace(/https?:\/\/[^\s"<]+/g, "")} ${customFields.version ?? ""}`;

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
  if (twin)
    throw new Refusal(
      409,
      "JA_ENVIADO",
      `${twin.creatorName} acabou de enviar esta mensagem para ${message.participantIds?.join(", ")}.`,
    );
  return { ...message, creatorId: user.id, creatorName: user.name };
}
