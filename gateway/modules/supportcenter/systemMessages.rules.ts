/** Shows messages that other modules have sent to a customer, such as a charge, in his conversation without sending them again. */
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import type { CaseJson } from "#schema/supportcenter/case/case_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { plainTextOf } from "../../../src/modules/messages/shared/plainText.ts";
import { previewText } from "../../../src/modules/supportcenter/shared/preview.ts";
import type { Context } from "../../core/context.ts";
import { followMessages as followSent } from "../messages/shared/sending.ts";
import { addLine, openCaseOf } from "./cases.ts";
import { findVisitor, kindOf, visitorsOf } from "./contacts.ts";
import { followMessages } from "./events.ts";

/** Days in which a customer's message may be an answer to such a message. */
const DAYS = 3;
/**
 * Bounds the query for each identity and then the joined result: two identities may bring up to
 * six messages, of which the last three in the list are kept.
 */
const MOST = 3;

/**
 * The title wins, and only an empty or missing one falls back to a preview of the content's plain
 * text.
 */
const lineOf = ({ title, content = "", channel, createdAt }: MessageJson) =>
  `O sistema enviou${channel === "CHANNEL_EMAIL" ? " por e-mail" : ""} em ${formatDatetime(createdAt, "DD/MM HH:mm")}: ${
    title || previewText({ content: plainTextOf(content) })
  }`;

// Covers customers whose conversation is already open when the message goes out. An address
// without a known visitor or an open conversation gets no line here; sentBefore can still find the
// message if the customer writes within DAYS.
followSent((context, news) => {
  for (const { message, left } of news) {
    if (!left) continue;
    for (const address of message.participantIds ?? []) {
      const visitor = findVisitor(context, message.channel!, address);
      const item = visitor && openCaseOf(context, { visitorId: visitor.id });
      if (item) addLine(context, item, lineOf(message));
    }
  }
});

/**
 * An unknown visitor has no identities and so yields an empty list. The query matches the address
 * alone, so the kind of channel is compared afterwards, and messages without one of the three sent
 * statuses are dropped.
 */
function sentBefore(context: Context, { visitorId = "" }: CaseJson): MessageJson[] {
  const identities = visitorsOf(context).find(visitorId)?.channelIdentities ?? [];
  const since = new Date(Date.now() - DAYS * 86_400_000).toISOString();
  return identities
    .flatMap(({ channel, externalId = "" }) =>
      context
        .records(MessageSchema)
        .list({
          conditions: [
            { fieldName: "participantIds", value: externalId },
            { fieldName: "createdAt", operator: "GTE", value: since },
          ],
          limit: MOST,
        })
        .filter((message) => kindOf(message.channel) === channel),
    )
    .filter(({ status = "" }) => ["STATUS_SENT", "STATUS_DELIVERED", "STATUS_READ"].includes(status))
    .slice(-MOST);
}

// The author check keeps answers from the team from bringing up earlier messages.
followMessages((context, { item, message, isNew }) => {
  if (!isNew || message.authorType !== "CASE_AUTHOR_TYPE_VISITOR") return;
  for (const sent of sentBefore(context, item)) addLine(context, item, lineOf(sent));
});
