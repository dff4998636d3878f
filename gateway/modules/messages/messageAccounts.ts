/** Which account sends the messages of an event on a channel: the choice belongs to both together, not to one template. */
import type { Context } from "../../core/context.ts";

/** An event and a channel. */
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
