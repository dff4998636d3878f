/** Items of a fiscal note name the lines of its sales. Other programs may have numbered the lines of two sales alike. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** How an item names a line whose id another sale of the note uses as well. */
export const keyOfLine = ({ id }: PedidoJson, line: { id?: string }): string => `${id}|${line.id}`;

/** The sales of one note, with line ids that are told apart: these are the `vendaItemId` of its items. */
export function withLineKeys(sales: readonly PedidoJson[]): PedidoJson[] {
  const owners = new Map<string, Set<string | undefined>>();
  for (const { id, produtos = [], servicos = [] } of sales)
    for (const { id: line = "" } of [...produtos, ...servicos])
      owners.set(line, (owners.get(line) ?? new Set()).add(id));
  return sales.map((order) => {
    const named = <Line extends { id?: string }>(line: Line): Line =>
      owners.get(line.id ?? "")!.size > 1 ? { ...line, id: keyOfLine(order, line) } : line;
    return { ...order, produtos: order.produtos?.map(named), servicos: order.servicos?.map(named) };
  });
}

/** The line of this sale that an item names; empty where it names another sale's. */
export function lineNamed({ id }: PedidoJson, vendaItemId = ""): string {
  const [saleId, lineId] = vendaItemId.split("|");
  return lineId === undefined ? vendaItemId : saleId === id ? lineId : "";
}
