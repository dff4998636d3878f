/** A contract goes on: each cycle has one successor, whoever asks for it and however often. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { CONTRACT, dueDayOf, isHalted, lastingServices } from "../../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { nextCycleDay } from "../../../../src/modules/orders/shared/recurrence.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { continueExample } from "../../../core/samples/examples.ts";
import { continuedDocument, copyOf, opened } from "../../orders/shared/documents.ts";
import { changeOrder, orders, withEvent } from "../../orders/shared/orders.ts";
import { salesSettings } from "../../orders/shared/settings.ts";
import { takenOver } from "./merged.ts";

/** What the new cycle takes from elsewhere, such as prices that have risen. */
type Preparation = (context: Context, next: PedidoJson, last: PedidoJson, byCatalogue: boolean) => PedidoJson;
const preparations: Preparation[] = [];
export const beforeRenewing = (prepare: Preparation): void => void preparations.push(prepare);

export interface Renewal {
  /** Current prices of the register in place of the last cycle's; without it the company's setting decides. */
  useCurrentPrices?: boolean;
}

/** Where a contract would go on, and until when. What was missed in a suspension or a gap is not charged. */
export function comingPeriod(contract: ContractJson): { begin: Day; end: Day } {
  let begin = dayOf(contract.recurrenceDueDate!);
  const resumed =
    contract.status === "CONTRACT_STATUS_INACTIVE" ? today() : contract.resumedAt && dayOf(contract.resumedAt);
  if (resumed && nextCycleDay(contract, begin) <= resumed) begin = resumed;
  return { begin, end: nextCycleDay(contract, begin) };
}

/** Other documents that go on, each by its own calendar, such as membership cards. */
type Coming = (contract: ContractJson) => { begin: Day; end: Day; due?: Day };
const calendars = new Map<string, Coming>([[CONTRACT, comingPeriod]]);
export const renewBy = (tipo: string, coming: Coming): void => void calendars.set(tipo, coming);
export const renewedTypes = (): string[] => [...calendars.keys()];

/** What is lent stays with the customer: the same units under the same first line, and nothing leaves stock again. */
const goesOn = (copy: PedidoJson, { produtos: before = [] }: PedidoJson): PedidoJson["produtos"] =>
  copy.produtos?.map((line, index) => {
    const first = before[index]!;
    return line.comodato
      ? {
          ...line,
          serial: first.serial,
          valorReposicao: first.valorReposicao,
          pedidoProdutoId: first.pedidoProdutoId || first.id,
          skipStockDecrease: true,
        }
      : line;
  });

/**
 * With the contract, a cycle was cancelled that had not begun. Prices of goods that had risen for it hold when the
 * contract is taken up again; the cycle before remembers what was agreed on otherwise.
 */
function risenBefore(context: Context, order: PedidoJson): PedidoJson {
  const { id = "", contract = {} } = order;
  const next = {
    "contract.firstId": contract.firstId || id,
    "contract.renewalNumber": (contract.renewalNumber ?? 0) + 1,
    "contract.takenBack": true,
  };
  const lost = orders(context)
    .list({ match: next })
    .sort((a, b) => Number(a.numero) - Number(b.numero))
    .at(-1);
  if (!lost) return order;
  const produtos = order.produtos?.map((line, index) => {
    const later = lost.produtos?.[index];
    return later && later.produtoId === line.produtoId ? { ...line, valorUnitario: later.valorUnitario } : line;
  });
  return { ...order, produtos, contract: { ...contract, readjustmentApplied: lost.contract!.readjustmentApplied } };
}

function demandRenewable({ contract = {} }: PedidoJson): void {
  if (contract.takenBack)
    throw invalid("Este ciclo foi desfeito com o cancelamento do contrato. Renove a partir do ciclo anterior.");
  if (isHalted(contract)) {
    const state = contract.status === "CONTRACT_STATUS_SUSPENDED" ? "suspenso" : "cancelado";
    throw new Refusal(409, "CONTRATO_PARADO", `O contrato está ${state}. Reative-o antes de renovar.`);
  }
  if (!contract.recurrenceDueDate) throw invalid("Este contrato não tem a data do próximo ciclo.");
}

