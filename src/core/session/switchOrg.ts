import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { lastKnownOrgs, loadOrgLoginData, upsertSessionOrg } from "./orgs";

let newest = 0;

/** Switches to another company. The open pages of the former one are kept, and return with it. */
export async function switchOrg(orgId: string): Promise<boolean> {
  const store = useAppStore();
  const request = ++newest;
  if (orgId === store.currentOrg.id) return true;
  const summary = [...store.infoLogin.orgs, ...lastKnownOrgs()].find(({ id }) => id === orgId);
  let refusal = "";
  const record = (await loadOrgLoginData(orgId, undefined, (reason) => (refusal = reason))) ?? summary;
  // The user has chosen another company meanwhile, or the session has ended.
  if (request !== newest || !store.isAuthenticated) return false;
  // Check first: a call from a company that is closed to the user would end the whole session.
  if (refusal || !record?.id) {
    const msg = refusal || "Não foi possível carregar esta empresa. Tente novamente.";
    store.setMessage({ msg, type: "danger", time: 4500 });
    return false;
  }
  upsertSessionOrg(record);
  await usePagesStore().enterOrg(record.id);
  return true;
}
