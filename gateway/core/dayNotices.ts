/**
 * What happens all day and looks the same whether it is true or not needs no release: nobody could tell, and it would be a
 * nuisance. So whoever may release such things reads once a day for each colleague how much it was.
 */
import { type NotificationJson, NotificationSchema } from "#schema/notification/notification_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { formataDinheiro } from "../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../src/core/money/days.ts";
import { addDays } from "../../src/core/money/dueDates.ts";
import { fromCents, type Cents } from "../../src/core/money/money.ts";
import { isSharedDevice } from "./access/session.ts";
import type { Context } from "./context.ts";
import { between } from "./filter.ts";
import { audienceOf, events, mayHear, type Notice, notify, saveNotice, tellPages } from "./notifications.ts";
import type { JsonObject } from "./protoJson.ts";

const MOST_TEXT = 1000;
export const shorten = (text: string, most = MOST_TEXT) => (text.length > most ? `${text.slice(0, most)}…` : text);
/** What somebody has typed could bring lines of its own, which read like those of the system. */
const inOneLine = (text = ""): string => text.replace(/[\p{Cc}\p{Zl}\p{Zp}]+|\s{2,}/gu, " ");
export const MOST_NAMES = 5;
/** The first names of a list, and whether there are more. */
export const someOf = (names: readonly string[]): string =>
  inOneLine(`${names.slice(0, MOST_NAMES).join(", ")}${names.length > MOST_NAMES ? " …" : ""}`);
/** Less is worth no word by itself. */
export const WORTH_A_LOOK = 100_00;
/** What is usual calls nobody until it is so much in a day, and again whenever it has doubled: a small shop exchanges a dress or two. */
const CALLS_FROM = 1000_00;
/** On so many days a colleague shows what is usual for him. */
const FEW_DAYS = 3;
export const USUAL_DAYS = 28;

export interface DayEntry {
  /** "Pedido Nº 12: 2 × Chope" */
  what: string;
  amount: Cents;
  actionUrl: string;
  /** Honest people do it all day, as with small discounts. */
  isUsual?: boolean;
  /** It stands in the word of the week alone, however much it is. */
  callsNobody?: boolean;
  /** What he has written, by which a reader sees at once what it is about. */
  words?: string;
  /** Who has got the money: of him alone it is news when he is new, or gets twice as much. */
  payee?: string;
  /** Who has done it, if not who makes the call. */
  by?: UserJson;
  /** So much in a week is worth a line, if not the usual amount. */
  leastOfWeek?: Cents;
}

interface DayNotice extends Pick<Notice, "title" | "actionUrl" | "data"> {
  /** What has come to it, on top of the text. */
  line: string;
  /** Otherwise nobody is called. */
  isNews: boolean;
}

export interface DayCount {
  about: string;
  /** The records of this time. */
  names: readonly string[];
  titleOf: (count: number) => string;
  /** Of what is usual so many are the first news, and later on only when it has doubled. Of all else each is. */
  callsFrom?: number;
  /** So many stand in the word of the week, in place of two. */
  leastOfWeek?: number;
  /** What it comes to, where a little money in a week is worth no line. */
  amount?: Cents;
  /** Some do it every day, as with messages: as much as on other days is no news. */
  isHabit?: boolean;
}

/** Tells a user, or adds to what he was told of this today. `entry` makes the whole notice; the older it is, the lower it stands in the text. */
function tellOrAdd(
  context: Context,
  {
    event,
    of,
    entry,
  }: { event: string; of: string; entry: (known: JsonObject, usual: (least?: number) => number) => DayNotice },
  userId: string,
): void {
  const daySumOf = `${event} ${of}`;
  const known = context
    .records(NotificationSchema)
    .list({ match: { userId }, conditions: [{ fieldName: "createdAt", operator: "GTE", value: startOf(today()) }] })
    .find(({ data }) => data?.daySumOf === daySumOf);
  const { line, isNews, data, title, ...more } = entry(known?.data ?? {}, (least) =>
    usualDay(context, userId, daySumOf, least),
  );
  const body = shorten([inOneLine(line), known?.body].filter(Boolean).join("\n"));
  // What comes to a notice that nobody has opened yet is read with it.
  const isWaiting = known && !known.read && !known.archived;
  const notice = {
    ...more,
    title: inOneLine(title),
    body,
    data: { ...data, ...(isWaiting && { told: Number(data?.quiet ?? data?.count ?? 0) }), daySumOf },
  };
  if (!known) notify(context, { event, ...notice, isQuiet: !isNews }, [userId]);
  else {
    saveNotice(context, { ...known, ...notice, ...(isNews && { read: false, archived: false }) });
    tellPages(context, userId, "unread");
  }
}

