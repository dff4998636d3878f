/** The terms of a contract, and how each step changes them. Days and amounts are derived from them by `cyclesFrom`. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type {
  ContractFactsJson,
  ContractLineJson,
  ContractRhythmJson,
  ContractRiseJson,
  ContractStopJson,
} from "#schema/pedido/contract_facts_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { dueDayOf, lastingProducts, lastingServices } from "../../../src/modules/contracts/shared/cycles.ts";
import { cyclesFrom, isSold, type Cycle, type Line } from "../../../src/modules/contracts/shared/cyclesFrom.ts";
import { isProduct, partsOf, risen } from "../../../src/modules/contracts/shared/rising.ts";

type Lines = Cycle["lines"];

// --- Lines

export const lineId = ({ contractLineId, id = "" }: Line): string => contractLineId || id;

/** Members that decide the price of a line; all others belong to its document. */
const priced = ["valorUnitario", "descontoValor", "acrescimoValor"] as const;
const itemOf = (line: Line) =>
  isProduct(line)
    ? [line.produtoId || line.nome, line.variationProductId ?? "", Boolean(line.comodato)]
    : [line.servicoId || line.servicoNome];
export const priceOf = (line: Line): string =>
  JSON.stringify([itemOf(line), Number(line.quantidade ?? 1), ...priced.map((name) => toCents(line[name]))]);
export const isSameLine = (a: Line, b: Line): boolean => priceOf(a) === priceOf(b);

/** The recurring lines of a document. */
export const linesOf = (order: PedidoJson): Lines =>
  [...lastingProducts(order), ...lastingServices(order)].map((line) => ({ id: lineId(line), line }));

/** A line without members that belong to its document only. */
function asAgreed(line: Line): Pick<ContractLineJson, "service" | "product"> {
  if (!isProduct(line)) {
    const { descontoRateado: _1, comissaoValor: _2, numeroItem: _3, contractLineId: _4, ...service } = line;
    return { service };
  }
  const {
    descontoRateado: _1,
    comissaoValor: _2,
    numeroItem: _3,
    contractLineId: _4,
    stockDecreaseApplied: _5,
    batch: _6,
    serial: _7,
    ...product
  } = line;
  return { product };
}

/** The cycle that a change in this one's list applies to: itself, or the current one if it is over. */
export const changedCycle = (cycles: readonly Cycle[], number: number, day: Day): Cycle =>
  cycles.find((cycle) => cycle.number >= number && cycle.end > day) ?? cycles.at(-1)!;

/** Start of a change: a day, or a cycle. */
export type Since = { from: Day } | { cycle: number };

const unitPrice = (line?: Line): number => Number(line?.valorUnitario ?? 0);

/**
 * The last cycle whose readjustment a line's new price contains. Whoever raises a price by about as much as the readjustment that is agreed on, and
 * still to come, has raised it for that one: it doesn't rise once more, also if something else of the line is changed later.
 */
function containedUntil(
  { lines = [], rises = [] }: ContractFactsJson,
  shown: Lines,
  { id, line }: Lines[number],
  typedIn: number,
  since: Since,
): number {
  const place = shown.findIndex((one) => one.id === id);
  const before = shown[place]?.line;
  if (!before) return typedIn;
  const isHeld = ({ from = "", cycle = 0 }: ContractLineJson) =>
    "from" in since ? (from ? from <= since.from : cycle <= typedIn) : from || cycle <= since.cycle;
  const held = lines.findLast((entry) => entry.id === id && isHeld(entry))?.typedIn ?? 0;
  const [was, now] = [before, line].map(unitPrice) as [number, number];
  if (now === was) return Math.max(typedIn, held);
  const coming = rises.filter(({ cycle = 0 }) => cycle > typedIn);
  const all = shown.map((one) => one.line);
  const agreed = unitPrice(coming.reduce((own, rise) => risen(own, rise, partsOf(all, rise)[place]!), before));
  const isThatRise = now > was && Math.abs(now - agreed) <= (agreed - was) / 2;
  return isThatRise ? Math.max(typedIn, ...coming.map(({ cycle = 0 }) => cycle)) : typedIn;
}

