/**
 * The word of the week: what each colleague has done in amounts or numbers so small that no notice of a day has called anybody. Who may hear of
 * it reads it once a week, unless it goes on as it was told; areas add lines of their own with `joinWeek`.
 */
import type { Permission } from "#schema/permissions.ts";
import type { NotificationJson } from "#schema/notification/notification_pb.js";
import { formataDinheiro } from "../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../src/core/money/days.ts";
import { addDays, type Day } from "../../src/core/money/dueDates.ts";
import { fromCents, type Cents } from "../../src/core/money/money.ts";
import type { Context } from "./context.ts";
import { MOST_NAMES, shorten, someOf, toldIn, USUAL_DAYS, withPayment, WORTH_A_LOOK, type Paid } from "./dayNotices.ts";
import { defineEvent, mayHear, members, notify } from "./notifications.ts";
import type { JsonObject } from "./protoJson.ts";
import { usualBefore } from "./risen.ts";
import { everyDay } from "./starting.ts";

/** It has room for all colleagues of a large shop: whoever always takes least would never be named. */
const MOST_TEXT = 5000;
const MOST_RECORDS = 300;
/** Less in a week is worth no line: some guests refuse the service fee, and some customers get a little off. */
const WORTH_A_LINE = 200_00;
/** Wrong change and slips come to as much in a week. */
const LITTLE = 50_00;

const TITLE_OF_WEEK = "Resumo da semana";
/** Each day by itself lies among the archived notices. */
const DAYS_OF_WEEK = "/notificacoes?arquivadas=1";
const ofWeek = defineEvent({
  key: "resumo.semana",
  name: TITLE_OF_WEEK,
  description: "O que cada colega fez em valores ou números tão pequenos que nenhum aviso do dia chamou",
  group: "vendas",
});
const TOLD = "gateway.WeekNotice";
/** So much more than colleagues do is worth a line. */
const FAR_MORE = 3;
const WEEKS = USUAL_DAYS / 7;

/** What somebody has written, such as a supplier's name, is no news again for so long. */
const KNOWN_DAYS = 180;

const AGAIN_DAYS = 42;
/** On which day something was told last, how much it was, and how much has come since beyond as much each week. */
interface Told {
  day: Day;
  cents: Cents;
  more?: Cents;
}
interface Span {
  /** For so long it is known. */
  days?: number;
  /** It is the sum of so many weeks: all but the last one were in the sum before, too. */
  weeks?: number;
}
const isRecent = (last: Told | undefined, days = AGAIN_DAYS): last is Told =>
  last !== undefined && last.day > addDays(today(), -days);
const beyond = ({ cents, more = 0 }: Told, now: Cents, { weeks = 1 }: Span): Cents =>
  Math.max(0, more + Math.round((now - cents) / weeks));

/**
 * Whether something goes on as it was told, for some weeks: that is no news, unless it is twice as much by now, or what has come beyond it
 * has added up to as much.
 */
const goesOn = (last: Told | undefined, now: Cents, span: Span = {}): last is Told =>
  isRecent(last, span.days) && now < 2 * last.cents && beyond(last, now, span) < last.cents;

/** What was told of each colleague lately, by what it is about. */
export type ToldSums = Record<string, Told>;

/** Whether this week's sum is to be told. Keeps it as told then, or else what has come beyond the one that was. */
export function tellsAgain(told: ToldSums, key: string, now: Cents, span: Span = {}): boolean {
  const last = told[key];
  const isKnown = goesOn(last, now, span);
  told[key] = isKnown ? { ...last, more: beyond(last, now, span) } : { day: today(), cents: now };
  return !isKnown;
}

const wordsIn = ({ data }: NotificationJson): string[] => (data?.words as string[] | undefined) ?? [];

/** Of how much nobody was called. */
const untold = (notices: readonly NotificationJson[]): Cents =>
  notices.reduce((sum, { data }) => sum + Number(data?.quiet ?? 0) - Number(data?.told ?? 0), 0);

/** What it comes to in a week for each colleague who does the same, in this one or in the last ones. */
function usualWeek(week: readonly NotificationJson[], lately: readonly NotificationJson[]): Cents {
  const colleagues = new Set([...week, ...lately].map(({ data }) => data!.daySumOf)).size;
  return colleagues ? Math.max(untold(week), untold(lately) / WEEKS) / colleagues : 0;
}

interface Share {
  own: readonly NotificationJson[];
  cents: Cents;
  /** Only what is news stands in it, with these payees. */
  payees?: string[];
  /** What it was in a usual week before, if it is clearly more now. */
  before?: Cents;
}

