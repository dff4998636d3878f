/** Medicine and batch of a movement of controlled medicines. */
import { formatDatetime } from "@/core/format/dates";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { SngpcMovimentoJson } from "#schema/sngpc/sngpc_pb.js";

export interface Batch {
  id?: string;
  batchNumber?: string;
  expirationDate?: string;
  quantity?: number | string;
}

/** Takes over what the product says; a medicine without a unit keeps the one that is there. */
export function takeProduct(movement: SngpcMovimentoJson, product: ProdutoJson | null): void {
  Object.assign(movement, {
    produtoId: product?.id ?? "",
    produtoNome: product?.nome ?? "",
    registroMs: product?.registroMs ?? "",
    classeTerapeutica: Number(product?.classeTerapeutica ?? 0),
    unidade: Number(product?.unidadeSngpc) || movement.unidade || 1,
    lote: "",
    batchId: "",
  });
}

export async function loadBatches(productId: string): Promise<Batch[]> {
  try {
    const { BatchControlService } = await import("@/modules/stock/shared/BatchControlService");
    return await new BatchControlService().crudList({ productId });
  } catch (error) {
    console.error("Não foi possível carregar os lotes do medicamento:", error);
    return [];
  }
}

/** The batches with expiry and quantity; a number that the register no longer has comes first. */
export function batchChoices(batches: readonly Batch[], lote?: string): { value: string; text: string }[] {
  const known = batches.map(({ batchNumber = "", expirationDate, quantity = 0 }) => {
    const expiry = expirationDate ? `, vence ${formatDatetime(expirationDate, "DD/MM/YYYY")}` : "";
    return { value: batchNumber, text: `${batchNumber}${expiry} (${quantity})` };
  });
  return lote && !known.some(({ value }) => value === lote) ? [{ value: lote, text: lote }, ...known] : known;
}
