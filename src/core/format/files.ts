/** The file as a data address: "data:image/png;base64,…". */
export function toBase64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error("O arquivo não pôde ser lido."));
    reader.readAsDataURL(file);
  });
}

/** The file's content in base64, without the prefix of a data address. */
export async function getBase64(file: Blob): Promise<string> {
  const address = await toBase64(file);
  return address.slice(address.indexOf(",") + 1);
}

interface CompressOptions {
  /** From 0 to 1; counts for JPEG and WebP. */
  quality?: number;
  /** In pixels; wider pictures are scaled down. */
  maxWidth?: number;
  maxHeight?: number;
}

/** A smaller file of the same picture, or the file itself when that cannot be had. Rejects what is no picture. */
export async function compressImageFile(
  file: File,
  { quality = 0.8, maxWidth = 1920, maxHeight = Infinity }: CompressOptions = {},
): Promise<File> {
  const picture = await createImageBitmap(file).catch(() => {
    throw new Error("A imagem não pôde ser lida.");
  });
  const scale = Math.min(1, maxWidth / picture.width, maxHeight / picture.height);
  const canvas = document.createElement("canvas");
  canvas.width = Math.round(picture.width * scale);
  canvas.height = Math.round(picture.height * scale);
  canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  const smaller = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, file.type, quality));
  // Browsers that cannot write the type answer with another one: keep the original file then.
  if (!smaller || smaller.type !== file.type || smaller.size >= file.size) return file;
  return new File([smaller], file.name, { type: file.type, lastModified: file.lastModified });
}

const SMALL = 480;

/** A small copy of a picture for lists, as a data address; empty where it would save nothing, or cannot be had. */
export async function smallCopyOf(content: Blob): Promise<string> {
  if (!/^image\/(jpeg|png|webp)$/.test(content.type)) return "";
  const picture = await createImageBitmap(content).catch(() => undefined);
  if (!picture) return "";
  const scale = SMALL / Math.min(picture.width, picture.height);
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [Math.round(picture.width * scale), Math.round(picture.height * scale)];
  if (scale < 1) canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  const small = scale < 1 && (await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/webp", 0.8)));
  return small && small.size < content.size ? toBase64(small) : "";
}

/** The bytes behind a base64 text. */
export const fromBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));

/** Hands a file to the browser as a download. */
export function downloadFile(content: Blob, name: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(content);
  link.download = name;
  link.click();
  // Revoke the address later: the download reads it only after this step.
  setTimeout(() => URL.revokeObjectURL(link.href), 30_000);
}
