/** The chat on companies' sites: a page of its own within theirs. */
import { createApp } from "vue";
import SiteChat from "./SiteChat.vue";

createApp(SiteChat).mount("#app");
