import { defineStore } from "pinia";
import { ref } from "vue";
import { type MessageEntry, normalizeMessage, withList } from "@/core/dialogs/messages";

export type AlertType = "error" | "warning" | "info" | "success";

export interface AlertOptions {
  message?: string;
  /** Stored HTML, sanitised before it is shown. */
  html?: string;
  title?: string;
  type?: AlertType;
  /** List of an error record, shown below the message. */
  messageList?: MessageEntry[] | null;
  action?: { text: string; onClick?: () => void };
}

const TYPES: readonly AlertType[] = ["error", "warning", "info", "success"];

/** The message box: tells the user something and waits for "OK". */
export const useAlertStore = defineStore("alert", () => {
  const message = ref("");
  const messages = ref<string[]>([]);
  const htmlContent = ref("");
  const title = ref("");
  const messageType = ref<AlertType>("info");
  const okButtonText = ref("OK");
  const actionText = ref("");
  const actionHandler = ref<(() => void) | null>(null);
  const visible = ref(false);
  let closed: (() => void) | undefined;

  /** Shows the box; resolves when the user has closed it. */
  function show(options: AlertOptions): Promise<void> {
    closed?.();
    const normalized = normalizeMessage(options.message, options.title);
    const told = withList(normalized.message, options.messageList);
    message.value = told.message;
    messages.value = told.messages;
    title.value = normalized.title;
    htmlContent.value = options.html ?? "";
    messageType.value = TYPES.find((type) => type === options.type) ?? "info";
    actionText.value = options.action?.text ?? "";
    actionHandler.value = options.action?.onClick ?? null;
    visible.value = true;
    return new Promise((resolve) => (closed = resolve));
  }

  function close() {
    visible.value = false;
    closed?.();
    closed = undefined;
  }

  /** The optional second button: closes the box, then runs its handler. */
  function runAction() {
    const handler = actionHandler.value;
    close();
    handler?.();
  }

  return {
    message,
    messages,
    htmlContent,
    title,
    messageType,
    okButtonText,
    actionText,
    actionHandler,
    visible,
    show,
    close,
    runAction,
  };
});
