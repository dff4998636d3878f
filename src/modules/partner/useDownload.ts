import { ref } from "vue";
import type { ArquivoJson } from "#schema/parceiro/parceiro_pb.js";
import { downloadFile, fromBase64 } from "@/core/format/files";
import { countText } from "@/core/format/numbers";
import { usePortalWork } from "@/modules/portal/shared/portalWork";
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
  const work = usePortalWork("Não foi possível baixar");

  async function download(key: string, produce: () => Promise<ArquivoJson>): Promise<void> {
    if (work.isBusy) return;
    const toast = useParceiroToastStore();
    downloading.value = key;
    toast.wait("Gerando o arquivo...");
    await work.run(
      async () => {
        const file = await produce();
        salvaArquivoBase64(file);
        const { quantidade = 0 } = file;
        toast.show(
          quantidade > 0 ? `${countText(quantidade, "documento", "documentos")} no arquivo` : "Arquivo baixado",
        );
      },
      { lost: () => toast.hide() },
    );
    downloading.value = "";
  }

  return { downloading, download };
}
