/** Contracts: what each cycle holds, how they go on by themselves, and what ends them. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../src/core/money/money.ts";
import {
  CONTRACT,
  firstCycle,
  isHalted,
  isUsualDue,
  periodOf,
  POST_PAID,
} from "../../../src/modules/contracts/shared/cycles.ts";
import { CARD } from "../../../src/modules/membershipcards/shared/cards.ts";
import { documentLabel, documentPath } from "../../../src/modules/orders/shared/documentTypes.ts";
import { owedCents, paidCents } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { pick } from "../../core/pick.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { defineEvent, notify, notifyKeeper } from "../../core/notifications.ts";
import { inPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { everyDay } from "../../core/starting.ts";
import { settleNoteDebts } from "../nfe/shared/noteDebts.ts";
import { cancelOrder, sentNotes } from "../orders/shared/cancel.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { changeOrder, demandRight, orders, withEvent } from "../orders/shared/orders.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { titlesOf } from "../titles/shared/titles.ts";
import { keepCredit, noted } from "./balance.rules.ts";
import { closeGaps } from "./chain.rules.ts";
import { adjustDueDate, changeServices } from "./changes.ts";
import { withoutDueDate, withoutStop, withStop } from "./facts.ts";
import { chargeLate, lateChargesOf, tellForgiven } from "./shared/late.ts";
import { monthOf, tellCourtesy, tellLess, tellLongPeriods } from "./lessRevenue.ts";
import { readjustByPlan } from "./readjustment.rules.ts";
import { followDocument, isBeingMade, isNearDue, laidOut, readContract, settleContract } from "./shared/contract.ts";
import { cyclesOf, isLatest, withoutNext } from "./shared/cycles.ts";
import { takenOver } from "./shared/merged.ts";
import { followKits, passOverLeavers, renew } from "./shared/renewal.ts";

// --- What a cycle holds

/** Members that only the gateway writes. */
const ownMembers = [
  "status",
  "statusReason",
  "recurrenceCreatedId",
  "recurrenceCreatedNumber",
  "renewalNumber",
  "previousDueDate",
  "fullPeriodTotal",
  "proporcional",
  "readjustmentApplied",
  "servicesChange",
  "firstId",
  "takenBack",
  "statusChangedAt",
  "acceptedTerms",
  "acceptedAt",
  "comesBack",
  "encargos",
  "balance",
  "acertado",
] as const satisfies (keyof ContractJson)[];
const dates = ["dueDate", "recurrenceDueDate"] as const satisfies (keyof ContractJson)[];

const sameDay = (a?: string, b?: string) => (a ? dayOf(a) : "") === (b ? dayOf(b) : "");

/** Refuses a contract number that the customer has in another running contract. That of an ended one may be used again. */
function demandOwnNumber(context: Context, { id, pessoa }: PedidoJson, number: string): void {
  const others = pessoa?.id
    ? orders(context).list({ match: { tipo: CONTRACT, "pessoa.id": pessoa.id, "contract.number": number } })
    : [];
  const taken = others.find(
    (other) =>
      other.id !== id &&
      other.situacao !== "CANCELADO" &&
      isLatest(other) &&
      !["CONTRACT_STATUS_CANCELED", "CONTRACT_STATUS_INACTIVE"].includes(other.contract?.status ?? ""),
  );
  if (taken)
    throw new Refusal(
      409,
      "CONTRATO_EXISTE",
      `${pessoa?.nome} já tem o contrato nº ${number}. Dê outro número a este.`,
    );
}

/** Starts a contract made in the customer portal with its first payment, which may be weeks later. */
function begunByPayment(order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { contract = {}, createdAt } = order;
  const isLate =
    before &&
    order.origem === "portal" &&
    paidCents(order) > 0 &&
    isBeingMade(before) &&
    dayOf((contract.startDate ?? createdAt)!) < today();
  if (!isLate) return order;
  const { recurrenceDueDate: _1, previousDueDate: _2, dueDate: _3, ...terms } = contract;
  return { ...order, contract: firstCycle({ contract: { ...terms, startDate: startOf(today()) }, createdAt }) };
}

