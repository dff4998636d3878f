import { defineStore } from "pinia";
import { ref } from "vue";
import { type MessageEntry, messageText, withList } from "@/core/dialogs/messages";

export type NoticeType = "success" | "error" | "warning" | "info";

export interface NoticeOptions {
  title?: string;
  message?: string;
  type?: NoticeType;
  /** Display time in milliseconds. */
  time?: number;
  messageList?: MessageEntry[] | null;
  /** A button on the notice, such as "Desfazer". */
  action?: { text: string; run: () => unknown };
  /** What the notice is about, by which `takeBack` finds it. */
  about?: symbol;
}

export interface Notice {
  id: number;
  title: string;
  message: string;
  type: NoticeType;
  messages: string[];
  time: number;
  action?: NoticeOptions["action"];
  about?: symbol;
}

const TYPES: readonly NoticeType[] = ["success", "error", "warning", "info"];
const MOST_AT_ONCE = 5;

const contentOf = ({ title, message, messages, type }: Notice) => JSON.stringify([title, message, messages, type]);

let successes = 0;
/** Number of success messages so far: text typed before one counts as saved. */
export const successCount = () => successes;

/** Short notices that disappear by themselves. */
export const useNoticeStore = defineStore("notice", () => {
  const notices = ref<Notice[]>([]);
  let lastId = 0;

  function show({ title = "", message = "", type, time, messageList, action, about }: NoticeOptions) {
    const known = TYPES.find((name) => name === type) ?? "info";
    const notice: Notice = {
      id: ++lastId,
      title,
      ...withList(messageText(message), messageList),
      type: known,
      time: time || (known === "error" || known === "warning" || action ? 6000 : 3500),
      action,
      about,
    };
    if (known === "success") successes++;
    // A notice replaces an earlier one with the same content.
    const others = notices.value.filter((other) => contentOf(other) !== contentOf(notice));
    notices.value = [...others.slice(1 - MOST_AT_ONCE), notice];
  }

  function close(id: number) {
    notices.value = notices.value.filter((notice) => notice.id !== id);
  }

  /** Closes what is no longer true. */
  function takeBack(about: symbol) {
    notices.value = notices.value.filter((notice) => notice.about !== about);
  }

  return { notices, show, close, takeBack, showNotification: show };
});
