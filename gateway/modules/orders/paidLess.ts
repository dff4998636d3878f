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
import { meanOf, squaresOf } from "../../core/risen.ts";
import { tellsAgain, weeksBefore, type Note, type ToldSums } from "../../core/weekWord.ts";

/** So much less is told, as a part of what it would be by card. */
const LESS = 0.1;
/** From so much in a week on, if it is so many times what chance would do. */
const [OF_WEEK, BY_CHANCE] = [100_00, 3.5];
const MOST_PIECES = 100;
const KNOWN = "gateway.PaidLess";
const WEEKS = 5;

/** What pieces were sold for. */
interface Sold {
  nome: string;
  cash: Cents[];
  card: Cents[];
}

interface Less {
  name: string;
  /** What the cash sales would have brought by card, what they lack of it, and the square of how far that may be off by chance. */
  whole: Cents;
  less: Cents;
  doubt: number;
}

/** By product. */
type Week = Record<string, Less[]>;

const partOf = ({ whole, less }: Omit<Less, "name">): string => `${Math.max(0, Math.round((100 * less) / whole))}%`;

const varianceOf = (all: readonly Cents[]): number => squaresOf(all) / all.length;

function lessOf(name: string, { cash, card }: Sold): Less {
  const [times, price] = [cash.length, meanOf(card)];
  const doubt = times * varianceOf(cash) + (times ** 2 * varianceOf(card)) / card.length;
  return { name, whole: times * price, less: Math.round(times * price - addCents(cash)), doubt };
}

const together = (all: readonly Less[]): Omit<Less, "name"> => ({
  whole: addCents(all.map(({ whole }) => whole)),
  less: addCents(all.map(({ less }) => less)),
  doubt: all.reduce((sum, { doubt }) => sum + doubt, 0),
});

/** How much less it is than it was before, if that is no chance. */
function beyond(own: Less, before: Omit<Less, "name">): Cents {
  const rate = own.whole / before.whole;
  const more = Math.round(own.less - Math.max(0, rate * before.less));
  const doubt = Math.sqrt(own.doubt + rate ** 2 * before.doubt);
  return more > Math.max(OF_WEEK, own.whole * LESS, BY_CHANCE * doubt) ? more : 0;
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
      const pieces = isMeasured({ un }) ? 1 : Math.ceil(Math.min(quantidade, MOST_PIECES));
      for (let piece = 0; piece < pieces; piece++) sold[kind].push(charged[index]! / pieces);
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
    return Object.fromEntries(lacking.filter(([, all]) => all.length));
  }

  /** The product of which most is missing. */
  lines(context: Context, note: Note): string[] {
    const told = structuredClone(context.store.get(KNOWN, context.orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const { week } = this;
    const past = weeksBefore(context, note, KNOWN, week, WEEKS);
    const found = Object.entries(week).flatMap(([key, all]) => {
      const former = past.flatMap((products) => products[key] ?? []);
      const shares = all.flatMap((own) => {
        const before = together(former.filter(({ name }) => name === own.name));
        return before.whole ? [{ ...own, before, more: beyond(own, before) }] : [];
      });
      const missing = addCents(shares.map(({ more }) => more));
      return missing ? [{ key, nome: [...this.products.get(key)!.values()][0]!.nome, shares, missing }] : [];
    });
    const [most] = found.toSorted((one, other) => other.missing - one.missing);
    const news = most?.shares.filter(({ name, more }) => more && tellsAgain(told, `${name} ${most.key}`, more)) ?? [];
    note(KNOWN, "told", told);
    if (!news.length) return [];
    const names = most!.shares
      .toSorted((one, other) => other.more - one.more)
      .map(({ before, ...own }) => {
        const less = formataDinheiro(fromCents(Math.max(0, own.less)));
        return `${own.name} ${less} (${partOf(own)}, antes ${partOf(before)})`;
      });
    return [`Recebido a menos em dinheiro do que em cartão ou Pix, por ${most!.nome}: ${someOf(names)}`];
  }
}