joinSales("contracts", {
  of: [CONTRACT],
  terms: (next, stored) => {
    const sent = next.contract!;
    const known = stored.contract ?? {};
    const contract: ContractJson = { ...sent, ...pick(known, ownMembers) };
    if (!stored.id) return contract;
    if (known.recurrenceDueDate) Object.assign(contract, pick(known, dates));
    const hasNewRhythm =
      (sent.recurrenceType ?? "") !== (known.recurrenceType ?? "") ||
      (sent.recurrenceIncrement || 1) !== (known.recurrenceIncrement || 1) ||
      !sameDay(sent.startDate, known.startDate);
    if (isBeingMade(stored)) {
      // Work out the due date anew, unless somebody types one, or has typed it before.
      const isNew = hasNewRhythm || (sent.type ?? "") !== (known.type ?? "");
      const isAsBefore = sameDay(sent.dueDate, known.dueDate);
      if (!isNew && isAsBefore) return contract;
      const made = (dueDate?: string) =>
        firstCycle({ contract: { ...contract, recurrenceDueDate, dueDate }, createdAt: stored.createdAt });
      const usual = firstCycle({ contract: { ...known, recurrenceDueDate: undefined }, createdAt: stored.createdAt });
      const hasOwnEnd = !sameDay(usual.recurrenceDueDate, known.recurrenceDueDate);
      const recurrenceDueDate = !isNew && hasOwnEnd ? known.recurrenceDueDate : undefined;
      const kept = made(sent.dueDate);
      return isAsBefore && (isUsualDue(stored) || !isNearDue({ contract: kept })) ? made() : kept;
    }
    if (hasNewRhythm)
      throw invalid(
        'A recorrência deste contrato muda em "Alterar serviços", e o vencimento em "Alterar vencimento".',
        "pedido.contract.recurrenceType",
      );
    const isOneOfSeveral = known.renewalNumber || known.recurrenceCreatedId;
    if (isOneOfSeveral && sent.number !== known.number)
      throw invalid(
        "O número é o mesmo em todos os ciclos do contrato e não muda mais em um deles.",
        "pedido.contract.number",
      );
    return contract;
  },
  amounts: (context, order, before) => laidOut(context, begunByPayment(order, before), before),
  stored: (context, order, before) => {
    followDocument(context, order, before);
    if (before?.contract && !before.contract.autoRenewDisabled && order.contract?.autoRenewDisabled)
      tellLess(context, order, "não renova mais", monthOf(order));
    tellCourtesy(context, order, before);
    if (before?.contract) tellForgiven(context, order, before);
  },
  complete: (context, order, before) => {
    const { contract } = order;
    if (!contract) return order;
    const number = contract.number || String(order.numero);
    const hasNewName = number !== before?.contract?.number || order.pessoa?.id !== before?.pessoa?.id;
    const isOver = contract.status === "CONTRACT_STATUS_CANCELED" || contract.status === "CONTRACT_STATUS_INACTIVE";
    if (hasNewName && !contract.renewalNumber && !isOver) demandOwnNumber(context, order, number);
    const forgiven = toCents(contract.encargosDispensados) - toCents(before?.contract?.encargosDispensados);
    const told = `Multa e juros dispensados: ${formataDinheiro(fromCents(forgiven))}`;
    const next: PedidoJson = {
      ...(forgiven > 0 ? withEvent(context, order, "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED", told) : order),
      contract: {
        ...contract,
        number,
        status: contract.status ?? "CONTRACT_STATUS_ACTIVE",
        firstId: contract.firstId || order.id,
      },
    };
    next.contract!.encargos = fromCents(lateChargesOf(context, next));
    return { ...next, divida: next.situacao === "PENDENTE" ? fromCents(owedCents(next)) : next.divida };
  },
  /** "Copy" makes the next cycle of a contract. */
  clone: (context, order, useCurrentPrices) => {
    demandRight(context, order, "cria");
    return renew(context, order.id!, { useCurrentPrices });
  },
});

