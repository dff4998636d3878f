import { $showMessage } from "@/core/dialogs";
import { getBase64 } from "@/core/format/files";

/** The chosen file's content in base64; empty when there is none, or when it cannot be read, which the user is told. */
export async function readChosen([chosen]: readonly (File | { file?: File } | undefined)[]): Promise<string> {
  if (!chosen) return "";
  const file = chosen instanceof Blob ? chosen : chosen.file;
  if (!file) {
    console.error("Arquivo não encontrado no evento");
    return "";
  }
  try {
    const content = await getBase64(file);
    if (!content) {
      console.error("Erro: resultado vazio ao ler arquivo");
      $showMessage({ title: "Erro ao Processar Arquivo", type: "error", message: "O arquivo está vazio." });
    }
    return content;
  } catch (error) {
    console.error("Erro ao ler arquivo:", error);
    $showMessage({
      title: "Erro ao Processar Arquivo",
      type: "error",
      message: (error as Error).message || "Não foi possível ler o arquivo selecionado. Tente novamente.",
    });
    return "";
  }
}
