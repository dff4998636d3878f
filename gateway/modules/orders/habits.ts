/**
 * What colleagues do honestly all day, though somebody may do it far more often than all others: each one's part of a whole, held
 * against theirs. It happens by chance as well, so the reader gets the figures of all, and no verdict.
 */
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { tellsAgain, weeksBefore, type Note, type ToldSums } from "../../core/weekWord.ts";

interface Habit {
  what: string;
  of: string;
  /** So often in a week, and for so many percent of the whole, is no chance. */
  times?: number;
  percent?: number;
  /** So many of somebody who has no colleagues, if it is usual in honest shops. */
  alone?: number;
  /** The same where he can gain nothing by it: if it is nearly as much there, it is how he works. */
  beside?: typeof LEFT_OTHERWISE;
  /** Of who does hardly anything there, nobody can tell. */
  needsBeside?: boolean;
}

/** Items that left sales which weren't paid in cash. */
const LEFT_OTHERWISE = "leftOtherwise";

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
    beside: LEFT_OTHERWISE,
  },
  // Who enters goods while customers still choose does so whichever way they pay. Some have too little money with them.
  leftInCash: {
    what: "Itens tirados de vendas pagas em dinheiro, e quase nunca das outras",
    of: "do recebido em dinheiro",
    times: 8,
    percent: 5,
    alone: 12,
    beside: LEFT_OTHERWISE,
    needsBeside: true,
  },
  // Whoever joins bills, or is paid bit by bit, takes no more out of these than out of others.
  leftOfSeveral: {
    what: "Itens tirados de vendas juntadas ou pagas aos poucos, e quase nunca das outras",
    of: "dessas vendas",
    percent: 5,
    alone: 12,
    beside: LEFT_OTHERWISE,
    needsBeside: true,
  },
  // A later one is told at once.
  cancelled: { what: "Vendas canceladas ou esvaziadas logo depois de digitadas", of: "do vendido", percent: 3 },
  // Some take orders by phone. But a customer who knows nothing of his may stand for strangers who have paid and gone.
  open: { what: "Vendas que continuam abertas, com as mercadorias já fora", of: "do vendido", percent: 1 },
  // The right payment may be that of the next customer, who buys the same.
  corrected: { what: "Pagamentos corrigidos para outra forma", of: "do vendido", percent: 3 },
  // Customers hear by phone what a repair costs, and have it done in part or not at all, whoever they talk to.
  repairs: {
    what: "Ordens de serviço canceladas ou diminuídas antes do pagamento",
    of: "do que orçou",
    times: 6,
    percent: 10,
    alone: 70,
  },
  // What a customer declines he declines before the work is done.
  fetched: { what: "Ordens de serviço diminuídas pouco antes de pagas em dinheiro", of: "do que recebeu", percent: 1 },
  // The same bill may have served two groups of guests.
  late: {
    what: "Contas de mesa pagas uma hora depois de pedidas, ou com as de outra mesa",
    of: "das contas de mesa",
    percent: 10,
  },
  // It may serve the next customer, who buys the same and is entered nowhere.
  copied: {
    what: "Comprovantes de vendas sem nome de cliente, impressos de novo mais tarde",
    of: "do recebido",
    percent: 2,
    // For a week the printer may be broken.
    alone: 10,
  },
  // Customers who have neither e-mail nor telephone may never have bought it.
  unheard: {
    what: "Vendas a prazo de que os clientes talvez não saibam, e que duas semanas depois do vencimento ninguém pagou",
    of: "dessas vendas",
    percent: 20,
    alone: 70,
  },
  guaranteed: { what: "Vendas com mais de um ano de garantia", of: "do vendido" },
  // Some customers refuse to pay interest, or have a little less with them, whoever receives it.
  rests: { what: "Restos em aberto de contas que clientes pagaram em dinheiro", of: "do que deviam", times: 8 },
  // Who does another thing each day does none of them often.
  altogether: {
    what: "Vendas diminuídas, canceladas, corrigidas e impressas de novo, ao todo",
    of: "do que vendeu ou recebeu",
    percent: 6,
    alone: 20,
    beside: LEFT_OTHERWISE,
    needsBeside: true,
  },
} satisfies Record<string, Habit>;