joinSales("periods", { of: [CONTRACT, CARD], stored: tellLongPeriods });

// --- Commands

rule(PedidoService.method.adjustDueDate, ({ id = "", dueDate }, context) => ({
  pedido: adjustDueDate(context, id, dueDate),
}));
rule(PedidoService.method.changeContractServices, (request, context) => changeServices(context, request));

const words: Partial<Record<NonNullable<ContractJson["status"]>, string>> = {
  CONTRACT_STATUS_ACTIVE: "reativado",
  CONTRACT_STATUS_SUSPENDED: "suspenso",
  CONTRACT_STATUS_CANCELED: "cancelado",
};

const reopened = (order: PedidoJson): PedidoJson => ({
  ...order,
  situacao: "PENDENTE",
  cancelamentoMotivo: undefined,
  cancelamentoUsuarioId: undefined,
  cancelamentoUsuarioNome: undefined,
  dataHoraCancelamento: undefined,
});

rule(
  PedidoService.method.changeContractStatus,
  async ({ id = "", status = "CONTRACT_STATUS_UNSPECIFIED", reason = "" }, context) => {
    const word = words[status];
    if (!word) throw invalid("Escolha se o contrato fica ativo, suspenso ou cancelado.", "status");
    const why = reason.trim();
    if (status !== "CONTRACT_STATUS_ACTIVE" && !why) throw invalid("Informe o motivo.", "reason");
    context.transaction(() => {
      const order = readContract(context, id);
      const last = cyclesOf(context, order).findLast(isLatest) ?? order;
      const known = last.contract?.status ?? "CONTRACT_STATUS_ACTIVE";
      if (known === status) return;
      // The page was opened before the contract ended.
      if (status === "CONTRACT_STATUS_SUSPENDED" && known !== "CONTRACT_STATUS_ACTIVE")
        throw new Refusal(
          409,
          "CONTRATO_PARADO",
          `O contrato já ${known === "CONTRACT_STATUS_CANCELED" ? "foi cancelado" : "terminou"}. Só um contrato ativo pode ser suspenso.`,
        );
      settleContract(context, order, ({ facts, orders: cycles, cycles: days }) => {
        const isActive = status === "CONTRACT_STATUS_ACTIVE";
        const gone = isActive ? [] : takeBackComing(context, cycles, status, why);
        // What was open is told with its cancellation.
        if (!isActive && known === "CONTRACT_STATUS_ACTIVE" && !gone.length)
          tellLess(context, last, word, monthOf(last));
        mark(context, cycles, { id, last, gone, status, why });
        if (isActive) return withoutStop(facts, cyclesOf(context, order), today());
        return withStop(
          gone.reduce((result, { contract }) => withoutDueDate(result, contract?.renewalNumber ?? 0), facts),
          days,
          { kind: status, reason: why },
          today(),
        );
      });
      // A month that is served no more leaves the customer what he has paid for its taxes, and one that comes after all needs it.
      for (const cycle of cyclesOf(context, order))
        if (cycle.situacao === "PENDENTE" && hasPaidTaxes(context, cycle)) settleNoteDebts(context, cycle.id!);
      if (status !== "CONTRACT_STATUS_ACTIVE") tellNotes(context, order, status);
      if (status === "CONTRACT_STATUS_ACTIVE") keepCredit(context, order, last.contract?.statusChangedAt ?? "");
    });
    if (status === "CONTRACT_STATUS_ACTIVE") await resume(context, id);
    return { pedido: orders(context).get(id) };
  },
);

/**
 * Notifies the user of fiscal notes for cycles that will not begin, since only people cancel notes. Those of a cancelled contract were refunded; a
 * suspended one goes on charging what was noted before.
 */
