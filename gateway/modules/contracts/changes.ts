/** What changes a contract within a cycle: its due date, and its services. Days that are used cost what they cost then. */
import type { ContractJson, ContractServicesChangeJson } from "#schema/pedido/contract_pb.js";
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type {
  ChangeContractServicesRequestJson,
  ChangeContractServicesResponseJson,
} from "#schema/pedido/service_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, daysBetween, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import {
  costOf,
  firstCycle,
  fullCents,
  isHalted,
  lastingServices,
  movedCents,
  onceCents,
  onceServices,
  periodOf,
  shiftCost,
  type Period,
} from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { sentNotes } from "../orders/shared/cancel.ts";
import { demandPriceRight, numbered, serviceLine, withTypedCommission } from "../orders/shared/lines.ts";
import { changeOrder, orders, readOrder, withEvent } from "../orders/shared/orders.ts";
import { followingCycles } from "./shared/cycles.ts";
import { renew } from "./shared/renewal.ts";

const isOpen = ({ situacao }: PedidoJson) => situacao === "PENDENTE";

function demandContract(context: Context, id: string): PedidoJson {
  const order = readOrder(context, id, "altera");
  if (!order.contract || !periodOf(order)) throw invalid(`${documentLabel(order)} não tem ciclos.`);
  if (isHalted(order.contract)) throw invalid("O contrato está parado. Reative-o antes de alterar.");
  return order;
}

/** A note says what was charged, so the value stays with it. */
function demandNoNote(order: PedidoJson): void {
  const [note] = sentNotes(order);
  if (note)
    throw new Refusal(409, "NOTA_VALIDA", `${documentLabel(order)} tem a ${note} emitida: o valor não muda mais.`);
}

const moved = (moment: string | undefined, days: number) => moment && startOf(addDays(dayOf(moment), days));

/** The longest that anybody lets a customer wait. */
const MOST_DAYS = 366;

/** An open cycle gets longer or shorter, and its value with it. Of a paid one the next cycle does. */
export function adjustDueDate(context: Context, id: string, dueDate = ""): PedidoJson {
  if (!dueDate || Number.isNaN(Date.parse(dueDate))) throw invalid("Informe o novo vencimento.", "dueDate");
  const day = dayOf(dueDate);
  return context.transaction(() => {
    const order = demandContract(context, id);
    if (order.situacao === "CANCELADO") throw invalid(`${documentLabel(order)} está cancelado.`);
    const cycles = followingCycles(context, order);
    const target = cycles.find(isOpen) ?? renew(context, cycles.at(-1)!.id!);
    demandNoNote(target);
    const shift = daysBetween(dayOf(target.contract!.dueDate!), day);
    if (!shift) return target;
    const period = periodOf(target)!;
    if (day < today()) throw invalid("O novo vencimento já passou.", "dueDate");
    if (Math.abs(shift) > MOST_DAYS) throw invalid("O vencimento muda no máximo um ano.", "dueDate");
    if (daysBetween(period.start, period.end) + shift < 1) {
      throw invalid(`O ciclo começa em ${dayText(period.start)}: o vencimento não pode ser tão cedo.`, "dueDate");
    }
    const later = followingCycles(context, target).slice(1);
    const paid = later.find(({ situacao }) => situacao === "FECHADO");
    if (paid) throw invalid(`${documentLabel(paid)}, que vem depois, já foi pago: mude o vencimento a partir dele.`);
    const adjusted = changeOrder(context, target.id!, (stored) => {
      const contract = stored.contract!;
      const movedValue = shiftCost(toCents(stored.valorSubtotal) - onceCents(stored), period, shift);
      const changed: ContractJson = {
        ...contract,
        proporcional: fromCents(toCents(contract.proporcional) - movedCents(stored) + movedValue),
        movedValue: fromCents(movedValue),
        dueDate: startOf(day),
        recurrenceDueDate: moved(contract.recurrenceDueDate, shift),
      };
      return withEvent(
        context,
        { ...stored, contract: changed },
        "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED",
        `Vencimento alterado para ${dayText(day)}`,
      );
    });
    // Cycles that were made ahead go along as they are.
    for (const next of later.filter(isOpen)) {
      changeOrder(context, next.id!, ({ contract, ...stored }) => ({
        ...stored,
        contract: {
          ...contract,
          previousDueDate: moved(contract?.previousDueDate, shift),
          dueDate: moved(contract?.dueDate, shift),
          recurrenceDueDate: moved(contract?.recurrenceDueDate, shift),
        },
      }));
    }
    return adjusted;
  });
}

