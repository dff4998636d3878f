import { onBeforeUnmount } from "vue";
import { $confirm } from "@/core/dialogs";
import { usePage } from "./page";

/** Asks before the screen's tab closes with work in it. Called while the screen is being set up. */
export function useLeaveGuard(hasChanges: () => boolean, question: string, title: string, leave: string): void {
  const confirmLeave = () =>
    $confirm(question, { title, type: "warning", confirmButtonText: leave, cancelButtonText: "Voltar" }).then(
      () => true,
      () => false,
    );
  const release = usePage()?.guard({ hasChanges, confirmLeave });
  onBeforeUnmount(() => release?.());
}
