import { type Component, defineAsyncComponent, inject, type InjectionKey, provide } from "vue";
import { afterFirstScreen } from "@/core/guests";
import { afterPaint } from "@/core/kit/afterPaint";

const partsKey: InjectionKey<() => Promise<unknown>> = Symbol("formParts");

/** What Vue keeps of a component that loads late: once this has ended, it is drawn at once. */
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
    // First the file alone: a component that has failed once would not ask for it again.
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

/** So long a page that never rests keeps the form waiting. */
const LONGEST_REST = 2000;

/** Resolves once the browser has nothing left to do: on a slow machine, rows are drawn long after they have come. */
const atRest = () =>
  new Promise<void>((resolve) =>
    // Safari doesn't tell.
    "requestIdleCallback" in window
      ? requestIdleCallback(() => resolve(), { timeout: LONGEST_REST })
      : setTimeout(resolve, 200),
  );

/** For the register around the form: brings the parts, now or as soon as nothing else is waited for. */
export function useFormParts() {
  const load = inject(partsKey, async () => undefined);
  const loadLater = () =>
    afterFirstScreen()
      .then(afterPaint)
      .then(atRest)
      .then(load)
      .catch(() => undefined);
  return { load, loadLater };
}
