/** The page may be loaded anew in the middle of a sale: then that sale goes on. */
import { watch } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $showMessage } from "@/core/dialogs";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { keepOpenSale, readOpenSale } from "./devicePrefs";

export const tellLeftOpen = ({ numero }: PedidoJson) =>
  void $showMessage({
    title: "Nova venda",
    type: "info",
    message: `A venda Nº ${numero} ficou aberta. Para voltar a ela, use "Abrir venda".`,
  });

interface Host {
  service: PedidoService;
  orgId: string;
  vendaAberta: () => boolean;
  show: (order: PedidoJson) => void;
}

/** Ends once the sale of before is on screen, so that what is scanned meanwhile goes into it. */
export function useSaleResume({ service, orgId, vendaAberta, show }: Host): Promise<void> {
  async function resume(id: string): Promise<void> {
    if (!id) return;
    await loadOrTell(
      "a venda que estava aberta",
      () => service.crudListByIds([id]),
      ([order]) => {
        if (order?.situacao !== "PENDENTE" || order.id === service.record.id) return;
        // A table may have been chosen by now, or the next sale begun.
        if (service.record.id || service.record.consumptionControl?.number) return tellLeftOpen(order);
        show(order);
        $showMessage({
          title: "Venda retomada",
          type: "info",
          message: `A venda Nº ${order.numero} continua de onde parou.`,
        });
      },
    );
  }
  const resumed = resume(readOpenSale(orgId));
  watch(
    () => (!vendaAberta() || service.record.consumptionControl?.number ? "" : (service.record.id ?? "")),
    (open) => keepOpenSale(orgId, open),
  );
  return resumed;
}
