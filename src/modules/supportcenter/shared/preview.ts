/** The short text that stands for a message in lists, notices and quotes; for both sides. */
import { messageTokens } from "./markup.ts";
import { parsePix, pixText } from "./pixText.ts";

interface PreviewedFile {
  name?: string;
  contentType?: string;
  format?: string;
}

interface Previewed {
  content?: string;
  attachments?: readonly PreviewedFile[];
  deleted?: boolean;
  gif?: boolean;
  sharedContacts?: readonly unknown[];
}

const LENGTH = 160;

/** What every browser shows, and the server hands out as a picture; anything else is a file to download. */
export const isPicture = (type = ""): boolean => /^image\/(jpeg|png|webp|gif)$/i.test(type);

function fileText({ name = "", contentType, format }: PreviewedFile): string {
  const type = contentType || format || "";
  if (isPicture(type)) return "Foto";
  if (type.startsWith("audio/")) return "Mensagem de voz";
  if (type.startsWith("video/")) return "Vídeo";
  return name ? `Arquivo ${name}` : "Arquivo";
}

export function previewText({ content = "", attachments = [], deleted, gif, sharedContacts = [] }: Previewed): string {
  if (deleted) return "Mensagem apagada";
  const pix = parsePix(content);
  if (pix) return pixText(pix);
  // Without the signs of its styles, as the conversation shows it.
  const bare = messageTokens(content.slice(0, 8 * LENGTH)).map(({ texto }) => texto);
  const text = bare.join("").replace(/\s+/g, " ").trim();
  if (sharedContacts.length || /^Contato: /.test(text))
    return text.replace(/^Contato: /, "Contato de ").slice(0, LENGTH);
  if (text) return text.length > LENGTH ? `${text.slice(0, LENGTH - 1).trimEnd()}…` : text;
  if (attachments.length > 1) return `${attachments.length} arquivos`;
  return attachments.length ? (gif ? "GIF" : fileText(attachments[0])) : "";
}

/** The first of a person's names, as colleagues call him. */
export const shortName = (name = ""): string => name.trim().split(/\s+/)[0] ?? "";

/** What a list says of the last message: an operator's own begins with his name. */
export function listPreview(message: Previewed & { senderType?: string; senderName?: string }): string {
  const text = previewText(message);
  const name = message.senderType === "operator" ? shortName(message.senderName) : "";
  return name && text ? `${name}: ${text}` : text;
}
