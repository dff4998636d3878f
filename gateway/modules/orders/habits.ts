/**
 * What colleagues do honestly all day, though somebody may do it far more often than all others: each one's part of a whole, held
 * against theirs. It happens by chance as well, so the reader gets the figures of all, and no verdict.
 */
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { fromCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import type { JsonObject } from "../../core/protoJson.ts";

interface Habit {
  what: string;
  of: string;
  /** So often in a week, and for so many percent of the whole, is no chance. */
  times?: number;
  percent?: number;
}

const habits = {
  // The third bottle that is free may stay with whoever sells the other two, also to those who pay by card.
  offers: { what: "Ofertas e combos", of: "do vendido" },
  // Within the limit, friends get them as easily as those who tip the colleague. Regulars get less.
  typed: {
    what: "Descontos digitados em vendas que não foram pagas em dinheiro",
    of: "dessas vendas",
    times: 3,
    percent: 3,
  },
  // Some enter goods while customers still choose, others once they have: up to a seventh is such a habit.
  left: {
    what: "Itens tirados de vendas antes do pagamento, ou cobrados abaixo do agendado",
    of: "do vendido",
    percent: 15,
  },
  // A later one is told at once.
  cancelled: { what: "Vendas canceladas logo depois de digitadas", of: "do vendido", percent: 3 },
  // Customers hear by phone what a repair costs, and have it done in part or not at all.
  repairs: {
    what: "Ordens de serviço canceladas ou diminuídas antes do pagamento",
    of: "do que orçou",
    percent: 40,
  },
  // The same bill may have served two groups of guests.
  late: {
    what: "Contas de mesa pagas uma hora depois de pedidas, ou com as de outra mesa",
    of: "das contas de mesa",
    percent: 10,
  },
  guaranteed: { what: "Vendas com mais de um ano de garantia", of: "do vendido" },
} satisfies Record<string, Habit>;

interface Share {
  name: string;
  part: Cents;
  /** The dearest of it in a week: once is no habit. */
  most?: Cents;
  /** The part, and its squares, with nothing in it that is far dearer than the others: by so much it may be off by chance. */
  even?: Cents;
  squares?: number;
  whole: Cents;
  times: number;
}

/** What each colleague has done of a habit. */
type Shares = ReadonlyMap<string, Share>;
type Week = Record<string, Share[]>;

const sumOf = (all: readonly number[]): number => all.reduce((sum, one) => sum + one, 0);
const maxOf = (all: readonly number[]): number => all.reduce((most, one) => Math.max(most, one), 0);

const totalOf = (all: readonly Share[], member: "part" | "even" | "whole" | "times" | "squares"): number =>
  sumOf(all.map((one) => one[member] ?? 0));

/** Somebody types 300 in place of 3, and that hides nothing else. */
const DEARER = 3;
function evened(all: readonly Share[]): Share[] {
  return [...Map.groupBy(all, ({ name }) => name).values()].flatMap((own) => {
    const parts = own.flatMap(({ part }) => part || []).toSorted((a, b) => a - b);
    const most = DEARER * (parts[Math.floor(parts.length / 2)] ?? 0);
    return own.map((one) => {
      const even = Math.min(one.part, most);
      return { ...one, even, squares: even ** 2 };
    });
  });
}

const joined = (all: readonly Share[] = [], mostOf = maxOf): Shares =>
  new Map(
    [...Map.groupBy(all, ({ name }) => name)].map(([name, own]) => {
      const most = mostOf(own.map((one) => one.most ?? 0));
      const [part, whole, times] = [totalOf(own, "part"), totalOf(own, "whole"), totalOf(own, "times")];
      return [name, { name, part, most, even: totalOf(own, "even"), squares: totalOf(own, "squares"), whole, times }];
    }),
  );

/** So much more than colleagues is no accident, if it is so many times what chance would do. */
const [FAR_MORE, BY_CHANCE] = [3, 1.7];
const WORTH_A_LINE = 50_00;
const FEW = 5;

/** Beside those who have sold hardly anything, any part would be far more. */
function compared(shares: Shares, { of, times = FEW, percent = 0 }: Omit<Habit, "what">, lately = shares): string {
  const all = [...shares.values()];
  const [parts, wholes] = [totalOf(all, "part"), totalOf(all, "whole")];
  const [evens, squares] = [totalOf(all, "even"), totalOf(all, "squares")];
  const usualOf = ({ part, most = 0, even = part }: Share): Cents => Math.min(part - most, even);
  const isFarMore = (own: Share): boolean => {
    const [othersPart, othersWhole] = [parts - own.part, wholes - own.whole];
    if (!own.whole || FAR_MORE * othersWhole < own.whole) return false;
    const { even = 0, squares: ownSquares = 0 } = own;
    const rate = own.whole / othersWhole;
    const doubt = Math.sqrt(ownSquares + rate ** 2 * (squares - ownSquares));
    return usualOf(own) > FAR_MORE * rate * othersPart && even - rate * (evens - even) > BY_CHANCE * doubt;
  };
  const isHabit = (own: Share) =>
    Number(lately.get(own.name)?.part) >= WORTH_A_LINE &&
    own.times >= times &&
    100 * usualOf(own) >= percent * own.whole;
  if (!all.some((own) => isHabit(own) && isFarMore(own))) return "";
  const names = all
    .filter(({ whole }) => whole > 0)
    .toSorted((a, b) => b.part / b.whole - a.part / a.whole)
    .map(({ name, part, whole }, place) => {
      const share = `${Math.round((100 * part) / whole)}%${place ? "" : ` ${of}`}`;
      return `${name} ${formataDinheiro(fromCents(part))} (${share})`;
    });
  return someOf(names);
}

const KNOWN = "gateway.Habits";
const WEEKS = 4;
/** What is dear is sold seldom: so often in four weeks is no chance either. */
const OFTEN = 8;
/** Changed minds are a smaller part of a month than of their busiest week. */
const OF_MONTH = 2 / 3;

export class Habits {
  private readonly week: Week = {};

  add(habit: keyof typeof habits, name: string, more: Cents, whole: Cents = 0): void {
    const part = Math.max(0, more);
    if (name && (part || whole)) (this.week[habit] ??= []).push({ name, part, most: part, whole, times: part ? 1 : 0 });
  }

  /** Whether somebody has done it at all. */
  has(habit: keyof typeof habits, name: string): boolean {
    return Boolean(this.week[habit]?.some((one) => one.name === name && one.part));
  }

  /** What is conspicuous in this week, or in the last four. */
  lines({ store, orgId }: Context): string[] {
    const day = today();
    const known = Object.entries((store.get(KNOWN, orgId, "weeks")?.data ?? {}) as unknown as Record<string, Week>);
    const before = known.filter(([last]) => last > addDays(day, -7 * WEEKS) && last < day);
    const now = Object.fromEntries(
      Object.entries(this.week).map(([key, all]) => [key, [...joined(evened(all)).values()]]),
    );
    store.put(KNOWN, orgId, {
      id: "weeks",
      data: { ...Object.fromEntries(before), [day]: now } as unknown as JsonObject,
    });
    return Object.entries<Habit>(habits).flatMap(([key, { what, ...limits }]) => {
      const lately = joined(now[key]);
      const names = compared(lately, limits);
      if (names) return `${what}: ${names}`;
      const all = joined([...before.flatMap(([, week]) => week[key] ?? []), ...(now[key] ?? [])], sumOf);
      const percent = OF_MONTH * (limits.percent ?? 0);
      const ofAll = compared(all, { ...limits, times: OFTEN, percent }, lately);
      return ofAll ? `${what} em quatro semanas: ${ofAll}` : [];
    });
  }
}
