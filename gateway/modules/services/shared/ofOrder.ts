/** Data of the order in its daily reports, such as the customer who signs. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";

export function ofOrder({ pessoa, numero, os }: PedidoJson): Pick<RdoJson, "pessoa" | "pedidoNumero" | "unidade"> {
  const { id, nome, email, telefone, cpfCnpj } = pessoa ?? {};
  return { pessoa: { id, nome, email, telefone, cpfCnpj }, pedidoNumero: numero, unidade: os?.unidade ?? "" };
}

/** Shows the order's current customer; a signed report keeps the one who signed. */
export function shower(context: Context): (rdo: RdoJson) => RdoJson {
  const known = new Map<string, PedidoJson | undefined>();
  return (rdo) => {
    const id = rdo.pedidoId ?? "";
    if (!known.has(id)) known.set(id, orders(context).find(id));
    const order = known.get(id);
    if (!order) return rdo;
    const own = ofOrder(order);
    return { ...rdo, ...own, pessoa: rdo.status === "RDO_STATUS_ASSINADO" ? rdo.pessoa : own.pessoa };
  };
}
