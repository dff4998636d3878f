/** The account that sends the messages of an event by a channel; stored by event and channel, not by template. */
import type { Context } from "../../core/context.ts";

/** Event and channel of a message. */
interface MessageUse {
  eventType?: string;
  channel?: string;
}

const ACCOUNT = "message_template.Account";

export const useKey = ({ eventType, channel }: MessageUse): string => `${eventType}|${channel}`;

export const accountOf = ({ store, orgId }: Context, use: MessageUse): string =>
  String(store.get(ACCOUNT, orgId, useKey(use))?.data.integrationId ?? "");

export function setAccount({ store, orgId }: Context, use: MessageUse, integrationId: string): void {
  store.put(ACCOUNT, orgId, { id: useKey(use), data: { integrationId } });
}
