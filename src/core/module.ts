import type { ScreenLoader } from "@/core/screens";
import type { RouteRecordRaw } from "vue-router";
import type { MenuBuilder } from "@/core/stores/menu";
import type { OrgRecord } from "@/core/stores/app";

/** Something that a module adds to a named place of the shell or of another module's screen. */
export interface Guest {
  /** Unique in its place; a place may ask for one guest by this name. */
  key: string;
  component: ScreenLoader;
  /** Caption, where the place shows one (a tab, a panel). */
  text?: string;
  icon?: string;
  /** Smaller first; 100 when missing. */
  order?: number;
  /** Missing: always there. */
  visible?: (org: OrgRecord) => boolean;
  /** In a place around a record that asks for it: whether the guest has to do with this record. */
  suits?: (record: object) => boolean;
}

export interface NotificationClick {
  url: string;
  action?: string;
  data?: Record<string, unknown>;
}

/** What the entry file of a module, `modules/<name>/module.ts`, brings. Every member is optional but the key. */
export interface ModuleDefinition {
  key: string;
  routes?: RouteRecordRaw[];
  /** Menu groups by key. Groups of the same `name` from several modules become one. */
  menu?: Record<string, MenuBuilder>;
  /** Screens that lookups and dialogs open by name. */
  screens?: Record<string, ScreenLoader>;
  /**
   * Guests by place: "topbar", "layout" (there on every screen, such as a wizard), "home" (cards of the start page, which
   * show nothing that is not so), "Person:tabs", "Config:panels", "Config:tabs", …
   */
  guests?: Record<string, Guest[]>;
  /** Runs for each organisation that becomes the current one; the function it returns runs when that ends. */
  onOrg?: (org: OrgRecord) => void | (() => void);
  /** True when the module took the click on a notification. */
  onNotificationClick?: (click: NotificationClick) => boolean | Promise<boolean>;
}

export const defineModule = (definition: ModuleDefinition) => definition;
