/** The item that stands large on the counter's screen. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { isKit } from "@/modules/products/shared/composition";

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
  consultado: ProdutoJson | undefined,
  itens: readonly PedidoProdutoJson[],
  selected = "",
  preco?: number,
): ItemDestaque | undefined {
  if (consultado?.id) {
    const {
      nome = "",
      codigoProduto,
      codigoBarra,
      ncm = "",
      un = "",
      valorUnitario,
      primaryMedia,
      quantidadeEstoqueTotal,
    } = consultado;
    return {
      nome,
      codigo: codigoProduto || codigoBarra || "",
      ncm,
      un,
      valorUnitario: Number(preco ?? valorUnitario ?? 0),
      imagemUrl: primaryMedia?.url ?? "",
      // What is put together at the sale has no stock of its own.
      estoque: isKit(consultado) ? null : (quantidadeEstoqueTotal ?? null),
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
