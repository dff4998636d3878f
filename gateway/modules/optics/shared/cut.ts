/** Lenses that were cut for somebody: they fit nobody else. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { LENTE_CONTATO } from "../../../../src/modules/optics/shared/block.ts";

/** From this stage on the lenses are in their frame. */
const CUT = ["MONTAGEM", "PRONTO_RETIRADA", "ENTREGUE"];

export const isCut = ({ otica, acompanhamento }: PedidoJson, { produtoId }: PedidoProdutoJson): boolean =>
  Boolean(produtoId && otica?.receita?.tipo && otica.receita.tipo !== LENTE_CONTATO) &&
  CUT.includes(acompanhamento?.code ?? "") &&
  otica!.pares?.some(({ lenteProdutoId }) => lenteProdutoId === produtoId) === true;
