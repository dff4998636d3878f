/** A bank line whose money is about to be booked as new, and what a recogniser answers about it. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { ConciliarItemJson, ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { countText, formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../../src/core/money/days.ts";
import { fromCents, toCents, type Cents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { COMMISSION } from "../../orders/shared/commissions.ts";
import { accountOf } from "../shared/accounts.ts";
import { amountOf, paidOn } from "../shared/statementLines.ts";
import { accountsAround, accountsOf, idOf, onlyAccount, owedIn, owedOn, type Invoice } from "./invoices.ts";
import { match } from "./matching.ts";
import { payTogether, type Said } from "./paying.ts";
import { payersOf } from "./people.ts";

/** A line that somebody launches as new money, with what several recognisers need to know of it. */
export class Asked {
  readonly context: Context;
  readonly line: ExtratoLancamentoJson;
  readonly account: CaixaJson;
  /** Whom the user has named. */
  readonly pessoaId: string | undefined;
  /** The account of the chart that the user has chosen. */
  readonly planoContaId: string | undefined;
  /** The sender, as the user or else the line names him. */
  readonly sender: string;
  /** How much has come or gone. */
  readonly paid: Cents;
  #payers?: Iterable<string>;
  #accounts?: Invoice[][];
  #around?: Invoice[][];

  constructor(context: Context, line: ExtratoLancamentoJson, { pessoaId, planoContaId }: Partial<Said> = {}) {
    this.context = context;
    this.line = line;
    this.account = accountOf(context, line.caixaId);
    this.pessoaId = pessoaId;
    this.planoContaId = planoContaId;
    this.sender = (pessoaId && context.records(PersonSchema).find(pessoaId)?.name) || line.descricao || "";
    this.paid = amountOf(line);
  }

  /** Whether the money came, and did not go. */
  get isIncome(): boolean {
    return this.line.valor! > 0;
  }

  /** The line as if it told its sender as the user does. */
  get told(): ExtratoLancamentoJson {
    return { ...this.line, descricao: this.sender };
  }

  /** Who else may have sent this amount, by name. */
  get payers(): Iterable<string> {
    return (this.#payers ??= payersOf(this.context, [this.told]).get(toCents(this.line.valor)) ?? []);
  }

  /** What is open with each of whom the line may name, or with whom the user does. */
  get accounts(): readonly Invoice[][] {
    return (this.#accounts ??= accountsOf(this.context, this.line, this.pessoaId));
  }

  /** That of the only one. */
  get invoices(): readonly Invoice[] {
    return onlyAccount(this.accounts);
  }

  /** What is open with anybody around the line's day. */
  get around(): readonly Invoice[][] {
    return (this.#around ??= accountsAround(this.context, this.line));
  }

  /** An amount in the account's currency, such as the line's. */
  money(cents: Cents = this.paid): string {
    return formataDinheiro(fromCents(cents), this.account.tipoMoeda);
  }

  /** Matches the line with a movement or title. */
  match(item: ConciliarItemJson): void {
    match(this.context, { ...item, lancamentoId: this.line.id });
  }
}

/** Money that a line may be, so that it isn't booked again. */
export interface SameMoney {
  /** How little likely it is, if its recogniser weighs that. */
  doubt?: number;
  /** Its words are what the user agrees to, so they tell nothing that changes while he reads, such as the balance of a till. */
  question: string;
  /** The movements, debts and accounts that it names: whoever says no to them is not asked about them in other words. */
  about: readonly (string | undefined)[];
  /** Matches the line with it; `said` goes with what is left of the line, and is new money. */
  agree: (said: Said) => void;
}

export type Recogniser = (asked: Asked) => SameMoney | readonly SameMoney[] | undefined;

/** Ends a question that explains only a part of the money. */
export const AS_NEW = "são lançados como dinheiro novo.";

/** Nobody reads about more possibilities than these before he launches a line. */
export const MOST = 3;

/** Whether the line is just a half, as is usual for deposits. Nobody sends half a cent, and many round to whole reais: 75.00 of 149.90. */
export const isHalf = ({ paid }: Asked, owed: Cents): boolean => Math.abs(paid * 2 - owed) <= (paid % 1_00 ? 1 : 1_00);

/** Whether it is the usual advance of a wage: two fifths of it. */
export const isAdvance = ({ paid }: Asked, owed: Cents): boolean => Math.abs(paid * 5 - owed * 2) <= 5;

export const onDay = (moment = ""): string => dayText(dayOf(moment));

/** Whose these invoices are: one person's, as a rule. */
export const namesIn = (invoices: readonly Invoice[]): string[] => [...new Set(invoices.map(({ name = "" }) => name))];

/** How much is open in these invoices. Whoever pays a wage has to read that these are commissions. */
export function openIn(asked: Asked, invoices: readonly Invoice[]): string {
  const areCommissions = invoices.every(({ title }) => title?.origem === COMMISSION);
  const [one, many] = areCommissions ? ["comissão", "comissões"] : ["conta", "contas"];
  const names = namesIn(invoices);
  return `${listed(names)} ${names.length > 1 ? "têm" : "tem"} ${asked.money(owedIn(invoices))} em aberto em ${countText(invoices.length, one!, many!)}.`;
}

/** Fine and interest of a debt stay where they were left out, until somebody lets them off: what a question says of them. */
export function fineLeft(asked: Asked, invoices: readonly Invoice[]): string {
  const left = invoices
    .filter(({ title }) => title)
    .reduce((sum, one) => sum + Math.max(0, owedOn(asked.context, one, paidOn(asked.line)) - one.owed), 0);
  return left ? ` Multa e juros de ${asked.money(left)} continuam em aberto.` : "";
}

/** What a question names, as long as it can be read. */
export const listed = (all: readonly string[]): string =>
  new Intl.ListFormat("pt-BR").format(all.length > 6 ? [...all.slice(0, 5), `mais ${all.length - 5}`] : all);

export const labelOf = ({ label, name }: Invoice): string => `${label} (${name})`;

/** Debts, perhaps of several people, that come to the line's money. */
export const paysAll = (asked: Asked, invoices: readonly Invoice[]): SameMoney | undefined =>
  invoices.length
    ? {
        question: `${asked.money()} faltam em ${listed(invoices.map(labelOf))}.`,
        about: invoices.map(idOf),
        agree: () => payTogether(asked.context, asked.line, invoices),
      }
    : undefined;

/** Less than one person's invoices come to. `paying`: those of them that the line pays, the first ones first. `aside`: what it leaves out. */
export const paysPart = (asked: Asked, invoices: readonly Invoice[], paying = invoices, aside = ""): SameMoney => ({
  question: `${openIn(asked, invoices)} ${asked.money()} pagam o que vence primeiro${aside}, e o resto continua em aberto.`,
  about: invoices.map(idOf),
  agree: () => payTogether(asked.context, asked.line, paying),
});

/** More than one person's invoices come to: what is left is new money. */
export const paysMore = (asked: Asked, invoices: readonly Invoice[]): SameMoney => ({
  question: `${openIn(asked, invoices)} Os outros ${asked.money(asked.paid - owedIn(invoices))} ${AS_NEW}`,
  about: invoices.map(idOf),
  agree: (said) => payTogether(asked.context, asked.line, invoices, said),
});
