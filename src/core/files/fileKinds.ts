/** Kinds of stored files, as lists filter and draw them. */
import type { FileJson } from "#schema/filemanager/filemanager_pb.js";

/**
 * The extensions decide the category of a file; they are lower case and without a dot, because
 * extensionOf gives the text to compare in lower case.
 */
interface FileCategory {
  key: "all" | "image" | "video" | "document" | "other";
  label: string;
  icon: string;
  extensions: readonly string[];
  /** Prefixes of the content types. */
  contentTypes: readonly string[];
}

/**
 * "all" and "other" list no extensions, so the search in getFileCategory can't stop at them;
 * "other" comes from its fallback. An extension added to two entries would count for the earlier
 * one.
 */
export const fileCategories: readonly FileCategory[] = [
  { key: "all", label: "Todos", icon: "ri-folder-line", extensions: [], contentTypes: [] },
  {
    key: "image",
    label: "Imagens",
    icon: "ri-image-line",
    extensions: ["jpg", "jpeg", "png", "gif", "bmp", "svg", "webp", "ico", "tiff"],
    contentTypes: ["image/"],
  },
  {
    key: "video",
    label: "Vídeos",
    icon: "ri-video-line",
    extensions: ["mp4", "avi", "mov", "wmv", "mkv", "webm", "flv"],
    contentTypes: ["video/"],
  },
  {
    key: "document",
    label: "Documentos",
    icon: "ri-file-line",
    extensions: ["pdf", "doc", "docx", "xls", "xlsx", "ppt", "pptx", "txt", "csv", "odt", "ods"],
    contentTypes: ["application/pdf", "application/msword", "text/"],
  },
  { key: "other", label: "Outros", icon: "ri-archive-line", extensions: [], contentTypes: [] },
];

type Named = Pick<FileJson, "fileExtension">;

/**
 * The default covers only undefined; the ?? also turns null into an empty text, which no list
 * contains.
 */
const extensionOf = ({ fileExtension = "" }: Named) => (fileExtension ?? "").toLowerCase();

export const getFileCategory = (file: Named): FileCategory["key"] =>
  fileCategories.find(({ extensions }) => extensions.includes(extensionOf(file)))?.key ?? "other";

export const isImageFile = (file: Named): boolean => getFileCategory(file) === "image";
export const isVideoFile = (file: Named): boolean => getFileCategory(file) === "video";

/**
 * Consulted only after PDF, images and videos are ruled out. Extensions missing here, such as
 * "txt" or "pptx", get the plain file icon.
 */
const icons: [icon: string, extensions: string[]][] = [
  ["ri-archive-line", ["zip", "rar", "7z", "gz", "tar"]],
  ["ri-file-excel-2-line", ["xls", "xlsx", "csv", "ods"]],
  ["ri-file-word-2-line", ["doc", "docx", "odt"]],
];

export function getFileIcon(file: Named): string {
  const extension = extensionOf(file);
  if (extension === "pdf") return "ri-file-pdf-2-line";
  if (isImageFile(file)) return "ri-image-line";
  if (isVideoFile(file)) return "ri-video-line";
  return icons.find(([, extensions]) => extensions.includes(extension))?.[0] ?? "ri-file-line";
}

const UNITS = ["B", "KB", "MB", "GB", "TB"];

/** "1,5 KB" */
export function formatFileSize(size?: number | null): string {
  if (!size || size < 0) return "0 B";
  // The power of 1024 that fits into the size: 1536 gives floor(1.06) = 1, hence KB and 1536 /
  // 1024 = "1,5". The minimum keeps sizes of 1024 TB and more within UNITS.
  const step = Math.min(Math.floor(Math.log(size) / Math.log(1024)), UNITS.length - 1);
  const amount = (size / 1024 ** step).toLocaleString("pt-BR", { maximumFractionDigits: 2, useGrouping: false });
  return `${amount} ${UNITS[step]}`;
}
