/** Who has goods of a batch, for when it is recalled. */
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { round } from "@/core/money/money";
import { isStanding, sourceFacts } from "./shared/sources";

/**
 * One sale with what its customer still holds. The id is that of the movement, so a customer with
 * two sales gets two entries.
 */
export interface Sold {
  id: string;
  customer: string;
  document: string;
  date: string;
  quantity: number;
}

/**
 * Adds up the entries, as a movement may list the same batch more than once. One without that
 * batch gives 0.
 */
const ofBatch = ({ lotes = [] }: MovimentoEstoqueJson, number: string) =>
  lotes.filter(({ batchNumber }) => batchNumber === number).reduce((sum, { quantidade = 0 }) => sum + quantidade, 0);

/** What went to customers and did not come back. */
export function soldOf(movements: readonly MovimentoEstoqueJson[], batchNumber: string): Sold[] {
  // Returns are grouped by the id of the sale they give back, so each sale below finds its own in
  // one lookup.
  const returned = Map.groupBy(
    movements.filter(({ devolucaoDeId }) => devolucaoDeId),
    ({ devolucaoDeId }) => devolucaoDeId,
  );
  // Rounding comes before the test for more than 0. Otherwise a floating-point rest, as 0.1 + 0.2
  // - 0.3 leaves, would keep a sale that came back in full.
  return movements
    .filter((movement) => movement.tipo === "SAIDA" && sourceFacts(movement.origem).isSale && isStanding(movement))
    .map((movement) => ({
      id: movement.id!,
      customer: movement.pessoaNome || "Consumidor",
      document: movement.referencia ?? "",
      date: movement.createdAt ?? "",
      quantity: round(
        ofBatch(movement, batchNumber) -
          (returned.get(movement.id) ?? []).reduce((sum, back) => sum + ofBatch(back, batchNumber), 0),
        6,
      ),
    }))
    .filter(({ quantity }) => quantity > 0);
}
