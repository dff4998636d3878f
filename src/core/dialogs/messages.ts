/** An entry of an error record's list: a text, or a validation entry. */
export type MessageEntry = string | { Message?: string; message?: string };

function messageTexts(list: MessageEntry[] | null | undefined): string[] {
  if (!Array.isArray(list)) return [];
  return list
    .map((entry) => (typeof entry === "string" ? entry : (entry?.Message ?? entry?.message ?? "")))
    .filter((text) => text.trim());
}

/** A message as text. The server's technical words for an ended session are replaced. */
export function messageText(message: unknown): string {
  const text = message == null ? "" : String(message);
  return text === "Invalid Token" ? "Sua sessão expirou. Entre de novo para continuar." : text;
}

/**
 * A message and the list below it, without saying anything twice. Error records repeat their list in the message, joined
 * by bars, and most callers end their sentence with it: a single entry stays there, several become the list.
 */
export function withList(
  message: string,
  list: MessageEntry[] | null | undefined,
): { message: string; messages: string[] } {
  const messages = messageTexts(list);
  const repeated = ["|", "\n"].map((bar) => messages.join(bar)).find((text) => text && message.endsWith(text));
  if (!repeated) return { message, messages };
  return messages.length === 1
    ? { message, messages: [] }
    : { message: message.slice(0, -repeated.length).trim(), messages };
}

/**
 * The title that a message brings along: a short first line of its own, set off by an empty line.
 * A title given by the caller leaves the message as it is.
 */
export function normalizeMessage(message: unknown, title = ""): { message: string; title: string } {
  const text = messageText(message);
  if (title) return { message: text, title };
  const [, first, rest] = /^([^\n]{1,60})\n\s*\n([\s\S]+)$/.exec(text) ?? [];
  return first && !/[.;:,]\s*$/.test(first) ? { message: rest!, title: first.trim() } : { message: text, title: "" };
}
