/** Random numbers from a seed, so that sample data are the same on every machine. */
export class Dice {
  private state: number;

  constructor(seed: number) {
    this.state = seed;
  }

  /** A number from 0 to below 1. */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  }

  chance(share: number): boolean {
    return this.next() < share;
  }

  /** A whole number from `first` to `last`, both included. */
  between(first: number, last: number): number {
    return first + Math.floor(this.next() * (last - first + 1));
  }

  pick<T>(items: readonly T[]): T {
    return items[Math.floor(this.next() * items.length)];
  }

  digits(count: number, first = 0, last = 9): string {
    return Array.from({ length: count }, () => this.between(first, last)).join("");
  }
}

/** Dice for a text, such as a company's id. */
export const makeDice = (seed: string): Dice =>
  new Dice([...seed].reduce((sum, letter) => Math.imul(sum, 31) + letter.charCodeAt(0), 7));
