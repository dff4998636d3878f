import { nextTick } from "vue";

const other: Record<string, string> = { ia: "chatbot" };

/** Brings the part of the page into view that the address names. */
export async function showSection(root: HTMLElement | null | undefined, name: unknown): Promise<void> {
  if (!name) return;
  await nextTick();
  root
    ?.querySelector(`[data-section="${CSS.escape(other[String(name)] ?? String(name))}"]`)
    ?.scrollIntoView({ block: "start" });
}
