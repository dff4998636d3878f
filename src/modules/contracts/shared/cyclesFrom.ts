/**
 * All cycles of a contract, from what was agreed on and from their documents. Whatever is done to a contract changes one
 * of the two and asks again; nothing else works out days or amounts.
 */
import type {
  ContractFactsJson,
  ContractLineJson,
  ContractRiseJson,
  ContractRhythmJson,
  ContractStopJson,
} from "#schema/pedido/contract_facts_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../core/money/days.ts";
import { addDays, addMonths, daysBetween, type Day } from "../../../core/money/dueDates.ts";
import { toCents, type Cents } from "../../../core/money/money.ts";
import { isLent } from "../../orders/shared/lent.ts";
import { sentNotesOn } from "../../orders/shared/notes.ts";
import { isEffective, paidOfTotal, settleProduct, settleService } from "../../orders/shared/totals.ts";
import { isByWeight } from "../../products/shared/weight.ts";
import { isProduct, partsOf, risen, type Line } from "./rising.ts";

export type { Line } from "./rising.ts";

export interface Cycle {
  /** 0 is the first one. */
  number: number;
  /** The cycle's order; missing while it is still to be made. */
  orderId?: string;
  state: "open" | "stands" | "cancelled" | "coming";
  start: Day;
  /** The day after the cycle's last one. */
  end: Day;
  due: Day;
  /** The contract's lines on the cycle's last day, each under the id that it has in all cycles. */
  lines: { id: string; line: Line }[];
  /** What a full period costs with these lines, and with the discount that lasts. */
  full: Cents;
  /** What the cycle's days cost. */
  worth: Cents;
  total: Cents;
  /** What is left to settle after the cycle; negative where the customer has a credit. */
  left: Cents;
}

// --- Days

const POST_PAID = "CONTRACT_TYPE_POST_PAID";

interface Rhythm {
  unit: "days" | "months";
  size: number;
}

function readRhythm({ type = "MONTHLY", increment = 1 }: ContractRhythmJson): Rhythm {
  const count = Math.max(1, increment);
  if (type === "DAILY") return { unit: "days", size: count };
  if (type === "WEEKLY") return { unit: "days", size: 7 * count };
  return { unit: "months", size: type === "YEARLY" ? 12 * count : count };
}

/** A day from which others are counted, so that a short month moves none of those after it. */
interface Counted {
  from: Day;
  steps: number;
}
const dayAt = ({ from, steps }: Counted, { unit }: Rhythm, more = 0): Day =>
  unit === "days" ? addDays(from, steps + more) : addMonths(from, steps + more);

/** The first day, counted from this one in steps of that size, which lies on the wanted one or after it. */
function firstFrom(from: Day, rhythm: Rhythm, wanted: Day, size = rhythm.size): Counted {
  const days = daysBetween(from, wanted);
  let steps = Math.floor(days / (rhythm.unit === "days" ? 1 : 31) / size) * size;
  while (dayAt({ from, steps }, rhythm) < wanted) steps += size;
  while (dayAt({ from, steps: steps - size }, rhythm) >= wanted) steps -= size;
  return { from, steps };
}

interface Days {
  start: Day;
  end: Day;
  due: Day;
  /** Days of a full period. */
  full: number;
}

