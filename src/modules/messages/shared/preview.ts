/** What of a message its preview shows. */
import { escapeHtml } from "@/core/format/html";

/** A message as its recipient gets it, with its variables filled in. */
export interface MessagePreviewData {
  /** "email", or the name of a chat channel. */
  channel?: string;
  renderedSubject?: string;
  renderedHtml?: string;
  renderedText?: string;
}

/** A message of the register, or a creative of marketing. */
export interface PreviewSource {
  channel?: string;
  templateType?: string;
  title?: string;
  subject?: string;
  content?: string;
  htmlContent?: string;
  textContent?: string;
  imageUrl?: string;
}

interface ShownMessage {
  isEmail: boolean;
  subject: string;
  html: string;
  text: string;
  image: string;
}

const isMail = (channel?: string) => /^(channel_)?email$/i.test(channel ?? "");

export function shownMessage(preview: MessagePreviewData = {}, source: PreviewSource = {}): ShownMessage {
  const isEmail = isMail(preview.channel ?? source.templateType ?? source.channel);
  const isRendered = Boolean(preview.renderedHtml || preview.renderedText || preview.renderedSubject);
  const {
    title,
    subject = title,
    content = "",
    htmlContent = isEmail ? content : "",
    textContent = isEmail ? "" : content,
  } = source;
  return {
    isEmail,
    subject: (isRendered ? preview.renderedSubject : subject) ?? "",
    html: (isRendered ? preview.renderedHtml : htmlContent) ?? "",
    text: (isRendered ? preview.renderedText : textContent) ?? "",
    image: source.imageUrl ?? "",
  };
}

const marks: [mark: string, tag: string][] = [
  ["\\*", "strong"],
  ["_", "em"],
  ["~", "s"],
];

/** A chat text with the marks that WhatsApp knows: *bold*, _italic_ and ~struck out~. */
export const chatHtml = (text: string): string =>
  marks.reduce(
    (html, [mark, tag]) =>
      html.replace(
        new RegExp(`(?<![\\p{L}\\d])${mark}(?=\\S)([^\\n]*?\\S)${mark}(?![\\p{L}\\d])`, "gu"),
        `<${tag}>$1</${tag}>`,
      ),
    escapeHtml(text),
  );
