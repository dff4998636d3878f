/*
 * Holds the state of a single confirmation box and turns the user's choice into a promise. Opening
 * it fills the texts, makes the box visible and stores the promise's two callbacks; settling hides
 * it and calls one of them. Since there is one box for all callers, a new question takes the place
 * of an open one.
 */
import { defineStore } from "pinia";
import { ref } from "vue";

export type ConfirmType = "error" | "warning" | "info" | "success" | "question";
/**
 * Cancelling is missing here because it arrives as a rejection, which callers must catch.
 */
export type ConfirmAnswer = "confirm" | "extra";
export type ConfirmButtonType = "primary" | "secondary" | "danger" | "warning" | "success" | "default";

export interface ConfirmOptions {
  message?: string;
  title?: string;
  confirmButtonText?: string;
  cancelButtonText?: string;
  /** Caption of a third button; missing: none. */
  extraButtonText?: string;
  extraButtonType?: ConfirmButtonType;
  /** Icon class, "ri-save-line". */
  confirmButtonIcon?: string;
  type?: ConfirmType;
}

const TYPES: readonly ConfirmType[] = ["error", "warning", "info", "success", "question"];

/** The confirmation: asks a question. Resolves with "confirm" or "extra", and rejects when the user cancels. */
export const useConfirmStore = defineStore("confirm", () => {
  const message = ref("");
  const title = ref("");
  const confirmButtonText = ref("Sim");
  const cancelButtonText = ref("Não");
  const extraButtonText = ref("");
  const extraButtonType = ref<ConfirmButtonType>("secondary");
  const confirmButtonIcon = ref("");
  const messageType = ref<ConfirmType>("question");
  const visible = ref(false);
  const resolve = ref<((answer: ConfirmAnswer) => void) | null>(null);
  const reject = ref<((reason: "cancel") => void) | null>(null);

  function show(options: ConfirmOptions): Promise<ConfirmAnswer> {
    // A question that replaces an open one cancels it, so that no caller waits for ever.
    reject.value?.("cancel");
    message.value = options.message ?? "";
    title.value = options.title ?? "";
    // An empty caption also falls back, as a button needs a text; for the extra button below,
    // empty means that there is none.
    confirmButtonText.value = options.confirmButtonText || "Sim";
    cancelButtonText.value = options.cancelButtonText || "Não";
    extraButtonText.value = options.extraButtonText ?? "";
    extraButtonType.value = options.extraButtonType ?? "secondary";
    confirmButtonIcon.value = options.confirmButtonIcon ?? "";
    // A type outside the list becomes "question".
    messageType.value = TYPES.find((type) => type === options.type) ?? "question";
    visible.value = true;
    // The executor runs at once, so both callbacks are in place before the caller gets the
    // promise.
    return new Promise((onAnswer, onCancel) => {
      resolve.value = onAnswer;
      reject.value = onCancel;
    });
  }

  function settle(answer: ConfirmAnswer | "cancel") {
    visible.value = false;
    // Taken out before the fields are cleared; a second call then finds null and does nothing.
    const [onAnswer, onCancel] = [resolve.value, reject.value];
    resolve.value = reject.value = null;
    if (answer === "cancel") onCancel?.("cancel");
    else onAnswer?.(answer);
  }

  return {
    message,
    title,
    confirmButtonText,
    cancelButtonText,
    extraButtonText,
    extraButtonType,
    confirmButtonIcon,
    messageType,
    visible,
    resolve,
    reject,
    show,
    settle,
  };
});
