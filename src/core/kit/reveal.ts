import { nextTick } from "vue";

const LATEST = 3000;

/** Reveals the field or group with this caption as soon as it is drawn, for links from other pages. */
export async function revealCaption(root: ParentNode, caption: string): Promise<void> {
  for (const end = performance.now() + LATEST; performance.now() < end;) {
    const heading = [...root.querySelectorAll<HTMLElement>("label, legend, h2, h3")].find(
      (element) => element.textContent?.replace("*", "").trim() === caption && element.checkVisibility(),
    );
    if (heading) {
      heading.scrollIntoView({ block: "center" });
      const own = heading instanceof HTMLLabelElement ? heading.control : null;
      (own ?? heading.parentElement?.querySelector<HTMLElement>("input, select, textarea, button"))?.focus({
        preventScroll: true,
      });
      return;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

/** Scrolls to a field, opens its tab, and focuses it. */
export async function revealField(field: HTMLElement): Promise<void> {
  field.dispatchEvent(new CustomEvent("f-reveal", { bubbles: true }));
  await nextTick();
  field.focus();
}
