import { defineStore } from "pinia";
import { computed, shallowReactive, shallowRef } from "vue";
import type { RouteMeta } from "vue-router";
import { type OrgRecord, useAppStore } from "./app";

export interface MenuItem {
  text: string;
  description?: string;
  route?: string;
  iconClass?: string;
  iconImage?: string;
  iconRenderMode?: string;
  /** Fixed key, if two entries share a route. */
  id?: string;
  /** Synonyms of the name for the menu's search. */
  alsoCalled?: string[];
  /** Further keywords for the menu's search. */
  searchText?: string;
  /** Permission without which the entry is hidden. */
  permission?: string;
  /** Position, smallest first; 100 when missing. */
  order?: number;
  /** Routes whose badges the entry shows besides its own. */
  badgeRoutes?: string[];
  items?: MenuItem[];
  /** The menu doesn't show the group, but its search finds what is in it. */
  isOnlyFound?: boolean;
}

/** An entry as a module writes it: `text`, `iconClass` and `permission` come from its route's `meta` when missing. */
export interface MenuEntry extends Omit<MenuItem, "text" | "items"> {
  text?: string;
  items?: MenuEntry[];
}

interface MenuGroup extends MenuItem {
  /** Groups with the same name are merged. */
  name: string;
  items: MenuItem[];
}

/** Builds a group for an organisation, or nothing. */
export type MenuBuilder = (org: OrgRecord) => (Omit<MenuGroup, "items"> & { items: MenuEntry[] }) | null | undefined;

/** Key of an entry in preferences and badges, the same in every build and organisation. */
export const menuKey = (item: MenuItem): string =>
  item.id || item.route || ("name" in item && item.name ? `group:${item.name}` : `text:${item.text}`);

const inOrder = <T extends MenuItem>(items: T[]) => [...items].sort((a, b) => (a.order ?? 100) - (b.order ?? 100));

/** Merges groups with the same name, and sorts them and their entries. */
function mergeGroups(groups: MenuGroup[]): MenuGroup[] {
  const byName = new Map<string, MenuGroup>();
  for (const group of groups) {
    const known = byName.get(group.name);
    if (!known) {
      byName.set(group.name, { ...group });
      continue;
    }
    const keys = new Set(known.items.map(menuKey));
    known.items = [...known.items, ...group.items.filter((item) => !keys.has(menuKey(item)))];
    known.order ??= group.order;
  }
  return inOrder([...byName.values()].map((group) => ({ ...group, items: inOrder(group.items) })));
}

/** Removes entries that are not open, and groups that are then empty. */
export function reachable<T extends MenuItem>(items: T[], isOpen: (item: MenuItem) => boolean): T[] {
  return items.flatMap((item) => {
    if (!isOpen(item)) return [];
    if (!item.items) return [item];
    const children = reachable(item.items, isOpen);
    return children.length ? [{ ...item, items: children }] : [];
  });
}

/** The menu for the current organisation, composed by the modules' builders. */
export const useMenuStore = defineStore("menu", () => {
  const builders = shallowReactive(new Map<string, MenuBuilder>());
  /** The `meta` of the screen at an address; nothing when there is none. */
  const routeMeta = shallowRef<(route: string) => RouteMeta | undefined>(() => ({}));
  const routeExists = (route: string) => Boolean(routeMeta.value(route));

  function registerMenuBuilder(key: string, builder: MenuBuilder) {
    builders.set(key, builder);
  }

  function complete(entry: MenuEntry): MenuItem {
    const { title = "", iconClass, permission } = (entry.route && routeMeta.value(entry.route)) || {};
    return { iconClass, permission, ...entry, text: entry.text ?? title, items: entry.items?.map(complete) };
  }

  function build(key: string, builder: MenuBuilder, org: OrgRecord): MenuGroup[] {
    try {
      const group = builder(org);
      return group ? [{ ...group, items: group.items.map(complete) }] : [];
    } catch (error) {
      console.error(`Menu "${key}" não montado:`, error);
      return [];
    }
  }

  const groups = computed<MenuGroup[]>(() => {
    const org = useAppStore().currentOrg;
    return org.id ? [...builders].flatMap(([key, builder]) => build(key, builder, org)) : [];
  });

  const routesIn = (items: readonly MenuItem[]): MenuItem[] =>
    items.flatMap((item) => [item, ...routesIn(item.items ?? [])]);
  const entriesByRoute = computed(() => Map.groupBy(routesIn(groups.value), ({ route }) => route));

  /** Whether the user may open a screen: not if it asks for a permission that he lacks, or all its menu entries are hidden from him. */
  function mayOpen(route: string): boolean {
    const needed = routeMeta.value(route)?.permission;
    if (needed) return useAppStore().hasPermission(needed);
    const entries = entriesByRoute.value.get(route) ?? [];
    return !entries.length || entries.some(({ permission }) => !permission || useAppStore().hasPermission(permission));
  }

  const reached = computed<MenuGroup[]>(() => {
    // Entries may name screens that another module adds later.
    const isOpen = ({ route, permission }: MenuItem) =>
      (!route || routeExists(route)) && (!permission || useAppStore().hasPermission(permission));
    return reachable(mergeGroups(groups.value), isOpen);
  });
  /** The menu before the user's own changes. */
  const menu = computed(() => reached.value.filter(({ isOnlyFound }) => !isOnlyFound));
  const onlyFound = computed(() => reached.value.filter(({ isOnlyFound }) => isOnlyFound));

  return { menu, onlyFound, mayOpen, routeMeta, routeExists, registerMenuBuilder };
});
