import { computed } from "vue";
import { $showMessage } from "@/core/dialogs";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";

/** Takes a value out of the record, so that the server clears it too. */
export const none = null as unknown as undefined;

export const done = (message: string) => $showMessage({ message, type: "success" });

/** What every step of the glasses needs: what was typed is stored first, then the document goes to its stage. */
export function useEtapaOtica({ service, save }: { service: PedidoService; save: () => unknown }) {
  const order = computed(() => service.record);
  const etapa = computed(() => order.value.acompanhamento?.code ?? "");

  /** True once the server has what stands in the form. */
  async function gravado(): Promise<boolean> {
    if (order.value.id && !service.recordChanged()) return true;
    try {
      await save();
      return Boolean(order.value.id);
    } catch {
      return false;
    }
  }

  /** If the answer is lost, reload the document instead of asking for a retry, which would press the button of the next step. */
  async function vaiPara(code: string): Promise<void> {
    try {
      await service.setAcompanhamento("", code);
    } catch (failure) {
      await service.atualizaEtapaEHistorico().catch(() => undefined);
      if (etapa.value !== code) throw failure;
    }
  }

  return { order, etapa, gravado, vaiPara };
}
