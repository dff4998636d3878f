/**
 * Guards against typed names that match no record: an action that took such a field for empty would affect everything. The buttons of a dialog
 * wait until each name is resolved, and focus the one that is not.
 */
import { inject, type InjectionKey, nextTick, onScopeDispose, provide } from "vue";

interface TypedName {
  /** A text was typed, but no record chosen. */
  isOpen: () => boolean;
  /** Resolves the name; false if it matches nothing, with the focus on the field. */
  isKnown: () => Promise<boolean>;
}

const NAMES: InjectionKey<Set<TypedName>> = Symbol("typedNames");

/** Registers a lookup field with the dialog around it. */
export function useTypedName(name: TypedName): void {
  const names = inject(NAMES, undefined);
  names?.add(name);
  onScopeDispose(() => names?.delete(name));
}

/** For the dialog: intercepts clicks on its buttons until all names are resolved. */
export function useTypedNames() {
  const names = new Set<TypedName>();
  provide(NAMES, names);
  return async (event: Event): Promise<void> => {
    const button = (event.target as Element).closest<HTMLElement>("button:is(.is-primary, .is-danger)");
    const open = [...names].filter(({ isOpen }) => isOpen());
    if (!button || !open.length) return;
    event.preventDefault();
    event.stopPropagation();
    for (const { isKnown } of open) if (!(await isKnown())) return;
    // Wait until the found record has been taken over.
    await nextTick();
    button.click();
  };
}
