import { inject, type InjectionKey } from "vue";

/** Guards unsaved changes of a page. */
export interface PageGuard {
  hasChanges: () => boolean;
  /** True when the page may close. */
  confirmLeave: () => boolean | Promise<boolean>;
  /** Guards a window in the page, which asks when it is closed too. */
  isWindow?: true;
}

/** The open page in which a screen stands. */
export interface PageHandle {
  /** Organisation in which the page was opened, which never changes. */
  readonly org: string;
  /** Adds a guard that is asked before the tab closes; the returned function removes it. */
  guard(guard: PageGuard): () => void;
  setTitle(title: string, iconClass?: string): void;
  close(): Promise<boolean>;
}

export const pageKey: InjectionKey<PageHandle> = Symbol("page");

/** The page of this screen; nothing in public pages. */
export const usePage = (): PageHandle | undefined => inject(pageKey, undefined);
