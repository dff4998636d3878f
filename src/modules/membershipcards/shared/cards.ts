/** Membership cards: each cycle of a card is a sales document of its own. For client and gateway. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoFileJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, today } from "../../../core/money/days.ts";
import { addDays, daysBetween, type Day } from "../../../core/money/dueDates.ts";
import { toCents } from "../../../core/money/money.ts";
import { nextCycleDay } from "../../orders/shared/recurrence.ts";

export const CARD = "TIPO_CONTRACTSALES";

/** Where the holders' photos lie among the files. */
export const PHOTO_FOLDER = "carteirinhas";

/** So many days before its end a card can be renewed. */
export const RENEWAL_DAYS = 30;

/** A card lasts a year, unless it says otherwise. */
export const cycleOf = ({
  recurrenceType,
  recurrenceIncrement,
}: ContractJson): Required<Pick<ContractJson, "recurrenceType" | "recurrenceIncrement">> => ({
  recurrenceType: recurrenceType && recurrenceType !== "RECURRENCE_UNSPECIFIED" ? recurrenceType : "YEARLY",
  recurrenceIncrement: recurrenceIncrement || 1,
});

interface CardPeriod {
  begin: Day;
  /** The last day on which the card is valid. A card that goes on from it begins on the same day. */
  end: Day;
}

/** A cycle goes on where the last one ends, unless that is over: then it begins today. */
export function nextPeriod(contract: ContractJson, lastEnd: Day | "" = "", now = today()): CardPeriod {
  const begin = lastEnd > now ? lastEnd : now;
  return { begin, end: nextCycleDay(cycleOf(contract), begin) };
}

/** The stored days of a card; of an open one they are a proposal. */
export function daysOf({ contract = {}, createdAt }: PedidoJson): CardPeriod | undefined {
  const { renewalNumber, previousDueDate, startDate, recurrenceDueDate } = contract;
  const begin = (renewalNumber ? previousDueDate : startDate) ?? createdAt;
  return begin && recurrenceDueDate ? { begin: dayOf(begin), end: dayOf(recurrenceDueDate) } : undefined;
}

/** A card's plan is its services. Without one it has only been begun, and counts nowhere. */
export const hasPlan = ({ servicos = [] }: PedidoJson): boolean => servicos.length > 0;

/** True also for a card that costs nothing. */
export const isPaid = (card: PedidoJson): boolean =>
  hasPlan(card) && (card.situacao === "FECHADO" || (card.situacao === "PENDENTE" && toCents(card.divida) <= 0));

const latest = (days: readonly Day[]): Day => days.reduce((last, day) => (day > last ? day : last), "");

/**
 * The days of a card whose payment was taken back, if it is paid again `now`. It keeps them, and those that it lay open follow at its end. A card
 * that had not begun begins no earlier than its new payment.
 */
function resumedPeriod(card: PedidoJson, { begin, end }: CardPeriod, paid: readonly CardPeriod[], now: Day) {
  const opened = dayOf(card.contract!.openSince!);
  const since = latest([begin, opened]);
  // Another card that was paid meanwhile may have taken these days.
  const next = latest([since, now, ...paid.filter((other) => other.begin < end).map((other) => other.end)]);
  if (next === since) return { begin, end };
  return opened < begin
    ? nextPeriod(card.contract!, next, now)
    : { begin, end: addDays(end, daysBetween(since, next)) };
}

/** The days that an open card has if it is paid `now`. `others`: the holder's other cards of the same plan. */
export function cardPeriod(card: PedidoJson, others: readonly PedidoJson[], now: Day): CardPeriod {
  const { contract = {} } = card;
  const known = contract.openSince ? daysOf(card) : undefined;
  const paid = others.filter(isPaid).flatMap((other) => daysOf(other) ?? []);
  const period = known
    ? resumedPeriod(card, known, paid, now)
    : nextPeriod(contract, latest(paid.map(({ end }) => end)), now);
  // A typed last day holds, unless the card would be over before it begins.
  const typed = contract.endTyped && contract.recurrenceDueDate ? dayOf(contract.recurrenceDueDate) : "";
  return typed >= period.begin ? { ...period, end: typed } : period;
}

/** Whether the card counts on this day. */
export function isValid(card: PedidoJson, day: Day): boolean {
  const { begin, end } = daysOf(card) ?? {};
  return isPaid(card) && Boolean(begin && end) && begin! <= day && day <= end!;
}

/** Whether the card counts on this day, or on later ones: a renewal may be paid ahead. */
export const lastsUntil = (card: PedidoJson, day: Day): boolean => isPaid(card) && (daysOf(card)?.end ?? "") >= day;

/** Of a holder's cards the paid one that ends last. */
export const lastPaid = (cards: readonly PedidoJson[]): PedidoJson | undefined =>
  cards.filter(isPaid).toSorted((a, b) => (daysOf(b)?.end ?? "").localeCompare(daysOf(a)?.end ?? ""))[0];

export const photoOf = ({ files = [] }: PedidoJson): PedidoFileJson | undefined =>
  files.filter(({ pathTable }) => pathTable === PHOTO_FOLDER).at(-1);

export interface CardFacts {
  /** The last day on which it is good. */
  validade: Day | "";
  prazoPagamento: Day | "";
  renovacaoId: string;
  renovacaoDisponivelEm: Day | "";
  podeRenovar: boolean;
}

export function cardFacts(card: PedidoJson, now = today()): CardFacts {
  const { recurrenceDueDate, dueDate, recurrenceCreatedId = "" } = card.contract ?? {};
  const validade = recurrenceDueDate ? dayOf(recurrenceDueDate) : "";
  const opens = validade && addDays(validade, -RENEWAL_DAYS);
  return {
    validade,
    prazoPagamento: dueDate ? dayOf(dueDate) : "",
    renovacaoId: recurrenceCreatedId,
    renovacaoDisponivelEm: opens,
    podeRenovar: Boolean(opens) && isPaid(card) && !recurrenceCreatedId && now >= opens,
  };
}