// --- Services

const nameOf = ({ servicoId, servicoNome, quantidade, valorUnitario, descontoValor }: PedidoServicoJson) =>
  JSON.stringify([servicoId || servicoNome, Number(quantidade ?? 1), toCents(valorUnitario), toCents(descontoValor)]);
const isSame = (a: readonly PedidoServicoJson[] = [], b: readonly PedidoServicoJson[] = []) =>
  a.map(nameOf).sort().join() === b.map(nameOf).sort().join();

/** What a full period costs with these services. */
const settledWith = (order: PedidoJson, servicos: PedidoServicoJson[]): PedidoJson =>
  settleOrder({ ...order, servicos, contract: { ...order.contract, proporcional: 0 } });
const fullWith = (order: PedidoJson, servicos: PedidoServicoJson[]): Cents =>
  toCents(settledWith(order, servicos).valorTotal);

/** At what price the rest of a cycle counts by now. */
const runningCents = (order: PedidoJson): Cents => {
  const { servicesChange: change } = order.contract ?? {};
  return change ? toCents(change.runningTotal || change.newTotal) : fullCents(order);
};

/**
 * A change holds from its day on, in whichever cycle somebody makes it: those before that one count too, as far as they
 * still run. What a note says was charged stays.
 */
function runningCycles(context: Context, order: PedidoJson, since: Day): PedidoJson[] {
  const cycles = followingCycles(context, order);
  for (;;) {
    const first = cycles[0]!;
    const before = first.contract?.renewalNumber ? orders(context).find(first.origemId ?? "") : undefined;
    if (!before || before.contract?.recurrenceCreatedId !== first.id) break;
    if ((periodOf(before)?.end ?? "") <= since) break;
    if (isOpen(before) && sentNotes(before).length) break;
    cycles.unshift(before);
  }
  return cycles.filter(({ situacao }) => situacao !== "CANCELADO");
}

/** A cycle is taken back that had not begun: the one before it keeps what was agreed on for it. */
export function handedBack(before: PedidoJson, next: PedidoJson): ContractJson {
  const contract = before.contract!;
  const { recurrenceType, recurrenceIncrement, proporcional } = next.contract!;
  const hasOwnRhythm =
    recurrenceType !== contract.recurrenceType || (recurrenceIncrement || 1) !== (contract.recurrenceIncrement || 1);
  const difference = toCents(proporcional) - movedCents(next);
  const services = lastingServices(next);
  const isAsBefore = isSame(services, lastingServices(before)) && !hasOwnRhythm;
  const servicesChange: ContractServicesChangeJson = {
    since: contract.servicesChange?.since ?? startOf(today()),
    services: isAsBefore ? [] : services,
    ...(hasOwnRhythm && { recurrenceType, recurrenceIncrement }),
    previousTotal: fromCents(fullCents(before)),
    newTotal: fromCents(fullCents(next)),
    difference: fromCents(difference),
    runningTotal: fromCents(runningCents(before)),
  };
  return { ...contract, servicesChange: isAsBefore && !difference ? undefined : servicesChange };
}

/** The days of a cycle on which the change already holds. */
const daysFrom = ({ start, end }: Period, since: Day) => Math.max(0, daysBetween(since > start ? since : start, end));

interface Step {
  id: string;
  contract: ContractJson;
  /** None: the cycle keeps its own. */
  servicos?: PedidoServicoJson[];
}

