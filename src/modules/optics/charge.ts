/** The order by which a customer pays for a rework. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { RETRABALHO } from "./shared/block";

/**
 * Makes the order for this occurrence, or finds the one that an earlier try has made, whose answer was lost.
 * The order has the customer and the seller, and nothing of the prescription.
 */
export async function pedidoDeCobranca(
  { numero, pessoa, vendedor }: PedidoJson,
  occurrenceId: string,
  service = new PedidoService("ped"),
): Promise<PedidoJson> {
  const known = async () => (await service.crudList({ source: RETRABALHO, sourceId: occurrenceId, limit: 1 }))[0];
  const found = await known();
  if (found) return found;
  service.newRecord();
  Object.assign(service.record, {
    pessoa: { ...pessoa },
    vendedor: { ...vendedor },
    origem: RETRABALHO,
    origemId: occurrenceId,
    obs: `Cobrança do retrabalho do pedido Nº ${numero}.`,
  });
  try {
    await service.save();
    return service.record;
  } catch (failure) {
    const stored = await known().catch(() => undefined);
    if (stored) return stored;
    throw failure;
  }
}
