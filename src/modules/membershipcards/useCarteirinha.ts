/** What the staff does with the open card. */
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import { reactive } from "vue";
import type { FileApprovalStatusJson } from "#schema/filemanager/filemanager_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { $confirm, $showMessage } from "@/core/dialogs";
import { getErrorMessage } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { PHOTO_FOLDER, photoOf } from "./shared/cards";
import type { CarteirinhaService } from "./CarteirinhaService";

export interface CardScreen {
  /** Runs a step whose answer the server already holds, so that it is no unsaved change. */
  stored: (step: () => Promise<unknown>) => Promise<unknown>;
  find: () => unknown;
  openRecord: (rows: { id?: string }[]) => unknown;
  setRecordStatus: (status: "view") => void;
  mostraPagamento: () => unknown;
}

export function useCarteirinha(service: CarteirinhaService, screen: () => CardScreen) {
  const state = reactive({ isRenewing: false, isSending: false, isJudging: false });
  const tellAlert = (title: string, message: string) => void useAlertStore().show({ title, message, type: "error" });

  /** The files' own calls answer the whole card. By then another one may be open, which stays. */
  async function taken(change: Promise<{ pedido?: PedidoJson }>): Promise<PedidoJson | undefined> {
    const { pedido } = await change;
    if (pedido && pedido.id === service.record.id) await screen().stored(async () => service.take(pedido));
    return pedido;
  }

  async function renovaCarteirinha(mode: string): Promise<void> {
    if (state.isRenewing) return;
    const useCurrentPrices = mode !== "clone";
    const values = useCurrentPrices ? "valores atuais do cadastro" : "valores do ciclo atual";
    const question = `Gerar o próximo ciclo desta carteirinha usando ${values}?`;
    const answer = await $confirm(question, "Renovar carteirinha", {
      confirmButtonText: "Renovar",
      cancelButtonText: "Cancelar",
      type: "info",
    }).catch(() => "cancel");
    if (answer !== "confirm") return;
    state.isRenewing = true;
    try {
      const { pedido = {} } = await service.clonaPedido({ useCurrentPrices });
      const text = pedido.numero
        ? `Novo ciclo #${pedido.numero} criado. Informe o pagamento para concluir.`
        : "Novo ciclo criado. Informe o pagamento para concluir.";
      $showMessage({ title: "Carteirinha renovada!", type: "success", message: text });
      if (pedido.id) await screen().openRecord([{ id: pedido.id }]);
      void screen().find();
      screen().setRecordStatus("view");
      if (pedido.situacao === "PENDENTE") screen().mostraPagamento();
    } catch (failure) {
      tellAlert("Erro ao renovar", `Falha ao renovar carteirinha: ${getErrorMessage(failure)}`);
    } finally {
      state.isRenewing = false;
    }
  }

  /** True when the verdict is recorded. */
  async function moderaFoto(status: FileApprovalStatusJson, note = ""): Promise<boolean> {
    const photo = photoOf(service.record);
    if (!photo?.id || !service.record.id || state.isJudging) return false;
    state.isJudging = true;
    try {
      await taken(service.call(calls.setFileApproval, { id: service.record.id, fileId: photo.id, status, note }));
      return true;
    } catch (failure) {
      console.error("Erro ao moderar foto da carteirinha:", failure);
      tellAlert(
        "Não foi possível registrar a conferência",
        getErrorMessage(failure, "Erro ao atualizar a situação da foto"),
      );
      return false;
    } finally {
      state.isJudging = false;
    }
  }

  /** The card for which the photo was chosen; without one, the open one, which is stored first. */
  async function enviaFoto(
    { base64, fileName }: { base64: string; fileName?: string },
    cardId?: string,
  ): Promise<void> {
    if (state.isSending) return;
    state.isSending = true;
    try {
      try {
        if (!cardId) await service.ensureCreated();
      } catch (failure) {
        return tellAlert(
          "Não foi possível salvar a carteirinha",
          getErrorMessage(failure, "Erro ao salvar registro antes do upload"),
        );
      }
      const photo = { path: PHOTO_FOLDER, fileName: fileName || "imagem", base64Content: base64 };
      await taken(service.call(calls.addFiles, { id: cardId || service.record.id, files: [photo] }));
    } catch (failure) {
      console.error("Erro ao anexar arquivo na carteirinha:", failure);
      $showMessage({
        title: "Erro ao enviar imagem",
        type: "error",
        message: getErrorMessage(failure, "Erro ao anexar imagem à carteirinha"),
      });
    } finally {
      state.isSending = false;
    }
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
