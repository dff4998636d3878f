import type { MenuItem } from "@/core/stores/menu";
import { buildPersonalizedMenuTree, type MenuNode, type MenuPreferences } from "./personalize";

/** A row of the menu in its editor. */
export interface EditRow {
  key: string;
  item: MenuItem;
  grupo: boolean;
  /** Key of the group around it; empty at the top. */
  parent: string;
  level: number;
}

function rowsBelow(nodes: MenuNode[], parent = "", level = 0): EditRow[] {
  return nodes.flatMap(({ key, item, grupo, filhos }) => [
    { key, item, grupo, parent, level },
    ...rowsBelow(filhos, key, level + 1),
  ]);
}

export const editRows = (menu: MenuItem[], menuLayout?: MenuPreferences["menuLayout"]): EditRow[] =>
  rowsBelow(buildPersonalizedMenuTree(menu, menuLayout).raiz);

/** A row together with all rows inside it. */
function block(rows: EditRow[], key: string): EditRow[] {
  const at = rows.findIndex((row) => row.key === key);
  const after = rows.findIndex((row, index) => index > at && row.level <= rows[at]!.level);
  return rows.slice(at, after < 0 ? undefined : after);
}

/** Moves a row, with its contents, before or after another one or into a group; never into itself. */
export function moveRow(rows: EditRow[], key: string, target: string, place: "before" | "after" | "into"): EditRow[] {
  const moved = block(rows, key);
  if (moved.some((row) => row.key === target)) return rows;
  const rest = rows.filter((row) => !moved.includes(row));
  const goal = rest.find((row) => row.key === target)!;
  if (place === "into" && !goal.grupo) return rows;
  const [parent, level] = place === "into" ? [goal.key, goal.level + 1] : [goal.parent, goal.level];
  const shift = level - moved[0]!.level;
  const at = rest.indexOf(goal) + { before: 0, into: 1, after: block(rest, target).length }[place];
  const placed = moved.map((row, index) => ({ ...row, parent: index ? row.parent : parent, level: row.level + shift }));
  return [...rest.slice(0, at), ...placed, ...rest.slice(at)];
}

/** One step by keyboard: up or down among its neighbours, out of its group, or into the group above it. */
export function stepRow(rows: EditRow[], key: string, step: "up" | "down" | "out" | "in"): EditRow[] {
  const row = rows.find((entry) => entry.key === key)!;
  const siblings = rows.filter((entry) => entry.parent === row.parent);
  const at = siblings.indexOf(row);
  const [before, after] = [siblings[at - 1], siblings[at + 1]];
  if (step === "up" && before) return moveRow(rows, key, before.key, "before");
  if (step === "down" && after) return moveRow(rows, key, after.key, "after");
  if (step === "out" && row.parent) return moveRow(rows, key, row.parent, "after");
  if (step === "in" && before?.grupo) return moveRow(rows, key, before.key, "into");
  return rows;
}

/** The layout to store; empty if it equals the default menu, so that new entries still appear where they belong. */
export function layoutOf(rows: EditRow[], menu: MenuItem[]): NonNullable<MenuPreferences["menuLayout"]> {
  const layout = rows.map(({ key, parent }) => ({ key, parent }));
  const built = editRows(menu).map(({ key, parent }) => ({ key, parent }));
  return JSON.stringify(layout) === JSON.stringify(built) ? [] : layout;
}
