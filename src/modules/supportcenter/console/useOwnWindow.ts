import { onBeforeUnmount, shallowRef } from "vue";
import { $showMessage } from "@/core/dialogs";
import { openPictureInPictureWindow, pictureInPictureSupported } from "../shared/pictureInPicture";
import type { Console } from "./state";

/** The open conversation in a small window that stays over all others, while its operator works elsewhere. */
export function useOwnWindow(desk: Console, onSight: () => void) {
  /** Where the conversation is shown; nothing while it is in its page. */
  const place = shallowRef<HTMLElement>();

  async function open(title: string) {
    try {
      const page = await openPictureInPictureWindow({ width: 400, height: 620, title });
      desk.ownWindow.value = page;
      page.addEventListener("focus", onSight);
      page.addEventListener("pagehide", () => (desk.ownWindow.value = place.value = undefined), { once: true });
      place.value = page.document.body;
    } catch (error) {
      console.warn("[SupportCenter Chat] Falha ao abrir a janela da conversa:", error);
      $showMessage({ type: "warning", message: "O navegador não abriu a janela da conversa." });
    }
  }
  const close = () => desk.ownWindow.value?.close();
  onBeforeUnmount(close);

  return { place, open, close, isSupported: pictureInPictureSupported() };
}
