/** What the media gallery holds and hands over. */
export interface GalleryMedia {
  id?: string;
  url?: string;
  thumbnailUrl?: string;
  fileId?: string;
  displayName?: string;
  fileExtension?: string;
  fileSize?: string | number;
  /** "IMAGE" or "VIDEO"; some hosts keep its number. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  mediaType?: any;
  /** "upload", "gallery", "external_import", "external_url", "ai_generated", "canva_import" or "canva_edit". */
  mediaOrigin?: string;
  canvaDesignId?: string;
}

export type CanvaAction = "connect" | "import" | "edit" | "sync";

export interface GeneratedImage {
  url?: string;
  fileId?: string;
  fileName?: string;
  fileExtension?: string;
  fileSize?: number;
  mediaType?: string;
}

export const extensionOf = (name = ""): string => /\.([^.]+)$/.exec(name)?.[1] ?? "";
export const isFilmAddress = (address = ""): boolean =>
  /\.(mp4|webm|mov)(\?|$)|youtube\.com|youtu\.be|vimeo\.com/i.test(address);
export const getMediaType = (address = ""): "VIDEO" | "IMAGE" => (isFilmAddress(address) ? "VIDEO" : "IMAGE");
