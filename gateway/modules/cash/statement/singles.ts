/** Proposes matches for lines of bank statements: existing movements before open titles, and each only once. */
import type { SugestaoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { Cents } from "../../../../src/core/money/money.ts";
import { fold } from "../../../core/filter.ts";
import { isBoleto } from "../shared/statementLines.ts";
import { choose } from "./groups.ts";
import {
  isFamilyNamedIn,
  isNamedIn,
  isOtherIn,
  isSent,
  namesNobody,
  namesOperator,
  paysCard,
  sendersAmong,
} from "./names.ts";
import { NEAR } from "./reach.ts";

export interface OpenLine {
  id: string;
  amount: Cents;
  /** The day, as a number of days since 1970. */
  day: number;
  text: string;
  /** Movement with which the line was matched before. */
  before?: string;
}

export interface Counterpart {
  kind: "movement" | "title";
  id: string;
  amount: Cents;
  day: number;
  /** Name of the person who paid or was paid. */
  person: string;
  /** Who passes on what others have paid, such as a card company: banks name it otherwise than the company does. */
  operator?: string;
  /** Card companies keep to their days, and so do bills that come each month; marketplaces pay when the goods have arrived. */
  isPunctual?: boolean;
  /** Whether its company has rounded the fee otherwise: a cent more or less has come. */
  isRounded?: boolean;
  /** How it was paid, such as "PIX". */
  way?: string;
  proposal: SugestaoJson;
}

/** Whether the line tells nobody else's name: then "Lançar" weighs what else the money may be. */
const mayBeHis = ({ text }: OpenLine, { kind, person }: Counterpart): boolean =>
  kind === "movement" || !person || namesNobody(text) || isNamedIn(text, person) || isFamilyNamedIn(text, person);

/** Cash that was paid in at the bank. */
const isCashIn = (text: string): boolean => /\b(dinh\w*|especie|atm)\b/.test(fold(text));

/** By which of the ways that banks name the money came. */
function toldWays(text: string): string[] {
  const ways = { PIX: fold(text).includes("pix"), BOLETO: isBoleto(text), DINHEIRO: isCashIn(text) };
  return Object.entries(ways).flatMap(([way, isTold]) => (isTold ? way : []));
}

const isItsWay = ({ text }: OpenLine, { way }: Counterpart): boolean =>
  Boolean(way) && (toldWays(text).includes(way!) || fold(text).includes(fold(way!)));

/** Whether the bank calls the money otherwise than it was booked. Who has paid his boleto and sends a Pix as well has paid twice. */
export const isOtherWay = (line: OpenLine, counterpart: Counterpart): boolean =>
  line.amount > 0 &&
  ["PIX", "BOLETO"].includes(counterpart.way!) &&
  toldWays(line.text).length > 0 &&
  !isItsWay(line, counterpart);

/** As banks call what they take or pay themselves, cash that was fetched, and what only changes its place. */
const BANKS_OWN = /\b(tar|tarifas?|iof|juros|saques?|aplica\w*|resgates?|poupanca)\b/;
/** How bills for that are entered. */
const OF_BANK = /banc|bank|tarif|pacote|iof|juros|saque|aplica|poup|invest/;

/** Cash that was paid in at the bank is rather the till's than that of a customer whom nobody names. */
const isTills = ({ text }: OpenLine, { kind, person }: Counterpart): boolean =>
  kind === "title" && isCashIn(text) && !isNamedIn(text, person);

const OF_CARD = /cart|fatura|visa|master|elo|amex|hiper/;

/** Whether the line can have paid it: a fee, a withdrawal or a card's bill pays no bill of somebody else than the bank. */
export function mayPay(
  text: string,
  {
    kind,
    person,
    operator,
    isRounded,
    proposal,
  }: Pick<Counterpart, "kind" | "person" | "operator" | "isRounded" | "proposal">,
): boolean {
  if (isRounded) return namesOperator(text, [operator ?? ""]);
  // What boletos have brought comes from customers, whatever a marketplace owes.
  if (operator !== undefined) return !isSent(text, [operator]) && (!isBoleto(text) || namesOperator(text, [operator]));
  if (kind === "movement" || isNamedIn(text, person)) return true;
  const { descricao = "", valor = 0 } = proposal;
  return (
    (!BANKS_OWN.test(fold(text)) || OF_BANK.test(fold(descricao))) &&
    (valor > 0 || !paysCard(text) || OF_CARD.test(fold(descricao)))
  );
}

/** Above 1 where all speaks for it: among the equal payments of a regular customer, that of the line's day comes first. */
function likelihoodOf(line: OpenLine, counterpart: Counterpart): number {
  const { kind, id, day, person } = counterpart;
  if (kind === "movement" && line.before === id) return 2;
  const apart = Math.abs(line.day - day);
  // Customers share first names with others: "João Silva" is not João Pereira. Suppliers are known by one word.
  const isNamed = isNamedIn(line.text, person) && (line.amount < 0 || !isOtherIn(line.text, person));
  const start = kind === "movement" ? 0.96 : 0.86;
  return Math.max(
    0.1,
    Math.round(
      (start +
        (isNamed ? 0.09 : isFamilyNamedIn(line.text, person) ? 0.03 : 0) +
        (isItsWay(line, counterpart) ? 0.02 : 0) -
        (isOtherWay(line, counterpart) ? 0.2 : 0) -
        apart * (kind === "movement" ? 0.03 : 0.01)) *
        100,
    ) / 100,
  );
}

/** So sure is at most what must be looked at. */
const MOST_GUESSED = 0.85;

interface Candidate {
  proposal: SugestaoJson;
  likelihood: number;
  counterpart: Counterpart;
}

const ranked = (line: OpenLine, fitting: readonly Counterpart[]): Candidate[] =>
  fitting
    .map((counterpart) => {
      const likelihood = likelihoodOf(line, counterpart);
      return {
        proposal: { ...counterpart.proposal, lancamentoId: line.id, confianca: Math.min(1, likelihood) },
        likelihood,
        counterpart,
      };
    })
    .sort((a, b) => b.likelihood - a.likelihood);

/** These counterparts of the line's amount, the likeliest first. */
export const candidatesFor = (line: OpenLine, fitting: readonly Counterpart[]): SugestaoJson[] =>
  ranked(line, fitting).map(({ proposal }) => proposal);

/** Counterparts are sought for all lines at once: others are near to this one alone if it names them. No card company pays before it has to. */
const isNear = ({ day, text }: OpenLine, one: Counterpart): boolean =>
  (Math.abs(day - one.day) <= NEAR[one.isPunctual ? "movement" : one.kind] || isNamedIn(text, one.person)) &&
  (one.operator === undefined || !one.isPunctual || day >= one.day);

/** Payments of people whom as many lines name about that day: what names nobody is rather somebody else's. */
const toldByName = (lines: readonly OpenLine[], counterparts: readonly Counterpart[]): ReadonlySet<string> =>
  new Set(
    [...Map.groupBy(counterparts, ({ person }) => person)].flatMap(([person, own]) => {
      const telling = lines.filter((line) => isNamedIn(line.text, person) && !isOtherWay(line, own[0]!));
      const about = (day: number, all: readonly { day: number }[]) =>
        all.filter((one) => Math.abs(one.day - day) <= NEAR.movement).length;
      return telling.length ? own.filter(({ day }) => about(day, telling) >= about(day, own)).map(({ id }) => id) : [];
    }),
  );

/** `people`: who else has paid or owes an amount. */
export function propose(
  lines: readonly OpenLine[],
  counterparts: readonly Counterpart[],
  people: ReadonlyMap<Cents, ReadonlySet<string>>,
): SugestaoJson[] {
  const byAmount = Map.groupBy(counterparts, ({ amount }) => amount);
  const equal = Map.groupBy(lines, ({ amount }) => amount);
  const ways = new Map([...equal].map(([amount, own]) => [amount, new Set(own.flatMap(({ text }) => toldWays(text)))]));
  const senders = new Map(
    [...equal.keys()].map((amount) => {
      const own = (byAmount.get(amount) ?? []).map(({ person }) => person);
      return [amount, sendersAmong([...own, ...(people.get(amount) ?? [])])];
    }),
  );
  const told = new Map([...equal].map(([amount, own]) => [amount, toldByName(own, byAmount.get(amount) ?? [])]));
  const pairs = lines.flatMap((line) => {
    const own = byAmount.get(line.amount) ?? [];
    const isSender = senders.get(line.amount)!(line.text);
    const fitting = own.filter(
      (one) =>
        line.before === one.id ||
        (isNear(line, one) &&
          isSender(one.person) &&
          mayBeHis(line, one) &&
          mayPay(line.text, one) &&
          !isTills(line, one)),
    );
    // Where no other line is called as the money was booked, this one may be it, and pays no open debt as well.
    const isBooked = fitting.some((one) => isOtherWay(line, one) && !ways.get(line.amount)!.has(one.way!));
    const likely = isBooked ? fitting.filter(({ kind }) => kind === "movement") : fitting;
    const exact = likely.filter(({ isRounded }) => !isRounded);
    const found = ranked(line, exact.length ? exact : likely);
    // Number of other titles that would fit, so that the user knows of them.
    const others = found.length - equal.get(line.amount)!.length;
    const isOthers = ({ id, person }: Counterpart) => told.get(line.amount)!.has(id) && !isNamedIn(line.text, person);
    // Where all owe the same each month, parents pay for their own child, though a stranger's is due some days nearer, or was paid.
    const isFamilys = ({ kind, person }: Counterpart) => kind === "title" && isFamilyNamedIn(line.text, person);
    const first = found.slice(0, 50);
    const hasFamilys = first.some(({ counterpart }) => isFamilys(counterpart));
    const isStrangers = ({ id, person }: Counterpart) =>
      hasFamilys &&
      person &&
      line.before !== id &&
      !isFamilyNamedIn(line.text, person) &&
      !isNamedIn(line.text, person);
    /**
     * Nobody can tell which of several people of one first name has paid what all of them owe, nor whether a stranger's payment that was entered
     * came by a line that names the family of who owes as much.
     */
    const isGuessed = (one: Counterpart) =>
      one.kind === "title"
        ? first.some(
            ({ counterpart: other }) =>
              other.kind === one.kind && other.person !== one.person && isNamedIn(line.text, other.person),
          )
        : isStrangers(one);
    return first.map(({ proposal, likelihood, counterpart }) => ({
      likelihood:
        likelihood -
        (isOthers(counterpart) ? 0.2 : 0) -
        (isStrangers(counterpart) ? (counterpart.kind === "title" ? 0.1 : 0.2) : 0),
      proposal: {
        ...proposal,
        ...(isGuessed(counterpart) && { confianca: Math.min(proposal.confianca!, MOST_GUESSED) }),
        ...(proposal.contaId &&
          others > 0 && { descricao: `${proposal.descricao}, e há mais ${others} com este valor` }),
      },
    }));
  });
  return choose(pairs.sort((a, b) => b.likelihood - a.likelihood).map(({ proposal }) => [proposal]));
}
