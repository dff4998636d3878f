import { onBeforeUnmount } from "vue";
import { $confirm } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";
import { usePage } from "./page";

/** True when what was typed may be lost. */
export async function askToLeave(question: string, title: string, leave: string): Promise<boolean> {
  // The Escape that brought the question would answer it as well.
  await new Promise((done) => setTimeout(done));
  // Grave, so that whoever types on without looking does not press the button that throws the text away.
  return agrees($confirm(question, { title, type: "error", confirmButtonText: leave, cancelButtonText: "Voltar" }));
}

/** Asks before the screen's tab closes with work in it. Called while the screen is being set up. */
export function useLeaveGuard(hasChanges: () => boolean, question: string, title: string, leave: string): void {
  const release = usePage()?.guard({ hasChanges, confirmLeave: () => askToLeave(question, title, leave) });
  onBeforeUnmount(() => release?.());
}