/** Walks from cycle to cycle. */
function* daysOf(facts: ContractFactsJson, isPostPaid: (number: number) => boolean, agreed: Day): Generator<Days> {
  const { next, dueDates = [], rhythms = [], stops = [] } = facts;
  const rhythmOf = (number: number) => readRhythm(rhythms.findLast(({ cycle = 0 }) => cycle <= number) ?? {});
  let rhythm = rhythmOf(0);
  let start = facts.start!;
  /** Where the cycle would begin if it had not been moved. */
  let begin: Counted = next ? { from: next, steps: -rhythm.size } : { ...firstFrom(agreed, rhythm, addDays(start, 1)) };
  if (!next) begin.steps -= rhythm.size;
  let typed: Counted | undefined = facts.due ? { from: facts.due, steps: 0 } : undefined;

  for (let number = 0; ; number++) {
    const own = rhythmOf(number);
    if (own.unit !== rhythm.unit || (own.unit === "days" && own.size !== rhythm.size)) {
      begin = { from: start, steps: 0 };
      typed &&= { from: dayAt(typed, rhythm), steps: 0 };
    }
    rhythm = own;
    const resumed = stops.find(({ resumes }) => resumes && resumes === number)?.until;
    if (resumed) {
      start = resumed;
      begin = { from: start, steps: 0 };
      const size = rhythm.unit === "months" ? 1 : rhythm.size;
      typed &&= firstFrom(typed.from, rhythm, isPostPaid(number) ? dayAt(begin, rhythm, rhythm.size) : start, size);
    }
    let end = dayAt(begin, rhythm, rhythm.size);
    const full = Math.max(1, daysBetween(start, end));
    let due = typed ? dayAt(typed, rhythm) : isPostPaid(number) ? end : start;
    const moved = dueDates.find(({ cycle = 0 }) => cycle === number);
    if (moved) {
      const { days = 0 } = moved;
      // Counted anew from where the cycle begins now, or ends.
      begin = isPostPaid(number)
        ? { from: addDays(end, days), steps: -rhythm.size }
        : { from: addDays(dayAt(begin, rhythm), days), steps: 0 };
      end = dayAt(begin, rhythm, rhythm.size);
      due = moved.due!;
      typed &&= { from: due, steps: 0 };
    }
    // A due date within a suspension moves to its end.
    due = stops.find(({ from = "", until = "" }) => from <= due && due < until)?.until ?? due;
    yield { start, end, due, full };
    start = end;
    begin = { ...begin, steps: begin.steps + rhythm.size };
    typed &&= { ...typed, steps: typed.steps + rhythm.size };
  }
}

// --- Prices

const known = new WeakMap<Line, Cents>();
export function centsOf(line: Line): Cents {
  let cents = known.get(line);
  if (cents === undefined)
    known.set(line, (cents = toCents(isProduct(line) ? settleProduct(line).valorTotal : settleService(line).total)));
  return cents;
}

/** What each cycle hands over, however many days it has: goods that the customer keeps, and what was weighed for him, such as a hotel's laundry. */
export const isSold = (line: Line): boolean => (isProduct(line) ? !isLent(line) : isByWeight(line));

const lineOf = ({ service, product }: ContractLineJson): Line | undefined => service ?? product;

/** The lines as they hold on a day of a cycle, at the prices to which they have risen by then. */
class Prices {
  private readonly ids: string[];
  /** Cache: the share of each line in readjustments by a fixed amount. */
  private readonly parts = new Map<ContractRiseJson, Map<string, Cents>>();
  private readonly entries: ContractLineJson[];
  private readonly rises: ContractRiseJson[];

  constructor({ lines = [], rises = [] }: ContractFactsJson) {
    this.entries = lines;
    this.ids = [...new Set(lines.map(({ id = "" }) => id))];
    this.rises = rises.toSorted((a, b) => (a.cycle ?? 0) - (b.cycle ?? 0));
  }

  /** Says what a cycle's own readjustments come to, which later lines leave as it is. */
  begin(number: number, start: Day): void {
    for (const rise of this.rises) {
      if ((rise.cycle ?? 0) !== number || !rise.valorFixo) continue;
      const held = this.ids.flatMap((id) => {
        const entry = this.entryOn(id, start, number);
        const line = entry && (entry.typedIn ?? 0) < number ? this.risenLine(entry, number, rise) : undefined;
        return line ? [{ id, line }] : [];
      });
      const parts = partsOf(
        held.map(({ line }) => line),
        rise,
      );
      this.parts.set(rise, new Map(held.map(({ id }, place) => [id, parts[place]!])));
    }
  }