function tellNotes(context: Context, order: PedidoJson, status: Status): void {
  const { user } = context.caller;
  const isCancelled = status === "CONTRACT_STATUS_CANCELED";
  const notes = cyclesOf(context, order)
    .filter((cycle) => cycle.situacao === (isCancelled ? "FECHADO" : "PENDENTE"))
    .filter((cycle) => (periodOf(cycle)?.start ?? "") > today())
    .flatMap((cycle) => sentNotes(cycle).map((note) => `${note} (${documentLabel(cycle)})`));
  if (!user || !notes.length) return;
  const state = isCancelled
    ? "o período não vai começar, e o valor pago está no saldo do contrato. Cancele a nota, ou a empresa paga imposto sobre ela."
    : "o período ainda não começou, e o cliente continua sendo cobrado por ele. Se o contrato ficar parado, cancele a nota.";
  notify(
    context,
    {
      event: noted,
      title: `Contrato ${words[status]}: ${notes.length === 1 ? "há uma nota" : `há ${notes.length} notas`} a ${isCancelled ? "cancelar" : "conferir"}`,
      body: `${notes.join(", ")}: ${state}`,
      actionUrl: "/nfse",
    },
    [user.id!],
  );
}

type Status = NonNullable<ContractJson["status"]>;

/** Whether all that was "paid" for a cycle is still owed, such as by a boleto that was issued ahead. */
function isOnlyOwed(context: Context, cycle: PedidoJson): boolean {
  const debts = debtsOfSale(context, cycle);
  const isUntouched = debts.every(({ situacao, totalPago }) => situacao === "PENDENTE" && !totalPago);
  return isUntouched && toCents(sum(debts.map(({ valorAberto }) => valorAberto))) === paidCents(cycle);
}

/** Whether somebody has paid taxes that the cycle's note had withheld. */
const hasPaidTaxes = (context: Context, { id = "" }: PedidoJson): boolean =>
  titlesOf(context, "NFE", id).some(({ totalPago }) => Number(totalPago) > 0);

/** Cancels cycles that have not begun and of which nothing was paid. One that was paid in part is left for people to settle. */
function takeBackComing(context: Context, cycles: readonly PedidoJson[], status: Status, why: string): PedidoJson[] {
  const coming = cycles.filter(
    (cycle) =>
      (periodOf(cycle)?.start ?? "") > today() &&
      !hasPaidTaxes(context, cycle) &&
      // When a contract is only suspended, a cycle with a fiscal note stays, and its days become a credit.
      (cycle.situacao === "PENDENTE"
        ? !paidCents(cycle) && (status === "CONTRACT_STATUS_CANCELED" || !sentNotes(cycle).length)
        : cycle.situacao === "FECHADO" && !sentNotes(cycle).length && isOnlyOwed(context, cycle)),
  );
  for (const cycle of coming.toReversed()) {
    const before = cycles.find(
      ({ situacao, contract }) => contract?.recurrenceCreatedId === cycle.id && situacao !== "USADO EM MESCLAGEM",
    );
    cancelOrder(context, cycle.id!, `Contrato ${words[status]}: ${why}`);
    // Without an earlier cycle, this document represents the contract. One that others follow keeps its place among them.
    const isTakenBack = before && isLatest(orders(context).get(cycle.id!));
    const own: ContractJson = isTakenBack ? { takenBack: true } : { comesBack: true };
    changeOrder(
      context,
      cycle.id!,
      (stored) => ({ ...stored, contract: { ...stored.contract, ...own, status, statusReason: why } }),
      { right: null },
    );
    if (isTakenBack) changeOrder(context, before.id!, withoutNext, { right: null });
  }
  return coming;
}

