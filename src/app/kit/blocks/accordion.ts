import type { InjectionKey } from "vue";

/** Name that the sections share where only one may stand open. */
export const ACCORDION: InjectionKey<string | undefined> = Symbol("accordion");
