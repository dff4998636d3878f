/**
 * Who types less than a customer pays keeps the rest of his cash; where a card pays, there is nothing to keep. So each one's cash sales of a product
 * are held against his own card sales of it, be it weighed, sold in sizes, in parts or with discounts.
 */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { fold } from "../../../src/core/format/text.ts";
import { addCents, fromCents, type Cents } from "../../../src/core/money/money.ts";
import { chargedOf } from "../../../src/modules/orders/shared/totals.ts";
import { isMeasured } from "../../../src/modules/products/shared/counted.ts";
import type { Context } from "../../core/context.ts";
import { someOf } from "../../core/dayNotices.ts";
import { tellsAgain, type Note, type ToldSums } from "../../core/weekWord.ts";

/** Children pay small cups in cash, so it is less everywhere: told is by how much it is less than at colleagues', or far less without any. */
const [LESS, LESS_ALONE] = [0.1, 0.25];
/** From so much in a week on, if it is so many times what chance would do. */
const [OF_WEEK, BY_CHANCE] = [100_00, 3.5];
const MOST_PIECES = 100;
const KNOWN = "gateway.PaidLess";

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

const meanOf = (all: readonly Cents[]): Cents => addCents(all) / all.length;
function varianceOf(all: readonly Cents[]): number {
  const mean = meanOf(all);
  return meanOf(all.map((one) => (one - mean) ** 2));
}

function lessOf(name: string, { cash, card }: Sold): Less {
  const [times, price] = [cash.length, meanOf(card)];
  const doubt = times * varianceOf(cash) + (times ** 2 * varianceOf(card)) / card.length;
  return { name, whole: times * price, less: Math.round(times * price - addCents(cash)), doubt };
}

/** How much less it is than at colleagues', if that is no chance. */
function beyond(own: Less, all: readonly Less[]): Cents {
  const others = all.filter((one) => one !== own && 4 * one.whole > own.whole);
  const [theirs, whole] = [addCents(others.map(({ less }) => less)), addCents(others.map((one) => one.whole))];
  const more = Math.round(own.less - (whole && own.whole * Math.max(0, theirs / whole)));
  const least = Math.max(OF_WEEK, own.whole * (whole ? LESS : LESS_ALONE), BY_CHANCE * Math.sqrt(own.doubt));
  return more > least ? more : 0;
}

/** "Açaí 300 ml" and "Açaí 500 ml" are one: who sells the large one may type the small one. */
const withoutSize = (name: string): string => fold(name).replace(/\d+([.,]\d+)?/g, "#");

export class PaidLess {
  /** By product and colleague. */
  private readonly products = new Map<string, Map<string, Sold>>();

  add(name: string, kind: "cash" | "card", sale: PedidoJson): void {
    if (!name) return;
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

  /** The product of which most is missing. */
  lines({ store, orgId }: Context, note: Note): string[] {
    const told = structuredClone(store.get(KNOWN, orgId, "told")?.data ?? {}) as unknown as ToldSums;
    const found = [...this.products].flatMap(([key, colleagues]) => {
      const all = [...colleagues]
        .filter(([, { cash, card }]) => cash.length > 1 && card.length > 1)
        .map(([name, sold]) => lessOf(name, sold));
      const news = all.map((own) => ({ key: `${own.name} ${key}`, more: beyond(own, all) })).filter(({ more }) => more);
      const missing = addCents(news.map(({ more }) => more));
      return missing ? [{ nome: [...colleagues.values()][0]!.nome, all, news, missing }] : [];
    });
    const [most] = found.toSorted((one, other) => other.missing - one.missing);
    const isNews = most?.news.map(({ key, more }) => tellsAgain(told, key, more)).includes(true);
    note(KNOWN, "told", told);
    if (!isNews) return [];
    const names = most!.all
      .toSorted((one, other) => other.less / other.whole - one.less / one.whole)
      .map(({ name, whole, less }) => {
        const lacking = Math.max(0, less);
        return `${name} ${formataDinheiro(fromCents(lacking))} (${Math.round((100 * lacking) / whole)}%)`;
      });
    return [`Recebido a menos em dinheiro do que em cartão ou Pix, por ${most!.nome}: ${someOf(names)}`];
  }
}
