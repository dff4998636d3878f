import { ref } from "vue";
import type { ArquivoJson } from "#schema/parceiro/parceiro_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { downloadFile, fromBase64 } from "@/core/format/files";
import { getErrorMessage } from "@/core/services/errors";
import { useNoticeStore } from "@/core/stores/notice";

const LONG = 120_000;

/** Saves a file that the server has to make first; one at a time. */
export function useDownload() {
  /** The key of the download that is running. */
  const downloading = ref("");

  async function download(key: string, produce: () => Promise<ArquivoJson>): Promise<void> {
    if (downloading.value) return;
    downloading.value = key;
    const notices = useNoticeStore();
    $showMessage({ message: "Gerando o arquivo...", type: "info", time: LONG });
    const waiting = notices.notices.at(-1)?.id ?? 0;
    try {
      const { nome, conteudo, contentType, quantidade = 0 } = await produce();
      if (!conteudo) throw new Error("O arquivo voltou vazio.");
      downloadFile(new Blob([fromBase64(conteudo)], { type: contentType || "application/octet-stream" }), nome || "arquivo");
      $showMessage({ message: quantidade > 0 ? `${quantidade} ${quantidade === 1 ? "documento" : "documentos"} no arquivo` : "Arquivo baixado", type: "success" });
    } catch (failure) {
      void $alert({ title: "Não foi possível baixar", text: getErrorMessage(failure, "Tente de novo em instantes."), icon: "error" });
    } finally {
      notices.close(waiting);
      downloading.value = "";
    }
  }

  return { downloading, download };
}
