/**
 * What happens all day and looks the same whether it is true or not needs no release: nobody could tell, and it would be a
 * nuisance. So whoever may release such things reads once a day for each colleague how much it was.
 */
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { formataDinheiro } from "../../src/core/format/numbers.ts";
import { startOf, today } from "../../src/core/money/days.ts";
import { fromCents, type Cents } from "../../src/core/money/money.ts";
import type { Context } from "./context.ts";
import { audienceOf, events, mayHear, notify, saveNotice, tellPages } from "./notifications.ts";

const MOST_TEXT = 1000;
/** So much of what is usual calls nobody; from there on it does whenever it has doubled. */
const WORTH_A_LOOK = 50_00;

export interface DayEntry {
  /** "Pedido Nº 12: 2 × Chope" */
  what: string;
  amount: Cents;
  actionUrl: string;
  /** Honest people do it all day, as with small discounts. */
  isUsual?: boolean;
}

/** Tells who may hear of the event, or adds it to what they were told of this user today. `of`: "em devoluções". */
export function tellOfDay(
  context: Context,
  event: string,
  of: string,
  { what, amount, actionUrl, isUsual }: DayEntry,
): void {
  const { user } = context.caller;
  const definition = events.get(event)!;
  if (!user || amount <= 0 || mayHear(context, definition.permission, user)) return;
  const notices = context.records(NotificationSchema);
  const since = [{ fieldName: "createdAt", operator: "GTE", value: startOf(today()) }] as const;
  const daySumOf = `${event} ${user.id}`;
  for (const { id: userId = "" } of audienceOf(context, definition)) {
    const known = notices
      .list({ match: { userId }, conditions: [...since] })
      .find(({ data }) => data?.daySumOf === daySumOf);
    const cents = amount + Number(known?.data?.cents ?? 0);
    const told = Number(known?.data?.told ?? 0);
    const isNews = !isUsual || cents >= Math.max(WORTH_A_LOOK, 2 * told);
    const notice = {
      title: `${user.name}: ${formataDinheiro(fromCents(cents))} ${of} hoje`,
      body: [`${what}, ${formataDinheiro(fromCents(amount))}`, known?.body]
        .filter(Boolean)
        .join("\n")
        .slice(0, MOST_TEXT),
      actionUrl,
      data: { daySumOf, cents, told: isNews ? cents : told },
    };
    if (!known) notify(context, { event, ...notice, isQuiet: !isNews }, [userId]);
    else {
      saveNotice(context, { ...known, ...notice, ...(isNews && { read: false, archived: false }) });
      tellPages(context, userId, "unread");
    }
  }
}
