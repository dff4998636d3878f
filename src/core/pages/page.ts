import { inject, type InjectionKey } from "vue";

/** Unsaved work in a page: whether there is any, and the question before it is given up. */
export interface PageGuard {
  hasChanges: () => boolean;
  /** True when the page may close. */
  confirmLeave: () => boolean | Promise<boolean>;
}

/** The open page in which a screen stands. */
export interface PageHandle {
  /** Organisation in which the page was opened; it stays there. */
  readonly org: string;
  /** Asked before the tab closes; returns the call that takes the guard away. */
  guard(guard: PageGuard): () => void;
  setTitle(title: string, iconClass?: string): void;
  close(): Promise<boolean>;
}

export const pageKey: InjectionKey<PageHandle> = Symbol("page");

/** The page of this screen; nothing in public pages. */
export const usePage = (): PageHandle | undefined => inject(pageKey, undefined);
