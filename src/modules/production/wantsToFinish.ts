import { $confirm } from "@/core/dialogs";
import { restOf } from "./shared/allocation";
import { isOpen } from "./shared/orderFields";
import type { ProductionOrder } from "./shared/ProductionOrderService";

/** With all of it made, an order would stay open, and be late some day, until somebody thinks of it. */
export async function wantsToFinish(order: ProductionOrder): Promise<boolean> {
  if (!isOpen(order) || restOf(order) > 0) return false;
  const options = { title: "Finalizar Produção", type: "info", confirmButtonText: "Sim", cancelButtonText: "Não" } as const;
  return $confirm(`Tudo o que a ordem ${order.number} previa está produzido. Finalizar a ordem agora?`, options).then(() => true, () => false);
}
