import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { findMovement } from "../../cash/shared/movements.ts";
import { orders } from "./orders.ts";
import { SALE } from "./saleTitles.ts";

/** The sale of which the title was a part, with the payment that it stood for. */
export function saleOfTitle(
  context: Context,
  { origem, origemId = "" }: ContasJson,
): [PedidoJson, PedidoPagamentoJson?] | undefined {
  const key = origemId.replace(/-\d+$/, "");
  const order = origem === SALE && orders(context).find(findMovement(context, SALE, key)?.sourceId ?? "");
  return order ? [order, order.pagamentos?.find(({ id }) => id === key)] : undefined;
}