/** What was told of some months, and of the last weeks. */
interface Past {
  months: readonly NotificationJson[];
  lately: readonly NotificationJson[];
}

/** For each colleague what he has done of this on each day, whoever was called for it. */
function byDays(of: unknown, notices: readonly NotificationJson[]): Map<unknown, Map<Day, Cents>> {
  const sums = new Map<unknown, Map<Day, Cents>>();
  for (const { createdAt, data } of notices) {
    if (data?.of !== of) continue;
    const own = sums.get(data!.daySumOf) ?? new Map<Day, Cents>();
    sums.set(data!.daySumOf, own.set(dayOf(createdAt!), Number(data!.quiet ?? 0)));
  }
  return sums;
}

/** What each payee has got in all these days. */
function paidIn(days: readonly NotificationJson[]): Paid[string][] {
  let paid: JsonObject = {};
  for (const { data } of days.toReversed())
    for (const [payee, { cents, said }] of Object.entries((data!.paid ?? {}) as Paid))
      paid = withPayment(paid, payee, said, cents);
  return Object.values(paid as Paid);
}

/**
 * Of what somebody has paid, a payee is news who is new or gets twice as much, but not each of many small things: they are when they have
 * doubled together, or go on for long, and so is what the usual payees get.
 */
function paidShare(own: readonly NotificationJson[], told: ToldSums): Share {
  const ofUsual = String(own[0]!.data!.daySumOf);
  const [ofSmall, ofPayee] = [`${ofUsual} small`, ({ said }: Paid[string]) => `${ofUsual} "${said}"`];
  const span = { days: KNOWN_DAYS };
  const {
    small = [],
    usual = [],
    others = [],
  } = Object.groupBy(paidIn(own), (payee) => {
    if (payee.cents < WORTH_A_LOOK) return "small";
    return goesOn(told[ofPayee(payee)], payee.cents, span) ? "usual" : "others";
  });
  const totalOf = (payees: typeof small) => payees.reduce((sum, { cents }) => sum + cents, 0);
  const together = (payees: typeof small, key: string) =>
    totalOf(payees) >= WORTH_A_LOOK && tellsAgain(told, key, totalOf(payees)) ? payees : [];
  const fresh = [...others, ...together(small, ofSmall)];
  const news = [...fresh, ...together(usual, ofUsual)];
  for (const payee of new Set([...news.slice(0, MOST_NAMES), ...usual]))
    tellsAgain(told, ofPayee(payee), payee.cents, span);
  // From now on these are usual, too.
  const last = told[ofUsual];
  if (fresh.length)
    told[ofUsual] = isRecent(last)
      ? { ...last, cents: last.cents + totalOf(fresh) }
      : { day: today(), cents: totalOf(fresh) };
  return { own, cents: totalOf(news), payees: news.map(({ said }) => `"${said}"`) };
}

const OF_ALL = "em pequenos valores de vários tipos";
const leastOf = ([first]: readonly NotificationJson[]): Cents => Number(first!.data!.leastOfWeek ?? WORTH_A_LINE);

/** What is worth no line by itself, in one of so many weeks, as if it were all of one kind: together it may be. */
const smallOnes = (notices: readonly NotificationJson[], weeks = 1): NotificationJson[] =>
  [...Map.groupBy(notices, ({ data }) => data!.daySumOf).values()]
    .filter((own) => !own[0]!.data!.paid && untold(own) / weeks < leastOf(own))
    .flat()
    .map((notice) => {
      const { leastOfWeek: _1, words: _2, of = "", daySumOf, ...data } = notice.data!;
      const [, userId] = String(daySumOf).split(" ");
      return { ...notice, data: { ...data, of: OF_ALL, kind: of, daySumOf: `${userId} ${OF_ALL}` } };
    });

/** What it was, as each day has it, the earliest day first. */
const recordsOf = (own: readonly NotificationJson[]): string[] =>
  own.toReversed().flatMap(({ body = "" }) => body.split("\n").map((line) => line.replace(/, R\$\s[\d.,]+$/, "")));

/** "R$ 168,00 em descontos; R$ 189,00 usados do cashback de clientes" */
const kindsIn = (own: readonly NotificationJson[]): string =>
  [...Map.groupBy(own, ({ data }) => data!.kind)]
    .flatMap(([kind, part]) => {
      const cents = untold(part);
      return kind && cents ? `${formataDinheiro(fromCents(cents))} ${String(kind)}` : [];
    })
    .join("; ");

/**
 * Of which amounts nobody was called, by what they are about: one line for all colleagues, the largest first. In many shops each of
 * them does it every week, as with exchanges: that is no news, unless one does it far more than they do, or clearly more than before.
 * `known` is what former words of the week have said.
 */