/** What was agreed on: these services from this day on, in periods of this length. */
interface Change {
  servicos: PedidoServicoJson[];
  since: Day;
  rhythm: Required<Pick<ContractJson, "recurrenceType" | "recurrenceIncrement">>;
}

/** The lines as they are stored; those that a running cycle has already keep what they know. */
function linesOf(context: Context, order: PedidoJson, sent: PedidoServicoJson[], cycles: readonly PedidoJson[]) {
  const known = new Map(
    cycles
      .toSorted((a, b) => Number(a.id === order.id) - Number(b.id === order.id))
      .flatMap(({ servicos = [], contract }) => [...servicos, ...(contract?.servicesChange?.services ?? [])])
      .map((line) => [line.id, line]),
  );
  return numbered(
    sent.map((line) => {
      const stored = line.id ? known.get(line.id) : undefined;
      const typed = withTypedCommission(context, line, stored);
      const full = serviceLine(context, order, { ...typed, id: line.id || newId() }, stored);
      demandPriceRight(context, full, stored);
      return full;
    }),
  );
}

function rhythmOf(
  { recurrenceType: asked, recurrenceIncrement: increment }: ChangeContractServicesRequestJson,
  { contract = {} }: PedidoJson,
): Change["rhythm"] {
  const isAsked = asked && asked !== "RECURRENCE_UNSPECIFIED";
  return {
    recurrenceType: isAsked ? asked : (contract.recurrenceType ?? "MONTHLY"),
    recurrenceIncrement: increment || (contract.recurrenceIncrement ?? 1),
  };
}

const isNewRhythm = ({ rhythm }: Change, { recurrenceType, recurrenceIncrement }: ContractJson) =>
  rhythm.recurrenceType !== (recurrenceType ?? "MONTHLY") || rhythm.recurrenceIncrement !== (recurrenceIncrement || 1);

/** An open cycle has the new services at once, and pays for the days from the change on. `carried` comes from paid ones. */
function openStep(cycle: PedidoJson, change: Change, carried: Cents): Step {
  demandNoNote(cycle);
  const own = cycle.contract!;
  const period = periodOf(cycle)!;
  const before = runningCents(cycle);
  const settled = settledWith(cycle, change.servicos);
  const after = toCents(settled.valorTotal);
  const difference = costOf(after - before, daysFrom(period, change.since), period);
  const value = before + toCents(own.proporcional) + difference + carried;
  const contract: ContractJson = {
    ...own,
    proporcional: fromCents(value - after),
    settled: fromCents(toCents(own.settled) + carried),
    movedValue: fromCents(shiftCost(toCents(settled.valorSubtotal), period)),
    servicesChange: undefined,
  };
  const renewed = {
    ...contract,
    ...change.rhythm,
    startDate: startOf(period.start),
    recurrenceDueDate: undefined,
    dueDate: undefined,
  };
  const dates = isNewRhythm(change, own) ? firstCycle({ contract: renewed }) : {};
  return {
    id: cycle.id!,
    servicos: numbered([...change.servicos, ...onceServices(cycle)]),
    contract: { ...contract, ...dates, startDate: contract.startDate, previousDueDate: contract.previousDueDate },
  };
}

/** A cycle that stays as it is says what comes after it, and what the next one has to settle. */
function laterStep(cycle: PedidoJson, change: Change, carried: Cents): Step {
  const own = cycle.contract!;
  const hasNewRhythm = isNewRhythm(change, own);
  const before = runningCents(cycle);
  const after = fullWith(cycle, change.servicos);
  const difference = fromCents(toCents(own.servicesChange?.difference) + carried);
  const isBack = isSame(change.servicos, lastingServices(cycle)) && !hasNewRhythm;
  const servicesChange: ContractServicesChangeJson = {
    since: startOf(change.since),
    services: isBack ? [] : change.servicos,
    ...(hasNewRhythm ? change.rhythm : {}),
    previousTotal: fromCents(fullCents(cycle)),
    newTotal: fromCents(after),
    difference,
    runningTotal: fromCents(isOpen(cycle) || hasNewRhythm ? before : after),
  };
  return { id: cycle.id!, contract: { ...own, servicesChange: isBack && !difference ? undefined : servicesChange } };
}

