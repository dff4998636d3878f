import type { RouteMeta, RouteRecordRaw } from "vue-router";
import type { Permission, Resource } from "#schema/permissions.ts";
import type { Command } from "@/core/commands";
import type { ScreenLoader } from "@/core/screens";
import type { MenuBuilder, MenuEntry } from "@/core/stores/menu";
import type { OrgRecord } from "@/core/stores/app";
import { menuGroups } from "./menu/groups";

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

/** A screen, said once: from it follow its route, its entry in the menu and the name under which dialogs open it. */
export interface Page {
  name: string;
  path: string;
  title: string;
  icon?: string;
  /** Whoever may see it: the prefix of its permission keys, such as "estoque.inventario". */
  right?: Resource;
  /** In place of `right`, where another key than that of consulting decides, or one of several. */
  permission?: Permission | readonly Permission[];
  /** Group of the menu that shows it; missing: none does. */
  group?: keyof typeof menuGroups;
  /** The screen's caption in the menu, where it is another than the title. */
  menuTitle?: string | (() => string);
  description?: string;
  /** What people call it too; the menu's search takes it as its name. */
  alsoCalled?: string[];
  /** Further words by which the menu's search finds it. */
  searchText?: string;
  order?: number;
  badgeRoutes?: string[];
  /** Whether the company's menu shows it; missing: always. */
  when?: (org: OrgRecord) => boolean;
  /** What else the router has to know. */
  meta?: RouteMeta;
  load: ScreenLoader;
}

export const screen = (name: string, page: Omit<Page, "name">): Page => ({ name, ...page });

/** What the entry file of a module, `modules/<name>/module.ts`, brings. Every member is optional but the key. */
export interface ModuleDefinition {
  key: string;
  /** Routes that are more than a screen. */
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
  /** What else can be done on another module's screen, by the screen's name. */
  commands?: Record<string, Command<never>[]>;
  /** Runs for each organisation that becomes the current one; the function it returns runs when that ends. */
  onOrg?: (org: OrgRecord) => void | (() => void);
  /** True when the module took the click on a notification. */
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
  // An entry leads to the screen itself, not to one of its records.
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
