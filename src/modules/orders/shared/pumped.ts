import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";

/** Fuel that the pump has measured: it is in the car, so nobody refuses it or gives it another price. */
export const isPumped = ({ postoAbastecimentoIds }: PedidoProdutoJson): boolean =>
  Boolean(postoAbastecimentoIds?.length);

/** Fuel that costs what it has at the nozzle. One that was sold by hand before its pump's report keeps the price that was typed. */
export const hasPumpsPrice = (line: PedidoProdutoJson): boolean =>
  isPumped(line) && Number(line.valorUnitario ?? 0) === Number(line.valorUnitarioOriginal ?? 0);
