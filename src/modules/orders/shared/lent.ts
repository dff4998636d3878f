import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";

/** Whether the goods stay the company's: what is lent or rented out comes back through its custody. */
export const isLent = ({ comodato, locacao }: PedidoProdutoJson): boolean => Boolean(comodato || locacao);
