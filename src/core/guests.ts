import { type Component, defineAsyncComponent, markRaw } from "vue";
import type { Guest, ModuleDefinition, NotificationClick } from "./module";
import { useAppStore } from "./stores/app";

/** Every module that start-up has brought in. */
export const installed: ModuleDefinition[] = [];

/** What the modules add to a named place, in order. */
export function guestsOf(place: string, org = useAppStore().currentOrg): Guest[] {
  return installed
    .flatMap((module) => module.guests?.[place] ?? [])
    .filter((guest) => guest.visible?.(org) ?? true)
    .sort((a, b) => (a.order ?? 100) - (b.order ?? 100));
}

/** So long the first screen has the browser for itself. */
const HEAD_START = 500;
let firstScreen: Promise<unknown> | undefined;
export const afterFirstScreen = () => (firstScreen ??= new Promise((resolve) => setTimeout(resolve, HEAD_START)));

const components = new Map<object, Component>();

/**
 * A guest's component, always the same one: another would begin anew and lose what was done in it. What stands around
 * the screens (`isAside`) lets the first of them go ahead.
 */
export function guestComponent(guest: Pick<Guest, "component">, isAside = false): Component {
  const known = components.get(guest);
  if (known) return known;
  const component = defineAsyncComponent({
    loader: isAside ? () => afterFirstScreen().then(guest.component) : guest.component,
    // What was asked for without a connection comes with the connection.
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
