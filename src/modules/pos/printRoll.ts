import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $showMessage, $showReport } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";

/** A sale on a roll of paper, for printers that the report viewer reaches. */
export function printRoll(
  service: PedidoService,
  order: PedidoJson,
  title: string,
  name: string,
  onFailure: (text: string) => void,
): void {
  const load = async () => {
    try {
      return (await service.imprimir(false, false, "PedidoBobina", [order.id!])).data ?? "";
    } catch (failure) {
      onFailure(getErrorMessage(failure));
      return "";
    }
  };
  $showReport("pedido_impressao_bobina", null, null, title, load, `${name} ${order.numero ?? ""}`.trim());
}

/** What the guests of a table get to see. */
export function imprimirComanda(service: PedidoService, order: PedidoJson = service.record): void {
  if (order.id)
    printRoll(service, order, "Comanda", "Comanda", (text) =>
      $showMessage({ title: "Comanda", type: "error", message: `Comanda não impressa: ${text}` }),
    );
}