/**
 * Changes the lines from then on. Of two changes with the same start only the later one counts. Each cycle hands its goods over at once: whoever
 * wants others pays none of them by days.
 */
export function withLines(
  facts: ContractFactsJson,
  shown: Lines,
  wanted: Lines,
  typedIn: number,
  since: Since,
): ContractFactsJson {
  const before = new Map(shown.map(({ id, line }) => [id, line]));
  const after = new Map(wanted.map(({ id, line }) => [id, line]));
  const startOf = (line: Line): Since => ("from" in since && isSold(line) ? { cycle: typedIn } : since);
  const changed = [
    ...wanted
      .filter(({ id, line }) => !before.has(id) || !isSameLine(before.get(id)!, line))
      .map(({ id, line }) => ({ id, line, start: startOf(line) })),
    ...shown.filter(({ id }) => !after.has(id)).map(({ id, line }) => ({ id, line: undefined, start: startOf(line) })),
  ];
  if (!changed.length) return facts;
  const starts = new Map(changed.map(({ id, start }) => [id, start]));
  const isReplaced = ({ id = "", from = "", cycle = 0 }: ContractLineJson) => {
    const start = starts.get(id);
    return start !== undefined && ("from" in start ? from === start.from : !from && cycle === start.cycle);
  };
  return {
    ...facts,
    lines: [
      ...(facts.lines ?? []).filter((entry) => !isReplaced(entry)),
      ...changed.map(({ id, line, start }) => ({
        ...{ id, ...(line && asAgreed(line)), ...start },
        typedIn: line ? containedUntil(facts, shown, { id, line }, typedIn, start) : typedIn,
      })),
    ],
  };
}

// --- Beginning

/** The suspension or end of a contract, as stored in its last document. */
function stopOf({ contract = {} }: PedidoJson, start: Day): ContractStopJson[] {
  const { status, statusChangedAt, statusReason: reason, recurrenceDueDate } = contract;
  if (!status || status === "CONTRACT_STATUS_ACTIVE" || status === "CONTRACT_STATUS_UNSPECIFIED") return [];
  const isSince = status === "CONTRACT_STATUS_SUSPENDED" && statusChangedAt;
  return [{ from: dayOf((isSince && statusChangedAt) || recurrenceDueDate || start), kind: status, reason }];
}

/** The terms of a contract that begins with this document. Usual dates are left out, since they are derived. */
export function newFacts(order: PedidoJson, last = order): ContractFactsJson {
  const { contract = {}, createdAt = "", id } = order;
  const { recurrenceType, recurrenceIncrement: increment, type } = contract;
  const startDate = contract.startDate ?? createdAt;
  const start = dayOf(contract.previousDueDate ?? startDate);
  const plain: ContractFactsJson = { id, start, rhythms: [{ type: recurrenceType, increment }] };
  const usual = cyclesFrom(plain, [{ contract: { type, startDate } }], start)[0]!;
  const end = contract.recurrenceDueDate ? dayOf(contract.recurrenceDueDate) : usual.end;
  const due = contract.dueDate ? dayOf(contract.dueDate) : "";
  const facts: ContractFactsJson = {
    ...plain,
    ...(end !== usual.end && { next: end }),
    ...(due && due !== dueDayOf(contract, start, end) && { due }),
    stops: stopOf(last, start),
  };
  return withLines(facts, [], linesOf(order), 0, { cycle: 0 });
}

// --- Rhythm and dates

export const rhythmOf = ({ rhythms = [] }: ContractFactsJson, number: number): ContractRhythmJson =>
  rhythms.findLast(({ cycle = 0 }) => cycle <= number) ?? {};

