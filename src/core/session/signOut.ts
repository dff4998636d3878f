import type { Router } from "vue-router";
import { AuthService } from "#schema/user/auth_calls.js";
import { $confirm } from "@/core/dialogs";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { forgetOperator } from "./operators";
import { forgetOrgs } from "./orgs";

/** Asks about unsaved work before signing out; false if the user stays. */
export async function mayLeave(title: string, confirmButtonText: string): Promise<boolean> {
  const unsaved = usePagesStore().unsavedPages();
  if (!unsaved.length) return true;
  const titles = unsaved.map((page) => `• ${page.title || page.route}`).join("\n");
  const question = { title, type: "warning", confirmButtonText, cancelButtonText: "Voltar" } as const;
  return (await $confirm(`Há alterações não salvas em:\n${titles}`, question).catch(() => "cancel")) !== "cancel";
}

/** Ends the session, unless the user would rather go back to unsaved work. */
export async function signOut(router: Router): Promise<void> {
  if (!(await mayLeave("Sair do sistema", "Sair sem salvar"))) return;
  const pages = usePagesStore();
  // The local session ends in any case; if the server cannot be told, its own expires.
  await new ServiceTransport().call(AuthService.logout, {}, { timeout: 5000 }).catch(() => undefined);
  pages.reset();
  forgetOrgs();
  forgetOperator(useAppStore().infoLogin.userId);
  useAppStore().logout();
  await router.push({ name: "Login" });
}
