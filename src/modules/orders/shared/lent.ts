import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

/** Whether the goods stay the company's: they are lent or rented out. */
export const isLent = ({ comodato, locacao }: { comodato?: boolean | null; locacao?: boolean | null }): boolean =>
  Boolean(comodato || locacao);

/** Whether a custody follows the goods until they come back. What is rented out beside a contract comes back by a stock entry. */
export const hasCustody =
  ({ tipo }: PedidoJson) =>
  (line: PedidoProdutoJson): boolean =>
    tipo === "TIPO_CONTRACT" ? isLent(line) : Boolean(line.comodato);