  private readonly entryOn = (id: string, day: Day, number: number): ContractLineJson | undefined =>
    this.entries.findLast(
      (entry) => entry.id === id && (entry.from ? entry.from <= day : (entry.cycle ?? 0) <= number),
    );

  private risenLine(entry: ContractLineJson, number: number, until?: ContractRiseJson): Line | undefined {
    let line = lineOf(entry);
    for (const rise of this.rises) {
      if (!line || rise === until || (rise.cycle ?? 0) > number) break;
      if ((entry.typedIn ?? 0) < (rise.cycle ?? 0)) line = risen(line, rise, this.parts.get(rise)?.get(entry.id!) ?? 0);
    }
    return line;
  }

  on(day: Day, number: number): Cycle["lines"] {
    return this.ids.flatMap((id) => {
      const entry = this.entryOn(id, day, number);
      const line = entry && this.risenLine(entry, number);
      return line ? [{ id, line }] : [];
    });
  }

  /** What these days cost, for a full period of so many, and its goods with them. */
  worth({ start, end, full }: Days, number: number, { stops = [], dueDates = [] }: ContractFactsJson): Cents {
    const isWithin = ({ from = "", until }: ContractStopJson) => from < end && (!until || until > start);
    const areWhole =
      dueDates.some(({ cycle = 0, keepsGoods }) => keepsGoods && cycle === number) ||
      stops.some((stop) => stop.keepsGoods && isWithin(stop));
    const sumOf = (lines: Cycle["lines"]) => lines.reduce((cents, { line }) => cents + centsOf(line), 0);
    const edges = [...this.entries.map(({ from }) => from), ...stops.flatMap(({ from, until }) => [from, until])];
    const days = [...new Set([start, ...edges.filter((day) => day && day > start && day < end), end])].toSorted();
    let sum = 0;
    let isServed = false;
    for (const [place, day] of days.entries()) {
      const until = days[place + 1];
      if (!until || stops.some((stop) => stop.from! <= day! && (!stop.until || day! < stop.until))) continue;
      isServed = true;
      const byDays = this.on(day!, number).filter(({ line }) => !areWhole || !isSold(line));
      sum += sumOf(byDays) * daysBetween(day!, until);
    }
    const goods = areWhole && isServed ? this.on(addDays(end, -1), number).filter(({ line }) => isSold(line)) : [];
    return Math.round(sum / full) + sumOf(goods);
  }
}

// --- Amounts

const [CANCELLED, MERGED] = ["CANCELADO", "USADO EM MESCLAGEM"];

/** The cycle's order was charged as it stands: paid, merged, or with a note that was sent. */
const isCharged = (order: PedidoJson): boolean =>
  order.situacao === "FECHADO" ||
  order.situacao === MERGED ||
  (order.situacao !== CANCELLED && sentNotesOn(order).length > 0);

const numberOf = ({ contract }: PedidoJson): number => contract?.renewalNumber ?? 0;

/** What is charged with the cycle alone, whatever its days. */
const onceCents = ({ produtos = [], servicos = [] }: PedidoJson): Cents =>
  [...produtos, ...servicos].reduce((cents, line) => cents + (line.thisCycleOnly ? centsOf(line) : 0), 0);
const typedCents = ({ acrescimoValor, valorFrete, descontoValor }: PedidoJson): Cents =>
  toCents(acrescimoValor) + toCents(valorFrete) - toCents(descontoValor);
/** What a payment method gives off belongs to the payment. */
const givenCents = ({ pagamentos = [] }: PedidoJson): Cents =>
  pagamentos.filter(isEffective).reduce((cents, { descontoValor }) => cents + toCents(descontoValor), 0);
