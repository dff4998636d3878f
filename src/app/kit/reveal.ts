import { nextTick } from "vue";

/** Asked of an element whose tab must come to the front. */
export const REVEAL = "f-reveal";

/** Brings a field into view, whichever tab it stands on, and puts the cursor there. */
export async function revealField(field: HTMLElement): Promise<void> {
  field.dispatchEvent(new CustomEvent(REVEAL, { bubbles: true }));
  await nextTick();
  field.focus();
}
