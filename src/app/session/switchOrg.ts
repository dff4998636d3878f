import { nextTick } from "vue";
import type { Router } from "vue-router";
import { useAppStore } from "@/app/stores/app";
import { usePagesStore } from "@/app/stores/pages";
import { loadOrgLoginData, upsertSessionOrg } from "./orgs";

let newest = 0;

/** Enters another company. The pages of the one before stay as they are and come back with it. */
export async function switchOrg(orgId: string, router: Router): Promise<boolean> {
  const store = useAppStore();
  const pages = usePagesStore();
  const request = ++newest;
  if (orgId === store.currentOrg.id) return true;
  const summary = store.infoLogin.orgs.find(({ id }) => id === orgId);
  const record = (await loadOrgLoginData(orgId)) ?? summary;
  // Meanwhile the user chose another company, or the server ended the session.
  if (request !== newest || !store.isAuthenticated) return false;
  if (!record?.id) {
    store.setMessage({ msg: "Não foi possível carregar esta empresa. Tente novamente.", type: "danger", time: 4500 });
    return false;
  }
  // From here on no page of the company before is in sight, so nothing typed there can reach the new one.
  pages.leaveOrg();
  await nextTick();
  upsertSessionOrg(record);
  await router.push(pages.lastRouteOf(orgId));
  // The same address in two companies is no navigation for the router, and yet another page.
  pages.show(router.currentRoute.value);
  return true;
}
