import { $alert } from "@/core/dialogs";
import { goodsNoteOn } from "@/modules/orders/shared/notes";
import type { SaleSubject } from "@/modules/orders/shared/SaleSubject";

/** Goods come back from closed sales, and from open ones whose note can't be cancelled. One that has a return already shows it. */
export function returnOf({ order, reload }: SaleSubject): object | undefined {
  const { id, situacao, devolucaoId } = order;
  const problem = !id
    ? "Abra um pedido antes de gerar a devolução."
    : situacao !== "FECHADO" && !devolucaoId && goodsNoteOn(order)?.situacao !== "AUTORIZADA"
      ? "Só é possível gerar devolução a partir de pedido FECHADO."
      : "";
  if (problem) return void $alert({ title: "Gerar Devolução", text: problem, icon: "warning" });
  return { pedido: order, onAtualizar: reload };
}
