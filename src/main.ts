/*
 * Starts the application, and the order of the steps matters. The theme comes first, then the app
 * with Pinia, whose stores the session code and the router need. Session data is restored before
 * the router exists, and the settings are awaited before the router is installed. The app is
 * mounted only when the first navigation has ended, or a message replaces the start text.
 */
import "./app/olderBrowsers";
import { createPinia } from "pinia";
import { createApp } from "vue";
import AppRoot from "./app/AppRoot.vue";
import { dialogPlugin } from "@/core/dialogs";
import { keepFocus } from "@/core/kit/dialog/mainFocus";
import { useMainKeys } from "@/core/kit/dialog/mainKeys";
import { enterAsTab } from "@/core/kit/form/enterNavigation";
import { statusColors } from "@/core/kit/statusColors";
import { followNewVersions } from "./app/newVersion";
import { followNotificationClicks } from "@/modules/notifications/shared/clicks";
import { createAppRouter } from "./app/router";
import { fetchFirstScreen } from "./app/warmUp";
import { followEdgeChecks } from "@/core/session/edgeCheck";
import { shareSession } from "@/core/session/otherTabs";
import { setSessionData } from "@/core/session/restore";
import { onWarmUp, warmUp } from "@/core/session/warmUp";
import { loadSettings } from "@/core/settings";
import { useAppStore } from "@/core/stores/app";
import { applySavedTheme } from "@/core/theme";
import { installServiceBase } from "./core/services/ServiceTransport";
import "@/core/theme.css";
import "@/core/base.css";

applySavedTheme();

const app = createApp(AppRoot);
const pinia = createPinia();
app.use(pinia);
app.use(dialogPlugin, { pinia });
app.use(statusColors);
app.directive("enter-as-tab", enterAsTab);

// The router's guard asks for the session, so it comes back before the first navigation.
setSessionData();
shareSession();
/**
 * Needs the Pinia that app.use(pinia) has made active above.
 */
const store = useAppStore();
onWarmUp(fetchFirstScreen);
if (store.isAuthenticated) warmUp();
// Comes with the settings instead of after them.
else void import("@/modules/identity/login/Login.vue");

const router = createAppRouter();
installServiceBase(app, store, router);
followEdgeChecks();
keepFocus();
useMainKeys();

await loadSettings();
// Installing the router starts the first navigation, so the settings must be loaded by now.
app.use(router);
followNotificationClicks(router);
followNewVersions();
// The sign of life on the start page stays until there is something to show.
await router
  .isReady()
  .catch((error: unknown) => {
    console.error("A página não abriu:", error);
    // One failed first page still leads to the start page; only if that fails too does the error
    // text appear.
    return router.replace("/");
  })
  .then(
    () => void app.mount("#app"),
    () =>
      (document.querySelector(".start")!.textContent =
        "O sistema não carregou. Confira a conexão e recarregue a página."),
  );