function sumsOfWeek(
  notices: readonly NotificationJson[],
  { months, lately }: Past,
  known: string,
  told: ToldSums,
): string[] {
  const isNews = ({ own, cents, payees, before }: Share): boolean => {
    const { of, daySumOf } = own[0]!.data!;
    if (payees) return payees.length > 0;
    // Of what somebody has written, each new text is news.
    if (own.flatMap(wordsIn).some((text) => !known.includes(text))) return true;
    if (goesOn(told[String(daySumOf)], cents)) return false;
    const ofOthers = ({ data }: NotificationJson) => data?.of === of && data?.daySumOf !== daySumOf;
    return before !== undefined || cents > FAR_MORE * usualWeek(notices.filter(ofOthers), lately.filter(ofOthers));
  };
  const lines = Array.from(
    Map.groupBy(notices, ({ data }) => String(data!.of)),
    ([of, all]) => {
      const days = byDays(of, [...months, ...notices]);
      const shares = [...Map.groupBy(all, ({ data }) => data!.daySumOf)]
        .map(([key, own]): Share => {
          if (own[0]!.data!.paid) return paidShare(own, told);
          const others = [...days].flatMap(([other, sums]) => (other === key ? [] : [sums]));
          return { own, cents: untold(own), before: usualBefore(days.get(key)!, others, addDays(today(), -1)) };
        })
        .filter(({ own, cents }) => cents >= leastOf(own))
        .toSorted((one, other) => other.cents - one.cents);
      const news = shares.filter(isNews);
      for (const share of shares) {
        const key = String(share.own[0]!.data!.daySumOf);
        // A new text in a quiet week makes an ordinary one no news.
        if (!share.payees && (news.includes(share) || goesOn(told[key], share.cents)))
          tellsAgain(told, key, share.cents);
      }
      const names = (news.length ? shares : []).map(({ own, cents, payees, before }) => {
        // What nobody has read yet comes first.
        const words =
          payees ??
          [...new Set(own.flatMap(wordsIn))].toSorted(
            (one, other) => Number(known.includes(one)) - Number(known.includes(other)),
          );
        const usual = before === undefined ? "" : `antes ${formataDinheiro(fromCents(before))} por semana`;
        // Of many colleagues there is room for no more than their sums.
        const quoted = words.length || shares.length > 1 ? words : [...new Set(recordsOf(own))];
        const details = [usual, kindsIn(own) || someOf(quoted)].filter(Boolean).join("; ");
        return `${own[0]!.data!.by} ${formataDinheiro(fromCents(cents))}${details && ` (${details})`}`;
      });
      const about = of[0]!.toLocaleUpperCase("pt-BR") + of.slice(1);
      return {
        cents: news.length && shares.reduce((sum, { cents }) => sum + cents, 0),
        line: `${about}: ${names.join(", ")}`,
      };
    },
  );
  return lines
    .filter(({ cents }) => cents)
    .toSorted((one, other) => other.cents - one.cents)
    .map(({ line }) => line);
}

/** What was only counted, by its days. */
function countsOfWeek(notices: readonly NotificationJson[], told: ToldSums): string[] {
  const total = (member: string) => notices.reduce((sum, { data }) => sum + Number(data?.[member] ?? 0), 0);
  const { leastOfWeek = 2, isHabit, daySumOf } = notices[0]!.data!;
  const count = total("count");
  if (count - total("told") < Number(leastOfWeek)) return [];
  if (notices[0]!.data!.cents !== undefined && total("cents") < LITTLE) return [];
  if (isHabit && !tellsAgain(told, String(daySumOf), count)) return [];
  const days = Map.groupBy(notices, ({ title }) => title?.replace(/ hoje$/, ""));
  return Array.from(days, ([title, same]) => {
    const each = same.toReversed();
    const when = each.map(({ createdAt }) => dayText(dayOf(createdAt!)).slice(0, 5)).join(", ");
    // What is told each time is little, and a reader needs to know which records it is about.
    const records = each.map(({ body = "" }) => body.replaceAll(/^Por [^:]*: /gm, "").replaceAll("\n", "; "));
    return `${when}: ${title}${leastOfWeek === 1 ? ` (${shorten(records.join("; "), MOST_RECORDS)})` : ""}`;
  });
}

