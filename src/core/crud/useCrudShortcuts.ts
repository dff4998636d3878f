import { type MaybeRefOrGetter, onActivated, onBeforeUnmount, onDeactivated, onMounted, toValue } from "vue";
import { isShown } from "@/core/kit/dialog/focus";
import { settleField } from "@/core/kit/dialog/mainKeys";

export type CrudAction = "save" | "cancel" | "new" | "open" | "delete" | "options" | "print";
type ShortcutAction = "new" | "openOrSave" | "delete" | "options" | "print";

/**
 * Function keys, because browsers keep most letters for themselves, and because these do nothing in a text field.
 * F1, F5, F11 and F12 stay the browser's.
 */
export const CRUD_SHORTCUTS: Readonly<Record<string, ShortcutAction>> = {
  F2: "new",
  F4: "openOrSave",
  F8: "delete",
  F9: "options",
  "Ctrl+P": "print",
};

const labels: Partial<Record<CrudAction, string>> = { save: "Ctrl+S", cancel: "Esc", open: "F4" };

/** The key of an action, as a button's tooltip names it. */
export function getShortcutLabel(action: CrudAction): string {
  return labels[action] ?? Object.keys(CRUD_SHORTCUTS).find((keys) => CRUD_SHORTCUTS[keys] === action) ?? "";
}

const combination = (event: KeyboardEvent): string => {
  const modifiers = [(event.ctrlKey || event.metaKey) && "Ctrl", event.altKey && "Alt", event.shiftKey && "Shift"];
  const key = event.key.length === 1 ? event.key.toUpperCase() : event.key;
  return [...modifiers.filter(Boolean), key].join("+");
};

const FIELDS = "input, textarea, select, [contenteditable]:not([contenteditable=false])";
const OVERLAY = "[data-overlay-role], .el-popper";
/** What dims the page below it and waits for an answer. */
const SHADED = ".el-overlay";
const FADING = "[class*=-leave-active]";

/** What Escape closes, or brings back in a list's cell, before it leaves the record. */
const OWN_ESCAPE = "[data-enter-action=consulta], [role=combobox][aria-expanded=true], [popover], [data-typed]";

/** True for keys from an overlay that belongs to somebody else: another dialog, a menu, an open list. */
function isForeign(target: Element | null, containers: readonly Element[]): boolean {
  const overlay = target?.closest(OVERLAY);
  if (!overlay || containers.some((container) => container.contains(overlay) || overlay.contains(container)))
    return false;
  return overlay.getAttribute("data-overlay-role") !== "toast" && !overlay.querySelector("[data-overlay-role=toast]");
}

/** True for keys from a register inside the record, which has commands of its own. Other parts of the page have none. */
function isNested(target: Element | null, containers: readonly Element[]): boolean {
  const screen = target?.closest(".crud-screen");
  return screen != null && containers.some((container) => container !== screen && container.contains(screen));
}

/** A field that has nothing to do with the record, such as the search of the menu, keeps Escape for itself. */
const isFieldElsewhere = (target: Element | null, containers: readonly Element[]) =>
  Boolean(target?.matches(FIELDS)) && !containers.some((container) => container.contains(target));

interface CrudShortcutOptions {
  isActive: MaybeRefOrGetter<boolean>;
  /** Where the screen is drawn: one element, or several when its detail stands in a window. */
  containerRef: MaybeRefOrGetter<Element | null | undefined | (Element | null | undefined)[]>;
  /** 0 find, 1 detail. */
  currentTab: MaybeRefOrGetter<number>;
  isDetailModalOpen: MaybeRefOrGetter<boolean>;
  actions: Partial<Record<CrudAction, () => unknown>>;
  /** Keys that the screen itself takes while a record is open. */
  detailKeys?: MaybeRefOrGetter<Record<string, () => unknown> | undefined>;
}

/** The keys of a register screen, caught for the whole page while the screen is in front. */
export function useCrudShortcuts({
  isActive,
  containerRef,
  currentTab,
  isDetailModalOpen,
  actions,
  detailKeys,
}: CrudShortcutOptions) {
  const containers = () => [toValue(containerRef)].flat().filter((element) => element != null);
  const isDetailShown = () => toValue(currentTab) === 1 || toValue(isDetailModalOpen);

  /**
   * A question or a window over this screen keeps the keys for itself, also where the cursor stands in neither. Practised
   * hands press the next one while it still fades; a second Escape, though, was meant for it.
   */
  const isCovered = (keys: string) =>
    [...document.querySelectorAll(SHADED)].some(
      (overlay) =>
        isShown(overlay) &&
        (keys === "Escape" || !overlay.matches(FADING)) &&
        !containers().some((container) => overlay.contains(container)),
    );

  function run(action: ShortcutAction): boolean {
    const name: CrudAction = action === "openOrSave" ? (isDetailShown() ? "save" : "open") : action;
    if (name === "save") settleField();
    actions[name]?.();
    return Boolean(actions[name]);
  }

  function onKeydown(event: KeyboardEvent) {
    if (event.defaultPrevented || !toValue(isActive)) return;
    const target = event.target instanceof Element ? event.target : null;
    if (isForeign(target, containers())) return;

    const keys = combination(event);
    const own = isDetailShown() ? toValue(detailKeys)?.[keys] : undefined;
    const isKnown = own || keys === "Ctrl+S" || keys === "Escape" || Object.hasOwn(CRUD_SHORTCUTS, keys);
    if (!isKnown || isCovered(keys)) return;
    if (own) {
      event.preventDefault();
      settleField();
      own();
    } else if (keys === "Ctrl+S") {
      if (!isDetailShown() || !actions.save) return;
      event.preventDefault();
      settleField();
      actions.save();
    } else if (keys === "Escape") {
      if (!isDetailShown() || !actions.cancel || target?.closest(OWN_ESCAPE)) return;
      if (isFieldElsewhere(target, containers())) return;
      event.preventDefault();
      // The window around the screen must not close before the user was asked.
      event.stopPropagation();
      actions.cancel();
    } else if (Object.hasOwn(CRUD_SHORTCUTS, keys) && !isNested(target, containers()) && run(CRUD_SHORTCUTS[keys])) {
      event.preventDefault();
    }
  }

  const listen = () => document.addEventListener("keydown", onKeydown, true);
  const stop = () => document.removeEventListener("keydown", onKeydown, true);
  onMounted(listen);
  onActivated(listen);
  onDeactivated(stop);
  onBeforeUnmount(stop);

  return { CRUD_SHORTCUTS, getShortcutLabel };
}
