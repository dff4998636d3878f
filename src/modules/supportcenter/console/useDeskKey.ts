import { onActivated, onBeforeUnmount, onDeactivated, onMounted } from "vue";
import { openWindows } from "@/core/kit/dialog/topWindow";

/** A key that works wherever the cursor stands on the page, but in no window over it. */
export function useDeskKey(key: string, work: () => unknown): void {
  const onKeydown = (event: KeyboardEvent) => {
    if (event.key !== key || event.ctrlKey || event.altKey || event.metaKey || event.shiftKey) return;
    if (openWindows().length) return;
    event.preventDefault();
    if (!event.repeat) work();
  };
  const listen = () => window.addEventListener("keydown", onKeydown);
  const rest = () => window.removeEventListener("keydown", onKeydown);
  onMounted(listen);
  onActivated(listen);
  onDeactivated(rest);
  onBeforeUnmount(rest);
}
