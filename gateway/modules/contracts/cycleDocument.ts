/** Builds the document of a cycle from its contract. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { startOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Cycle, Line } from "../../../src/modules/contracts/shared/cyclesFrom.ts";
import { isProduct } from "../../../src/modules/contracts/shared/rising.ts";
import { isLent } from "../../../src/modules/orders/shared/lent.ts";
import { grossCents, settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { newId } from "../../core/records.ts";
import { numbered } from "../orders/shared/lines.ts";
import { isSameLine, lineId } from "./facts.ts";

/** Merges the contract's lines into those of the document, which keep their own data. */
function agreed<L extends Line>(
  known: L[] | undefined,
  wanted: readonly { id: string; line: L }[],
  pedidoId = "",
): L[] | undefined {
  const lines = new Map(wanted.map(({ id, line }) => [id, line]));
  const kept = (known ?? []).flatMap((own) => {
    if (own.thisCycleOnly) return own;
    const line = lines.get(lineId(own));
    lines.delete(lineId(own));
    if (!line) return [];
    if (isSameLine(own, line)) return own;
    const { quantidade, valorUnitario, descontoValor, acrescimoValor } = line;
    return { ...own, quantidade, valorUnitario, descontoValor, acrescimoValor };
  });
  if (!lines.size && kept.length === (known?.length ?? 0) && kept.every((line, place) => line === known![place]))
    return known;
  // A lent item is the same piece in all cycles, and left stock with the first.
  const sameUnit = (id: string, line: L) =>
    isProduct(line) && isLent(line) && { pedidoProdutoId: line.pedidoProdutoId || id, skipStockDecrease: true };
  const added = [...lines].map(([id, line]) => ({
    ...line,
    ...sameUnit(id, line),
    id: newId(),
    contractLineId: id,
    pedidoId,
  }));
  return numbered([...kept, ...added]);
}

/** The document with the lines that its contract has. */
export function withLinesOf(order: PedidoJson, { lines }: Pick<Cycle, "lines">): PedidoJson {
  const of = <L extends Line>(wanted: boolean) =>
    lines.filter(({ line }) => isProduct(line) === wanted) as { id: string; line: L }[];
  return {
    ...order,
    produtos: agreed(order.produtos, of<PedidoProdutoJson>(true), order.id),
    servicos: agreed(order.servicos, of<PedidoServicoJson>(false), order.id),
  };
}

/**
 * The document with the lines, days and total of its cycle. `proporcional` is the difference between the total and the lines
 * less discounts.
 */
export function withCycle(order: PedidoJson, cycle: Cycle): PedidoJson {
  const { start, end, due, full, total } = cycle;
  const next = withLinesOf(order, cycle);
  const plain = settleOrder({ ...next, contract: { ...next.contract, proporcional: 0 } });
  const contract: ContractJson = {
    ...order.contract,
    ...((order.contract?.renewalNumber || order.contract?.previousDueDate) && { previousDueDate: startOf(start) }),
    recurrenceDueDate: startOf(end),
    dueDate: startOf(due),
    fullPeriodTotal: fromCents(full),
    proporcional: fromCents(total - grossCents(plain) + toCents(plain.descontoValor)),
  };
  return { ...next, contract };
}
