import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { lastKnownOrgs, loadOrgLoginData, upsertSessionOrg } from "./orgs";

let newest = 0;

/** Enters another company. The pages of the one before stay as they are and come back with it. */
export async function switchOrg(orgId: string): Promise<boolean> {
  const store = useAppStore();
  const request = ++newest;
  if (orgId === store.currentOrg.id) return true;
  const summary = [...store.infoLogin.orgs, ...lastKnownOrgs()].find(({ id }) => id === orgId);
  let refusal = "";
  const record = (await loadOrgLoginData(orgId, undefined, (reason) => (refusal = reason))) ?? summary;
  // Meanwhile the user chose another company, or the server ended the session.
  if (request !== newest || !store.isAuthenticated) return false;
  // The server would end the whole session with the first call from a company that is closed to the user.
  if (refusal || !record?.id) {
    const msg = refusal || "Não foi possível carregar esta empresa. Tente novamente.";
    store.setMessage({ msg, type: "danger", time: 4500 });
    return false;
  }
  upsertSessionOrg(record);
  await usePagesStore().enterOrg(record.id);
  return true;
}
