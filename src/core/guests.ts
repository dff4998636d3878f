import { type Component, defineAsyncComponent, markRaw } from "vue";
import type { Guest, ModuleDefinition, NotificationClick } from "./module";
import { useAppStore } from "./stores/app";

/** All modules that are installed. */
export const installed: ModuleDefinition[] = [];

/** The components that modules add to a named place, in order. */
export function guestsOf(place: string, org = useAppStore().currentOrg): Guest[] {
  return installed
    .flatMap((module) => module.guests?.[place] ?? [])
    .filter((guest) => guest.visible?.(org) ?? true)
    .sort((a, b) => (a.order ?? 100) - (b.order ?? 100));
}

/** Delay for components beside the screen, so that the first screen loads undisturbed. */
const HEAD_START = 500;
let firstScreen: Promise<unknown> | undefined;
export const afterFirstScreen = () => (firstScreen ??= new Promise((resolve) => setTimeout(resolve, HEAD_START)));

const components = new Map<object, Component>();

/**
 * The component of a guest. Cached, because a new one would be mounted again and lose its state. Those beside the screens (`isAside`) wait for
 * the first screen.
 */
export function guestComponent(guest: Pick<Guest, "component">, isAside = false): Component {
  const known = components.get(guest);
  if (known) return known;
  const component = defineAsyncComponent({
    loader: isAside ? () => afterFirstScreen().then(guest.component) : guest.component,
    // Offline: retry once the connection is back.
    onError: (_error, retry, fail) => (navigator.onLine ? fail() : addEventListener("online", retry, { once: true })),
  });
  components.set(guest, markRaw(component));
  return component;
}

/** Hands the click on a notification to the modules; true when one of them took it. */
export async function handOverNotificationClick(click: NotificationClick): Promise<boolean> {
  for (const module of installed) {
    if (await module.onNotificationClick?.(click)) return true;
  }
  return false;
}
