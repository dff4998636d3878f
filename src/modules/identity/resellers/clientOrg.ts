/*
 * Opens the access to a client company and acts on its outcome. Success closes the page of
 * clients, "empty" passes in silence, and other reasons show an alert. An error on the way becomes
 * the reason "failed", so it also ends in the alert.
 */
import { $alert } from "@/core/dialogs";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { type ClientOrg, openClientOrgAccess } from "@/modules/identity/resellers/supportEntry";

/** The page from which clients are chosen. */
const CLIENTS = "/suporte/revendaclientes";

/** Takes a reseller's user into a client company. */
export async function acessarClienteOrg(org: ClientOrg | string): Promise<void> {
  // Read before the access is opened, so that the page is closed under the company the user came
  // from.
  const { infoLogin, currentOrg } = useAppStore();
  const { ok, reason } = await openClientOrgAccess(org, infoLogin.userId).catch((error: Error) => {
    console.error("Acesso à empresa do cliente:", error.message);
    return { ok: false, reason: "failed" };
  });
  if (ok) {
    await usePagesStore().close(CLIENTS, currentOrg.id);
  } else if (reason !== "empty") {
    void $alert({
      title: "Não foi possível acessar a empresa",
      text: "O acesso à empresa do cliente não foi autorizado.",
      icon: "warning",
    });
  }
}
