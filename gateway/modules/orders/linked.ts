import type { PedidoJson, PedidoVinculadoJson } from "#schema/pedido/pedido_pb.js";
import { newId } from "../../core/records.ts";

/** `order` as an entry in the linked documents of `origin`. */
export const linkTo = (order: PedidoJson, origin: PedidoJson): PedidoVinculadoJson => ({
  id: newId(),
  pedidoId: order.id,
  numero: order.numero,
  total: order.valorTotal,
  clienteNome: order.pessoa?.nome,
  clienteCpfCnpj: order.pessoa?.cpfCnpj,
  origemNumero: origin.numero,
  data: order.createdAt,
  tipo: order.tipo,
});
