/**
 * A name that was typed and leads to no record is no empty field: an action that takes it for one would reach everything. So the
 * buttons of a dialog wait until each of its names is known, and go to the one that is not.
 */
import { inject, type InjectionKey, nextTick, onScopeDispose, provide } from "vue";

interface TypedName {
  /** Something stands there that was not chosen. */
  isOpen: () => boolean;
  /** False, with the cursor there, where it names nothing. */
  isKnown: () => Promise<boolean>;
}

const NAMES: InjectionKey<Set<TypedName>> = Symbol("typedNames");

/** For a field that points at a record. */
export function useTypedName(name: TypedName): void {
  const names = inject(NAMES, undefined);
  names?.add(name);
  onScopeDispose(() => names?.delete(name));
}

/** For the dialog around them: what it does with a click on one of its buttons, before the button hears of it. */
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
    // What was found is taken in by then.
    await nextTick();
    button.click();
  };
}
