import "virtual:icons/used.css";
import { type Component, defineAsyncComponent, markRaw, watch } from "vue";
import type { Router } from "vue-router";
import { registerShellMenus } from "./menu/builders";
import type { Guest, ModuleDefinition, NotificationClick } from "./module";
import { registerScreen } from "./screens";
import { onOrgActivated } from "./session/orgs";
import { type OrgRecord, useAppStore } from "./stores/app";
import { useMenuStore } from "./stores/menu";

type Entry = () => Promise<{ default: ModuleDefinition }>;

const modules: ModuleDefinition[] = [];

/** Takes in what one module brings. */
function install(module: ModuleDefinition, router: Router) {
  for (const route of module.routes ?? []) router.addRoute(route);
  for (const [key, builder] of Object.entries(module.menu ?? {})) useMenuStore().registerMenuBuilder(key, builder);
  for (const [name, loader] of Object.entries(module.screens ?? {})) registerScreen(name, loader);
  modules.push(module);
}

/** Loads every module's entry file. One that fails is reported, and the others start. */
export async function installModules(
  router: Router,
  entries = import.meta.glob<{ default: ModuleDefinition }>("../modules/**/module.ts") as Record<string, Entry>,
): Promise<void> {
  registerShellMenus();
  const files = Object.keys(entries).sort();
  const loaded = await Promise.allSettled(files.map((file) => entries[file]!()));
  for (const [index, file] of files.entries()) {
    const result = loaded[index]!;
    try {
      if (result.status === "rejected") throw result.reason;
      install(result.value.default, router);
    } catch (error) {
      console.error(`O módulo "${file.split("/").at(-2)}" não carregou:`, error);
    }
  }
  onOrgActivated(startOrg);
  watch(() => useAppStore().isAuthenticated, (isSignedIn) => isSignedIn || endOrg());
  // Icons that only records name; the page does not wait for them.
  import("virtual:icons/others.css").catch((error) => console.warn("Ícones adicionais não carregados:", error));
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

const components = new Map<Guest, Component>();

/** A guest's component, always the same one: another would begin anew and lose what was done in it. */
export function guestComponent(guest: Guest): Component {
  const known = components.get(guest);
  if (known) return known;
  const component = defineAsyncComponent({
    loader: guest.component,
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
