import { boundsMessage, validationSubject } from "../form/validation";

/**
 * Keeps a pasted text whole. The browser would cut it at the field's limit, and nobody would see that its end is gone;
 * so it stands there with a message. Typing ends at the limit as ever.
 */
export function pasteWhole({ target }: ClipboardEvent): void {
  const field = target as HTMLInputElement | HTMLTextAreaElement;
  const limit = field.maxLength;
  if (limit < 0) return;
  field.removeAttribute("maxlength");
  setTimeout(() => field.setAttribute("maxlength", String(limit)));
}

/** What to say about a text beyond the limit. */
export const tooLongMessage = (value: unknown, limit: number | string | undefined, caption?: string) =>
  limit && String(value ?? "").length > Number(limit)
    ? boundsMessage(validationSubject({}, caption), { max: limit }, false)
    : undefined;
