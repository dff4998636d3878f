/*
 * Holds the state of one dialog and lets callers await its outcome. Both show and confirm fill in
 * defaults and go through _open, which stores the texts along with the resolver of a new promise;
 * answer closes the dialog and settles that promise.
 */
import { defineStore } from "pinia";

export type MessageType = "info" | "warning" | "success" | "danger";

interface Message {
  title: string;
  message: string;
  type?: MessageType;
  confirmLabel?: string;
}

type Answer = (value: boolean) => void;

/** The one dialog of the portals. A new message answers an open question with "no". */
export const usePortalMessageStore = defineStore("portalMessage", {
  state: () => ({
    open: false,
    title: "",
    message: "",
    type: "info" as MessageType,
    confirmLabel: "OK",
    /** Empty: no cancel button. */
    cancelLabel: "",
    resolve: null as Answer | null,
  }),
  actions: {
    show({ title, message, type = "info", confirmLabel = "OK" }: Message): Promise<boolean> {
      return this._open({ title, message, type, confirmLabel, cancelLabel: "" });
    },
    confirm({
      title,
      message,
      type = "warning",
      confirmLabel = "Confirmar",
      cancelLabel = "Cancelar",
    }: Message & { cancelLabel?: string }): Promise<boolean> {
      return this._open({ title, message, type, confirmLabel, cancelLabel });
    },
    _open(options: Required<Message> & { cancelLabel: string }): Promise<boolean> {
      // Must come before the resolver is replaced below, or whoever awaits the earlier question
      // would wait forever.
      this.resolve?.(false);
      Object.assign(this, options, { open: true });
      return new Promise((resolve) => (this.resolve = resolve));
    },
    answer(value: boolean): void {
      const { resolve } = this;
      this.open = false;
      // Cleared so that a second answer to the same question finds no resolver and does nothing.
      this.resolve = null;
      resolve?.(value);
    },
  },
});
