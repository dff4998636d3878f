/** Changes to a running contract: its due date and its services. Both change the terms, from which all cycles follow. */
import type {
  ChangeContractServicesRequestJson,
  ChangeContractServicesResponseJson,
} from "#schema/pedido/service_pb.js";
import type { ContractServicesChangeJson } from "#schema/pedido/contract_pb.js";
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { fromCents } from "../../../src/core/money/money.ts";
import {
  agreedOn,
  isHalted,
  lastingProducts,
  lastingServices,
  periodOf,
} from "../../../src/modules/contracts/shared/cycles.ts";
import { cyclesFrom, type Cycle } from "../../../src/modules/contracts/shared/cyclesFrom.ts";
import { isProduct } from "../../../src/modules/contracts/shared/rising.ts";
import { isAlike } from "../../../src/core/services/bothChanged.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { sentNotes } from "../orders/shared/cancel.ts";
import { demandPriceRight, serviceLine, withTypedCommission } from "../orders/shared/lines.ts";
import { changeOrder, withEvent } from "../orders/shared/orders.ts";
import { changedCycle, lineId, rhythmOf, withDueDate, withLines, withRhythm, type Since } from "./facts.ts";
import { contractOf, demandPaid, readContract, settleContract, sinceOf, type Contract } from "./shared/contract.ts";
import { monthOf, tellLess } from "./lessRevenue.ts";
import { monthly, usualDays } from "./revenue.ts";
import { followingCycles } from "./shared/cycles.ts";
import { renew } from "./shared/renewal.ts";

/**
 * Gives the order back only if its contract can be changed: it must have cycles, not be halted and
 * not be cancelled. Both kinds of change pass through here first.
 */
function demandContract(context: Context, id: string): PedidoJson {
  const order = readContract(context, id);
  if (!periodOf(order)) throw invalid(`${documentLabel(order)} não tem ciclos.`);
  if (isHalted(order.contract)) throw invalid("O contrato está parado. Reative-o antes de alterar.");
  if (order.situacao === "CANCELADO") throw invalid(`${documentLabel(order)} está cancelado.`);
  return order;
}

/**
 * Writes the change into the events of the order and gives back the order as stored, so that a
 * caller can answer with it.
 */
const tell = (context: Context, id: string, text: string): PedidoJson =>
  changeOrder(context, id, (stored) => withEvent(context, stored, "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED", text));

// --- Due date

/** Refuses to change the value of a cycle that has a fiscal note. */
function demandNoNote(order: PedidoJson): void {
  const [note] = sentNotes(order);
  if (note)
    throw new Refusal(409, "NOTA_VALIDA", `${documentLabel(order)} tem a ${note} emitida: o valor não muda mais.`);
}

/** Most days by which a due date can be moved. */
const MOST_DAYS = 366;

/** Whoever wants another day of the month moves it by less. Beyond it, a month is asked for by nobody. */
const OTHER_DAY = 31;

/** Moves the due date: an open cycle gets longer or shorter, and its value changes. For a paid one, the next cycle does. */
export function adjustDueDate(context: Context, id: string, dueDate = ""): PedidoJson {
  if (!dueDate || Number.isNaN(Date.parse(dueDate))) throw invalid("Informe o novo vencimento.", "dueDate");
  const day = dayOf(dueDate);
  return context.transaction(() => {
    const cycles = followingCycles(context, demandContract(context, id));
    // The first pending cycle is the one that moves. If there is none, the last cycle is renewed
    // now, so that there is an open one to take the new date.
    const target = cycles.find(({ situacao }) => situacao === "PENDENTE") ?? renew(context, cycles.at(-1)!.id!);
    demandNoNote(target);
    const shift = daysBetween(dayOf(target.contract!.dueDate!), day);
    // Asking for the date that already holds succeeds without an event. This stands before the
    // check for past days, so an overdue cycle can be sent again with its own date unchanged.
    if (!shift) return target;
    const period = periodOf(target)!;
    if (day < today()) throw invalid("O novo vencimento já passou.", "dueDate");
    if (Math.abs(shift) > MOST_DAYS) throw invalid("O vencimento muda no máximo um ano.", "dueDate");
    // At least one day must remain. If the period counts 30 days, a shift of -29 leaves 1 and
    // passes, while -30 leaves 0 and is refused.
    if (daysBetween(period.start, period.end) + shift < 1)
      throw invalid(`O ciclo começa em ${dayText(period.start)}: o vencimento não pode ser tão cedo.`, "dueDate");
    const later = followingCycles(context, target);
    later.forEach(demandNoNote);
    // The days of later cycles follow from this due date, so none of them may have been paid or
    // have a note.
    const paid = later.find(({ situacao }) => situacao === "FECHADO");
    if (paid) throw invalid(`${documentLabel(paid)}, que vem depois, já foi pago: mude o vencimento a partir dele.`);
    const own = ({ orderId }: Cycle) => orderId === target.id;
    settleContract(context, target, (contract) => withDueDate(contract.facts, contract.cycles.find(own)!, day), {
      asks: true,
    });
    const length = daysBetween(period.start, period.end) + shift;
    // The whole length counts, not just this shift, so several small moves add up. With 30 usual
    // days the limit is 61: a first move by 31 days is not reported, one by 32 is. After an
    // earlier move by 10, another 22 are enough.
    if (shift > 0 && length > usualDays(target.contract!) + OTHER_DAY)
      tellLess(context, target, `só vence em ${dayText(day)}`, monthOf(target));
    return tell(context, target.id!, `Vencimento alterado para ${dayText(day)}`);
  });
}

