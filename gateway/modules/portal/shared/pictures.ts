/** Pictures sent by customers, whose type is checked by their content and not by their name. */
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";
import { invalid } from "../../../core/errors.ts";

export const MOST_BYTES = 5 * 1024 * 1024;

const kinds = [
  {
    contentType: "image/jpeg",
    extension: "jpg",
    fits: (bytes: Buffer) => bytes.subarray(0, 3).toString("hex") === "ffd8ff",
  },
  {
    contentType: "image/png",
    extension: "png",
    fits: (bytes: Buffer) => bytes.subarray(0, 8).toString("hex") === "89504e470d0a1a0a",
  },
  {
    contentType: "image/webp",
    extension: "webp",
    fits: (bytes: Buffer) =>
      bytes.subarray(0, 4).toString("latin1") === "RIFF" && bytes.subarray(8, 12).toString("latin1") === "WEBP",
  },
];

export function readPicture(file = "", fileName = ""): FileJson {
  const base64Content = file.replace(/^data:[^,]*,/, "");
  // Estimates the size from the text length before decoding. Exactly 5 MB takes 6990508
  // characters, which gives 5242881, so the 3 extra bytes leave room for padding.
  if (base64Content.length * 0.75 > MOST_BYTES + 3) throw invalid("A foto passa de 5 MB.", "file");
  // 64 characters decode to 48 bytes, and the longest check needs 12.
  const kind = kinds.find(({ fits }) => fits(Buffer.from(base64Content.slice(0, 64), "base64")));
  if (!kind) throw invalid("Envie a foto em JPG, PNG ou WebP.", "file");
  // The sender's extension is replaced by that of the detected kind: "gato.txt" with PNG content
  // becomes "gato.png".
  const name =
    fileName
      .trim()
      .replace(/\.[^.]*$/, "")
      .slice(0, 100) || "foto";
  return { fileName: `${name}.${kind.extension}`, contentType: kind.contentType, base64Content };
}
