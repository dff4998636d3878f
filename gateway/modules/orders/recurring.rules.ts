/** Contracts go on by themselves: on the day on which a cycle ends, the next one is a document of its own. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { nextCycleDay } from "../../../src/modules/orders/shared/recurrence.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { defineJob } from "../../core/jobs.ts";
import { inTurns } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { continueExample } from "../../core/samples/examples.ts";
import { everyDay } from "../titles/shared/daily.ts";
import { continuedDocument, copyOf, opened } from "./shared/documents.ts";
import { changeOrder, completeOrders, orders, salesSettings, withEvent } from "./shared/orders.ts";

const CONTRACT = "TIPO_CONTRACT";

/** What has gone by before the contract came into the system was billed elsewhere. */
function comingCycleDay(contract: ContractJson): Day {
  let day = dayOf(contract.startDate!);
  do day = nextCycleDay(contract, day);
  while (day <= today());
  return day;
}

/** All cycles go by the number of the first one, unless the contract has its own. It goes on until somebody takes the next date away. */
completeOrders((_context, order, before) => {
  if (before || order.tipo !== CONTRACT || !order.contract) return order;
  const { number, startDate = order.createdAt, recurrenceDueDate } = order.contract;
  const contract = { ...order.contract, number: number || String(order.numero), startDate };
  return { ...order, contract: { ...contract, recurrenceDueDate: recurrenceDueDate ?? startOf(comingCycleDay(contract)) } };
});

/** The cycle after this one, or nothing where it has one or the contract has ended. */
function renew(context: Context, id: string, until: Day): PedidoJson | undefined {
  return context.transaction(() => {
    const order = orders(context).find(id);
    const { contract = {} } = order ?? {};
    const isOver = contract.status === "CONTRACT_STATUS_CANCELED" || contract.status === "CONTRACT_STATUS_SUSPENDED";
    if (!order || order.situacao === "CANCELADO" || isOver || contract.autoRenewDisabled || contract.recurrenceCreatedId || !contract.recurrenceDueDate) return undefined;
    const begin = dayOf(contract.recurrenceDueDate);
    if (begin > until) return undefined;
    const end = nextCycleDay(contract, begin);
    const isByList = salesSettings(context).contractSettings?.renewPricingMode === "CONTRACT_RENEW_PRICING_CURRENT";
    const copy = copyOf(context, opened(context, order), isByList);
    const next = continuedDocument(
      context,
      {
        ...copy,
        // What is lent stays with the customer.
        produtos: copy.produtos?.map((line) => (line.comodato ? { ...line, skipStockDecrease: true } : line)),
        origem: "contrato",
        origemId: id,
        contract: {
          ...contract,
          renewalNumber: (contract.renewalNumber ?? 0) + 1,
          previousDueDate: contract.recurrenceDueDate,
          recurrenceDueDate: startOf(end),
          dueDate: startOf(contract.type === "CONTRACT_TYPE_POST_PAID" ? end : begin),
        },
      },
      order,
    );
    changeOrder(
      context,
      id,
      (stored) =>
        withEvent(
          context,
          {
            ...stored,
            contract: { ...stored.contract, recurrenceCreatedId: next.id, recurrenceCreatedNumber: String(next.numero) },
            recorrencias: [...(stored.recorrencias ?? []), { id: next.id, pedidoId: next.id, numero: next.numero, data: next.createdAt, valor: next.valorTotal, situacao: next.situacao }],
          },
          "PEDIDO_EVENT_TYPE_CONVERTED",
          `Renovado: ${documentLabel(next)}`,
        ),
      { right: null },
    );
    continueExample(context, id, next.id!);
    return next;
  });
}

export interface Renewals {
  made: number;
  /** One sentence for each contract that could not go on. */
  problems: string[];
}

/** Several cycles may be missing after a time in which nothing ran. */
export async function renewContracts(context: Context, until: Day = today()): Promise<Renewals> {
  const waiting = orders(context).list({
    match: { tipo: CONTRACT, situacao: ["PENDENTE", "FECHADO"], "contract.recurrenceCreatedId": undefined },
    conditions: [{ fieldName: "contract.recurrenceDueDate", fieldType: "DATE", operator: "LTE", value: until }],
  });
  const result: Renewals = { made: 0, problems: [] };
  await inTurns(waiting, (order) => {
    try {
      for (let last = renew(context, order.id!, until); last; last = renew(context, last.id!, until)) result.made++;
    } catch (failure) {
      // One contract keeps no other from going on; it is tried again the next day.
      if (!(failure instanceof Refusal)) throw failure;
      result.problems.push(`${documentLabel(order)}: ${failure.message}`);
    }
  });
  return result;
}

everyDay(async (context) => {
  for (const problem of (await renewContracts(context)).problems) console.warn(`Company ${context.orgId}: ${problem}`);
});

const told = ({ made, problems }: Renewals) => [made === 1 ? "1 venda recorrente gerada." : `${made} vendas recorrentes geradas.`, ...problems].join(" ");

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
    for (const { id: orgId } of orgs.list({ match: { status: "STATUS_ACTIVE" } })) results.push(await renewContracts(new Context(store, { orgId })));
    return told({ made: results.reduce((sum, { made }) => sum + made, 0), problems: results.flatMap(({ problems }) => problems) });
  },
});
