/**
 * Who types less than a customer pays keeps the rest of his cash; where a card pays, there is nothing to keep. So each one's cash sales of a product
 * are held against his own card sales of it, be it weighed, sold in sizes, in parts or with discounts. Children pay small cups in cash, so it is less
 * in any honest shop, and each colleague has other customers: told is who gets clearly less than in his own weeks before.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fold } from "../../../src/core/format/text.ts";
import { addCents, fromCents, type Cents } from "../../../src/core/money/money.ts";
import { chargedOf, isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { isMeasured } from "../../../src/modules/products/shared/counted.ts";
import { isOnCredit } from "../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { tellsAgain, weeksBefore, type Note, type ToldSums } from "../../core/weekWord.ts";

/** So much less is told, as a part of what it would be by card: in school holidays children buy more small cups. */
const LESS = 0.15;
/** From so much in a week on, if it is so many times what chance would do. */
const [OF_WEEK, BY_CHANCE] = [100_00, 3.5];
/** So many weeks are held against all before them: a little less each day shows only after some. */
const SPANS = [1, 2, 4];
const KNOWN = "gateway.PaidLess";
const WEEKS = 8;

/** So many pieces were sold at once, for so much: an offer is cheaper for all of them. */
interface Sale {
  pieces: number;
  cents: Cents;
}

interface Sold {
  nome: string;
  cash: Sale[];
  card: Sale[];
}

interface Less {
  name: string;
  /** What the cash sales would have brought by card, what they lack of it, and the square of how far that may be off by chance. */
  whole: Cents;
  less: Cents;
  doubt: number;
}

/** By product, and of all together. */
type Week = Record<string, Less[]>;
/** Who types a little less of each kind of meat lacks too little of any to be told from chance. No product has this name. */
const ALL = "\n";

type Sums = Omit<Less, "name">;

const rateOf = ({ whole, less }: Sums): number => Math.max(0, less / whole);
const partOf = (sums: Sums): string => `${Math.round(100 * rateOf(sums))}%`;

const sumOf = (sales: readonly Sale[]): Sale => ({
  pieces: addCents(sales.map(({ pieces }) => pieces)),
  cents: addCents(sales.map(({ cents }) => cents)),
});

function lessOf(name: string, { cash, card }: Sold): Less {
  const all = [...cash, ...card];
  const [byCash, byCard, sold] = [sumOf(cash), sumOf(card), sumOf(all)];
  const whole = (byCash.pieces * byCard.cents) / byCard.pieces;
  // By chance each of them could have been paid the other way.
  const spread = all.reduce((sum, one) => sum + (one.cents - (one.pieces * sold.cents) / sold.pieces) ** 2, 0);
  const doubt = (spread * cash.length * card.length * (sold.pieces / byCard.pieces) ** 2) / all.length ** 2;
  return { name, whole, less: Math.round(whole - byCash.cents), doubt };
}

const together = (all: readonly Sums[]): Sums => ({
  whole: addCents(all.map(({ whole }) => whole)),
  less: addCents(all.map(({ less }) => less)),
  doubt: all.reduce((sum, { doubt }) => sum + doubt, 0),
});

interface Share extends Less {
  before: Sums;
  more: Cents;
}

/** What each colleague lacks in the last weeks, beyond his part before and what others lack more as well, if that is no chance. */
function sharesIn(colleagues: readonly Less[][], weeks: number): Share[] {
  const known = colleagues.filter(({ length }) => length > weeks);
  const parted = (some: readonly Less[][]) =>
    [some.flatMap((own) => own.slice(0, -weeks)), some.flatMap((own) => own.slice(-weeks))].map(together) as [
      Sums,
      Sums,
    ];
  return known.map((own) => {
    const [before, now] = parted([own]);
    const [then, lately] = parted(known.filter((one) => one !== own));
    const season = lately.whole ? Math.max(0, rateOf(lately) - rateOf(then)) : 0;
    const more = Math.round(now.less - now.whole * (rateOf(before) + season));
    const doubt = Math.sqrt(now.doubt + (now.whole / before.whole) ** 2 * before.doubt);
    const isMore = more > Math.max(OF_WEEK * weeks, now.whole * LESS, BY_CHANCE * doubt);
    return { name: own[0]!.name, ...now, before, more: isMore ? more : 0 };
  });
}

