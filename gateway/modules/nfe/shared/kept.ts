/** What a customer has kept of a sale: fiscal notes leave out what came back before them. */
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { ItemRastroJson } from "#schema/nfe/item_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fromCents, lineTotal, proportion, round, sum, toCents } from "../../../../src/core/money/money.ts";
import { lineNamed } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { surchargeOn } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { movementOf } from "../../stock/shared/moveStock.ts";

/**
 * Returned items of the sale, by line. Those of a return that the sale does not know yet do not count; its latest one does
 * until the sale knows that it was cancelled.
 */
function backOf(context: Context, { id, devolucaoId, valorDevolvido = {} }: PedidoJson) {
  const known = Object.keys(valorDevolvido).length > 0;
  const returns = known
    ? context
        .records(DevolucaoSchema)
        .list({ match: { vendaId: id } })
        .filter((one) => one.situacao === "FINALIZADA" || one.id === devolucaoId)
    : [];
  const items = returns.flatMap(({ id: returnId = "", produtos = [] }) =>
    produtos.map((item) => ({ ...item, returnId })),
  );
  return Map.groupBy(
    items.filter(({ vendaItemId = "" }) => valorDevolvido[vendaItemId] !== undefined),
    ({ vendaItemId }) => vendaItemId!,
  );
}

/** The sale without what came back: quantity and price of each line, to the cent. Lines that came back whole are missing. */
export function keptOf(context: Context, order: PedidoJson): PedidoJson {
  const back = backOf(context, order);
  if (!back.size) return order;
  const produtos = (order.produtos ?? []).flatMap((line): PedidoProdutoJson[] => {
    const id = lineNamed(order, line.id);
    const items = back.get(id);
    if (!items) return [line];
    const quantidade = round(
      items.reduce((left, item) => left - Number(item.quantidade ?? 0), Number(line.quantidade ?? 0)),
      6,
    );
    if (quantidade <= 0) return [];
    const paid = toCents(line.valorTotal) - toCents(line.descontoRateado) - toCents(order.valorDevolvido![id]);
    const subtotal = lineTotal(line.valorUnitario, quantidade);
    const surcharge = Math.max(paid - subtotal, proportion(toCents(line.acrescimoValor), quantidade, line.quantidade));
    const gone = new Set(items.flatMap(({ serialIds = [] }) => serialIds));
    const left = (line.serial?.ids ?? []).flatMap((id, index) => (gone.has(id) ? [] : index));
    return [
      {
        ...line,
        quantidade,
        valorSubtotal: fromCents(subtotal),
        acrescimoValor: fromCents(surcharge),
        descontoValor: fromCents(subtotal + surcharge - paid),
        descontoRateado: 0,
        valorTotal: fromCents(paid),
        ...(line.serial && {
          serial: {
            ...line.serial,
            ids: left.map((index) => line.serial!.ids![index]),
            serialNumbers: left.map((index) => line.serial!.serialNumbers?.[index] ?? ""),
          },
        }),
      },
    ];
  });
  const returned = toCents(sum(Object.values(order.valorDevolvido!)));
  const acrescimoValor = fromCents(toCents(order.acrescimoValor) - surchargeOn(order, returned));
  return { ...order, produtos, acrescimoValor };
}

/** Whether goods were sold and all of them came back, so that there is nothing to note. */
export const isWholeBack = (context: Context, order: PedidoJson): boolean =>
  Boolean(order.produtos?.length) && !keptOf(context, order).produtos!.length;

/** The batches of a line that the customer has kept. */
export function lotsKept(
  context: Context,
  order: PedidoJson,
  { id = "" }: PedidoProdutoJson,
  lots: readonly ItemRastroJson[],
): ItemRastroJson[] {
  const back = (backOf(context, order).get(id) ?? []).flatMap(
    (item) => movementOf(context, { origem: "DEVOLUCAO", origemId: item.returnId }, `${item.id}/${id}`)?.lotes ?? [],
  );
  return lots.flatMap((lot) => {
    const returned = back.filter(({ batchNumber }) => batchNumber?.slice(0, 20) === lot.lote);
    const quantidade = round(
      returned.reduce((left, one) => left - Math.abs(Number(one.quantidade ?? 0)), Number(lot.quantidade ?? 0)),
      6,
    );
    return quantidade > 0 ? { ...lot, quantidade } : [];
  });
}
