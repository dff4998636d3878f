/** Sold goods that a note leaves out. No other note could bear them, since a sale has one. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { returnedOf } from "../../stock/shared/whereabouts.ts";
import { piecesOn } from "./bearing.ts";
import { ordersOf } from "./noteSales.ts";
import { isSold } from "./services.ts";

export function leftOutFaults(context: Context, note: NfeJson): string[] {
  if (!note.estoquePeloPedido || note.reimpressao) return [];
  const sales = ordersOf(note).flatMap((id) => orders(context).find(id) ?? []);
  return sales.flatMap((order) => {
    const returned = returnedOf(context, order);
    return (order.produtos ?? []).flatMap((line) => {
      const left = Number(line.quantidade) - returned(line.id!);
      const noted = piecesOn(note, order, line);
      if (!isSold(context, line) || noted >= left * 0.999 - 0.0005) return [];
      return `De "${line.nome}" a nota tem ${quantityText(noted)}, e foram vendidos ${quantityText(left)}. Uma venda tem uma só nota: para entregar em partes, faça um pedido para cada entrega.`;
    });
  });
}
