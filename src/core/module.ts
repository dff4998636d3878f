import type { RouteMeta, RouteRecordRaw } from "vue-router";
import type { Permission, Resource } from "#schema/permissions.ts";
import type { Command } from "@/core/commands";
import type { ScreenLoader } from "@/core/screens";
import type { MenuBuilder, MenuEntry } from "@/core/stores/menu";
import type { OrgRecord } from "@/core/stores/app";
import { menuGroups } from "./menu/groups";

/** A component that a module adds to a named place of the frame, or of another module's screen. */
export interface Guest {
  /** Unique in its place; a place may ask for one guest by this name. */
  key: string;
  component: ScreenLoader;
  /** Caption, where the place shows one (a tab, a panel). */
  text?: string;
  icon?: string;
  /** Position, smallest first; 100 when missing. */
  order?: number;
  /** Whether the company has it; missing: always. */
  visible?: (org: OrgRecord) => boolean;
  /** Whether the guest applies to a record, in places around one. */
  suits?: (record: object) => boolean;
}

export interface NotificationClick {
  url: string;
  action?: string;
  data?: Record<string, unknown>;
}

/** A screen, declared once for its route, its menu entry, and the name under which dialogs open it. */
export interface Page {
  name: string;
  path: string;
  title: string;
  icon?: string;
  /** Prefix of the permission keys, such as "estoque.inventario"; the permission to consult opens the screen. */
  right?: Resource;
  /** Replaces `right` if another permission, or one of several, opens the screen. */
  permission?: Permission | readonly Permission[];
  /** Menu group of the entry; missing: the menu has none. */
  group?: keyof typeof menuGroups;
  /** Caption in the menu, if it differs from the title. */
  menuTitle?: string | (() => string);
  description?: string;
  /** Synonyms of the title for the menu's search. */
  alsoCalled?: string[];
  /** Further keywords for the menu's search. */
  searchText?: string;
  order?: number;
  badgeRoutes?: string[];
  /** Whether the company's menu has the entry; missing: always. */
  when?: (org: OrgRecord) => boolean;
  /** Further `meta` for the route. */
  meta?: RouteMeta;
  load: ScreenLoader;
}

export const screen = (name: string, page: Omit<Page, "name">): Page => ({ name, ...page });

/** What the entry file of a module, `modules/<name>/module.ts`, brings. Every member is optional but the key. */
export interface ModuleDefinition {
  key: string;
  /** Further routes, which are no plain screens. */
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
  /** Commands that the module adds to other modules' screens, by the screen's name. */
  commands?: Record<string, Command<never>[]>;
  /** Called for each organisation that becomes current; the returned function is called when it no longer is. */
  onOrg?: (org: OrgRecord) => void | (() => void);
  /** Handles the click on a notification; true if it was the module's. */
  onNotificationClick?: (click: NotificationClick) => boolean | Promise<boolean>;
}

const routeOf = ({ path, name, title, icon, right, permission, meta, load }: Page): RouteRecordRaw => ({
  path,
  name,
  component: load as RouteRecordRaw["component"] & object,
  meta: {
    title,
    ...(icon && { iconClass: icon }),
    ...(right && { permission: `${right}.consulta` }),
    ...(permission && { permission: [permission].flat().join(" ") }),
    ...meta,
  },
});

const entryOf = ({ path, menuTitle, description, alsoCalled, searchText, order, badgeRoutes }: Page): MenuEntry => ({
  // Remove an optional parameter: a menu entry opens the screen, not a record.
  route: path.replace(/\/:[^/]*\?$/, ""),
  ...(menuTitle && { text: (typeof menuTitle === "string" ? menuTitle : menuTitle()) || undefined }),
  ...(description && { description }),
  ...(alsoCalled && { alsoCalled }),
  ...(searchText && { searchText }),
  ...(order !== undefined && { order }),
  ...(badgeRoutes && { badgeRoutes }),
});

function menuOf(key: string, pages: readonly Page[]): Record<string, MenuBuilder> {
  const groups = [...new Set(pages.flatMap(({ group }) => group ?? []))];
  return Object.fromEntries(
    groups.map((group) => [
      `${key}:${group}`,
      (org) => ({
        ...menuGroups[group],
        items: pages.filter((page) => page.group === group && (page.when?.(org) ?? true)).map(entryOf),
      }),
    ]),
  );
}

export const defineModule = ({
  pages = [],
  ...definition
}: ModuleDefinition & { pages?: readonly Page[] }): ModuleDefinition => ({
  ...definition,
  routes: [...pages.map(routeOf), ...(definition.routes ?? [])],
  menu: { ...menuOf(definition.key, pages), ...definition.menu },
  screens: { ...Object.fromEntries(pages.map(({ name, load }) => [name, load])), ...definition.screens },
});