/** By each of these somebody may keep what a customer has paid. */
const KEPT: readonly string[] = ["leftInCash", "leftOfSeveral", "cancelled", "corrected", "copied"];
/** These go by all that he has received. */
const RECEIVED: readonly string[] = ["leftInCash", "leftOfSeveral", LEFT_OTHERWISE];

interface Share {
  name: string;
  part: Cents;
  /** What it was each time, the dearest first, and the dearest of each week: once is no habit. */
  each?: Cents[];
  dearest?: Cents[];
  whole: Cents;
  times: number;
}

/** What each colleague has done of a habit. */
type Shares = ReadonlyMap<string, Share>;
type Week = Record<string, Share[]>;

const sumOf = (all: readonly number[]): number => all.reduce((sum, one) => sum + one, 0);
const totalOf = (all: readonly Share[], member: "part" | "whole" | "times"): number =>
  sumOf(all.map((one) => one[member]));

const MOST_TIMES = 200;
const joined = (all: readonly Share[] = []): Shares =>
  new Map(
    [...Map.groupBy(all, ({ name }) => name)].map(([name, own]) => {
      const [part, whole, times] = [totalOf(own, "part"), totalOf(own, "whole"), totalOf(own, "times")];
      const each = own.flatMap((one) => one.each ?? []).toSorted((a, b) => b - a);
      const dearest = own.flatMap((one) => one.dearest ?? []);
      return [name, { name, part, each: each.slice(0, MOST_TIMES), dearest, whole, times }];
    }),
  );

/** Their sum, and how far it may be off by chance, if none of them counts for more than `most`. */
const upTo = (all: readonly Cents[], most: Cents): { sum: Cents; squares: number } => {
  const parts = all.map((one) => Math.min(one, most));
  return { sum: sumOf(parts), squares: sumOf(parts.map((one) => one ** 2)) };
};

/** In a shop with one cashier there is nobody to hold him against: more than this part is worth a question. */
const ALONE = 5;
/** So much more than colleagues is no accident, if it is as sure as by the fewest that are a habit, all alike and beside none of theirs. */
const [FAR_MORE, NEARLY] = [3, 0.98];
/** So much in a week, or in four, is worth a line, if it goes on. */
const [OF_WEEK, OF_WEEKS, GOES_ON] = [100_00, 200_00, 50_00];
const FEW = 5;

interface Found {
  names: string;
  /** Who is conspicuous. */
  by: readonly Share[];
}

/** Beside those who have sold hardly anything, any part would be far more: there a fixed one decides. */
function compared(
  shares: Shares,
  { of, times = FEW, percent = 0, alone = Math.max(percent, ALONE), needsBeside = false }: Omit<Habit, "what">,
  lately = shares,
  beside?: Shares,
): Found {
  const all = [...shares.values()];
  // Neither a typing error, which is dearer than all that he does, nor many trifles hide the rest: at some size it stands out.
  const isFarMore = (own: Share, others = all.filter((one) => one !== own), often = 1): boolean => {
    const othersWhole = totalOf(others, "whole");
    const isAlone = FAR_MORE * othersWhole < own.whole;
    if (!own.whole || (isAlone && !percent)) return false;
    const [rate, least] = isAlone ? [0, alone] : [(often * own.whole) / othersWhole, percent];
    const othersEach = others.flatMap((one) => one.each ?? []);
    return [...new Set(own.each)].some((most) => {
      const [part, theirs] = [upTo(own.each ?? [], most), upTo(othersEach, most)];
      const usual = part.sum - upTo(own.dearest ?? [], most).sum;
      const doubt = Math.sqrt(part.squares + rate ** 2 * theirs.squares);
      const isMuch = 100 * usual >= least * own.whole && often * usual > FAR_MORE * rate * theirs.sum;
      return isMuch && part.sum - rate * theirs.sum > NEARLY * Math.sqrt(times) * doubt;
    });
  };
  const least = lately === shares ? OF_WEEK : OF_WEEKS;
  const isHabit = (own: Share) =>
    own.part >= least && Number(lately.get(own.name)?.part) >= GOES_ON && own.times >= times;
  // Who has too little cash with him leaves something there: that may happen so much more often, in each shop.
  const isElsewhere = (own: Share): boolean => {
    if (!beside) return false;
    const other = beside.get(own.name);
    return !other || FAR_MORE * other.whole < own.whole ? needsBeside : !isFarMore(own, [other], FAR_MORE);
  };
  const by = all.filter((own) => isHabit(own) && isFarMore(own) && !isElsewhere(own));
  const names = (by.length ? all : [])
    .filter(({ whole }) => whole > 0)
    .toSorted((a, b) => b.part / b.whole - a.part / a.whole)
    .map(({ name, part, whole }, place) => {
      const share = `${Math.round((100 * part) / whole)}%${place ? "" : ` ${of}`}`;
      return `${name} ${formataDinheiro(fromCents(part))} (${share})`;
    });
  return { names: someOf(names), by };
}

