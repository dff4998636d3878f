/** Saves the text file of a SPED record where the user wants it. */
import { FileManagerService } from "#schema/filemanager/filemanager_calls.js";
import type { SpedFiscalJson } from "#schema/spedfiscal/spedfiscal_pb.js";
import { $showMessage } from "@/core/dialogs";
import type { SpedFiscalService } from "./SpedFiscalService";

/**
 * The slice of the browser's file handle that is needed here. `remove` is optional since not every
 * browser has it; without it a failed download leaves an empty file behind, which the user is then
 * told of.
 */
interface Picked {
  createWritable(): Promise<{ write(data: Blob): Promise<void>; close(): Promise<void>; abort?(): Promise<void> }>;
  remove?(): Promise<void>;
}
type Picker = (options: object) => Promise<Picked>;

interface Answer {
  data?: unknown;
  fileName?: string;
  contentType?: string;
}

/**
 * Empty input throws: null, undefined and "" alike. An empty byte array is an object, passes and
 * gives a file of no bytes. A string is read as base64, so "QUI=" becomes the bytes 65 and 66, and
 * `atob` throws on text that is not base64.
 */
export function bytesOf(data: unknown): Uint8Array<ArrayBuffer> {
  if (!data) throw new Error("Resposta inválida do servidor");
  if (data instanceof Uint8Array) return new Uint8Array(data);
  if (data instanceof ArrayBuffer) return new Uint8Array(data);
  if (typeof data === "string") return Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0));
  if (Array.isArray(data)) return Uint8Array.from(data as number[]);
  throw new Error("Formato de dados não suportado");
}

export const fileOf = ({ data, contentType }: Answer): Blob =>
  new Blob([bytesOf(data)], { type: contentType || "text/plain" });

/** The place that the user chooses; "canceled", or nothing where there is no such choice. */
async function pick(name: string): Promise<Picked | "canceled" | undefined> {
  const picker = (window as { showSaveFilePicker?: Picker }).showSaveFilePicker;
  if (!picker) return undefined;
  // The extension runs from the last dot, so "efd.2024.txt" offers ".txt".
  const types = [{ description: name, accept: { "text/plain": [name.slice(name.lastIndexOf("."))] } }];
  try {
    return await picker({ id: "spedFiscal", suggestedName: name, types });
  } catch (error) {
    // AbortError is how the browser tells that the user closed the dialog. After another failure
    // the download still goes on, through a link.
    return (error as Error).name === "AbortError" ? "canceled" : undefined;
  }
}

/**
 * The place is asked for before the server is: browsers open the picker only shortly after a
 * click, and a slow answer would use that time up.
 */
export async function downloadSped(
  service: Pick<SpedFiscalService, "call">,
  { arquivoFilePath, arquivoNome }: SpedFiscalJson,
): Promise<void> {
  if (!arquivoFilePath || !arquivoNome) return;
  const picked = await pick(arquivoNome);
  if (picked === "canceled") return;
  try {
    const answer = await service.call(FileManagerService.downloadFile, { path: arquivoFilePath });
    const file = fileOf(answer);
    if (picked) {
      const writable = await picked.createWritable();
      await writable.write(file);
      // The content reaches the chosen file only when the stream is closed, so a failed `close`
      // has to end in the catch below as well.
      return await writable.close();
    }
    const link = document.createElement("a");
    link.href = URL.createObjectURL(file);
    // The server's name for the file goes before the one in the record.
    link.download = answer.fileName || arquivoNome;
    link.click();
    URL.revokeObjectURL(link.href);
  } catch (error) {
    // The browser has emptied the chosen file already: an empty one must not pass for the real one.
    const isRemoved = picked
      ? await (picked.remove?.().then(
          () => true,
          () => false,
        ) ?? false)
      : true;
    const reason = (error as Error).message || String(error);
    const left = isRemoved ? "" : `. O arquivo "${arquivoNome}" ficou vazio: não o use`;
    $showMessage({
      title: "Download de Arquivo",
      type: "error",
      message: `Erro ao fazer download do arquivo: ${reason}${left}`,
    });
  }
}
