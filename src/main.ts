import { createPinia } from "pinia";
import { createApp } from "vue";
import AppRoot from "./app/AppRoot.vue";
import { dialogPlugin } from "./app/dialogs";
import { createAppRouter } from "./app/router";
import { restoreSession } from "./app/session/restore";
import { loadSettings } from "./app/settings";
import { useAppStore } from "./app/stores/app";
import { installServiceBase } from "./core/services/ServiceTransport";
import "./app/theme.css";
import "./app/base.css";

await loadSettings();

const app = createApp(AppRoot);
const pinia = createPinia();
app.use(pinia);
app.use(dialogPlugin, { pinia });
// The router's guard asks for the session, so it comes back before the first navigation.
restoreSession();
const router = createAppRouter();
installServiceBase(app, useAppStore(), router);
app.use(router);
app.mount("#app");
