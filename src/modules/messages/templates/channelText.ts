/*
 * Converts a template's text when it moves between e-mail, which is HTML, and a channel of plain
 * text.
 */
import { escapeHtml } from "@/core/format/html";
import { plainTextOf } from "@/modules/messages/shared/plainText";

const MAIL = "CHANNEL_EMAIL";

/** A template's text on another channel: only e-mails are HTML. */
export function textForChannel(content: string, from: string | undefined, to: string | undefined): string {
  // Two channels that are both not e-mail also count as equal here, so their text passes through
  // unescaped.
  if ((from === MAIL) === (to === MAIL) || !content.trim()) return content;
  if (from === MAIL) return plainTextOf(content);
  // Escaping comes before the line breaks, or the inserted tags would be escaped as well.
  return content
    .split(/\n{2,}/)
    .map((paragraph) => `<p>${escapeHtml(paragraph).replace(/\n/g, "<br>")}</p>`)
    .join("");
}
