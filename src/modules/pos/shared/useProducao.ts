/** "Enviar para produção" with its messages, as the counter and the order form offer it. */
import { toRef } from "vue";
import { ProducaoService as calls } from "#schema/pedido/production_calls.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { useWork } from "@/core/dialogs/useWork";
import { getErrorMessage, hasErrorCode } from "@/core/services/errors";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { enviaParaProducao, type ProductionResult } from "../production";

const TITLE = "Enviar para produção";
type Stored = <Result>(step: () => Promise<Result>) => Promise<Result>;

function tellResult({ semItens, falhas }: ProductionResult, isReprint: boolean): void {
  if (falhas.length)
    return void $alert({
      title: "Falha na impressão de produção",
      text: falhas.map(({ impressora, erro }) => `${impressora}: ${erro}`).join("\n"),
      icon: "error",
    });
  const [none, done] = isReprint
    ? ["Estes itens não vão para nenhuma impressora.", "Segunda via impressa."]
    : ["Nenhum item novo para enviar.", "Itens enviados para produção."];
  if (semItens) $showMessage({ title: "Produção", type: "info", message: none });
  else $showMessage({ title: "Produção", type: "success", message: done });
}

/** `stored` is how the host takes what the server already holds. */
export function useProducao(service: PedidoService, stored: Stored = (step) => step()) {
  const work = useWork(TITLE);
  const renew = () => stored(() => service.atualizaEtapaEHistorico()).catch(() => undefined);

  /** True when nothing is left that somebody has to look after. */
  async function enviarProducao(reprint: string[] = []): Promise<boolean> {
    const { id } = service.record;
    if (!id) {
      void $alert({
        title: TITLE,
        text: "Lance os itens e salve o cartão antes de enviar para a produção.",
        icon: "warning",
      });
      return false;
    }
    const send = async () => {
      const isReprint = reprint.length > 0;
      const result = await enviaParaProducao(service, id, { reimprimir: isReprint, itemIds: reprint });
      tellResult(result, isReprint);
      await renew();
      return !result.falhas.length;
    };
    return work.run(send, { failed: "Erro ao enviar para produção." });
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
      // No message if a colleague's machine is sending the same order: that one shows it.
      if (!hasErrorCode(failure, "PRODUCAO_EM_ENVIO")) tell(getErrorMessage(failure));
    }
  }

  async function marcarEntregue(itemIds: string[], entregue: boolean): Promise<void> {
    const { id } = service.record;
    if (!id || !itemIds.length) return;
    const step = () =>
      service.call(calls.marcarEntregue, { pedidoId: id, itemIds, entregue }, { skipDedup: true }).then(renew);
    await work.run(step, { title: "Entrega" });
  }

  return { isBusy: toRef(work, "isBusy"), enviarProducao, avisaRetirados, marcarEntregue };
}
