/** What a month owes to other states and as extra taxes: withheld ICMS (substitution), and rate differences of sales to consumers elsewhere. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { fromCents, toCents, type Cents, type Decimal } from "../../../src/core/money/money.ts";
import { destinationOf } from "../../../src/modules/nfe/shared/redoneItems.ts";
import { amount, fileDay, type SpedFile } from "./spedFile.ts";

/** Taxes of sales, and of goods returned to the company. */
interface Tax {
  debit: Cents;
  credit: Cents;
}
type State = Record<"withheld" | "difference" | "poverty", Tax>;

export interface Period {
  first: string;
  last: string;
  due: string;
}

const zero = "0,00";
const money = (cents: Cents) => amount(fromCents(cents));

export class StateBooks {
  private readonly states = new Map<string, State>();
  private readonly home: string;

  constructor(home: string) {
    this.home = home;
  }

  /** Adds an own note, and returns its rate differences. */
  add(note: NfeJson): {
    destination: Cents;
    origin: Cents;
    poverty: Cents;
  } {
    const { produtos = [], tipoOperacao } = note;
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
    const uf = destinationOf(note) || this.home;
    const state = this.states.get(uf) ?? {
      withheld: { debit: 0, credit: 0 },
      difference: { debit: 0, credit: 0 },
      poverty: { debit: 0, credit: 0 },
    };
    for (const [name, cents] of Object.entries(taxes))
      state[name as keyof State][tipoOperacao === "e" ? "credit" : "debit"] += cents;
    this.states.set(uf, state);
    return {
      destination: taxes.difference,
      origin: sum((icms) => icms.interestadualValorOrigem),
      poverty: taxes.poverty,
    };
  }

  /** Writes the taxes of each state, and returns whether anything is due. */
  write(file: SpedFile, { first, last, due }: Period): boolean {
    const month = first.slice(0, 7).split("-").reverse().join("");
    const states = [...this.states].toSorted(([a], [b]) => (a < b ? -1 : 1));
    const owed = ({ debit, credit }: Tax) => money(Math.max(0, debit - credit));
    const left = ({ debit, credit }: Tax) => money(Math.max(0, credit - debit));
    let isOwing = false;
    const demand = (register: string, kind: string, tax: Tax) => {
      if (tax.debit <= tax.credit) return;
      isOwing = true;
      file.add(register, kind, owed(tax), fileDay(due), "", "", "", "", "", month);
    };
    for (const [uf, { withheld: tax }] of states) {
      if (!tax.debit && !tax.credit) continue;
      file.add("E200", uf, fileDay(first), fileDay(last));
      file.add(
        "E210",
        "1",
        zero,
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
        left(tax),
        zero,
      );
      demand("E250", uf === this.home ? "002" : "999", tax);
    }
    for (const [uf, { difference, poverty }] of states) {
      if (![difference, poverty].some(({ debit, credit }) => debit || credit)) continue;
      const part = (tax: Tax) => [
        zero,
        money(tax.debit),
        zero,
        money(tax.credit),
        zero,
        owed(tax),
        zero,
        owed(tax),
        left(tax),
        zero,
      ];
      file.add("E300", uf, fileDay(first), fileDay(last));
      file.add("E310", "1", ...part(difference), ...part(poverty));
      demand("E316", "000", difference);
      demand("E316", "006", poverty);
    }
    return isOwing;
  }
}
