/*
 * Requests access to a client's company and turns a rejected request into an ordinary refusal, so
 * that the caller gets false instead of an exception.
 */
import { $alert } from "@/app/dialogs";
import { useAppStore } from "@/app/stores/app";
import { type ClientOrg, openClientOrgAccess } from "@/core/support/access";

/** Takes a reseller's user into a client company; true once he is there. */
export async function acessarClienteOrg(org: ClientOrg | string): Promise<boolean> {
  const { ok, reason } = await openClientOrgAccess(org, useAppStore().infoLogin.userId).catch((error: Error) => {
    console.error("Acesso à empresa do cliente:", error.message);
    return { ok: false, reason: "failed" };
  });
  // The reason "empty" gives false without a message. The alert is not awaited, so the answer does
  // not wait for its closing.
  if (!ok && reason !== "empty") {
    void $alert({
      title: "Não foi possível acessar a empresa",
      text: "O acesso à empresa do cliente não foi autorizado.",
      icon: "warning",
    });
  }
  return ok;
}
