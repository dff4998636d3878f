import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { FileManagerService, fileUrl } from "@/core/files/FileManagerService";
import { $showMessage } from "@/core/dialogs";

/** Opens a file in a new tab; a restricted one is downloaded through an address made for the moment. */
export async function openFile(file: FileJson, service = new FileManagerService()): Promise<void> {
  if (!file.restricted) return void window.open(fileUrl(file), "_blank", "noopener");
  try {
    const link = document.createElement("a");
    link.href = await service.downloadAddress(file);
    link.download = file.fileName || file.name || "arquivo";
    document.body.append(link);
    link.click();
    link.remove();
  } catch (error) {
    console.error("Erro ao baixar o arquivo restrito", error);
    $showMessage({ message: "Não foi possível baixar o arquivo.", type: "error" });
  }
}
