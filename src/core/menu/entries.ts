import { plainText } from "@/core/kit/fields/options";
import { type MenuItem, menuKey } from "@/core/stores/menu";

/** An entry as the side menu draws it. */
export interface SideMenuEntry extends Omit<MenuItem, "items"> {
  id: string;
  /** Stable key of the entry, unlike a numbered `id`. */
  key: string;
  path: string;
  icon: string;
  iconClass: string;
  iconImage: string;
  iconRenderMode: string;
  expanded: boolean;
  level: number;
  /** Names of the groups around the entry: "Financeiro › Bancos". */
  trail: string;
  searchText: string;
  badgeRoutes: string[];
  items: SideMenuEntry[];
}

type Built = MenuItem & { name?: string; path?: string };

/** Prepares a menu for drawing. `expandAll` opens every group, `expandTop` those of the first level. */
export function prepareMenu(menu: MenuItem[], { expandAll = false, expandTop = false } = {}): SideMenuEntry[] {
  let number = 0;
  const prepare = (item: Built, level: number, trail: string): SideMenuEntry => {
    const text = item.text || item.name || "";
    const path = item.path || item.route || "";
    const iconClass = item.iconClass ?? "";
    const iconImage = item.iconImage ?? "";
    const words = [trail, text, ...(item.alsoCalled ?? []), item.description, item.searchText].join(" ");
    const id = item.id || item.path || `menu-${++number}`;
    const items = (item.items ?? []).map((child) => prepare(child, level + 1, trail ? `${trail} › ${text}` : text));
    return {
      ...item,
      id,
      key: menuKey(item),
      text,
      path,
      iconClass,
      iconImage,
      icon: iconClass || iconImage,
      iconRenderMode: item.iconRenderMode ?? "",
      expanded: expandAll || (expandTop && level === 1),
      level,
      trail,
      searchText: plainText(words),
      badgeRoutes: [
        ...new Set([path, ...(item.badgeRoutes ?? []), ...items.flatMap((child) => child.badgeRoutes)]),
      ].filter(Boolean),
      items,
    };
  };
  return menu.map((item) => prepare(item, 1, ""));
}

/** A typed word, and its plural or singular where that is another ending: "devolução", "devoluções". */
const formsOf = (word: string): string[] => {
  const [, stem] = /^(.{3,})(?:ao|oes)$/.exec(word) ?? [];
  return stem ? [`${stem}ao`, `${stem}oes`] : [word];
};

/** The screens that match all typed words: exact names first, then names that begin with them, then the others. */
export function searchMenu(menu: SideMenuEntry[], typed: string): SideMenuEntry[] {
  const wanted = plainText(typed);
  const words = wanted.split(/\s+/).map(formsOf);
  const hasAll = (text: string) => words.every((forms) => forms.some((form) => text.includes(form)));
  const screens = (entries: SideMenuEntry[]): SideMenuEntry[] =>
    entries.flatMap((entry) => (entry.items.length ? screens(entry.items) : entry.path ? [entry] : []));
  const found = new Map<string, SideMenuEntry>();
  for (const entry of screens(menu)) {
    if (!found.has(entry.path) && hasAll(entry.searchText)) found.set(entry.path, entry);
  }
  const rankOf = (name: string) => (name === wanted ? 0 : name.startsWith(wanted) ? 1 : hasAll(name) ? 2 : 3);
  const rank = ({ text, alsoCalled = [] }: SideMenuEntry) =>
    Math.min(...[text, ...alsoCalled].map((name) => rankOf(plainText(name))));
  return [...found.values()].sort((a, b) => rank(a) - rank(b)).map((entry) => ({ ...entry, level: 1 }));
}
