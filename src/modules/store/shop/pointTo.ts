import { nextTick } from "vue";

/** Scrolls to a field that is still to be filled in, which may lie beyond the screen. */
export async function pointTo(selector: string): Promise<void> {
  await nextTick();
  const place = document.querySelector<HTMLElement>(selector);
  place?.scrollIntoView({ block: "center", behavior: "smooth" });
  place?.focus({ preventScroll: true });
}