/** What a user was told between two moments. */
export const toldIn = (context: Context, userId: string, from: string, until: string): NotificationJson[] =>
  context.records(NotificationSchema).list({ match: { userId }, conditions: between("createdAt", from, until) });

/** A dear piece comes back seldom, but what has happened twice in some weeks is usual; once may be a typing error. */
const busyDay = (days: readonly number[]): number =>
  days.length < FEW_DAYS ? 0 : days.toSorted((one, other) => other - one)[1]!;

/**
 * How much of it a busy day of the last weeks had, of the days with at least so much: this colleague's, or that of most others who do the
 * same, if it is more. The word of the week has it, too.
 */
function usualDay(context: Context, userId: string, daySumOf: string, least = 0): number {
  const kindOf = (key: unknown) => String(key).split(" ").toSpliced(1, 1).join(" ");
  const lately = toldIn(context, userId, startOf(addDays(today(), -USUAL_DAYS)), startOf(today()));
  const same = lately.filter(({ data }) => data?.daySumOf && kindOf(data.daySumOf) === kindOf(daySumOf));
  const busy = new Map(
    [...Map.groupBy(same, ({ data }) => data!.daySumOf)].map(([key, own]) => {
      const days = own.map(({ data }) => Number(data!.quiet ?? data!.count ?? 0));
      return [key, busyDay(days.filter((one) => one >= least))];
    }),
  );
  const own = busy.get(daySumOf) ?? 0;
  busy.delete(daySumOf);
  const others = [...busy.values()].toSorted((one, other) => one - other);
  return Math.max(own, others[Math.floor((others.length - 1) / 2)] ?? 0);
}

/** What each payee has got on a day or in a week, and what is said of him. */
export type Paid = Record<string, { cents: Cents; said: string }>;
export function withPayment(paid: unknown, payee: string, said: string, amount: Cents): JsonObject {
  const all = (paid ?? {}) as Paid;
  const former = all[payee];
  // That he was paid again is not lost among other payments.
  const last = former && said === payee ? former.said : inOneLine(said);
  return { ...all, [payee]: { cents: amount + (former?.cents ?? 0), said: last } };
}

/** Tells who may hear of the event, or adds it to what they were told of this user today. `of`: "em devoluções". */
export function tellOfDay(
  context: Context,
  event: string,
  of: string,
  {
    what,
    amount,
    actionUrl,
    callsNobody = false,
    isUsual = callsNobody,
    words,
    payee,
    leastOfWeek,
    by: user = context.caller.user,
  }: DayEntry,
): void {
  const definition = events.get(event)!;
  if (!user || amount <= 0) return;
  const isTrusted = mayHear(context, definition.trusted ?? definition.permission, user);
  // Who has only typed a code at the till may have seen it there: whose code it is reads what was done with it, once a week.
  const { session, user: caller } = context.caller;
  const isOwnCode = isTrusted && Boolean(session?.isByCode) && user.id === caller?.id;
  const isByCode = isOwnCode && isSharedDevice(context.store, session!);
  if (isTrusted && !isByCode) return;
  const name = isByCode ? "Com o seu código do caixa" : user.name;
  const entry = (known: JsonObject, usual: () => Cents): DayNotice => {
    const cents = amount + Number(known.cents ?? 0);
    // What calls each time hides nothing of what adds up.
    const [quiet, told] = [(isUsual || isByCode ? amount : 0) + Number(known.quiet ?? 0), Number(known.told ?? 0)];
    const isMuch = isUsual && !callsNobody && !isByCode && quiet >= Math.max(CALLS_FROM, 2 * told);
    const ordinary = isMuch ? Number(known.ordinary ?? usual()) : known.ordinary;
    const hasAddedUp = isMuch && quiet >= 2 * Number(ordinary);
    return {
      title: `${name}: ${formataDinheiro(fromCents(cents))} ${of} hoje`,
      line: `${what}, ${formataDinheiro(fromCents(amount))}`,
      actionUrl,
      isNews: (!isUsual && !isByCode) || Boolean(hasAddedUp),
      data: {
        cents,
        quiet,
        told: hasAddedUp ? quiet : told,
        by: name ?? "",
        of,
        ...(leastOfWeek && { leastOfWeek }),
        ...(payee && { paid: withPayment(known.paid, payee, words ?? payee, amount) }),
        ...(ordinary !== undefined && { ordinary }),
        // One more than are read shows that there were others.
        ...(words &&
          !payee && {
            words: [...new Set([...((known.words as string[] | undefined) ?? []), `"${inOneLine(words)}"`])].slice(
              0,
              MOST_NAMES + 1,
            ),
          }),
      },
    };
  };
  for (const { id = "" } of isByCode ? [user] : audienceOf(context, definition))
    if (isByCode || id !== user.id) tellOrAdd(context, { event, of: `${user.id} ${of}`, entry }, id);
}

