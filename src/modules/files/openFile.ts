import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import { FileManagerService, fileUrl } from "@/core/files/FileManagerService";

/** Opens a file in a new tab; a restricted one is downloaded through an address made for the moment. */
export async function openFile(file: FileJson, service = new FileManagerService()): Promise<void> {
  if (!file.restricted) return void window.open(fileUrl(file), "_blank", "noopener");
  const download = async () => {
    const link = document.createElement("a");
    link.href = await service.downloadAddress(file);
    link.download = file.fileName || file.name || "arquivo";
    document.body.append(link);
    link.click();
    link.remove();
  };
  await useWork("", "notice").run(download, { failed: () => "Não foi possível baixar o arquivo." });
}
