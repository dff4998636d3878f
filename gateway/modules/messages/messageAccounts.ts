/** The account that sends the messages of an event by a channel; stored by event and channel, not by template. */
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { SYSTEM_SENDER } from "../../../src/modules/messages/shared/vocabulary.ts";
import type { Context } from "../../core/context.ts";

/** Event and channel of a message. */
interface MessageUse {
  eventType?: string;
  channel?: string;
}

const ACCOUNT = "message_template.Account";

export const useKey = ({ eventType, channel }: MessageUse): string => `${eventType}|${channel}`;

/** In place of one that was deleted, such as a phone that was connected anew, the usual one sends. */
export function accountOf(context: Context, use: MessageUse): string {
  const id = String(context.store.get(ACCOUNT, context.orgId, useKey(use))?.data.integrationId ?? "");
  return id === SYSTEM_SENDER.id || (id && context.records(IntegrationSchema).find(id)) ? id : "";
}

export function setAccount({ store, orgId }: Context, use: MessageUse, integrationId: string): void {
  store.put(ACCOUNT, orgId, { id: useKey(use), data: { integrationId } });
}
