/** The item that stands large on the counter's screen. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { ItemModel } from "@/modules/orders/shared/PedidoService";

interface ItemDestaque {
  nome: string;
  codigo: string;
  ncm: string;
  un: string;
  quantidade?: number;
  valorUnitario: number;
  imagemUrl: string;
  /** Only of what is being looked up. */
  estoque: number | null;
}

export function itemDestaque(
  consultado: ItemModel | undefined,
  itens: readonly PedidoProdutoJson[],
  selected = "",
): ItemDestaque | undefined {
  if (consultado?.produto) {
    const { nome, codigo, un, valorUnitario, estoque, produto } = consultado;
    return {
      nome: nome ?? "",
      codigo: codigo || produto.codigoBarra || "",
      ncm: produto.ncm ?? "",
      un: un ?? "",
      valorUnitario: Number(valorUnitario ?? produto.valorUnitario ?? 0),
      imagemUrl: produto.primaryMedia?.url ?? "",
      // What is put together at the sale has no stock of its own.
      estoque: estoque ?? null,
    };
  }
  const item = itens.find(({ id }) => id === selected) ?? itens.at(-1);
  if (!item) return undefined;
  const { nome = "", codigo = "", ncm = "", un = "", quantidade, valorUnitario, imagemUrl = "" } = item;
  return {
    nome,
    codigo,
    ncm,
    un,
    quantidade: Number(quantidade ?? 0),
    valorUnitario: Number(valorUnitario ?? 0),
    imagemUrl,
    estoque: null,
  };
}
