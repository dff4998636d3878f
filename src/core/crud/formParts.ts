import { type Component, defineAsyncComponent, inject, type InjectionKey, provide } from "vue";
import { afterFirstScreen } from "@/core/guests";
import { afterPaint } from "@/core/kit/afterPaint";

const partsKey: InjectionKey<() => Promise<unknown>> = Symbol("formParts");

/** Internal members of Vue's async components. Once `__asyncLoader` has resolved, the component is drawn at once. */
interface LateComponent {
  __asyncLoader(): Promise<Component>;
}

/**
 * The parts of a record's form, so that the list doesn't wait for them: `const { PersonData } = formParts(() =>
 * import("./parts"))`, where `parts.ts` exports them by name. The register fetches them when its rows are there, and has
 * them before it shows a form.
 */
export function formParts<Parts extends object>(load: () => Promise<Parts>): Parts {
  const parts = new Map<string, Component>();
  provide(partsKey, async () => {
    // Load the file first: an async component that has failed once would not try again.
    await load();
    await Promise.all([...parts.values()].map((part) => (part as unknown as LateComponent).__asyncLoader()));
  });
  return new Proxy({} as Parts, {
    get(_target, name: string) {
      if (!parts.has(name))
        parts.set(
          name,
          defineAsyncComponent(async () => (await load())[name as keyof Parts] as Component),
        );
      return parts.get(name);
    },
  });
}

/** Longest wait for an idle browser, for pages that never come to rest. */
const LONGEST_REST = 2000;

/** Resolves once the browser is idle: on a slow machine, rows are drawn long after they have loaded. */
const atRest = () =>
  new Promise<void>((resolve) =>
    // Safari has no `requestIdleCallback`.
    "requestIdleCallback" in window
      ? requestIdleCallback(() => resolve(), { timeout: LONGEST_REST })
      : setTimeout(resolve, 200),
  );

/** Lets a register load the parts of its form: at once, or when the browser is idle. */
export function useFormParts() {
  const load = inject(partsKey, async () => undefined);
  /** True once they are there and the browser is idle again: then the form itself can be drawn. */
  const loadLater = () =>
    afterFirstScreen()
      .then(afterPaint)
      .then(atRest)
      .then(load)
      .then(atRest)
      .then(
        () => true,
        () => false,
      );
  return { load, loadLater };
}
