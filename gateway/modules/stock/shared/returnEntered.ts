import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { CORRECTION, reverseStock, type StockDocument } from "./moveStock.ts";

/**
 * Undoes a document's entry, or some of its lines. Refuses if goods have left again, even after a correction to another product. `complaint`
 * begins the message: "Entrada nº 3 não pode ser cancelada".
 */
export function returnEntered(
  context: Context,
  document: StockDocument,
  complaint: string,
  lineIds?: readonly string[],
): void {
  const records = context.records(MovimentoEstoqueSchema);
  const back = reverseStock(context, document, lineIds).flatMap((one) => {
    const { correcaoIds = [] } = records.find(one.estornoDeId!) ?? {};
    const corrected = correcaoIds.flatMap((origemId) =>
      records.list({ match: { origemId, origem: CORRECTION, corrigeId: one.estornoDeId } }),
    );
    return [one, ...corrected.filter(({ estornoDeId }) => estornoDeId)];
  });
  for (const { tipo, saldo = 0, produtoNome, estoqueNome, un, quantidade = 0 } of back) {
    if (tipo !== "SAIDA" || saldo >= 0) continue;
    const left = Math.max(0, saldo + quantidade).toLocaleString("pt-BR", { maximumFractionDigits: 3 });
    throw new Refusal(
      409,
      "ESTOQUE_INSUFICIENTE",
      `${complaint}: de ${produtoNome} só restam ${left} ${un} em ${estoqueNome}.`,
    );
  }
}
