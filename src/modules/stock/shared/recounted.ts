/** What somebody has changed in a colleague's count, in words: whoever finalises it, or has counted, reads of it. */
import type { RecontagemJson } from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { quantityText } from "../../../core/format/numbers.ts";

const MOST = 5;

export function recountedText(changes: readonly RecontagemJson[]): string {
  const named = changes
    .toSorted((one, other) => (other.valor ?? 0) - (one.valor ?? 0))
    .slice(0, MOST)
    .map(({ produtoNome, contadorNome, quantidade, usuarioNome, novaQuantidade }) => {
      const now = novaQuantidade === undefined ? "tirado da contagem" : quantityText(novaQuantidade);
      return `${produtoNome}: ${quantityText(quantidade)} (${contadorNome}), depois ${now} (${usuarioNome})`;
    });
  const more = changes.length - named.length;
  return `${named.join("; ")}${more > 0 ? `; e mais ${more}` : ""}.`;
}
