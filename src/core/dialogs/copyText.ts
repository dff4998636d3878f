import type { NoticeOptions } from "@/core/stores/notice";
import { $showMessage } from "./index";

const BY_HAND = "O navegador não deixou copiar. Selecione o texto e use Ctrl+C.";

/** Copies a text for the user, and tells him. Browsers may keep the clipboard to themselves, and have none without https. */
export async function copyText(text: string, done: NoticeOptions): Promise<void> {
  const isCopied = await navigator.clipboard?.writeText(text).then(
    () => true,
    () => false,
  );
  $showMessage(isCopied ? { type: "success", ...done } : { type: "warning", message: BY_HAND });
}
