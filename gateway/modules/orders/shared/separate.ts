/** The way back from a merge: once the merged document has ended, those of which it was made are open again. */
import { FileSchema } from "#schema/filemanager/filemanager_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { sum } from "../../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { orders, storeOrder, tellPages, withEvent } from "./orders.ts";

/** The documents that are waiting in a merged one. A merged contract has taken the place of the former ones. */
export const partsOf = (context: Context, { id, tipo, pedidosVinculados = [] }: PedidoJson) =>
  tipo === "TIPO_CONTRACT"
    ? []
    : pedidosVinculados.flatMap((link) => {
        const part = orders(context).find(link.pedidoId ?? "");
        return part?.mesclagemId === id && part?.situacao === "USADO EM MESCLAGEM" ? [{ link, part }] : [];
      });

/** Gives the parts their files back, before the merged document takes them into the bin with it. */
export function returnFiles(context: Context, merged: PedidoJson): void {
  const files = context.records(FileSchema);
  for (const { link, part } of partsOf(context, merged))
    for (const id of link.arquivoIds ?? []) {
      const file = files.find(id);
      if (file) files.update(id, { ...file, ownerId: part.id }, { version: false });
    }
}

/** Opens the parts of a merged document that has ended, with their payments as they stand on it by now. */
export function reopenParts(context: Context, merged: PedidoJson, end: "cancelad" | "excluíd"): void {
  const text = `Reaberto: ${documentLabel(merged)} foi ${end}${documentType(merged.tipo).artigo}`;
  for (const { link, part } of partsOf(context, merged)) {
    const { mesclagemId: _, ...own } = part;
    const pagamentos = merged.pagamentos?.filter(({ id = "" }) => link.pagamentoIds?.includes(id));
    // What a payment method had taken off has gone with a payment that was cancelled meanwhile.
    const gone = pagamentos?.filter(
      ({ situacao, updatedAt = "" }) => situacao === "CANCELADO" && updatedAt > merged.createdAt!,
    );
    const open = {
      ...own,
      descontoValor: sum([own.descontoValor, ...(gone ?? []).map(({ descontoValor }) => -Number(descontoValor ?? 0))]),
      situacao: "PENDENTE",
      pagamentos,
      files: merged.files?.filter(({ id = "" }) => link.arquivoIds?.includes(id)),
    };
    // The payments were booked when they were received.
    const stored = storeOrder(context, withEvent(context, open, "PEDIDO_EVENT_TYPE_REOPENED", text), {
      ...part,
      pagamentos,
    });
    context.afterwards(() => tellPages(context, stored));
  }
}
