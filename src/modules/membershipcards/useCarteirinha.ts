/** What the staff does with the open card. */
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import { computed, reactive, toRef } from "vue";
import type { FileApprovalStatusJson } from "#schema/filemanager/filemanager_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { useWork } from "@/core/dialogs/useWork";
import { failingAs } from "@/core/services/errors";
import { PHOTO_FOLDER, photoOf } from "./shared/cards";
import type { CarteirinhaService } from "./CarteirinhaService";

interface CardScreen {
  /** Runs a step whose answer the server already holds, so that it is no unsaved change. */
  stored: (step: () => Promise<unknown>) => Promise<unknown>;
  find: () => unknown;
  openRecord: (rows: { id?: string }[]) => unknown;
  setRecordStatus: (status: "view") => void;
  mostraPagamento: () => unknown;
}

export function useCarteirinha(service: CarteirinhaService, screen: () => CardScreen) {
  const renewing = useWork("Erro ao renovar");
  const storing = useWork("Não foi possível salvar a carteirinha");
  const sending = useWork("Erro ao enviar imagem", "notice");
  const judging = useWork("Não foi possível registrar a conferência");
  const state = reactive({
    isRenewing: toRef(renewing, "isBusy"),
    isSending: computed(() => storing.isBusy || sending.isBusy),
    isJudging: toRef(judging, "isBusy"),
  });

  /** The files' own calls answer the whole card. By then another one may be open, which stays. */
  async function taken(change: Promise<{ pedido?: PedidoJson }>): Promise<PedidoJson | undefined> {
    const { pedido } = await change;
    if (pedido && pedido.id === service.record.id) await screen().stored(async () => service.take(pedido));
    return pedido;
  }

  async function renovaCarteirinha(mode: string): Promise<void> {
    if (renewing.isBusy) return;
    const useCurrentPrices = mode !== "clone";
    const values = useCurrentPrices ? "valores atuais do cadastro" : "valores do ciclo atual";
    const question = `Gerar o próximo ciclo desta carteirinha usando ${values}?`;
    const options = { confirmButtonText: "Renovar", cancelButtonText: "Cancelar", type: "info" as const };
    if (!(await agrees($confirm(question, "Renovar carteirinha", options)))) return;
    const renew = async () => {
      const { id } = service.record;
      const { pedido = {} } = await service.clonaPedido({ useCurrentPrices });
      const text = pedido.numero
        ? `Novo ciclo #${pedido.numero} criado. Informe o pagamento para concluir.`
        : "Novo ciclo criado. Informe o pagamento para concluir.";
      $showMessage({ title: "Carteirinha renovada!", type: "success", message: text });
      // Who has opened another card meanwhile stays there.
      if (service.record.id !== id) return;
      if (pedido.id) await screen().openRecord([{ id: pedido.id }]);
      void screen().find();
      screen().setRecordStatus("view");
      if (pedido.situacao === "PENDENTE") screen().mostraPagamento();
    };
    await renewing.run(() => failingAs("Falha ao renovar carteirinha: ", renew));
  }

  /** True when the verdict is recorded. */
  async function moderaFoto(status: FileApprovalStatusJson, note = ""): Promise<boolean> {
    const { id } = service.record;
    const fileId = photoOf(service.record)?.id;
    if (!fileId || !id) return false;
    return judging.run(() => taken(service.call(calls.setFileApproval, { id, fileId, status, note })), {
      failed: "Erro ao atualizar a situação da foto",
    });
  }

  /** The card for which the photo was chosen; without one, the open one, which is stored first. */
  async function enviaFoto(
    { base64, fileName }: { base64: string; fileName?: string },
    cardId?: string,
  ): Promise<void> {
    const failed = "Erro ao salvar registro antes do upload";
    if (!cardId && !(await storing.run(() => service.ensureCreated(), { failed }))) return;
    const photo = { path: PHOTO_FOLDER, fileName: fileName || "imagem", base64Content: base64 };
    const send = () => taken(service.call(calls.addFiles, { id: cardId || service.record.id, files: [photo] }));
    await sending.run(send, { failed: "Erro ao anexar imagem à carteirinha" });
  }

  async function removeFoto(): Promise<void> {
    const card = service.record;
    const photo = photoOf(card);
    if (!photo || !card.id) return;
    try {
      const pedido = await taken(
        service.call(calls.removeFiles, {
          id: card.id,
          fileIds: photo.id ? [photo.id] : [],
          paths: photo.id ? [] : [photo.path ?? ""],
        }),
      );
      if (!pedido) card.files = card.files?.filter((file) => file !== photo);
    } catch (failure) {
      console.error("Erro ao remover foto:", failure);
    }
  }

  return { state, renovaCarteirinha, moderaFoto, enviaFoto, removeFoto };
}
