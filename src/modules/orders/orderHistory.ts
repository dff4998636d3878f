/*
 * Builds the history of a document from its events and the messages sent about it. Entries are
 * sorted oldest first, each message is attached to one of them, and the list is turned round at
 * the end. The inputs are not changed, because each event is copied into a new entry.
 */
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import type { PedidoEventJson, PedidoEventTypeJson } from "#schema/pedido/pedido_pb.js";

export interface HistoryEntry extends PedidoEventJson {
  messages: MessageJson[];
}

const icons: Partial<Record<PedidoEventTypeJson, string>> = {
  PEDIDO_EVENT_TYPE_CREATED: "ri-add-line",
  PEDIDO_EVENT_TYPE_CLOSED: "ri-check-double-line",
  PEDIDO_EVENT_TYPE_REOPENED: "ri-arrow-go-back-line",
  PEDIDO_EVENT_TYPE_CANCELED: "ri-close-line",
  PEDIDO_EVENT_TYPE_STAGE_CHANGED: "ri-route-line",
  PEDIDO_EVENT_TYPE_PAYMENT_ADDED: "ri-money-dollar-circle-line",
  PEDIDO_EVENT_TYPE_PAYMENT_CANCELED: "ri-money-dollar-circle-line",
  PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER: "ri-send-plane-line",
  PEDIDO_EVENT_TYPE_REMINDER_SENT: "ri-notification-3-line",
  PEDIDO_EVENT_TYPE_PAYMENT_LINK_SENT: "ri-send-plane-line",
  PEDIDO_EVENT_TYPE_NOTICE_FAILED: "ri-error-warning-line",
  PEDIDO_EVENT_TYPE_CUSTOMER_VIEWED: "ri-eye-line",
  PEDIDO_EVENT_TYPE_CUSTOMER_ANSWERED: "ri-chat-1-line",
  PEDIDO_EVENT_TYPE_MERGED: "ri-git-merge-line",
  PEDIDO_EVENT_TYPE_DELIVERED: "ri-truck-line",
  PEDIDO_EVENT_TYPE_FISCAL_NOTE: "ri-bill-line",
};
/**
 * A missing type, or one without an icon of its own, gets the clock.
 */
export const eventIcon = (type?: PedidoEventTypeJson): string => (type && icons[type]) || "ri-time-line";

const sends = new Set<PedidoEventTypeJson | undefined>([
  "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
  "PEDIDO_EVENT_TYPE_REMINDER_SENT",
  "PEDIDO_EVENT_TYPE_PAYMENT_LINK_SENT",
]);
const MINUTE = 60_000;

/**
 * The document's history, the newest first, each entry with its messages. A message leaves right before the entry that
 * tells of it; one that no entry tells of stands with what happened last before it.
 */
export function historyOf(
  events: readonly PedidoEventJson[] = [],
  messages: readonly MessageJson[] = [],
): HistoryEntry[] {
  // A missing or unreadable date counts as 0, so it sorts as the oldest.
  const timeOf = ({ createdAt }: { createdAt?: string }) => Date.parse(createdAt ?? "") || 0;
  const entries = events
    .map((event): HistoryEntry => ({ ...event, messages: [] }))
    .toSorted((a, b) => timeOf(a) - timeOf(b));
  for (const message of messages) {
    const sent = timeOf(message);
    // Only sending entries from the message's moment up to just under a minute later qualify: a
    // message at 11:00:00 fits an entry at 11:00:00.500, but not one at 11:01:00.
    const told = entries.filter((entry) => {
      const gap = timeOf(entry) - sent;
      return sends.has(entry.type) && gap >= 0 && gap < MINUTE;
    });
    const address = message.participantIds?.[0];
    // From the surest match to the weakest: an entry in that minute naming the first participant,
    // the earliest in that minute, the last entry not later than the message, the oldest entry.
    // findLast relies on the ascending order.
    const own =
      told.find(({ details }) => address && details?.includes(address)) ??
      told[0] ??
      entries.findLast((entry) => timeOf(entry) <= sent) ??
      entries[0];
    // There is no entry only when there are no events; the message is then dropped.
    own?.messages.push(message);
  }
  // Entries with equal times come out in the reverse of the order they were given in.
  return entries.reverse();
}