/** The terms of the next cycle: those of this one, with what was agreed on since. */
function comingTerms({ id = "", contract = {} }: PedidoJson, coming: Coming): ContractJson {
  const { servicesChange: change } = contract;
  const terms: ContractJson = {
    ...contract,
    ...(change?.recurrenceType && {
      recurrenceType: change.recurrenceType,
      recurrenceIncrement: change.recurrenceIncrement,
    }),
  };
  const { begin, end, due } = coming(terms);
  const {
    servicesChange: _1,
    recurrenceCreatedId: _2,
    recurrenceCreatedNumber: _3,
    statusReason: _4,
    resumedAt: _5,
    movedValue: _6,
    adjustmentsThisCycleOnly: _7,
    ...lasting
  } = terms;
  return {
    ...lasting,
    status: "CONTRACT_STATUS_ACTIVE",
    firstId: contract.firstId || id,
    renewalNumber: (contract.renewalNumber ?? 0) + 1,
    previousDueDate: startOf(begin),
    recurrenceDueDate: startOf(end),
    dueDate: startOf(due ?? dueDayOf(terms, begin, end)),
    proporcional: change?.difference,
    settled: change?.difference,
  };
}

/** From here on this cycle leads to the next one. */
function leadTo(context: Context, id: string, made: PedidoJson): void {
  const { id: madeId, numero, createdAt: data, valorTotal: valor, situacao } = made;
  const link = { recurrenceCreatedId: madeId, recurrenceCreatedNumber: String(numero) };
  const entry = { id: madeId, pedidoId: madeId, numero, data, valor, situacao };
  changeOrder(
    context,
    id,
    (stored) => {
      const contract: ContractJson = { ...stored.contract, status: "CONTRACT_STATUS_ACTIVE", ...link };
      const recorrencias = [...(stored.recorrencias ?? []), entry];
      const text = `Renovado: ${documentLabel(made)}`;
      return withEvent(context, { ...stored, contract, recorrencias }, "PEDIDO_EVENT_TYPE_CONVERTED", text);
    },
    { right: null },
  );
}

/**
 * The cycle after this one: the one that it has, or a new one. Whether the user may renew contracts is asked before.
 */
export function renew(context: Context, id: string, { useCurrentPrices }: Renewal = {}): PedidoJson {
  return context.transaction(() => {
    const stored = orders(context).get(id);
    const order =
      stored.tipo === CONTRACT && !stored.contract?.recurrenceCreatedId ? risenBefore(context, stored) : stored;
    const { contract = {} } = order;
    const coming = calendars.get(order.tipo ?? "");
    if (!coming) throw invalid(`${documentLabel(order)} não é um contrato.`);
    const known = contract.recurrenceCreatedId && orders(context).find(contract.recurrenceCreatedId);
    if (known) return known;
    const heir = order.tipo === CONTRACT && takenOver(context, order).get(id);
    if (heir) return heir;
    demandRenewable(order);

    // What has risen by a plan stays so, unless somebody chooses the register's prices himself.
    const usual =
      salesSettings(context).contractSettings?.renewPricingMode === "CONTRACT_RENEW_PRICING_CURRENT" &&
      !contract.readjustmentApplied;
    const byCatalogue = useCurrentPrices ?? usual;
    const changed = contract.servicesChange?.services;
    const source: PedidoJson = { ...order, servicos: changed?.length ? changed : lastingServices(order) };
    const copy = copyOf(context, opened(context, source), byCatalogue);
    let next: PedidoJson = {
      ...copy,
      ...(contract.adjustmentsThisCycleOnly && { descontoValor: 0, acrescimoValor: 0, acrescimoPercentual: 0 }),
      produtos: goesOn(copy, source),
      origem: "contrato",
      origemId: id,
      contract: comingTerms(order, coming),
    };
    for (const prepare of preparations) next = prepare(context, next, order, byCatalogue);
    const made = continuedDocument(context, next, source);
    leadTo(context, id, made);
    continueExample(context, id, made.id!);
    return made;
  });
}
