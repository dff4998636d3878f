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
/** Selects open windows: an overlay dims the page below them. */
const SHADED = ".el-overlay";
const FADING = "[class*=-leave-active]";

/** Elements that handle Escape themselves, before it closes the record. */
const OWN_ESCAPE = "[data-enter-action=consulta], [role=combobox][aria-expanded=true], [popover], [data-typed]";

/** Whether the key event comes from another overlay: a dialog, a menu or an open list. */
function isForeign(target: Element | null, containers: readonly Element[]): boolean {
  const overlay = target?.closest(OVERLAY);
  if (!overlay || containers.some((container) => container.contains(overlay) || overlay.contains(container)))
    return false;
  return overlay.getAttribute("data-overlay-role") !== "toast" && !overlay.querySelector("[data-overlay-role=toast]");
}

/** Whether the key event comes from a nested register, which has commands of its own. */
function isNested(target: Element | null, containers: readonly Element[]): boolean {
  const screen = target?.closest(".crud-screen");
  return screen != null && containers.some((container) => container !== screen && container.contains(screen));
}

/** Whether the focus is in a field outside the record, such as the search of the menu, which handles Escape itself. */
const isFieldElsewhere = (target: Element | null, containers: readonly Element[]) =>
  Boolean(target?.matches(FIELDS)) && !containers.some((container) => container.contains(target));

interface CrudShortcutOptions {
  isActive: MaybeRefOrGetter<boolean>;
  /** Element of the screen; several if its form is in a window. */
  containerRef: MaybeRefOrGetter<Element | null | undefined | (Element | null | undefined)[]>;
  /** The tab in front: 0 for the list, 1 for the record. */
  currentTab: MaybeRefOrGetter<number>;
  isDetailModalOpen: MaybeRefOrGetter<boolean>;
  actions: Partial<Record<CrudAction, () => unknown>>;
  /** Keys that the screen handles itself while a record is open. */
  detailKeys?: MaybeRefOrGetter<Record<string, () => unknown> | undefined>;
}

/** The keyboard shortcuts of a register screen, caught for the whole page while the screen is in front. */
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
   * Whether a question or window covers the screen: then it gets the keys, wherever the focus is. Keys typed while it fades out count for the
   * screen already, except a second Escape.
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
      // The window around the screen must not close before the user was asked about changes.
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
