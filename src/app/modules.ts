import "virtual:icons/used.css";
import { watch } from "vue";
import type { Router } from "vue-router";
import { afterFirstScreen, installed } from "@/core/guests";
import type { ModuleDefinition } from "@/core/module";
import { registerScreen } from "@/core/screens";
import { onOrgActivated } from "@/core/session/orgs";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { useMenuStore } from "@/core/stores/menu";
import { registerShellMenus } from "./menu/builders";

/** Takes in what one module brings. */
function install(module: ModuleDefinition, router: Router) {
  for (const route of module.routes ?? []) router.addRoute(route);
  for (const [key, builder] of Object.entries(module.menu ?? {})) useMenuStore().registerMenuBuilder(key, builder);
  for (const [name, loader] of Object.entries(module.screens ?? {})) registerScreen(name, loader);
  installed.push(module);
}

const entries = import.meta.glob<{ default: ModuleDefinition }>("../modules/**/module.ts");

/** Brings in every module. One that fails is reported, and the others start. */
export async function installModules(router: Router): Promise<void> {
  registerShellMenus();
  // One faulty module breaks the common file; then load each module by itself.
  const together = await import("./moduleEntries").then(
    (file) => file.default,
    () => undefined,
  );
  for (const file of Object.keys(entries).sort()) {
    try {
      install((together?.[file] ?? (await entries[file]!())).default, router);
    } catch (error) {
      console.error(`O módulo "${file.split("/").at(-2)}" não carregou:`, error);
    }
  }
  onOrgActivated(startOrg);
  watch(
    () => useAppStore().isAuthenticated,
    (isSignedIn) => isSignedIn || endOrg(),
  );
  // Load the icons that are named only in records.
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
  for (const module of installed) {
    try {
      const end = module.onOrg?.(org);
      if (end) running.push(end);
    } catch (error) {
      console.error(`O módulo "${module.key}" não iniciou para a empresa:`, error);
    }
  }
}
