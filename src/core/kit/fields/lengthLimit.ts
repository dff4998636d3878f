import { boundsMessage, validationSubject } from "../form/validation";

/** Keeps a pasted text whole, and shows a message if it is too long. The browser would silently cut it at the limit. Typing still ends there. */
export function pasteWhole({ target }: ClipboardEvent): void {
  const field = target as HTMLInputElement | HTMLTextAreaElement;
  const limit = field.maxLength;
  if (limit < 0) return;
  field.removeAttribute("maxlength");
  setTimeout(() => field.setAttribute("maxlength", String(limit)));
}

/** Message for a text beyond the limit. */
export const tooLongMessage = (value: unknown, limit: number | string | undefined, caption?: string) =>
  limit && String(value ?? "").length > Number(limit)
    ? boundsMessage(validationSubject({}, caption), { max: limit }, false)
    : undefined;
