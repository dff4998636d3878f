/** What the acquirer of cards keeps and owes, for steps and sentences. */
import type { Town } from "./town.ts";

/** Who has disputed a sale by card. */
export const HOLDER = "holder of a card";

const feeOf = (cents: number) => Math.round(cents * 0.03);

/** Its fees for what was sold by card. They come back with money that goes back. */
export const cardFees = ({ paper }: Town): number =>
  paper.money
    .filter(({ from, to }) => to === "acquirer" || (from === "acquirer" && to !== "bank"))
    .reduce((sum, { to, cents }) => sum + (to === "acquirer" ? feeOf(cents) : -feeOf(cents)), 0);

export const owedByAcquirer = (town: Town): number => town.paper.lies("acquirer") - cardFees(town);
