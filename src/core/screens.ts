import { type Component, defineAsyncComponent } from "vue";
import type { AnyService } from "@/core/services/BaseService";

interface ScreenModule {
  default: Component;
  /** The register's service, with which lookups search while the user types. */
  lookupService?: () => AnyService;
}

export type ScreenLoader = () => Promise<ScreenModule>;

const screens = new Map<string, ScreenLoader>();
const keyOf = (name: string) => name.toLowerCase();

/** Registers a screen that lookups and dialogs open by name; the first one of a name counts. */
export function registerScreen(name: string, loader: ScreenLoader): void {
  if (!screens.has(keyOf(name))) screens.set(keyOf(name), loader);
}

/** The screen of that name ("Person", "person", or a path that ends in it), or nothing when no module brought it. */
export function findScreen(name: string): ScreenLoader | undefined {
  return screens.get(keyOf(name)) ?? screens.get(keyOf(name.split("/").pop()!));
}

/** The screen as a component that loads when it is first shown. */
export function screenComponent(name: string): Component | undefined {
  const loader = findScreen(name);
  return loader && defineAsyncComponent(loader);
}
