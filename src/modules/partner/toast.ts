import { defineStore } from "pinia";

let timer: ReturnType<typeof setTimeout> | undefined;

/** The one short notice of the partners' pages. */
export const useParceiroToastStore = defineStore("parceiroToast", {
  state: () => ({ text: "", loading: false }),
  actions: {
    show(text: string, ms = 2600): void {
      clearTimeout(timer);
      Object.assign(this, { text, loading: false });
      timer = setTimeout(() => this.hide(), ms);
    },
    /** Stays until the next notice. */
    wait(text: string): void {
      clearTimeout(timer);
      Object.assign(this, { text, loading: true });
    },
    hide(): void {
      clearTimeout(timer);
      Object.assign(this, { text: "", loading: false });
    },
  },
});
