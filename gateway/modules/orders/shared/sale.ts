import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { withDiscounts, withoutShares } from "./discounts.ts";
import { stepsOf } from "./joining.ts";
import { changeOrder, demandOpen, type DocumentRight, settled } from "./orders.ts";
import { withPlannedDiscount } from "./plannedPayments.ts";
import {
  asksAtEntry,
  demandNoPendingRelease,
  demandRelease,
  demandUsualSurcharge,
  discountOfRest,
} from "../releases.ts";

/** Refuses changes of items or amounts in a stage that locks the document. */
export function demandUnlocked(context: Context, order: PedidoJson): void {
  if (!order.acompanhamento?.id || !stepsOf("locks", order).some((isLocked) => isLocked(context, order))) return;
  throw new Refusal(
    409,
    "ETAPA_TRAVADA",
    `A etapa "${order.acompanhamento.name}" trava o documento. Mude a etapa para alterar itens e valores.`,
  );
}

/** Changes items of a document, if it is open and not locked. */
export function changeSale(
  context: Context,
  id: string,
  change: (order: PedidoJson) => PedidoJson,
  finish: (order: PedidoJson, before: PedidoJson) => PedidoJson = (order) => order,
  right: DocumentRight | null = "altera",
): PedidoJson {
  return changeOrder(
    context,
    id,
    (order) => {
      const own = withoutShares(order);
      const result = change(own);
      if (result === own) return order;
      demandOpen(order);
      demandNoPendingRelease(context, order);
      demandUnlocked(context, order);
      let changed = finish(withDiscounts(context, result, order), order);
      let next = settled(context, changed);
      const descontoValor = discountOfRest(context, next, order);
      if (descontoValor !== next.descontoValor) {
        changed = { ...changed, descontoValor };
        next = settled(context, changed);
      }
      const planned = withPlannedDiscount(context, next, order);
      if (planned !== next) {
        changed = { ...changed, descontoValor: planned.descontoValor, pagamentos: planned.pagamentos };
        next = settled(context, changed);
      }
      demandUsualSurcharge(context, next, order);
      if (asksAtEntry(context)) demandRelease(context, next, order);
      return changed;
    },
    { right },
  );
}
