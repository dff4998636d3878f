import type { InjectionKey, Ref } from "vue";

export type PaneName = string | number;

export interface PaneProps {
  name?: PaneName;
  title?: string;
  caption?: string;
  label?: string;
  icon?: string;
  /** Number or short text beside the caption. */
  count?: PaneName;
  disabled?: boolean;
  visible?: boolean;
  /** Draws the content at the first showing only. Fields in it are not checked before. */
  lazy?: boolean;
}

export interface Pane {
  id: string;
  props: Readonly<PaneProps>;
  element: () => HTMLElement | null;
}

interface TabSet {
  register(pane: Pane): () => void;
  sort(): void;
  select(pane: Pane): void;
  current: Readonly<Ref<Pane | undefined>>;
  tabId(pane: Pane): string;
}

export const TABS: InjectionKey<TabSet> = Symbol("tabs");
