/**
 * The account on paper: what people did, in plain lines, written down by those who did it. It knows nothing of the system but
 * ids, and calls none of its functions, so that it can be held against it. Lines are only ever added: what is taken back is a
 * new line. Amounts are whole cents.
 */

/** Somebody who owes, pays or holds something: "Rita", "company", "state". */
export type Who = string;
/** Where money lies: somebody's pocket, "drawer Bruna", "bank", "safe", "acquirer". */
export type Place = string;

export interface Line {
  product: string;
  quantity: number;
  /** Cents for one. */
  price: number;
  /** Whether some cents were taken off all of it or added, so that one may cost parts of a cent. */
  isSettled?: boolean;
}

/** What lines are about, such as a sale: only how the system calls it, and who took part. */
export interface Deal {
  id: string;
}

interface Owed {
  from: Who;
  to: Who;
  cents: number;
  why: string;
  deal?: Deal;
}

export interface Moved {
  cents: number;
  from: Place;
  to: Place;
  deal?: Deal;
  /** By whose hand. */
  by: Who;
  at: number;
}

interface Carried {
  product: string;
  quantity: number;
  from: Place;
  to: Place;
  deal?: Deal;
  /** What was paid for all of it, where it was bought. */
  cost?: number;
}

/** What somebody was told to pay, beside what he owed at that moment. */
interface Asked {
  who: Who;
  by: string;
  cents: number;
  owed: number;
}

const sum = <T>(lines: readonly T[], amountOf: (line: T) => number): number =>
  lines.reduce((total, line) => total + amountOf(line), 0);

/** Half a cent counts as one, also where a sixth of a price has no exact number. */
export const priceOf = (lines: readonly Line[]): number =>
  sum(lines, ({ quantity, price }) => Math.round(quantity * price + 1e-6));

/** 1234.5 → "R$ 1.234,50". */
export const reais = (cents: number): string =>
  (cents / 100).toLocaleString("pt-BR", { style: "currency", currency: "BRL" }).replace(/\s/g, " ");

/** Why somebody owes what a note adds to the price. */
export const TAXES = "taxes of the note";

export class Paper {
  readonly promises: Owed[] = [];
  readonly money: Moved[] = [];
  readonly goods: Carried[] = [];
  readonly asked: Asked[] = [];

  owe(from: Who, to: Who, cents: number, why: string, deal?: Deal): void {
    if (cents) this.promises.push({ from, to, cents, why, deal });
  }
  pay(from: Place, to: Place, cents: number, by: Who, deal?: Deal): void {
    if (cents) this.money.push({ from, to, cents, by, deal, at: Date.now() });
  }
  carry(from: Place, to: Place, product: string, quantity: number, deal?: Deal, cost?: number): void {
    if (quantity) this.goods.push({ from, to, product, quantity, deal, cost });
  }
  ask(who: Who, by: string, cents: number, owed: number): void {
    this.asked.push({ who, by, cents, owed });
  }

  /** What lies in a place, or has left a pocket if it is below 0. */
  lies(place: Place, lines = this.money): number {
    return sum(lines, ({ from, to, cents }) => (to === place ? cents : 0) - (from === place ? cents : 0));
  }
  /** What somebody owes the company for all that he promised, or for one deal; below 0 the company owes him. */
  owes(who: Who, deal?: Deal): number {
    const about = <T extends { deal?: Deal }>(lines: T[]) =>
      deal ? lines.filter((line) => line.deal === deal) : lines;
    const promised = sum(
      about(this.promises),
      ({ from, to, cents }) => (from === who ? cents : 0) - (to === who ? cents : 0),
    );
    return promised + this.lies(who, about(this.money));
  }
  /** What valid notes add to a deal at present. */
  taxes(deal: Deal): number {
    return sum(
      this.promises.filter((line) => line.deal === deal && line.why === TAXES),
      ({ cents }) => cents,
    );
  }
  /** How many pieces of a deal went from one place to the other. */
  carried(from: Place, to: Place, deal: Deal, product?: string): number {
    return sum(
      this.goods.filter(
        (line) => line.deal === deal && line.from === from && line.to === to && (!product || line.product === product),
      ),
      ({ quantity }) => quantity,
    );
  }
  /** What one piece in the shop has cost on average. What comes back has the cost at which it had left. */
  costOf(id: string): number {
    let [held, average] = [0, 0];
    const left = new Map<Deal | undefined, number>();
    for (const { product, quantity, from, to, deal, cost } of this.goods) {
      if (product !== id || (from !== "shop" && to !== "shop")) continue;
      const sign = to === "shop" ? 1 : -1;
      if (sign < 0) left.set(deal, average);
      const worth = cost ?? quantity * (sign < 0 ? average : (left.get(deal) ?? average));
      average = (held * average + sign * worth) / (held + sign * quantity);
      held += sign * quantity;
    }
    return average;
  }
  /** How many of a product lie in a place. */
  has(place: Place, product: string): number {
    const own = this.goods.filter((line) => line.product === product);
    return sum(own, ({ from, to, quantity }) => (to === place ? quantity : 0) - (from === place ? quantity : 0));
  }
}
