/**
 * What comes back at the till, or leaves a bill that the guests have had, looks the same whether it is true or not: no release
 * could tell, and it happens all day. So whoever may release refunds reads once a day for each colleague how much it was.
 */
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { audienceOf, defineEvent, events, notify, saveNotice, tellPages } from "../../../core/notifications.ts";

const RELEASES = "vendas.pedido.estorno";
const MOST_TEXT = 1000;

const event = defineEvent({
  key: "vendas.retirado",
  name: "Devoluções e itens retirados",
  description: "Quanto cada colega recebeu em devolução, ou tirou de contas de mesa, durante o dia",
  group: "vendas",
  permission: RELEASES,
});

interface TakenBack {
  /** "Pedido Nº 12: 2 × Chope" */
  what: string;
  amount: Cents;
  actionUrl: string;
}

/** Tells them, or adds it to what they were told of this user today. */
export function tellTakenBack(context: Context, { what, amount, actionUrl }: TakenBack): void {
  const { user } = context.caller;
  if (!user || amount <= 0 || context.can(RELEASES)) return;
  const notices = context.records(NotificationSchema);
  const since = [{ fieldName: "createdAt", operator: "GTE", value: startOf(today()) }] as const;
  for (const { id: userId = "" } of audienceOf(context, events.get(event)!)) {
    const known = notices
      .list({ match: { userId }, conditions: [...since] })
      .find(({ data }) => data?.takenBackBy === user.id);
    const cents = amount + Number(known?.data?.cents ?? 0);
    const notice = {
      title: `${user.name}: ${formataDinheiro(fromCents(cents))} em devoluções e itens retirados hoje`,
      body: [`${what}, ${formataDinheiro(fromCents(amount))}`, known?.body]
        .filter(Boolean)
        .join("\n")
        .slice(0, MOST_TEXT),
      actionUrl,
      data: { takenBackBy: user.id!, cents },
    };
    if (!known) notify(context, { event, ...notice }, [userId]);
    else {
      saveNotice(context, { ...known, ...notice, read: false, archived: false });
      tellPages(context, userId, "unread");
    }
  }
}
