import "./app/olderBrowsers";
import { createPinia } from "pinia";
import { createApp } from "vue";
import AppRoot from "./app/AppRoot.vue";
import { dialogPlugin } from "./app/dialogs";
import { enterAsTab } from "./app/kit/form/enterNavigation";
import { statusColors } from "./app/kit/statusColors";
import { followNewVersions } from "./app/newVersion";
import { followNotificationClicks } from "./app/notifications/clicks";
import { createAppRouter } from "./app/router";
import { followEdgeChecks } from "./app/session/edgeCheck";
import { setSessionData } from "./app/session/restore";
import { warmUp } from "./app/session/warmUp";
import { loadSettings } from "./app/settings";
import { useAppStore } from "./app/stores/app";
import { applySavedTheme } from "./app/theme";
import { installServiceBase } from "./core/services/ServiceTransport";
import "./app/theme.css";
import "./app/base.css";

applySavedTheme();

const app = createApp(AppRoot);
const pinia = createPinia();
app.use(pinia);
app.use(dialogPlugin, { pinia });
app.use(statusColors);
app.directive("enter-as-tab", enterAsTab);

// The router's guard asks for the session, so it comes back before the first navigation.
setSessionData();
const store = useAppStore();
if (store.isAuthenticated) warmUp();
// Comes with the settings instead of after them.
else void import("./app/login/Login.vue");

const router = createAppRouter();
installServiceBase(app, store, router);
followEdgeChecks();

await loadSettings();
app.use(router);
followNotificationClicks(router);
followNewVersions();
// The sign of life on the start page stays until there is something to show.
await router
  .isReady()
  .catch((error: unknown) => {
    console.error("A página não abriu:", error);
    return router.replace("/");
  })
  .then(
    () => void app.mount("#app"),
    () => (document.querySelector(".start")!.textContent = "O sistema não carregou. Confira a conexão e recarregue a página."),
  );
