import { nextTick } from "vue";

/** Whoever taps a button at the lower edge is brought to what it waits for, which may lie beyond the screen. */
export async function pointTo(selector: string): Promise<void> {
  await nextTick();
  const place = document.querySelector<HTMLElement>(selector);
  place?.scrollIntoView({ block: "center", behavior: "smooth" });
  place?.focus({ preventScroll: true });
}
