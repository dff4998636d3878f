import { watch } from "vue";
import type { Router } from "vue-router";
import { shellPageSetup } from "@/core/brand/page";
import { useRecentPages } from "@/core/pages/recentPages";
import { applyAppearance } from "@/core/preferences/appearance";
import { getUserPreference, takeOverPreferences } from "@/core/preferences/service";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { usePagesStore } from "@/core/stores/pages";
import { applyTheme } from "@/core/theme";
import { afterOrgActivated, onOrgActivated, rememberOrgs } from "./orgs";

/** After this time the system opens with what it has; the preferences follow. */
const PATIENCE_MS = 3000;

let router: Router | undefined;
let opening: { token: string; done: Promise<void> } | undefined;

/** Makes the session ready for its first screen, once for each sign-in. */
export function openSession(appRouter: Router): Promise<void> {
  const { token } = useAppStore().infoLogin;
  if (!router) {
    router = appRouter;
    followSession(appRouter);
  }
  if (opening?.token !== token) opening = { token, done: open(appRouter) };
  return opening.done;
}

async function open(appRouter: Router) {
  const store = useAppStore();
  usePagesStore().start(appRouter);
  // After a reload the page looks at once as it did; the server's copy replaces it when it comes.
  const known = restorePreferences();
  const loaded = getUserPreference()
    .then(takeOverPreferences)
    .catch((error) => console.warn("Preferências não carregadas:", error.message));
  if (!known) await Promise.race([loaded, new Promise((resolve) => setTimeout(resolve, PATIENCE_MS))]);
  afterOrgActivated(store.currentOrg.id);
}

const preferencesKey = () => `preferences:${useAppStore().infoLogin.userId}`;

function restorePreferences(): boolean {
  try {
    const kept = JSON.parse(localStorage.getItem(preferencesKey()) ?? "null");
    if (!kept) return false;
    useAppStore().$patch(kept);
    return true;
  } catch {
    return false;
  }
}

/** What the whole page does as the session goes on. */
function followSession(appRouter: Router) {
  const store = useAppStore();
  shellPageSetup();
  useRecentPages();
  watch(
    () => [store.userPreferences, store.screenPreferences],
    ([userPreferences, screenPreferences]) => {
      if (store.isAuthenticated)
        localStorage.setItem(preferencesKey(), JSON.stringify({ userPreferences, screenPreferences }));
    },
  );
  watch(
    () => store.userPreferences,
    (preferences) => {
      applyAppearance(preferences);
      if (preferences.theme) applyTheme(preferences.theme);
    },
    { immediate: true },
  );
  watch(
    () => store.infoLogin.orgs,
    (orgs) => rememberOrgs(orgs),
    { immediate: true },
  );
  onOrgActivated(({ id }) => usePagesStore().enterOrg(id));
  onOrgActivated(({ id }) => useConfigStore().load(id));
  appRouter.afterEach((to, _from, failure) => {
    const drawsLayout = to.meta.requiresAuth !== false && to.meta.carregaApp !== false;
    if (!failure && store.isAuthenticated && drawsLayout) usePagesStore().show(to);
  });
}