const KNOWN = "gateway.Habits";
const WEEKS = 4;
/** What is dear is sold seldom: so often in four weeks is no chance either. */
const OFTEN = 8;
/** Changed minds are a smaller part of a month than of their busiest week. */
const OF_MONTH = 2 / 3;

const DEARER = 3;

export class Habits {
  private readonly week: Week = {};
  private readonly remarks = new Map<string, string>();

  add(habit: keyof typeof habits | typeof LEFT_OTHERWISE, name: string, more: Cents, whole: Cents = 0): void {
    const part = Math.max(0, more);
    const each = part ? [part] : [];
    if (name && (part || whole)) (this.week[habit] ??= []).push({ name, part, each, whole, times: each.length });
    if (habit !== "altogether")
      this.add("altogether", name, KEPT.includes(habit) ? more : 0, RECEIVED.includes(habit) ? whole : 0);
  }

  /** What is to be read with somebody's figures, if he is conspicuous. */
  remark(habit: keyof typeof habits, name: string, text: string): void {
    if (text) this.remarks.set(`${habit} ${name}`, text);
  }

  /** Whether somebody has done it at all. */
  has(habit: keyof typeof habits, name: string): boolean {
    return Boolean(this.week[habit]?.some((one) => one.name === name && one.part));
  }

  /** What is conspicuous in this week, or in the last four. */
  lines(context: Context, note: Note): string[] {
    const ofWeek = (all: readonly Share[]): Share[] =>
      [...joined(all).values()].map((one) => ({ ...one, dearest: one.each!.slice(0, 1) }));
    const now: Week = Object.fromEntries(Object.entries(this.week).map(([key, all]) => [key, ofWeek(all)]));
    const before = weeksBefore(context, note, KNOWN, now, WEEKS);
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const lineOf = (what: string, { names, by }: Found, weeks = 1): string => {
      const news = by.filter(({ name, each = [] }) => {
        // A typing error makes nothing usual.
        const { sum: part } = upTo(each, DEARER * (each[Math.floor(each.length / 2)] ?? 0));
        return tellsAgain(told, `${what} ${name}`, part, { weeks });
      });
      return news.length ? `${what}: ${names}` : "";
    };
    const named = new Set<string>();
    // Whose single habits are conspicuous needs no sum of them.
    const unnamed = (key: string, { names, by }: Found): Found => {
      const others = key === "altogether" ? by.filter(({ name }) => !named.has(name)) : by;
      for (const { name } of by) named.add(name);
      return { names: others.length ? names : "", by: others };
    };
    const lines = Object.entries<Habit>(habits).flatMap(([key, { what, beside, ...limits }]) => {
      const lately = joined(now[key]);
      const found = unnamed(key, compared(lately, limits, lately, beside && joined(now[beside])));
      const remarked = ({ names, by }: Found): Found => ({
        names: [names, ...by.flatMap(({ name }) => this.remarks.get(`${key} ${name}`) ?? [])].join(". "),
        by,
      });
      if (found.names) return lineOf(what, remarked(found)) || [];
      const inAll = (one: string) => joined([...before, now].flatMap((week) => week[one] ?? []));
      const all = inAll(key);
      const percent = OF_MONTH * (limits.percent ?? 0);
      const ofMonth = unnamed(
        key,
        compared(all, { ...limits, times: OFTEN, percent }, lately, beside && inAll(beside)),
      );
      return lineOf(`${what} em quatro semanas`, remarked(ofMonth), WEEKS) || [];
    });
    note(KNOWN, "told", told);
    return lines;
  }
}
