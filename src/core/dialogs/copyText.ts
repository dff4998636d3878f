import type { NoticeOptions } from "@/core/stores/notice";
import { $showMessage } from "./index";

const BY_HAND = "O navegador não deixou copiar. Selecione o texto e use Ctrl+C.";

/** Whether the text is copied: browsers may keep the clipboard to themselves, and have none without https. */
export const isCopied = async (text: string): Promise<boolean> =>
  (await navigator.clipboard?.writeText(text).then(
    () => true,
    () => false,
  )) ?? false;

/** Copies a text for the user, and tells him. */
export async function copyText(text: string, done: NoticeOptions): Promise<void> {
  $showMessage((await isCopied(text)) ? { type: "success", ...done } : { type: "warning", message: BY_HAND });
}