/** "Açaí 300 ml" and "Açaí 500 ml" are one: who sells the large one may type the small one. */
const withoutSize = (name: string): string => fold(name).replace(/\d+([.,]\d+)?/g, "#");

export class PaidLess {
  /** By product and colleague. */
  private readonly products = new Map<string, Map<string, Sold>>();

  add(name: string, kind: "cash" | "card", sale: PedidoJson): void {
    // Who has credit buys for a business of his own, and so more at once than others do.
    const isOwed = sale.pagamentos?.filter(isEffective).every(({ tipoPagamento }) => isOnCredit(tipoPagamento));
    if (!name || isOwed) return;
    const charged = chargedOf(sale);
    for (const [index, { nome = "", un, quantidade = 0 }] of (sale.produtos ?? []).entries()) {
      const key = withoutSize(nome);
      const colleagues = this.products.get(key) ?? new Map<string, Sold>();
      const sold = colleagues.get(name) ?? { nome, cash: [], card: [] };
      this.products.set(key, colleagues.set(name, sold));
      // Half a pizza may have been a whole one.
      const pieces = isMeasured({ un }) ? 1 : Math.ceil(quantidade);
      if (pieces > 0) sold[kind].push({ pieces, cents: charged[index]! });
    }
  }

  /** What each colleague's cash lacks, of products that he has sold both ways. */
  private get week(): Week {
    const lacking = Array.from(this.products, ([key, colleagues]): [string, Less[]] => [
      key,
      [...colleagues]
        .filter(([, { cash, card }]) => cash.length > 1 && card.length > 1)
        .map(([name, sold]) => lessOf(name, sold))
        .filter(({ whole }) => whole >= OF_WEEK),
    ]);
    const byName = Map.groupBy(
      lacking.flatMap(([, all]) => all),
      ({ name }) => name,
    );
    const ofAll = Array.from(byName, ([name, own]) => ({ name, ...together(own) }));
    return Object.fromEntries([...lacking, [ALL, ofAll] as const].filter(([, all]) => all.length));
  }

  /** The product of which most is missing, or all of them if it is no single one. */
  lines(context: Context, note: Note): string[] {
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const { week } = this;
    const past = weeksBefore(context, note, KNOWN, week, WEEKS);
    const found = Object.entries(week).flatMap(([key, all]) => {
      const known = [...past.flatMap((products) => products[key] ?? []), ...all];
      const colleagues = all.map((own) => known.filter(({ name }) => name === own.name));
      const { nome = "todos os produtos" } = [...(this.products.get(key)?.values() ?? [])][0] ?? {};
      const spans = SPANS.map((weeks) => {
        const shares = sharesIn(colleagues, weeks);
        return { key, nome, weeks, shares, missing: addCents(shares.map(({ more }) => more)) };
      });
      return spans.find(({ missing }) => missing) ?? [];
    });
    const [most] = found.toSorted(
      (one, other) => Number(one.key === ALL) - Number(other.key === ALL) || other.missing - one.missing,
    );
    const isNews = ({ name, more }: Share) => more && tellsAgain(told, `${name} ${most!.key}`, more, most);
    const news = most?.shares.filter(isNews) ?? [];
    note(KNOWN, "told", told);
    if (!news.length) return [];
    const names = most!.shares
      .toSorted((one, other) => other.more - one.more)
      .map(({ before, ...own }) => {
        const less = formataDinheiro(fromCents(Math.max(0, own.less)));
        return `${own.name} ${less} (${partOf(own)}, antes ${partOf(before)})`;
      });
    const span = most!.weeks > 1 ? ` em ${most!.weeks} semanas` : "";
    return [`Recebido a menos em dinheiro do que em cartão ou Pix${span}, por ${most!.nome}: ${someOf(names)}`];
  }
}
