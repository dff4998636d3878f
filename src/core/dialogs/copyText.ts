import type { NoticeOptions } from "@/core/stores/notice";
import { $showMessage } from "./index";

const BY_HAND = "O navegador não deixou copiar. Selecione o texto e use Ctrl+C.";

/** Copies a text. False if the browser refuses, or has no clipboard because the page is not served by https. */
export const isCopied = async (text: string): Promise<boolean> =>
  (await navigator.clipboard?.writeText(text).then(
    () => true,
    () => false,
  )) ?? false;

/** Copies a text for the user, and tells him. */
export async function copyText(text: string, done: NoticeOptions): Promise<void> {
  $showMessage((await isCopied(text)) ? { type: "success", ...done } : { type: "warning", message: BY_HAND });
}
