import { hasInjectionContext, inject, type InjectionKey } from "vue";

/** Provided around what is drawn before anybody asks for it: resolves when it is shown; nothing once it is. */
export const DRAWN_AHEAD: InjectionKey<() => Promise<unknown> | undefined> = Symbol("drawnAhead");

/** For what parts of a form read while they are drawn ahead: it waits until they are shown, since it could be for nothing, or old by then. */
export const whenShown = (): (() => Promise<unknown> | undefined) =>
  (hasInjectionContext() && inject(DRAWN_AHEAD, undefined)) || (() => undefined);
