import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";

/** Fuel that the pump has measured: it is in the car, so nobody refuses it or gives it another price. */
export const isPumped = ({ postoAbastecimentoIds }: PedidoProdutoJson): boolean =>
  Boolean(postoAbastecimentoIds?.length);
