/** "Enviar para produção" with its messages, as the counter and the order form offer it. */
import { ref } from "vue";
import { ProducaoService as calls } from "#schema/pedido/production_calls.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { enviaParaProducao } from "../production";

const TITLE = "Enviar para produção";
type Stored = <Result>(step: () => Promise<Result>) => Promise<Result>;

/** `stored` is how the host takes what the server already holds. */
export function useProducao(service: PedidoService, stored: Stored = (step) => step()) {
  const isBusy = ref(false);
  const renew = () => stored(() => service.atualizaEtapaEHistorico()).catch(() => undefined);

  /** True when nothing is left that somebody has to look after. */
  async function enviarProducao(reprint: string[] = []): Promise<boolean> {
    const { id } = service.record;
    if (isBusy.value) return false;
    if (!id) {
      void $alert({
        title: TITLE,
        text: "Lance os itens e salve o cartão antes de enviar para a produção.",
        icon: "warning",
      });
      return false;
    }
    isBusy.value = true;
    try {
      const { semItens, falhas } = await enviaParaProducao(service, id, {
        reimprimir: reprint.length > 0,
        itemIds: reprint,
      });
      if (falhas.length)
        void $alert({
          title: "Falha na impressão de produção",
          text: falhas.map(({ impressora, erro }) => `${impressora}: ${erro}`).join("\n"),
          icon: "error",
        });
      else if (semItens)
        $showMessage({
          title: "Produção",
          type: "info",
          message: reprint.length ? "Estes itens não vão para nenhuma impressora." : "Nenhum item novo para enviar.",
        });
      else
        $showMessage({
          title: "Produção",
          type: "success",
          message: reprint.length ? "Segunda via impressa." : "Itens enviados para produção.",
        });
      await renew();
      return !falhas.length;
    } catch (failure) {
      void $alert({ title: TITLE, text: getErrorMessage(failure, "Erro ao enviar para produção."), icon: "error" });
      return false;
    } finally {
      isBusy.value = false;
    }
  }

  /** Dishes were taken back after the kitchen had them: it must not go on cooking. */
  async function avisaRetirados(): Promise<void> {
    const { id, producaoRetirada = [] } = service.record;
    if (!id || !producaoRetirada.length) return;
    const tell = (text: string) => void $alert({ title: "Avise a cozinha do cancelamento", text, icon: "error" });
    try {
      const { falhas } = await enviaParaProducao(service, id, {
        itemIds: producaoRetirada.flatMap((line) => line.id || []),
      });
      if (falhas.length) tell(falhas.map(({ impressora, erro }) => `${impressora}: ${erro}`).join("\n"));
      await renew();
    } catch (failure) {
      // A colleague's machine has the same order open, and tells it.
      if (!hasErrorCode(failure, "PRODUCAO_EM_ENVIO")) tell(getErrorMessage(failure));
    }
  }

  async function marcarEntregue(itemIds: string[], entregue: boolean): Promise<void> {
    const { id } = service.record;
    if (!id || !itemIds.length || isBusy.value) return;
    isBusy.value = true;
    try {
      await service.call(calls.marcarEntregue, { pedidoId: id, itemIds, entregue }, { skipDedup: true });
      await renew();
    } catch (failure) {
      $showMessage({ title: "Entrega", type: "error", message: getErrorMessage(failure) });
    } finally {
      isBusy.value = false;
    }
  }

  return { isBusy, enviarProducao, avisaRetirados, marcarEntregue };
}