/** What the change does to each cycle that it touches, the first one first. */
function stepsOf(cycles: readonly PedidoJson[], change: Change): Step[] {
  const steps: Step[] = [];
  let carried = 0;
  for (const cycle of cycles) {
    const period = periodOf(cycle)!;
    const days = daysFrom(period, change.since);
    const isLast = cycle === cycles.at(-1);
    const hasNewRhythm = isNewRhythm(change, cycle.contract!);
    if (isOpen(cycle) && days && !(hasNewRhythm && (period.start < change.since || !isLast))) {
      steps.push(openStep(cycle, change, carried));
      carried = 0;
      continue;
    }
    // With another rhythm prices are for other periods: they hold from the next cycle on.
    if (!isOpen(cycle) && !hasNewRhythm)
      carried += costOf(fullWith(cycle, change.servicos) - runningCents(cycle), days, period);
    if (isLast || days) steps.push(laterStep(cycle, change, carried));
  }
  return steps;
}

/** What the change comes to: in this cycle, in the next one, and in those after it. */
function summaryOf(
  order: PedidoJson,
  cycles: readonly PedidoJson[],
  steps: readonly Step[],
  { servicos, since, rhythm }: Change,
): { change: ContractServicesChangeJson; nextId: string } {
  const stepOf = (cycle: PedidoJson) => steps.find((step) => step.id === cycle.id);
  const valueOf = (cycle: PedidoJson) => {
    const step = stepOf(cycle);
    const lines = step?.servicos && { servicos: step.servicos };
    return settleOrder({ ...cycle, ...lines, contract: step?.contract ?? cycle.contract }).valorTotal;
  };
  const last = cycles.at(-1)!;
  const { servicesChange, proporcional } = stepOf(last)?.contract ?? {};
  const next = cycles[cycles.findIndex((cycle) => cycle.id === order.id) + 1];
  const full = fullWith(last, servicos);
  const change: ContractServicesChangeJson = {
    since: startOf(since),
    services: servicos,
    ...rhythm,
    previousTotal: fromCents(fullCents(order)),
    newTotal: fromCents(full),
    difference: servicesChange?.difference ?? proporcional ?? 0,
    currentTotal: valueOf(order),
    nextTotal: next ? valueOf(next) : fromCents(Math.max(0, full + toCents(servicesChange?.difference))),
  };
  return { change, nextId: next?.id ?? "" };
}

/**
 * From today on the contract has other services. Open cycles change at once; what a paid one has too little or too much
 * goes to the next one.
 */
export function changeServices(
  context: Context,
  request: ChangeContractServicesRequestJson,
): ChangeContractServicesResponseJson {
  const { id = "", preview = false } = request;
  // What is charged once stays in its cycle.
  const services = lastingServices({ servicos: request.services });
  return context.transaction(() => {
    const order = demandContract(context, id);
    if (order.situacao === "CANCELADO") throw invalid(`${documentLabel(order)} está cancelado.`);
    if (!services.length && !order.produtos?.some(({ comodato }) => !comodato))
      throw invalid("O contrato precisa de ao menos um serviço.", "services");
    const since = today();
    const cycles = runningCycles(context, order, since);
    const servicos = linesOf(context, order, services, cycles);
    const change: Change = { servicos, since, rhythm: rhythmOf(request, cycles.at(-1)!) };
    const steps = stepsOf(cycles, change);
    const summary = summaryOf(order, cycles, steps, change);
    const text = "Serviços do contrato alterados";
    for (const { id: changedId, contract, servicos: lines } of preview ? [] : steps) {
      changeOrder(context, changedId, (stored) => {
        const changed = lines && { servicos: lines.map((line) => ({ ...line, pedidoId: changedId })) };
        return withEvent(context, { ...stored, contract, ...changed }, "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED", text);
      });
    }
    return summary;
  });
}
