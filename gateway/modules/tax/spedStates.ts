/** What a month owes to other states and as extra taxes: withheld ICMS (substitution), and rate differences of sales to consumers elsewhere. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { fromCents, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { destinationOf } from "../../../src/modules/nfe/shared/redoneItems.ts";
import { amount, fileDay, type SpedFile } from "./spedFile.ts";

/** Taxes of sales, and of goods returned to the company. */
interface Tax {
  /** What the months before have left. */
  before: Cents;
  debit: Cents;
  credit: Cents;
}
/**
 * These names are also the first half of the keys in `credits`, such as "withheld SP". Renaming
 * one would cut off what earlier months have stored under it.
 */
type Kind = "withheld" | "difference" | "poverty";
type State = Record<Kind, Tax>;

export interface Period {
  first: string;
  last: string;
  due: string;
}

const zero = "0,00";
const money = (cents: Cents) => amount(fromCents(cents));
/**
 * Positive means owed, negative means left over. With a debit of 10000, a credit of 2500 and 3000
 * from before, 4500 is owed; with 9000 from before the result is -1500, so `owed` gives zero and
 * `left` gives 1500.
 */
const balanceOf = ({ before, debit, credit }: Tax): Cents => debit - credit - before;
const owed = (tax: Tax) => money(Math.max(0, balanceOf(tax)));
const left = (tax: Tax): Cents => Math.max(0, -balanceOf(tax));
const isMoved = ({ debit, credit }: Tax) => Boolean(debit || credit);
/**
 * A credit carried over is enough to write the state, even in a month without movement; the
 * register then says "0" instead of "1".
 */
const isThere = (tax: Tax) => isMoved(tax) || tax.before > 0;

export class StateBooks {
  private readonly states = new Map<string, State>();
  private readonly home: string;

  /** `before`: what earlier months have left, as `write` answers it. */
  constructor(home: string, before: Record<string, number>) {
    this.home = home;
    for (const [key, credit] of Object.entries(before)) {
      const [kind, uf] = key.split(" ") as [Kind, string];
      this.stateOf(uf)[kind].before = toCents(credit);
    }
  }

  private stateOf(uf: string): State {
    // A function, not a shared constant: `add` changes the amounts in place, so each kind needs an
    // object of its own.
    const none = (): Tax => ({ before: 0, debit: 0, credit: 0 });
    const state = this.states.get(uf) ?? { withheld: none(), difference: none(), poverty: none() };
    this.states.set(uf, state);
    return state;
  }

  /** Adds an own note, and returns its rate differences. */
  add(note: NfeJson): {
    destination: Cents;
    origin: Cents;
    poverty: Cents;
  } {
    const { produtos = [], tipoOperacao } = note;
    // Rounds to cents item by item and then adds, so the sum stays in whole cents. Items without
    // ICMS data go in as an empty object.
    const sum = (of: (icms: Record<string, Decimal>) => Decimal) =>
      produtos.reduce(
        (cents, { impostos }) => cents + toCents(of((impostos?.icms ?? {}) as Record<string, Decimal>)),
        0,
      );
    const taxes = {
      withheld: sum((icms) => icms.stValor),
      difference: sum((icms) => icms.interestadualValorDestino),
      poverty: sum((icms) => icms.interestadualFcpValor),
    };
    // A note for which no destination is found counts for the company's own state.
    const state = this.stateOf(destinationOf(note) || this.home);
    // The keys of `taxes` must be those of `State`. The origin's share is not among them: it is
    // only returned, and enters no balance here.
    for (const [kind, cents] of Object.entries(taxes))
      state[kind as Kind][tipoOperacao === "e" ? "credit" : "debit"] += cents;
    return {
      destination: taxes.difference,
      origin: sum((icms) => icms.interestadualValorOrigem),
      poverty: taxes.poverty,
    };
  }

  /** Writes the taxes of each state; answers whether anything is due, and what is left for the next month. */
  write(file: SpedFile, { first, last, due }: Period): { isOwing: boolean; credits: Record<string, number> } {
    // Turns the first day into month and year without a separator: "2031-04-01" gives "042031".
    const month = first.slice(0, 7).split("-").reverse().join("");
    const states = [...this.states].toSorted(([a], [b]) => (a < b ? -1 : 1));
    let isOwing = false;
    const demand = (register: string, kind: string, tax: Tax) => {
      // A settled or negative balance gets no payment row. Call this right after the state's own
      // registers, since the row is added to the file at once.
      if (balanceOf(tax) <= 0) return;
      isOwing = true;
      file.add(register, kind, owed(tax), fileDay(due), "", "", "", "", "", month);
    };
    // All states with withheld tax come first, then a second pass writes the rate differences, so
    // the E200 and E300 groups do not mix.
    for (const [uf, { withheld: tax }] of states) {
      if (!isThere(tax)) continue;
      file.add("E200", uf, fileDay(first), fileDay(last));
      file.add(
        "E210",
        isMoved(tax) ? "1" : "0",
        money(tax.before),
        money(tax.credit),
        zero,
        zero,
        zero,
        money(tax.debit),
        zero,
        zero,
        owed(tax),
        zero,
        owed(tax),
        money(left(tax)),
        zero,
      );
      demand("E250", uf === this.home ? "002" : "999", tax);
    }
    for (const [uf, { difference, poverty }] of states) {
      // Both taxes share one register. If only one of them has amounts, the other is still
      // written, with zeros, and the order here is that of the columns.
      const both = [difference, poverty];
      if (!both.some(isThere)) continue;
      const part = (tax: Tax) => [
        money(tax.before),
        money(tax.debit),
        zero,
        money(tax.credit),
        zero,
        owed(tax),
        zero,
        owed(tax),
        money(left(tax)),
        zero,
      ];
      file.add("E300", uf, fileDay(first), fileDay(last));
      file.add("E310", both.some(isMoved) ? "1" : "0", ...both.flatMap(part));
      demand("E316", "000", difference);
      demand("E316", "006", poverty);
    }
    // Goes through all states, also those skipped above, and leaves out kinds with nothing left.
    // The amounts leave as `fromCents` gives them, and the constructor turns them back with
    // `toCents`.
    const credits = states.flatMap(([uf, state]) =>
      Object.entries(state).flatMap(([kind, tax]) => (left(tax) ? [[`${kind} ${uf}`, fromCents(left(tax))]] : [])),
    );
    return { isOwing, credits: Object.fromEntries(credits) as Record<string, number> };
  }
}
