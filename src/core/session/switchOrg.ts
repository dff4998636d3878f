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
  const record = (await loadOrgLoginData(orgId)) ?? summary;
  // Meanwhile the user chose another company, or the server ended the session.
  if (request !== newest || !store.isAuthenticated) return false;
  if (!record?.id) {
    store.setMessage({ msg: "Não foi possível carregar esta empresa. Tente novamente.", type: "danger", time: 4500 });
    return false;
  }
  upsertSessionOrg(record);
  await usePagesStore().enterOrg(record.id);
  return true;
}
