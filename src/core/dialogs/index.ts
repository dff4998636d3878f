import type { Pinia } from "pinia";
import type { Plugin } from "vue";
import { type AlertOptions, type AlertType, useAlertStore } from "@/core/stores/alert";
import { type ConfirmAnswer, type ConfirmOptions, useConfirmStore } from "@/core/stores/confirm";
import { type NoticeOptions, type NoticeType, useNoticeStore } from "@/core/stores/notice";
import { type PrintCall, usePrintStore } from "@/core/stores/prints";
import type { MessageEntry } from "./messages";
import { holdSecondClicks } from "./secondClicks";

/** Asks a question; resolves with "confirm" or "extra", rejects when the user cancels. */
export function $confirm(
  message: string,
  titleOrOptions?: string | ConfirmOptions,
  options?: ConfirmOptions,
): Promise<ConfirmAnswer> {
  const named =
    typeof titleOrOptions === "string" ? { title: titleOrOptions, ...options } : { ...titleOrOptions, ...options };
  return useConfirmStore().show({ ...named, message });
}

/** Tells the user something that must be acknowledged. */
export function $alert({
  text,
  title,
  html,
  icon,
  messageList,
  action,
}: {
  text?: string;
  title?: string;
  html?: string;
  icon?: AlertType;
  messageList?: MessageEntry[] | null;
  action?: AlertOptions["action"];
}): Promise<void> {
  return useAlertStore().show({ message: text, title, html, type: icon, messageList, action });
}

/** Shows a short notice, which does not wait for an answer. */
export function $showMessage(messageOrOptions: string | NoticeOptions, title?: string, type?: NoticeType): void {
  useNoticeStore().show(
    typeof messageOrOptions === "string" ? { message: messageOrOptions, title, type } : messageOrOptions,
  );
}

/** `$showMessage` in its shortest form. */
export function $notify(text: string, type?: NoticeType): void {
  useNoticeStore().show({ message: text, type });
}

/**
 * Opens what a module prints: its report key, the data, the layout's name, the title, a function that gets the data for
 * the chosen layout, and the name for saved files. With an empty key the data are a finished page, or bring their layout.
 */
export function $showReport(
  key: string | null | undefined,
  data: unknown,
  name?: string | null,
  title?: string | null,
  provider?: PrintCall["provider"],
  fileName?: string | null,
): void {
  usePrintStore().show({ key: key ?? "", data, name, title, provider, fileName });
}

/** Makes these functions available in every template. */
export const dialogPlugin: Plugin<[{ pinia: Pinia }]> = {
  install(app, { pinia }) {
    // Create the stores now, so that they belong to this application.
    useConfirmStore(pinia);
    useAlertStore(pinia);
    useNoticeStore(pinia);
    usePrintStore(pinia);
    holdSecondClicks();
    Object.assign(app.config.globalProperties, { $confirm, $alert, $showMessage, $notify, $showReport });
  },
};

declare module "vue" {
  interface ComponentCustomProperties {
    $confirm: typeof $confirm;
    $alert: typeof $alert;
    $showMessage: typeof $showMessage;
    $notify: typeof $notify;
    $showReport: typeof $showReport;
  }
}