type Told = Pick<DayEntry, "what" | "amount"> & { userId: string; at: string };

/** What was told of a colleague turned out well, as one of those who were told says. */
export function takeBackTold(context: Context, entry: Told): void {
  const reader = context.caller.user?.id;
  if (reader && reader !== entry.userId) untell(context, entry, reader);
}

/** What was told no longer adds up, on its day and in the word of the week. With `reader`, only if he was told. */
export function untell(context: Context, { what, amount, userId, at }: Told, reader?: string): void {
  const line = shorten(inOneLine(`${what}, ${formataDinheiro(fromCents(amount))}`));
  const notices = context.records(NotificationSchema);
  const told = notices
    .list({ conditions: between("createdAt", startOf(dayOf(at)), startOf(addDays(dayOf(at), 1))) })
    .filter(
      ({ data, body = "" }) => String(data?.daySumOf).split(" ")[1] === userId && body.split("\n").includes(line),
    );
  if (reader && !told.some((notice) => notice.userId === reader)) return;
  for (const notice of told) {
    const { cents, quiet, told: called, by, of } = notice.data!;
    const [left, still] = [Number(cents) - amount, Math.max(0, Number(quiet) - amount)];
    const lines = notice.body!.split("\n");
    if (left <= 0) notices.remove(notice.id!);
    else
      saveNotice(context, {
        ...notice,
        title: `${String(by)}: ${formataDinheiro(fromCents(left))} ${String(of)} hoje`,
        body: lines.toSpliced(lines.indexOf(line), 1).join("\n"),
        data: { ...notice.data, cents: left, quiet: still, told: Math.min(Number(called), still) },
      });
  }
}

/**
 * Tells the named users, or all who may hear of the event, how many records somebody else has changed today. `about` tells apart what
 * is counted by itself.
 */
export function countOfDay(
  context: Context,
  event: string,
  { about, names, titleOf, callsFrom = 0, leastOfWeek = 2, amount, isHabit = false }: DayCount,
  userIds: readonly string[] = audienceOf(context, events.get(event)!).map((user) => user.id!),
): void {
  const { id = "", name = "" } = context.user;
  const entry = (known: JsonObject, usual: (least: number) => number): DayNotice => {
    const count = names.length + Number(known.count ?? 0);
    const told = Number(known.told ?? 0);
    const isMuch = !callsFrom || count >= Math.max(callsFrom, 2 * told);
    const isNews = isMuch && !(isHabit && count < 2 * usual(callsFrom));
    return {
      title: titleOf(count),
      line: `Por ${name}: ${someOf(names)}`,
      isNews,
      data: {
        ...{ count, told: isNews ? count : told, leastOfWeek, isHabit },
        ...(amount !== undefined && { cents: amount + Number(known.cents ?? 0) }),
      },
    };
  };
  for (const userId of userIds) if (userId !== id) tellOrAdd(context, { event, of: `${id} ${about}`, entry }, userId);
}
