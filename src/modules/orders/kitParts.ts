import type { ItemComposicaoJson } from "#schema/pedido/items_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { rendimentoDe } from "@/modules/products/shared/composition";

/** The parts of one kit, as the line of a sales document shows them until it is saved. */
export const kitParts = (kit: ProdutoJson = {}): ItemComposicaoJson[] =>
  (kit.composicao ?? []).map(({ itemId, tipo, nome, un, quantidade, valorUnitario }, index) => ({
    id: String(index + 1),
    produtoId: itemId,
    tipo,
    nome,
    un,
    quantidade: Number(quantidade ?? 0) / rendimentoDe(kit),
    valorUnitario,
  }));
