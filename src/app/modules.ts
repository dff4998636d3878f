import "virtual:icons/used.css";
import { type Component, defineAsyncComponent, markRaw, watch } from "vue";
import type { Router } from "vue-router";
import { registerShellMenus } from "./menu/builders";
import type { Guest, ModuleDefinition, NotificationClick } from "@/core/module";
import { registerScreen } from "@/core/screens";
import { onOrgActivated } from "@/core/session/orgs";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { useMenuStore } from "@/core/stores/menu";

const modules: ModuleDefinition[] = [];

/** Takes in what one module brings. */
function install(module: ModuleDefinition, router: Router) {
  for (const route of module.routes ?? []) router.addRoute(route);
  for (const [key, builder] of Object.entries(module.menu ?? {})) useMenuStore().registerMenuBuilder(key, builder);
  for (const [name, loader] of Object.entries(module.screens ?? {})) registerScreen(name, loader);
  modules.push(module);
}

const entries = import.meta.glob<{ default: ModuleDefinition }>("../modules/**/module.ts");

/** Brings in every module. One that fails is reported, and the others start. */
export async function installModules(router: Router): Promise<void> {
  registerShellMenus();
  // One that fails spoils the common file; then each comes by itself.
  const together = await import("./moduleEntries").then((file) => file.default, () => undefined);
  for (const file of Object.keys(entries).sort()) {
    try {
      install((together?.[file] ?? (await entries[file]!())).default, router);
    } catch (error) {
      console.error(`O módulo "${file.split("/").at(-2)}" não carregou:`, error);
    }
  }
  onOrgActivated(startOrg);
  watch(() => useAppStore().isAuthenticated, (isSignedIn) => isSignedIn || endOrg());
  // Icons that only records name.
  void afterFirstScreen()
    .then(() => import("virtual:icons/others.css"))
    .catch((error) => console.warn("Ícones adicionais não carregados:", error));
}

const running: (() => void)[] = [];

/** Ends the modules' steps for the organisation that was the current one. */
function endOrg() {
  for (const end of running.splice(0)) end();
}

function startOrg(org: OrgRecord) {
  endOrg();
  for (const module of modules) {
    try {
      const end = module.onOrg?.(org);
      if (end) running.push(end);
    } catch (error) {
      console.error(`O módulo "${module.key}" não iniciou para a empresa:`, error);
    }
  }
}

/** What the modules add to a named place, in order. */
export function guestsOf(place: string, org = useAppStore().currentOrg): Guest[] {
  return modules
    .flatMap((module) => module.guests?.[place] ?? [])
    .filter((guest) => guest.visible?.(org) ?? true)
    .sort((a, b) => (a.order ?? 100) - (b.order ?? 100));
}

/** So long the first screen has the browser for itself. */
const HEAD_START = 500;
let firstScreen: Promise<unknown> | undefined;
const afterFirstScreen = () => (firstScreen ??= new Promise((resolve) => setTimeout(resolve, HEAD_START)));

const components = new Map<Guest, Component>();

/**
 * A guest's component, always the same one: another would begin anew and lose what was done in it. What stands around
 * the screens (`isAside`) lets the first of them go ahead.
 */
export function guestComponent(guest: Guest, isAside = false): Component {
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
  for (const module of modules) {
    if (await module.onNotificationClick?.(click)) return true;
  }
  return false;
}
