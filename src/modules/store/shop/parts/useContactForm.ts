import { ref } from "vue";
import { failureText } from "../api";

/** A visitor leaves a contact: sent once at a time, and he reads what is wrong with it or why it did not arrive. */
export function useContactForm() {
  const [isSending, isDone, fault] = [ref(false), ref(false), ref("")];

  async function submit(wrong: string, send: () => Promise<unknown>): Promise<void> {
    fault.value = wrong;
    if (wrong || isSending.value) return;
    isSending.value = true;
    isDone.value = false;
    try {
      await send();
      isDone.value = true;
    } catch (failure) {
      fault.value = failureText(failure);
    } finally {
      isSending.value = false;
    }
  }

  return { isSending, isDone, fault, submit };
}
