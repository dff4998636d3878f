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
    const known = new Map(
      cycles
        .toSorted((a, b) => Number(a.id === id) - Number(b.id === id))
        .flatMap(({ servicos = [], contract }) => [...servicos, ...(contract?.servicesChange?.services ?? [])])
        .map((line) => [line.id, line]),
    );
    const servicos = numbered(
      services.map((line) => {
        const stored = line.id ? known.get(line.id) : undefined;
        const sent = withTypedCommission(context, line, stored);
        const full = serviceLine(context, order, { ...sent, id: line.id || newId() }, stored);
        demandPriceRight(context, full, stored);
        return full;
      }),
    );
    const last = cycles.at(-1)!;
    const { recurrenceType = "MONTHLY", recurrenceIncrement = 1 } = last.contract!;
    const rhythm = {
      recurrenceType:
        request.recurrenceType && request.recurrenceType !== "RECURRENCE_UNSPECIFIED"
          ? request.recurrenceType
          : recurrenceType,
      recurrenceIncrement: request.recurrenceIncrement || recurrenceIncrement,
    };

    const steps: Step[] = [];
    let carried = 0;
    for (const cycle of cycles) {
      const period = periodOf(cycle)!;
      const days = daysFrom(period, since);
      const own = cycle.contract!;
      const hasNewRhythm =
        rhythm.recurrenceType !== (own.recurrenceType ?? "MONTHLY") ||
        rhythm.recurrenceIncrement !== (own.recurrenceIncrement || 1);
      const pending = own.servicesChange;
      const before = runningCents(cycle);
      const settled = settledWith(cycle, servicos);
      const after = toCents(settled.valorTotal);
      const isLast = cycle === last;
      const hasBegun = period.start < since;
      if (isOpen(cycle) && days && !(hasNewRhythm && (hasBegun || !isLast))) {
        demandNoNote(cycle);
        const value = before + toCents(own.proporcional) + costOf(after - before, days, period) + carried;
        const contract: ContractJson = {
          ...own,
          proporcional: fromCents(value - after),
          settled: fromCents(toCents(own.settled) + carried),
          movedValue: fromCents(shiftCost(toCents(settled.valorSubtotal), period)),
          servicesChange: undefined,
        };
        carried = 0;
        const dates = hasNewRhythm
          ? firstCycle({
              contract: {
                ...contract,
                ...rhythm,
                startDate: startOf(period.start),
                recurrenceDueDate: undefined,
                dueDate: undefined,
              },
            })
          : {};
        steps.push({
          id: cycle.id!,
          servicos: numbered([...servicos, ...onceServices(cycle)]),
          contract: { ...contract, ...dates, startDate: contract.startDate, previousDueDate: contract.previousDueDate },
        });
        continue;
      }
      // With another rhythm prices are for other periods: they hold from the next cycle on.
      if (!isOpen(cycle) && !hasNewRhythm) carried += costOf(after - before, days, period);
      if (!isLast && !days) continue;
      const difference = fromCents(toCents(pending?.difference) + carried);
      const isBack = isSame(servicos, lastingServices(cycle)) && !hasNewRhythm;
      const change: ContractServicesChangeJson = {
        since: startOf(since),
        services: isBack ? [] : servicos,
        ...(hasNewRhythm ? rhythm : {}),
        previousTotal: fromCents(fullCents(cycle)),
        newTotal: fromCents(after),
        difference,
        runningTotal: fromCents(isOpen(cycle) || hasNewRhythm ? before : after),
      };
      steps.push({
        id: cycle.id!,
        contract: { ...own, servicesChange: isBack && !difference ? undefined : change },
      });
    }

    const valueOf = (step: Step | undefined, cycle: PedidoJson) =>
      settleOrder({
        ...cycle,
        ...(step?.servicos && { servicos: step.servicos }),
        contract: step?.contract ?? cycle.contract,
      }).valorTotal;
    const stepOf = (cycle: PedidoJson) => steps.find((step) => step.id === cycle.id);
    const next = cycles[cycles.findIndex((cycle) => cycle.id === id) + 1];
    const full = fullWith(last, servicos);
    const change: ContractServicesChangeJson = {
      since: startOf(since),
      services: servicos,
      ...rhythm,
      previousTotal: fromCents(fullCents(order)),
      newTotal: fromCents(full),
      difference: stepOf(last)?.contract.servicesChange?.difference ?? stepOf(last)?.contract.proporcional ?? 0,
      currentTotal: valueOf(stepOf(order), order),
      nextTotal: next
        ? valueOf(stepOf(next), next)
        : fromCents(Math.max(0, full + toCents(stepOf(last)?.contract.servicesChange?.difference))),
    };
    if (!preview) {
      for (const { id: changedId, contract, servicos: lines } of steps) {
        changeOrder(context, changedId, (stored) =>
          withEvent(
            context,
            {
              ...stored,
              contract,
              ...(lines && { servicos: lines.map((line) => ({ ...line, pedidoId: changedId })) }),
            },
            "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED",
            "Serviços do contrato alterados",
          ),
        );
      }
    }
    return { change, nextId: next?.id ?? "" };
  });
}
