/** The online store's own start: nothing of what the staff works with is loaded here. */
import "./shop.css";
import { createPinia } from "pinia";
import { createApp } from "vue";
import { loadSettings } from "@/core/settings";
import ShopRoot from "./ShopRoot.vue";
import { createShopRouter } from "./router";

await loadSettings();
const app = createApp(ShopRoot);
app.use(createPinia());
app.use(createShopRouter());
app.mount("#app");
// Icons only decorate: they load after words and prices.
void import("./icons").then(({ loadIcons }) => loadIcons());