/** Writes the contract's status into its documents: the one in question, the open ones, and the last. */
function mark(
  context: Context,
  cycles: readonly PedidoJson[],
  { id, last, gone, status, why }: { id: string; last: PedidoJson; gone: PedidoJson[]; status: Status; why: string },
): void {
  const statusChangedAt = new Date().toISOString();
  const taken = new Set(gone.map((cycle) => cycle.id));
  const comesBack = ({ contract, createdAt }: PedidoJson) =>
    status === "CONTRACT_STATUS_ACTIVE" &&
    contract?.comesBack &&
    (periodOf({ contract, createdAt })?.end ?? "") > today();
  for (const cycle of cycles) {
    const isShown =
      cycle.id === id ||
      cycle.situacao === "PENDENTE" ||
      cycle.id === last.id ||
      cycle.contract?.comesBack ||
      taken.has(cycle.contract?.recurrenceCreatedId);
    if (taken.has(cycle.id) || !isShown || cycle.contract?.takenBack) continue;
    changeOrder(context, cycle.id!, (stored) => {
      const contract: ContractJson = {
        ...stored.contract,
        status,
        statusReason: why,
        statusChangedAt,
        ...(status === "CONTRACT_STATUS_ACTIVE" && { comesBack: false }),
      };
      return withEvent(
        context,
        comesBack(stored) ? { ...reopened(stored), contract } : { ...stored, contract },
        "PEDIDO_EVENT_TYPE_CONTRACT_CHANGED",
        `Contrato ${words[status]}${why ? `: ${why}` : ""}`,
      );
    });
  }
}

// --- Contracts go on by themselves

/** Days before its start at which the next cycle is made, so that it can be paid in advance. */
const AHEAD = 15;

/** Whether the next cycle is due to be made. At most one is made ahead. */
function isTime(order: PedidoJson, now: Day): boolean {
  const { start, end } = periodOf(order)!;
  return order.contract!.type === POST_PAID ? end <= now : start <= now && addDays(end, -AHEAD) <= now;
}

/** Whether a contract made in the portal still waits for its first payment, or was cancelled without ever getting one. */
const isUnbegun = ({ origem, situacao, divida, contract, pagamentos = [] }: PedidoJson) =>
  origem === "portal" &&
  !contract?.renewalNumber &&
  (situacao === "CANCELADO" ? !pagamentos.length : situacao === "PENDENTE" && toCents(divida) > 0);

interface Renewals {
  made: number;
  /** Messages about contracts that could not be renewed. */
  problems: string[];
}

const stopped = defineEvent({
  key: "vendas.contrato.renovacao_parada",
  name: "Contratos que não renovaram",
  description: "O próximo ciclo de um contrato não pôde ser gerado, e nada é cobrado dele",
  group: "vendas",
  permission: "vendas.contrato.altera",
});
const TOLD = "gateway.RenewalStopped";

/** Notifies the contract's author that it could not be renewed, once for each reason. */
function tellStopped(context: Context, order: PedidoJson, body: string): void {
  const { id = "", userId, pessoa } = order;
  if (context.store.get(TOLD, context.orgId, id)?.data.body === body) return;
  context.store.put(TOLD, context.orgId, { id, data: { body } });
  const title = `${documentLabel(order)}${pessoa?.nome ? `, ${pessoa.nome}` : ""}: o próximo ciclo não foi gerado`;
  notifyKeeper(context, { event: stopped, title, body, actionUrl: documentPath(order) }, userId);
}

/** Renews the contract of a latest cycle if it is due; makes several cycles if the gateway was off for long. */
function renewDue(context: Context, id: string, until: Day, result: Renewals): void {
  // Read the contract again: somebody may have renewed or ended it.
  for (let last = orders(context).find(id); last && isLatest(last);) {
    const { contract = {}, situacao } = last;
    // Skip contracts whose last cycle was cancelled without a status.
    if (
      isHalted(contract) ||
      contract.status === "CONTRACT_STATUS_INACTIVE" ||
      (situacao === "CANCELADO" && !contract.status)
    )
      return;
    if (isUnbegun(last)) {
      if (situacao === "PENDENTE" && periodOf(last)!.end <= until && !paidCents(last))
        cancelOrder(context, last.id!, "O primeiro período terminou sem pagamento", null);
      return;
    }
    if (contract.autoRenewDisabled) {
      if (periodOf(last)!.end > until) return;
      settleContract(context, last, ({ facts, cycles }) =>
        withStop(facts, cycles, { kind: "CONTRACT_STATUS_INACTIVE" }, until),
      );
      changeOrder(
        context,
        last.id!,
        (stored) => ({
          ...stored,
          contract: {
            ...stored.contract,
            status: "CONTRACT_STATUS_INACTIVE",
            statusChangedAt: last!.contract!.recurrenceDueDate,
          },
        }),
        { right: null },
      );
      return;
    }
    if (!isTime(last, until)) return;
    last = renew(context, last.id!);
    result.made++;
  }
}

