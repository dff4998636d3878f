import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { fileAddress, FileManagerService } from "@/core/files/FileManagerService";
import { extensionOf, type GalleryMedia } from "./gallery";

interface Held {
  uploadFile: File;
  stored?: Promise<FileJson>;
}

/** Files that were chosen for a record and wait for it to be saved, by the address that shows them until then. */
const held = new Map<string, Held>();

export function holdFile(uploadFile: File): string {
  const uploadPreviewUrl = URL.createObjectURL(uploadFile);
  held.set(uploadPreviewUrl, { uploadFile });
  return uploadPreviewUrl;
}

/** Sends them with the record that shows them. What is there already is not sent again when the record is refused. */
export async function sendHeldFiles(
  media: readonly (GalleryMedia | null | undefined)[],
  pathTable: string,
): Promise<void> {
  for (const entry of media) {
    if (!entry?.url?.startsWith("blob:")) continue;
    const found = held.get(entry.url);
    if (!found)
      throw new Error(`Escolha de novo o arquivo "${entry.displayName || "sem nome"}": ele não está mais à mão.`);
    found.stored ??= new FileManagerService().upload(found.uploadFile, { pathTable, isPublic: true });
    try {
      const file = await found.stored;
      const url = fileAddress(file);
      if (!url) throw new Error("Resposta do FileManager sem link.");
      Object.assign(
        entry,
        { url, fileId: file.id, fileExtension: file.fileExtension || extensionOf(found.uploadFile.name) },
        "thumbnailUrl" in entry && { thumbnailUrl: url },
      );
    } catch (error) {
      found.stored = undefined;
      throw error;
    }
  }
}