function textOfWeek(
  notices: readonly NotificationJson[],
  { months, lately }: Past,
  known: string,
  told: ToldSums,
): string {
  const counted = Map.groupBy(
    notices.filter(({ data }) => data?.daySumOf && !data.of),
    ({ data }) => data!.daySumOf,
  );
  const amounts = notices.filter(({ data }) => data?.of);
  const earlier = lately.filter(({ data }) => data?.of);
  const past = { months, lately: [...earlier, ...smallOnes(earlier, WEEKS)] };
  const sums = sumsOfWeek([...amounts, ...smallOnes(amounts)], past, known, told);
  const lines = [...sums, ...[...counted.values()].flatMap((own) => countsOfWeek(own, told))];
  return shorten(lines.join("\n"), MOST_TEXT);
}

/** Keeps what a line has told, as `store.put` does, but only together with the notice: what fails in between is told the next day. */
export type Note = (kind: string, id: string, data: object) => void;

/** The figures of the last weeks, the earliest first; keeps those of the one that ends now beside them. */
export function weeksBefore<Week extends object>(
  { store, orgId }: Context,
  note: Note,
  kind: string,
  week: Week,
  weeks: number,
): Week[] {
  const day = today();
  const known = Object.entries((store.get(kind, orgId, "weeks")?.data ?? {}) as unknown as Record<string, Week>);
  const before = known.filter(([last]) => last > addDays(day, -7 * weeks) && last < day);
  note(kind, "weeks", { ...Object.fromEntries(before), [day]: week });
  return before.map(([, one]) => one);
}

/** A quarter: so long after a question about a place it is worth asking again. */
export const ASKED_FOR_DAYS = 91;

/** The questions about places that were not asked about for so long; keeps which are asked now. */
export function questionsAbout(
  { store, orgId }: Context,
  note: Note,
  kind: string,
  places: readonly string[],
  questionOf: (id: string) => string,
  days = ASKED_FOR_DAYS,
): string {
  const told = (store.get(kind, orgId, "told")?.data ?? {}) as Record<string, Day>;
  const longAgo = addDays(today(), -days);
  const asked = places.flatMap((id) => {
    const question = (told[id] ?? "") <= longAgo ? questionOf(id) : "";
    return question ? { id, question } : [];
  });
  if (asked.length) note(kind, "told", { ...told, ...Object.fromEntries(asked.map(({ id }) => [id, today()])) });
  return asked.map(({ question }) => question).join("\n");
}

interface WeekLine {
  permission: Permission;
  /** What happened between two moments, or "". */
  textOf: (context: Context, from: string, until: string, note: Note) => string | Promise<string>;
}
const weekLines: WeekLine[] = [];
/** Adds a line to the word of the week, about what no notice of a day can tell: that somebody has not done something. */
export const joinWeek = (line: WeekLine): void => void weekLines.push(line);

/** Whoever takes a little each day is told of once a week, together with all others. */
export async function tellWeek(context: Context): Promise<void> {
  const { store, orgId } = context;
  const until = startOf(today());
  const weekAgo = startOf(addDays(today(), -7));
  const known = store.get(TOLD, orgId, "last")?.data;
  const last = String(known?.until ?? weekAgo);
  if (last > weekAgo) return;
  const [longAgo, weeksAgo] = [KNOWN_DAYS, USUAL_DAYS].map((days) => startOf(addDays(dayOf(last), -days)));
  const lines: { permission: Permission; text: string }[] = [];
  const notes: Parameters<Note>[] = [];
  const note: Note = (...one) => void notes.push(one);
  for (const { permission, textOf } of weekLines)
    lines.push({ permission, text: await textOf(context, last, until, note) });
  context.transaction(() => {
    for (const [kind, id, data] of notes) store.put(kind, orgId, { id, data: data as JsonObject });
    const told = structuredClone(known?.told ?? {}) as unknown as Record<string, ToldSums>;
    for (const user of members(context)) {
      const userId = user.id!;
      const [notices, earlier] = [toldIn(context, userId, last, until), toldIn(context, userId, longAgo!, last)];
      const lately = earlier.filter(({ createdAt = "" }) => createdAt >= weeksAgo!);
      const said = [...earlier, ...notices].map(({ title, body }) => (title === TITLE_OF_WEEK ? body : "")).join("\n");
      const own = lines.flatMap(({ permission, text }) => (text && mayHear(context, permission, user) ? text : []));
      const body = [...own, textOfWeek(notices, { months: earlier, lately }, said, (told[userId] ??= {}))]
        .filter(Boolean)
        .join("\n");
      if (body) notify(context, { event: ofWeek, title: TITLE_OF_WEEK, body, actionUrl: DAYS_OF_WEEK }, [userId]);
    }
    store.put(TOLD, orgId, { id: "last", data: { until, told } as unknown as JsonObject });
  });
}
everyDay(tellWeek);
