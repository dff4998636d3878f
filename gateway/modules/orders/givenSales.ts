/**
 * Whoever rings up what no seller has sold may put a friend's name to it, and share the commission. Colleagues type for each other, so each one is
 * held against his own weeks before: fewer of his sales than usual have no seller, and far more than ever bear the name of one who goes on entering
 * her own, while hardly any bears another one's.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fromCents, lineTotal, proportion, toCents, type Cents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { meanOf } from "../../core/risen.ts";
import { weeksBefore, type Note } from "../../core/weekWord.ts";
import { usersOf } from "../people/shared/sellers.ts";
import { linesOf } from "./replacedLines.ts";
import { earnerOf, personOf } from "./shared/orders.ts";

/** What was sold in a week, by seller and by who has typed it. */
export type Sold = Record<string, Record<string, Cents>>;
/** Stands for no seller, and for a seller who has typed it himself. */
const NOBODY = "";

const KNOWN = "gateway.GivenSales";
const [FEWEST_WEEKS, MOST_WEEKS] = [4, 8];
const FAR_MORE = 3;
/** At least such a part of a usual week. */
const GOES_ON = 0.5;
/** Less commission in a week is worth no line. */
const WORTH_A_LINE = 100_00;

/** What had no seller in former weeks, and has this one now. */
export function newlyGiven(week: Sold, before: readonly Sold[], seller: string, typist: string): Cents {
  const weeks = [...before, week];
  const others = new Set(weeks.flatMap((one) => Object.keys(one)).filter((id) => id && id !== seller));
  const own = before.flatMap((one) => one[seller]?.[NOBODY] ?? []);
  const isThere = own.length >= FEWEST_WEEKS && (week[seller]?.[NOBODY] ?? 0) >= GOES_ON * meanOf(own);
  // With a single one, whoever begins to ask his customers who has served them does the same.
  if (!isThere || !others.size) return 0;
  const typed = (one: Sold, id: string) => one[id]?.[typist] ?? 0;
  const given = typed(week, seller);
  const most = Math.max(
    ...before.map((one) => typed(one, seller)),
    ...weeks.flatMap((one) => Array.from(others, (id) => typed(one, id))),
  );
  if (given < FAR_MORE * most) return 0;
  const fewer = meanOf(before.map((one) => typed(one, NOBODY))) - typed(week, NOBODY);
  return Math.max(0, Math.round(Math.min(given - most, fewer)));
}

export class GivenSales {
  private readonly context: Context;
  private readonly typistOf: (id?: string) => string;
  private readonly week: Sold = {};
  private readonly commissions: Sold = {};
  private readonly users = new Map<string, string[]>();

  /** `typistOf` names those who are to be told of. */
  constructor(context: Context, typistOf: (id?: string) => string) {
    this.context = context;
    this.typistOf = typistOf;
  }

  add(sale: PedidoJson): void {
    for (const line of linesOf(sale)) {
      const [seller, userId = sale.userId ?? ""] = [earnerOf(sale, line), line.userId];
      if (!this.users.has(seller)) this.users.set(seller, usersOf(this.context, seller));
      const isOwn = this.users.get(seller)!.includes(userId);
      const typist = isOwn ? NOBODY : this.typistOf(userId);
      if (!isOwn && !typist) continue;
      const put = (sums: Sold, cents: Cents) => {
        const sold = (sums[seller] ??= {});
        sold[typist] = (sold[typist] ?? 0) + cents;
      };
      put(this.week, lineTotal(line.valorUnitario, line.quantidade));
      put(this.commissions, toCents(line.comissaoValor));
    }
  }

  lines(note: Note): string[] {
    const before = weeksBefore(this.context, note, KNOWN, this.week, MOST_WEEKS);
    const found = Object.entries(this.week).flatMap(([seller, typists]) =>
      Object.entries(typists).flatMap(([typist, sold]) => {
        const given = seller && typist ? newlyGiven(this.week, before, seller, typist) : 0;
        const commission = given && proportion(this.commissions[seller]![typist]!, given, sold);
        return commission >= WORTH_A_LINE ? { seller, typist, given, commission } : [];
      }),
    );
    const names = found
      .toSorted((one, other) => other.commission - one.commission)
      .map(({ seller, typist, given, commission }) => {
        const [sold, earned] = [given, commission].map((cents) => formataDinheiro(fromCents(cents)));
        return `${typist} digitou ${sold} para ${personOf(this.context, seller)?.name} (comissão de ${earned})`;
      });
    return names.length ? [`Vendas do balcão que antes ficavam sem vendedor: ${someOf(names)}`] : [];
  }
}
