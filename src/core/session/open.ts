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

/** Timeout for loading preferences: after it the system opens without them, and applies them later. */
const PATIENCE_MS = 3000;

let router: Router | undefined;
let opening: { token: string; done: Promise<void> } | undefined;

/** Prepares the session for its first screen, once for each sign-in. */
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
  // Apply the preferences stored in the browser first; the server's replace them when they arrive.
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
    // As a whole: what another window took away goes here too.
    useAppStore().$patch((state) => void Object.assign(state, kept));
    return true;
  } catch {
    return false;
  }
}

/** Reactions of the whole page to changes of the session. */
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
  // Lists such as favourites and pinned tabs are saved whole: a window that didn't know the other's would undo them.
  window.addEventListener("storage", ({ key }) => {
    if (store.isAuthenticated && key === preferencesKey()) restorePreferences();
  });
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
