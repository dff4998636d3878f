import { compressImageFile } from "@/core/format/files";
import { formatBytes } from "@/core/format/text";

/** No SVG: such a file can run scripts when it is opened. */
const IMAGE_TYPES = ["image/jpeg", "image/png", "image/webp", "image/gif"];
export const IMAGE_ACCEPT = IMAGE_TYPES.join(",");
export const NO_IMAGE = "Selecione um arquivo de imagem (jpg, png, webp, gif).";

export const isImage = (file?: File | null): file is File => IMAGE_TYPES.includes(file?.type ?? "");

interface Limits {
  /** Largest size in bytes. */
  maxSize: number;
  compress?: boolean;
  quality: number;
  maxWidth: number;
  maxHeight: number;
}

const STEPS = 5;

/** Scales a picture down until it is within the limits, or refuses it with the reason. */
export async function fitImageFile(
  file: File,
  { maxSize, compress = true, quality, maxWidth, maxHeight }: Limits,
): Promise<File> {
  let result = file;
  for (let step = 0; compress && step < STEPS && (step === 0 || result.size > maxSize); step++) {
    const scale = 0.75 ** step;
    result = await compressImageFile(file, {
      quality: quality * 0.9 ** step,
      maxWidth: maxWidth * scale,
      maxHeight: maxHeight * scale,
    });
  }
  if (result.size > maxSize) {
    throw new Error(`A imagem tem ${formatBytes(result.size)}, e o limite é ${formatBytes(maxSize)}.`);
  }
  return result;
}