/** Sets the rhythm from a cycle on. Services that were planned for later ones had prices for other periods. */
export function withRhythm(
  facts: ContractFactsJson,
  cycle: number,
  { recurrenceType: type, recurrenceIncrement: increment }: ContractJson,
): ContractFactsJson {
  const services = new Set((facts.lines ?? []).flatMap(({ id, service }) => (service ? id : [])));
  const lines = facts.lines?.filter((line) => (line.cycle ?? 0) <= cycle || !services.has(line.id));
  const rhythms = (facts.rhythms ?? []).filter((one) => (one.cycle ?? 0) < cycle);
  const known = rhythms.at(-1);
  const isSame = known?.type === type && (known?.increment || 1) === (increment || 1);
  return { ...facts, lines, rhythms: isSame ? rhythms : [...rhythms, { cycle, type, increment }] };
}

/** Moves the due date of a cycle, which then covers more or fewer days. */
export function withDueDate(facts: ContractFactsJson, { number, due }: Cycle, wanted: Day): ContractFactsJson {
  const { dueDates = [] } = facts;
  const known = dueDates.find(({ cycle = 0 }) => cycle === number);
  const days = (known?.days ?? 0) + daysBetween(due, wanted);
  return {
    ...facts,
    dueDates: [
      ...dueDates.filter((entry) => entry !== known),
      ...(days ? [{ cycle: number, due: wanted, days, keepsGoods: true }] : []),
    ],
  };
}

export const withoutDueDate = (facts: ContractFactsJson, number: number): ContractFactsJson => ({
  ...facts,
  dueDates: facts.dueDates?.filter(({ cycle = 0 }) => cycle !== number),
});

// --- Readjustments

export const withRise = (facts: ContractFactsJson, rise: ContractRiseJson): ContractFactsJson => ({
  ...facts,
  rises: [...(facts.rises ?? []).filter(({ batchId }) => batchId !== rise.batchId), rise],
});

// --- Stops

export const lastingStop = ({ stops = [] }: ContractFactsJson): ContractStopJson | undefined =>
  stops.find(({ until }) => !until);

/** The cycle of a day, or the last one before it. */
const runningCycle = (cycles: readonly Cycle[], day: Day): Cycle | undefined =>
  cycles.findLast(({ orderId, start }) => orderId && start <= day);

/** Stops a contract: a suspension at once, a cancellation with the end of the running cycle, which is still owed. */
export function withStop(
  facts: ContractFactsJson,
  cycles: readonly Cycle[],
  { kind, reason }: Pick<ContractStopJson, "kind" | "reason">,
  day: Day,
): ContractFactsJson {
  const from = kind === "CONTRACT_STATUS_SUSPENDED" ? day : (runningCycle(cycles, day)?.end ?? facts.start!);
  const known = lastingStop(facts);
  const stop = { kind, reason, from: known && known.from! < from ? known.from : from, keepsGoods: true };
  return { ...facts, stops: [...(facts.stops ?? []).filter((entry) => entry !== known), stop] };
}

/**
 * Resumes a stopped contract. Whole missed periods are neither charged nor made up for: the next cycle begins now. So does one
 * whose first day was missed, if it hands over goods: the customer would pay for them twice within days. If a contract that would
 * have ended is renewed by hand, a period that has begun is charged in full.
 */
export function withoutStop(facts: ContractFactsJson, orders: readonly PedidoJson[], day: Day): ContractFactsJson {
  const known = lastingStop(facts);
  if (!known) return facts;
  const stops = (facts.stops ?? []).filter((entry) => entry !== known);
  const next = cyclesFrom({ ...facts, stops }, orders, "").at(-1)!;
  const isMissed = next.end <= day;
  if (known.from! >= day || (!isMissed && known.kind === "CONTRACT_STATUS_INACTIVE")) return { ...facts, stops };
  const hasGoodsToCome = next.start >= known.from! && next.start < day && next.lines.some(({ line }) => isSold(line));
  const resumes = (isMissed || hasGoodsToCome) && { resumes: next.number };
  return { ...facts, stops: [...stops, { ...known, until: day, ...resumes }] };
}
