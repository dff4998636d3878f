import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** Whether the goods stay the company's: they are lent or rented out, and a custody follows them until they come back. */
export const isLent = ({ comodato, locacao }: { comodato?: boolean | null; locacao?: boolean | null }): boolean =>
  Boolean(comodato || locacao);

/**
 * Whether the goods may have any price, and may have left stock before: what is lent, and what a contract rents out.
 * What is rented out at the counter, such as a suit for a wedding, has a price of its own and leaves with its sale.
 */
export const hasOwnTerms =
  ({ tipo }: PedidoJson) =>
  (line: PedidoProdutoJson): boolean =>
    tipo === "TIPO_CONTRACT" ? isLent(line) : Boolean(line.comodato);
