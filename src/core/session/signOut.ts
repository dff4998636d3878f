import type { Router } from "vue-router";
import { AuthService } from "#schema/user/auth_calls.js";
import { $confirm } from "@/core/dialogs";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { forgetOrgs } from "./orgs";

/** Ends the session, unless the user would rather go back to unsaved work. */
export async function signOut(router: Router): Promise<void> {
  const pages = usePagesStore();
  const unsaved = pages.unsavedPages();
  if (unsaved.length) {
    const titles = unsaved.map(({ title, route }) => `• ${title || route}`).join("\n");
    const answer = await $confirm(`Há alterações não salvas em:\n${titles}`, {
      title: "Sair do sistema",
      type: "warning",
      confirmButtonText: "Sair sem salvar",
      cancelButtonText: "Voltar",
    }).catch(() => "cancel");
    if (answer === "cancel") return;
  }
  // The session ends here in any case; the server's own copy runs out if it cannot be told.
  await new ServiceTransport().call(AuthService.logout, {}, { timeout: 5000 }).catch(() => undefined);
  pages.reset();
  forgetOrgs();
  useAppStore().logout();
  await router.push({ name: "Login" });
}