// --- Services

/** The wanted services as lines, with the ids that they have in all cycles, completed from the register. */
function linesFrom(
  context: Context,
  order: PedidoJson,
  sent: readonly PedidoServicoJson[],
  { orders: documents }: Contract,
  shown: Cycle,
): Cycle["lines"] {
  const agreed = new Map(shown.lines.map(({ id, line }) => [id, line]));
  // The same service has another line id in each cycle's document, so any of these is translated
  // to the id it has throughout the contract. An id found in no document is kept, and a line
  // without one gets a new id.
  const ids = new Map(documents.flatMap(({ servicos = [] }) => servicos.map((line) => [line.id, lineId(line)])));
  return sent.map((line) => {
    const id = (line.id && ids.get(line.id)) || line.id || newId();
    // A line that is not among the shown ones has no known terms, and is completed and checked for
    // its price as a new one.
    const known = agreed.get(id) as PedidoServicoJson | undefined;
    const full = serviceLine(context, order, { ...withTypedCommission(context, line, known), id }, known);
    demandPriceRight(context, order, full, known);
    return { id, line: full };
  });
}

/** The contract with other services from today on; with another rhythm, from the next open cycle on. */
function changed(
  context: Context,
  order: PedidoJson,
  contract: Contract,
  { services, recurrenceType, recurrenceIncrement }: ChangeContractServicesRequestJson,
): Contract {
  const { facts, orders: documents, cycles } = contract;
  const shown = changedCycle(cycles, order.contract?.renewalNumber ?? 0, today());
  const known = rhythmOf(facts, cycles.at(-1)!.number);
  const isAsked = recurrenceType && recurrenceType !== "RECURRENCE_UNSPECIFIED";
  const [type, increment] = [isAsked ? recurrenceType : known.type, recurrenceIncrement || known.increment || 1];
  // Missing values count as monthly and 1 on both sides, so a contract without a stored rhythm is
  // not changed by a request for MONTHLY and 1. MONTHLY with 3 would be another rhythm.
  const isOther = (type ?? "MONTHLY") !== (known.type ?? "MONTHLY") || increment !== (known.increment || 1);
  // A new rhythm starts with a whole cycle, the first open or coming one that begins today or
  // later; the running cycle keeps its length.
  const next = cycles.find(({ start, state }) => start >= today() && (state === "open" || state === "coming"))!;
  const since: Since = isOther ? { cycle: next.number } : sinceOf(facts, cycles);
  const base = isOther
    ? withRhythm(facts, next.number, { recurrenceType: type, recurrenceIncrement: increment })
    : facts;
  // If a change waits for a later cycle, the page shows that cycle's lines.
  const list = "cycle" in since ? cycles[since.cycle]! : shown;
  const wanted = linesFrom(context, order, lastingServices({ servicos: services }), contract, list);
  // The request brings services only. The products are carried over from the shown cycle, or the
  // new list would drop them.
  const goods = list.lines.filter(({ line }) => isProduct(line));
  const agreed = withLines(base, list.lines, [...goods, ...wanted], list.number, since);
  // The cycles are worked out anew in memory and nothing is stored yet, which lets a preview use
  // the same result.
  return { facts: agreed, orders: documents, cycles: cyclesFrom(agreed, documents, today()) };
}