/** The discounts that the next cycle has as well. */
const lastingCents = (order: PedidoJson): Cents => {
  const { adjustmentsThisCycleOnly, descontoPermanente, acrescimoPermanente } = order.contract ?? {};
  return adjustmentsThisCycleOnly
    ? toCents(order.valorFrete) + toCents(acrescimoPermanente) - toCents(descontoPermanente)
    : typedCents(order) + givenCents(order);
};

/**
 * The cycles that have a document, and those to come as far as they begin until that day, with one more. A cycle that was
 * cancelled together with its contract is none.
 */
export function cyclesFrom(facts: ContractFactsJson, orders: readonly PedidoJson[], until: Day): Cycle[] {
  const known = new Map(orders.filter(({ contract }) => !contract?.takenBack).map((order) => [numberOf(order), order]));
  const latest = Math.max(-1, ...known.keys());
  const standing = Math.max(-1, ...[...known].map(([number, order]) => (isCharged(order) ? number : -1)));
  const stateOf = (number: number, order?: PedidoJson): Cycle["state"] => {
    if (number > latest) return "coming";
    if (!order || order.situacao === CANCELLED) return "cancelled";
    return number <= standing ? "stands" : "open";
  };
  const typeIn = (number: number) => {
    for (let place = Math.min(number, latest); place >= 0; place--)
      if (known.has(place)) return known.get(place)!.contract?.type;
    return [...known.values()][0]?.contract?.type;
  };
  const agreed = [...known.values()].find(({ contract }) => contract?.startDate)?.contract!.startDate;
  const prices = new Prices(facts);
  const cycles: Cycle[] = [];
  let [left, lasting, settledUntil] = [toCents(facts.opening), 0, ""];

  for (const days of daysOf(facts, (number) => typeIn(number) === POST_PAID, agreed ? dayOf(agreed) : facts.start!)) {
    const number = cycles.length;
    const before = cycles.at(-1);
    if (number > latest + 1 && before!.start > until) break;
    const order = known.get(number);
    const { contract } = order ?? {};
    const state = stateOf(number, order);
    prices.begin(number, days.start);
    const lines = prices.on(addDays(days.end, -1), number);
    if (order) lasting = lastingCents(order);
    const full = Math.max(0, lines.reduce((cents, { line }) => cents + centsOf(line), 0) + lasting);
    const worth = state === "cancelled" ? 0 : prices.worth(days, number, facts);
    const own =
      state === "cancelled" ? 0 : Math.max(0, worth + (order ? onceCents(order) + typedCents(order) : lasting));
    const isFree = Boolean(contract?.courtesy);
    const owed = (isFree ? 0 : own) + left;
    const openTotal = isFree ? own : Math.max(0, owed, order ? paidOfTotal(order) : 0);
    const total = state === "cancelled" ? 0 : state === "stands" ? toCents(order!.valorTotal) : openTotal;
    left = state === "cancelled" ? owed : owed - (isFree ? paidOfTotal(order!) : total);
    // A merged order is settled in the contract into which this one was merged.
    if (order?.situacao === MERGED) left = 0;
    // Beyond the last document nothing is settled yet.
    const isIn = (day: Day) => day >= settledUntil && (number === latest || day < days.end) && number <= latest;
    for (const { day = "", value } of facts.settled ?? []) if (isIn(day)) left += toCents(value);
    settledUntil = days.end;
    const { full: _, ...period } = days;
    cycles.push({
      number,
      ...(order && { orderId: order.id }),
      state,
      ...(state === "stands" ? standingDays(order!, period) : period),
      lines,
      full,
      worth,
      total,
      left,
    });
  }
  return cycles;
}

/** The days of a cycle as its order has charged them. */
function standingDays({ contract = {} }: PedidoJson, { start, end, due }: Omit<Days, "full">): Omit<Days, "full"> {
  const of = (moment: string | undefined, usual: Day) => (moment ? dayOf(moment) : usual);
  return {
    start: of(contract.previousDueDate, start),
    end: of(contract.recurrenceDueDate, end),
    due: of(contract.dueDate, due),
  };
}
