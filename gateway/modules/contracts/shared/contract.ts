/**
 * A contract as a whole: its terms, its documents, and the cycles derived from both. All changes go through here, which
 * keeps the documents consistent.
 */
import { isDeepStrictEqual } from "node:util";
import type { ContractJson, ContractServicesChangeJson } from "#schema/pedido/contract_pb.js";
import { ContractFactsSchema, type ContractFactsJson } from "#schema/pedido/contract_facts_pb.js";
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText, startOf, today } from "../../../../src/core/money/days.ts";
import { daysBetween, type Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, round, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { CONTRACT, dueDayOf, firstCycle } from "../../../../src/modules/contracts/shared/cycles.ts";
import { centsOf, cyclesFrom, isSold, type Cycle } from "../../../../src/modules/contracts/shared/cyclesFrom.ts";
import { isProduct } from "../../../../src/modules/contracts/shared/rising.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { sentNotesOn } from "../../../../src/modules/orders/shared/notes.ts";
import { isCovered, isEffective, paidCents, paidOfTotal } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { readMessage } from "../../../core/protoJson.ts";
import { changeOrder, lessThanPaid, readOrder } from "../../orders/shared/orders.ts";
import { withCycle } from "../cycleDocument.ts";
import { isSameLine, linesOf, newFacts, priceOf, rhythmOf, withLines, type Since } from "../facts.ts";
import { cyclesOf, firstIdOf } from "./cycles.ts";

/** The document of a contract that somebody changes. Membership cards have days and prices of their own. */
export function readContract(context: Context, id: string): PedidoJson & { contract: ContractJson } {
  const order = readOrder(context, id, "altera");
  const { contract, tipo } = order;
  if (!contract || tipo !== CONTRACT) throw invalid(`${documentLabel(order)} não é um contrato.`);
  return { ...order, contract };
}

const numberOf = ({ contract }: PedidoJson): number => contract?.renewalNumber ?? 0;

export interface Contract {
  facts: ContractFactsJson;
  /** The contract's documents, the first one first. */
  orders: PedidoJson[];
  /** The cycles that the contract has, and the next one. */
  cycles: Cycle[];
}

/** The contract's terms; for contracts without stored ones, such as sample data, they are read from the documents. */
function factsOf(context: Context, firstId: string, orders: readonly PedidoJson[]): ContractFactsJson {
  const known = context.records(ContractFactsSchema).find(firstId);
  if (known) return known;
  const own = orders.filter(({ contract }) => !contract?.takenBack).sort((a, b) => numberOf(a) - numberOf(b));
  return { ...newFacts(own[0] ?? orders[0]!, own.at(-1)), id: firstId };
}

function keepFacts({ store, orgId }: Context, facts: ContractFactsJson): void {
  store.put(ContractFactsSchema.typeName, orgId, { id: facts.id!, data: readMessage(ContractFactsSchema, facts) });
}

export function contractOf(context: Context, order: PedidoJson, until = today()): Contract {
  const orders = cyclesOf(context, order);
  if (!orders.some(({ id }) => id === order.id)) orders.push(order);
  const facts = factsOf(context, firstIdOf(order), orders);
  return { facts, orders, cycles: cyclesFrom(facts, orders, until) };
}

/**
 * The balance that a contract brings into a merged one: until the end of that one's first cycle, each day is charged once,
 * at this contract's price. The goods of its last cycle are handed over with that one, and cost what they cost.
 */
export function joinedCents(context: Context, order: PedidoJson, end: Day): Cents {
  const { facts, orders, cycles } = contractOf(context, order);
  const served = { ...facts, lines: facts.lines?.filter(({ product, service }) => !isSold(product ?? service ?? {})) };
  const worthOf = (list: readonly Cycle[]) => list.reduce((sum, { worth }) => sum + worth, 0);
  const earlier = cyclesFrom(served, orders, today()).slice(0, numberOf(order));
  // If the cycle begins later, subtract what earlier ones were charged beyond that day.
  const until = cyclesFrom({ ...served, stops: [...(facts.stops ?? []), { from: end }] }, orders, end);
  const lines = linesOf(order).reduce((sum, { line }) => sum + (isSold(line) ? 0 : centsOf(line)), 0);
  const left = cycles[numberOf(order) - 1]?.left ?? toCents(facts.opening);
  return left + worthOf(until) - worthOf(earlier) - lines;
}

// --- What a document says

/** The coming change that the running cycle shows: other services or another rhythm. */
function changeAhead(
  { facts, cycles }: Pick<Contract, "facts" | "cycles">,
  order: PedidoJson,
  cycle: Cycle,
): ContractServicesChangeJson | undefined {
  const next = cycles[cycle.number + 1];
  if (!next || cycle.end <= today()) return undefined;
  const rhythm = (facts.rhythms ?? []).find((one) => one.cycle === next.number);
  const wanted = rhythm ? next : cycle;
  const own = new Map(linesOf(order).map(({ id, line }) => [id, line]));
  const isSame =
    own.size === wanted.lines.length &&
    wanted.lines.every(({ id, line }) => own.has(id) && isSameLine(own.get(id)!, line));
  if (isSame && !rhythm) return undefined;
  const since = (facts.lines ?? []).flatMap(({ from = "" }) => (from > cycle.start ? from : [])).toSorted()[0];
  return {
    since: startOf(rhythm ? next.start : (since ?? cycle.start)),
    services: wanted.lines.flatMap(({ id, line }) => (isProduct(line) ? [] : [{ ...line, id } as PedidoServicoJson])),
    ...(rhythm && { recurrenceType: rhythm.type, recurrenceIncrement: rhythm.increment }),
    previousTotal: order.contract?.fullPeriodTotal,
    newTotal: fromCents(next.full),
    difference: fromCents(cycle.left),
  };
}

/** The members of a document that are derived from its contract. */
const decided = ({ produtos, servicos, contract = {} }: PedidoJson) => {
  const { previousDueDate, recurrenceDueDate, dueDate, servicesChange: change } = contract;
  const { services = [], since, ...rest } = change ?? {};
  return [
    produtos,
    servicos,
    [previousDueDate, recurrenceDueDate, dueDate, since].map((moment) => (moment ? dayOf(moment) : "")),
    [contract.proporcional, contract.balance, contract.fullPeriodTotal].map(toCents),
    [contract.recurrenceType, contract.recurrenceIncrement || 1],
    change && [services.map((line) => [line.id, line.quantidade, round(line.valorUnitario, 4)]), rest],
  ];
};

/** The document with the rhythm that its cycle has by now. */
function inRhythm(facts: ContractFactsJson, order: PedidoJson): PedidoJson {
  const { type: recurrenceType, increment: recurrenceIncrement } = rhythmOf(facts, numberOf(order));
  return recurrenceType ? { ...order, contract: { ...order.contract, recurrenceType, recurrenceIncrement } } : order;
}

/** The document, updated from its contract; the same object if nothing differs. */
function following(contract: Pick<Contract, "facts" | "cycles">, order: PedidoJson, cycle: Cycle): PedidoJson {
  // Past documents stay as they are, unless their price has changed.
  const isBehind = cycle.end <= today() && contract.cycles[cycle.number + 1]?.orderId;
  if (isBehind && (cycle.state !== "open" || toCents(order.valorTotal) === cycle.total)) return order;
  const settled = cycle.state === "open" ? inRhythm(contract.facts, withCycle(order, cycle)) : order;
  const next: PedidoJson = {
    ...settled,
    contract: {
      ...settled.contract,
      fullPeriodTotal: settled.contract?.fullPeriodTotal ?? fromCents(cycle.full),
      balance: fromCents(cycle.left),
      servicesChange: cycle.state === "cancelled" ? undefined : changeAhead(contract, settled, cycle),
    },
  };
  return isDeepStrictEqual(decided(next), decided(order)) ? order : next;
}

/**
 * What was settled beside the cycles, by the document of the cycle that was the latest paid one. What was paid back beyond that
 * one's total belongs to those before it, such as months paid ahead of which none was served.
 */
function settledBeside({ settled = [] }: ContractFactsJson, orders: readonly PedidoJson[]): Map<string, Cents> {
  const closed = orders
    .filter(({ situacao }) => situacao === "FECHADO")
    .toSorted((one, other) => numberOf(other) - numberOf(one));
  const found = new Map<string, Cents>();
  for (const { day = "", value } of settled) {
    const paid = closed.filter(({ dataHoraFechamento }) => dayOf(dataHoraFechamento!) <= day);
    let left = toCents(value);
    for (const { id = "", valorTotal } of paid) {
      const before = found.get(id) ?? 0;
      const part = id === paid.at(-1)!.id ? left : Math.min(left, Math.max(0, toCents(valorTotal) - before));
      found.set(id, before + part);
      left -= part;
    }
  }
  return found;
}

/** The document with what was settled beside it: commissions follow what the customer really paid for it. */
function withSettled(order: PedidoJson, beside: Map<string, Cents>): PedidoJson {
  const acertado = beside.get(order.id!) ?? 0;
  return toCents(order.contract?.acertado) === acertado
    ? order
    : { ...order, contract: { ...order.contract, acertado: fromCents(acertado) } };
}

/** The members of a document that affect its contract, as text for a comparison. */
const says = (order: PedidoJson): string => {
  const { situacao, descontoValor, acrescimoValor, valorFrete, contract = {}, pagamentos = [] } = order;
  const { produtos = [], servicos = [] } = order;
  const { type, courtesy, adjustmentsThisCycleOnly, startDate, dueDate, recurrenceDueDate } = contract;
  return JSON.stringify([
    situacao,
    [descontoValor, acrescimoValor, valorFrete, contract.descontoPermanente, contract.acrescimoPermanente].map(toCents),
    [type, startDate, dueDate, recurrenceDueDate, Boolean(courtesy), Boolean(adjustmentsThisCycleOnly)],
    [contract.recurrenceType, contract.recurrenceIncrement, contract.renewalNumber, Boolean(contract.takenBack)],
    pagamentos.filter(isEffective).map(({ valorPago, encargosValor }) => [valorPago, encargosValor]),
    [...produtos, ...servicos].flatMap((line) =>
      line.thisCycleOnly ? [line.quantidade, line.valorUnitario, line.descontoValor] : [],
    ),
    linesOf(order).map(({ id, line }) => [id, priceOf(line)]),
    sentNotesOn(order).length,
  ]);
};

// --- Writing

/** Contracts whose documents are being written by `settleContract`, which must not trigger it again. */
const settling = new Set<string>();

/**
 * Updates all documents of a contract. `change` answers the new terms, and may write documents before. If a user `asks` for
 * it, no cycle may cost less than was paid for it.
 */
export function settleContract(
  context: Context,
  order: PedidoJson,
  change?: (contract: Contract) => ContractFactsJson,
  { asks = false } = {},
): Contract {
  const key = `${context.orgId} ${firstIdOf(order)}`;
  return context.transaction(() => {
    const isOutside = !settling.has(key);
    settling.add(key);
    try {
      if (change) keepFacts(context, change(contractOf(context, order)));
      const contract = contractOf(context, order);
      if (asks) demandPaid(contract);
      const beside = settledBeside(contract.facts, contract.orders);
      const orders = contract.orders.map((stored) => {
        const cycle = contract.cycles.find(({ orderId }) => orderId === stored.id);
        const next = withSettled(cycle ? following(contract, stored, cycle) : stored, beside);
        return next === stored ? stored : changeOrder(context, stored.id!, () => next, { right: null });
      });
      return { ...contract, orders };
    } finally {
      if (isOutside) settling.delete(key);
    }
  });
}

/** Updates the contract after one of its documents was stored. */
export function followDocument(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  if (!order.contract || settling.has(`${context.orgId} ${firstIdOf(order)}`)) return;
  if (!before?.contract || says(order) !== says(before)) settleContract(context, order);
}

/** Refuses if an open cycle would cost less than was paid for it. */
export function demandPaid({ cycles, orders }: Pick<Contract, "cycles" | "orders">): void {
  for (const { orderId, state, left, total } of cycles) {
    const order = state === "open" && left < 0 ? orders.find(({ id }) => id === orderId) : undefined;
    const paid = order ? paidOfTotal(order) : 0;
    if (!paid || total > paid) continue;
    throw lessThanPaid(Math.max(0, total + left), paid);
  }
}

/** Whether the contract is still being made: until the first payment or charge, its first cycle defines the terms. */
export const isBeingMade = (order: PedidoJson): boolean => {
  const { renewalNumber, recurrenceCreatedId, proporcional, servicesChange } = order.contract ?? {};
  return (
    order.situacao === "PENDENTE" &&
    !renewalNumber &&
    !recurrenceCreatedId &&
    !proporcional &&
    !servicesChange &&
    !paidCents(order) &&
    !order.billing?.history?.length
  );
};

/** Refuses changes of services in a past cycle; they belong into the running one. */
function demandRunning(order: PedidoJson, cycle: Cycle): void {
  if (cycle.state === "stands")
    throw invalid(
      `Um ciclo depois de ${documentLabel(order)} já foi pago ou tem nota: mude os serviços a partir dele. Aqui, dê um desconto ou um acréscimo.`,
    );
  if (cycle.end <= today())
    throw invalid(
      `${documentLabel(order)} terminou em ${dayText(cycle.end)}: mude os serviços no ciclo atual. Aqui, dê um desconto ou um acréscimo, ou inclua um serviço que vale só neste ciclo.`,
    );
}

/** Whether the first due date is at most one period away from the usual day. */
export function isNearDue({ contract = {} }: Pick<PedidoJson, "contract">): boolean {
  const { previousDueDate, startDate, recurrenceDueDate, dueDate } = contract;
  const [start, end] = [dayOf((previousDueDate ?? startDate)!), dayOf(recurrenceDueDate!)];
  return Math.abs(daysBetween(dueDayOf(contract, start, end), dayOf(dueDate!))) <= daysBetween(start, end);
}

/** The terms of a new contract, from its first document. */
function begun(order: PedidoJson): ContractFactsJson {
  const { contract: { startDate, recurrenceDueDate } = {}, importado } = order;
  if (dayOf(recurrenceDueDate!) <= dayOf(startDate!))
    throw invalid("O próximo ciclo precisa começar depois do início do contrato.", "pedido.contract.recurrenceDueDate");
  if (!importado && !isNearDue(order))
    throw invalid("O vencimento fica a no máximo um ciclo do início do contrato.", "pedido.contract.dueDate");
  return newFacts(order);
}

/**
 * Updates a contract's document before its totals are calculated: typed lines become part of the terms, and its days and
 * total follow from these.
 */
export function laidOut(context: Context, sent: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  if (!sent.contract || sent.contract.takenBack || settling.has(`${context.orgId} ${firstIdOf(sent)}`)) return sent;
  const stored = before?.contract ? before : undefined;
  const isOpen = sent.situacao === "PENDENTE" || (sent.situacao === "FECHADO" && !isCovered(sent));
  if (stored && (!isOpen || says(sent) === says(stored))) return sent;
  const number = numberOf(sent);
  // By default a contract begins on its first due date.
  const { startDate = sent.contract.dueDate, ...terms } = sent.contract;
  const order =
    stored || number ? sent : { ...sent, contract: firstCycle({ ...sent, contract: { ...terms, startDate } }) };
  const others = cyclesOf(context, order).filter(({ id }) => id !== order.id);
  const facts = factsOf(context, firstIdOf(order), [...others, stored ?? order]);
  const shown = cyclesFrom(facts, stored ? [...others, stored] : others, today());
  const own = shown.find((cycle) => cycle.number === number)!;

  let next = facts;
  // What was agreed on from a later day on stands in no line of a month that was charged before.
  const isChanged = facts.lines?.some(({ from }) => from);
  if (stored ? isBeingMade(stored) && !isChanged : !number) {
    const { rises, stops, settled, opening = order.contract!.proporcional } = facts;
    next = { ...begun(order), rises, stops, settled, opening };
  } else {
    const isDaily = rhythmOf(facts, number).type === "DAILY" && own.start > today();
    const since: Since = stored && !isDaily ? sinceOf(facts, shown) : { cycle: number };
    next = withLines(next, stored ? linesOf(stored) : own.lines, linesOf(order), number, since);
    if (next !== facts && stored) demandRunning(order, own);
  }
  // Ignore payments that are being made now: they pay for the cycle as it is.
  const known = new Set(stored?.pagamentos?.filter(isEffective).map(({ id }) => id));
  const unpaid = { ...order, situacao: "PENDENTE", pagamentos: order.pagamentos?.filter(({ id }) => known.has(id)) };
  const asked = isOpen ? unpaid : order;
  const cycles = cyclesFrom(next, [...others, asked], today());
  // With its note gone a cycle costs what its days are worth, and what was paid beyond that is a credit.
  const hasLostNote = stored && sentNotesOn(order).length < sentNotesOn(stored).length;
  if (!hasLostNote) demandPaid({ cycles, orders: [asked] });
  if (next !== facts || !stored) keepFacts(context, next);
  return following(
    { facts: next, cycles },
    order,
    cycles.find(({ orderId }) => orderId === order.id)!,
  );
}

/** The start of a change of lines: today, or the cycle for which another rhythm is planned, whose prices are for other periods. */
export function sinceOf({ rhythms = [] }: ContractFactsJson, cycles: readonly Cycle[]): Since {
  const waiting = cycles.find(({ number, start }) => start > today() && rhythms.some(({ cycle }) => cycle === number));
  return waiting?.number ? { cycle: waiting.number } : { from: today() };
}

/**
 * So many rented pieces are with the customer by now, since one came back, was lost, or is there after all. Months that are there already and have
 * not begun charge these; the one that runs stays as it was agreed on.
 */
export function followRented(context: Context, firstId: string, pieceId: string, quantidade: number): void {
  const isPiece = ({ line }: Cycle["lines"][number]) =>
    isProduct(line) && Boolean(line.locacao) && (line.pedidoProdutoId || line.id) === pieceId;
  const rented = cyclesOf(context, { id: firstId }).find((order) => linesOf(order).some(isPiece));
  if (!rented) return;
  settleContract(context, rented, (contract) =>
    contract.cycles.reduce((facts, { number, state, orderId, start, lines }) => {
      if (!number || state === "cancelled" || !orderId || start <= today()) return facts;
      const known = lines.find(isPiece) ?? contract.cycles[number - 1]!.lines.find(isPiece);
      if (!known) return facts;
      const kept = quantidade ? [{ ...known, line: { ...known.line, quantidade } }] : [];
      return withLines(facts, lines, [...lines.filter((one) => !isPiece(one)), ...kept], number, { cycle: number });
    }, contract.facts),
  );
}
