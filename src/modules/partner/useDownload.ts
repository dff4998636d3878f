import { ref } from "vue";
import type { ArquivoJson } from "#schema/parceiro/parceiro_pb.js";
import { downloadFile, fromBase64 } from "@/core/format/files";
import { getErrorMessage } from "@/core/services/errors";
import { usePortalMessageStore } from "@/modules/portal/shared/portalMessage";
import { useParceiroToastStore } from "./toast";

function salvaArquivoBase64({ nome, conteudo, contentType }: ArquivoJson): void {
  if (!conteudo) throw new Error("O arquivo voltou vazio.");
  downloadFile(
    new Blob([fromBase64(conteudo)], { type: contentType || "application/octet-stream" }),
    nome || "arquivo",
  );
}

/** Saves a file that the server has to make first; one at a time. */
export function useDownload() {
  /** The key of the download that is running. */
  const downloading = ref("");

  async function download(key: string, produce: () => Promise<ArquivoJson>): Promise<void> {
    if (downloading.value) return;
    const toast = useParceiroToastStore();
    downloading.value = key;
    toast.wait("Gerando o arquivo...");
    try {
      const file = await produce();
      salvaArquivoBase64(file);
      const { quantidade = 0 } = file;
      toast.show(
        quantidade > 0
          ? `${quantidade} ${quantidade === 1 ? "documento" : "documentos"} no arquivo`
          : "Arquivo baixado",
      );
    } catch (failure) {
      toast.hide();
      void usePortalMessageStore().show({
        type: "danger",
        title: "Não foi possível baixar",
        message: getErrorMessage(failure, "Tente de novo em instantes."),
      });
    } finally {
      downloading.value = "";
    }
  }

  return { downloading, download };
}
