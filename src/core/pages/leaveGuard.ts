import { onBeforeUnmount } from "vue";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { usePage } from "./page";

/** Asks whether unsaved input may be discarded. */
export async function askToLeave(question: string, title: string, leave: string): Promise<boolean> {
  // Wait: the Escape key that opened this question would also answer it.
  await new Promise((done) => setTimeout(done));
  // Type "error" keeps the focus off the button that discards, for users who go on typing without looking.
  return agrees($confirm(question, { title, type: "error", confirmButtonText: leave, cancelButtonText: "Voltar" }));
}

/**
 * Asks before the screen's tab is closed with unsaved changes. Call it in the screen's setup. What stands beside the pages,
 * such as the assistant, is lost with the browser's tab only, and the browser asks.
 */
export function useLeaveGuard(
  hasChanges: () => boolean,
  question = "O que você digitou aqui será perdido.",
  title = "Sair sem salvar?",
  leave = "Sair sem salvar",
): void {
  const release = usePage()?.guard({ hasChanges, confirmLeave: () => askToLeave(question, title, leave) });
  const holdTab = (event: Event) => hasChanges() && event.preventDefault();
  if (!release) window.addEventListener("beforeunload", holdTab);
  onBeforeUnmount(() => {
    release?.();
    window.removeEventListener("beforeunload", holdTab);
  });
}