async function renewAll(context: Context, waiting: readonly PedidoJson[], until: Day): Promise<Renewals> {
  const result: Renewals = { made: 0, problems: [] };
  await inPortions(
    waiting,
    (found) => {
      try {
        context.transaction(() => renewDue(context, found.id!, until, result));
      } catch (failure) {
        // One contract must not stop the others; it is tried again the next day.
        if (!context.store.isOpen) throw failure;
        const isRefused = failure instanceof Refusal;
        if (!isRefused) console.error(failure);
        const reason = isRefused ? failure.message : "Houve uma falha do sistema.";
        result.problems.push(`${documentLabel(found)}: ${reason}`);
        tellStopped(context, found, reason);
      }
    },
    (turn) => context.transaction(turn),
  );
  return result;
}

/** Renews all due contracts. */
export async function renewContracts(context: Context, until: Day = today()): Promise<Renewals> {
  closeGaps(context);
  const waiting = orders(context).list({
    match: { tipo: CONTRACT, "contract.recurrenceCreatedId": undefined },
    conditions: [
      { fieldName: "contract.recurrenceDueDate", fieldType: "DATE", operator: "LTE", value: addDays(until, AHEAD) },
    ],
  });
  const merged = takenOver(context);
  return renewAll(
    context,
    waiting.filter(({ id }) => !merged.has(id!)),
    until,
  );
}

/** What the night would do for a contract that goes on after a stop: its customer is charged for the month that runs. */
async function resume({ store, orgId }: Context, id: string): Promise<void> {
  const clock = new Context(store, { orgId });
  const last = cyclesOf(clock, orders(clock).get(id)).findLast(isLatest);
  if (!last || takenOver(clock).has(last.id!)) return;
  await readjustByPlan(clock);
  await renewAll(clock, [last], today());
}

// Readjust prices before the next cycles are made.
everyDay(readjustByPlan);
everyDay(chargeLate);
everyDay(passOverLeavers);
everyDay(followKits);
everyDay(async (context) => {
  for (const problem of (await renewContracts(context)).problems) console.warn(`Company ${context.orgId}: ${problem}`);
});

const told = ({ made, problems }: Renewals) =>
  [made === 1 ? "1 venda recorrente gerada." : `${made} vendas recorrentes geradas.`, ...problems].join(" ");

rule(PedidoToolsService.method.gerarVendasRecorrentes, async ({ orgId = "", details = "" }, context) => {
  if (details && !/^\d{4}-\d{2}-\d{2}$/.test(details)) throw invalid("Informe o dia como 2026-03-31.", "details");
  context.orgs.get(orgId);
  const result = await renewContracts(new Context(context.store, { orgId }), details || today());
  return { status: result.problems.length ? "PARCIAL" : "CONCLUIDO", message: told(result) };
});

defineJob({
  name: "vendas.recorrentes",
  description: "Gera o próximo ciclo dos contratos que chegaram ao vencimento, como a cada dia",
  async run({ store, orgs }) {
    const results: Renewals[] = [];
    for (const { id: orgId } of orgs.list({ match: { status: "STATUS_ACTIVE" } }))
      results.push(await renewContracts(new Context(store, { orgId })));
    return told({
      made: results.reduce((sum, { made }) => sum + made, 0),
      problems: results.flatMap(({ problems }) => problems),
    });
  },
});
