/** E-mails by which the company writes to a customer of its own accord. */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type { Context } from "../../core/context.ts";
import { send } from "../messages/shared/sending.ts";
import { unsubscribePath } from "../privacy/shared/subscriptions.ts";

/** Sends the e-mail, with a link by which the customer gets no more of them. */
export function writeToCustomer(
  context: Context,
  person: PersonJson | undefined,
  address: string,
  mail: MessageJson,
): void {
  const message: MessageJson = {
    type: "MESSAGE_TYPE_NOTICE",
    channel: "CHANNEL_EMAIL",
    participantIds: [address],
    participantNames: [person?.name ?? ""],
    ...mail,
  };
  send(context, [message], () => ({ text: "Não quero mais receber", path: unsubscribePath(context, address) }));
}