/** The terms of a change that the user has seen, for comparison. */
const termsOf = ({ services = [], recurrenceType, recurrenceIncrement }: ContractServicesChangeJson) => [
  services.map(({ servicoId, quantidade, valorUnitario }) => [
    servicoId,
    Number(quantidade ?? 0),
    Number(valorUnitario ?? 0),
  ]),
  recurrenceType,
  recurrenceIncrement,
];

/**
 * Refuses if a colleague has changed the services meanwhile, since the list is sent whole. A change that is made already
 * succeeds again.
 */
function demandSeenTerms(order: PedidoJson, { seen, ...wanted }: ChangeContractServicesRequestJson): void {
  // Passes if the terms are still those the user saw, or already those he wants. If he saw a price
  // of 100 and it is now 120, a wish for 130 is refused, but one for 120 goes through. Without
  // `seen` nothing is compared.
  const now = termsOf(agreedOn(order));
  if (!seen || isAlike(now, termsOf(seen)) || isAlike(now, termsOf(wanted))) return;
  throw new Refusal(
    409,
    "CHANGED_MEANWHILE",
    "Outra pessoa alterou os serviços deste contrato enquanto esta janela estava aberta. Nada foi alterado: feche-a, atualize o contrato e confira o que vale agora.",
  );
}

/**
 * Preview and real change take the same path and meet the same refusals up to the point of
 * storing. The figures in the answer come from the computed contract in both cases.
 */
export function changeServices(
  context: Context,
  request: ChangeContractServicesRequestJson,
): ChangeContractServicesResponseJson {
  const { id = "", preview = false, services = [] } = request;
  return context.transaction(() => {
    const order = demandContract(context, id);
    demandSeenTerms(order, request);
    // Services charged once stay in their cycle, so they do not keep a contract going.
    if (!lastingServices({ servicos: services }).length && !lastingProducts(order).some(({ comodato }) => !comodato))
      throw invalid("O contrato precisa de ao menos um serviço.", "services");
    const contract = contractOf(context, order);
    const after = changed(context, order, contract, request);
    demandPaid(after);
    const place = after.cycles.findIndex(({ orderId }) => orderId === id);
    // The answer needs a cycle after the requested one, even if only a computed one. That has no
    // order yet, and `nextId` is then empty.
    const [own, next] = [after.cycles[place]!, after.cycles[place + 1]!];
    const last = after.cycles.at(-1)!;
    const { type: recurrenceType, increment: recurrenceIncrement } = rhythmOf(after.facts, last.number);
    // The facts are compared by reference, not by content: only if the very same object comes back
    // is nothing stored and no event written.
    if (!preview && after.facts !== contract.facts) {
      settleContract(context, order, () => after.facts, { asks: true });
      tell(context, id, "Serviços do contrato alterados");
      const known = rhythmOf(contract.facts, contract.cycles.at(-1)!.number);
      const before = { recurrenceType: known.type, recurrenceIncrement: known.increment };
      // Totals of different rhythms cannot be compared directly, so each is turned into a monthly
      // value with its own rhythm. The difference is above 0 when the contract brings in less than
      // before.
      const [was, now] = [
        monthly(fromCents(contract.cycles[place]!.full), before),
        monthly(fromCents(last.full), { recurrenceType, recurrenceIncrement }),
      ];
      tellLess(context, order, "serviços alterados", was - now);
    }
    // The services go out under their contract-wide ids, by which `linesFrom` knows them again
    // when they are sent back. In `difference`, a value below 0 is credit of the customer, and one
    // above 0 is what he still owes.
    return {
      change: {
        since: startOf(today()),
        services: last.lines.flatMap(({ id: line, line: agreed }) =>
          isProduct(agreed) ? [] : [{ ...agreed, id: line }],
        ),
        recurrenceType,
        recurrenceIncrement,
        previousTotal: fromCents(contract.cycles[place]!.full),
        newTotal: fromCents(last.full),
        difference: fromCents(own.left),
        currentTotal: fromCents(own.total),
        nextTotal: fromCents(next.total),
      },
      nextId: next.orderId ?? "",
    };
  });
}
