/** What people are asked before production goes on. */
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { toNumber } from "@/core/format/numbers";
import { isMeasured } from "@/modules/products/shared/counted";
import { exactQuantity, restOf } from "./shared/allocation";
import { isOpen } from "./shared/orderFields";
import type { ProductionOrder } from "./shared/ProductionOrderService";
import { amount } from "./words";

/** True for "Sim". */
export const ask = (question: string, title: string, type: "info" | "warning") =>
  agrees($confirm(question, { title, type, confirmButtonText: "Sim", cancelButtonText: "Não" }));

/** What is weighed comes to a little more or less than was planned: up to a tenth. */
export const tolerance = ({ productUnit: un, plannedQuantity }: ProductionOrder): number =>
  isMeasured({ un }) ? toNumber(plannedQuantity) / 10 : 0;

/** Asks whether to finish an order once everything is produced, or all but `spare`, so that it does not stay open. */
export async function wantsToFinish(order: ProductionOrder, spare = 0): Promise<boolean> {
  const rest = restOf(order);
  if (!isOpen(order) || rest > spare) return false;
  return ask(
    rest > 0
      ? `Faltam ${amount(rest)} ${order.productUnit} do que a ordem ${order.number} previa. Finalizar assim mesmo?`
      : `Tudo o que a ordem ${order.number} previa está produzido. Finalizar a ordem agora?`,
    "Finalizar Produção",
    "info",
  );
}

/** What was reported stays: 200 in place of 20 would use up ten times the inputs. */
export async function meansSoMuch(order: ProductionOrder, good: unknown, lost: unknown): Promise<boolean> {
  const pieces = exactQuantity(toNumber(good) + toNumber(lost));
  const rest = restOf(order);
  const unit = order.productUnit ?? "";
  if (pieces <= rest + tolerance(order)) return true;
  return ask(
    `Faltam ${amount(rest)} ${unit} do planejado, e você informou ${amount(pieces)} ${unit}. Registrar mesmo assim?`,
    "Mais do que o planejado",
    "warning",
  );
}
