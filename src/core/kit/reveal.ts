import { nextTick } from "vue";

/** Brings a field into view, whichever tab it stands on, and puts the cursor there. */
export async function revealField(field: HTMLElement): Promise<void> {
  field.dispatchEvent(new CustomEvent("f-reveal", { bubbles: true }));
  await nextTick();
  field.focus();
}
