/** A quote names no units. When it becomes a sale, each line of a product with serial numbers asks for its own. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { OrcamentoItemSerialJson } from "#schema/pedido/service_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { TrackedItem, TrackedResult } from "@/modules/stock/shared/TrackedChoice.vue";
import { productIdOf } from "@/modules/products/shared/productIdOf";

interface Access {
  /** Products by their ids, read once. */
  products: (ids: string[]) => Promise<ProdutoJson[]>;
  /** Answers nothing when cancelled, and an empty choice when there are no numbers to choose. */
  choose: (item: TrackedItem) => Promise<TrackedResult | undefined>;
}

/** Nothing means that a choice was cancelled, and the conversion with it. */
export async function coletaSeriaisConversao(
  quote: PedidoJson,
  { products, choose }: Access,
): Promise<OrcamentoItemSerialJson[] | undefined> {
  const lines = quote.produtos ?? [];
  const ids = [...new Set(lines.flatMap(({ produtoId }) => produtoId || []))];
  if (!ids.length) return [];
  const known = new Map((await products(ids)).map((product) => [product.id, product]));
  const serialConversaoEstoqueId = quote.estoqueId || undefined;
  const chosen: OrcamentoItemSerialJson[] = [];
  /** Two lines may be of the same product. */
  const taken = new Map<string, string[]>();
  for (const line of lines) {
    if (!line.id || !known.get(line.produtoId)?.hasSerialControl) continue;
    const quantity = Math.max(Math.round(Number(line.quantidade ?? 0)), 1);
    const productId = productIdOf(line);
    const choice = await choose({
      productId,
      productName: line.nome,
      quantity,
      stockId: serialConversaoEstoqueId,
      hasSerialControl: true,
      taken: taken.get(productId),
    });
    if (!choice) return undefined;
    if (!choice.serial) continue;
    chosen.push({ orcamentoProdutoId: line.id, serial: choice.serial });
    taken.set(productId, [...(taken.get(productId) ?? []), ...(choice.serial.serialNumbers ?? [])]);
  }
  return chosen;
}
