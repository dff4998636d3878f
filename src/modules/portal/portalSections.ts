import { defineStore } from "pinia";
import { PortalService, type Raw } from "./PortalService";
import { onPortalSessionEnd } from "./shared/session";

const KEY = "portal_sections";

function cached(): Raw {
  try {
    return (JSON.parse(localStorage.getItem(KEY) ?? "{}") as Raw) ?? {};
  } catch {
    return {};
  }
}

/** Grows when another customer signs in, so that late answers for the former one are dropped. */
let turn = 0;

/** The areas that are open to the customer; the last known ones until the gateway has answered. */
export const usePortalSectionsStore = defineStore("portalSections", {
  state: () => ({ loading: false, consultado: false, sections: cached() }),
  getters: {
    has: (state) => (key: string) => Boolean(state.sections[key]),
    chatJavascriptCode: (state): string => state.sections.chatJavascriptCode || "",
  },
  actions: {
    async ensureLoaded(force = false) {
      if (this.loading || (this.consultado && !force)) return this;
      this.loading = true;
      const own = turn;
      try {
        const sections = await PortalService.getMySections();
        if (own !== turn) return this;
        this.sections = sections;
        this.consultado = true;
        localStorage.setItem(KEY, JSON.stringify(sections));
      } finally {
        if (own === turn) this.loading = false;
      }
      return this;
    },
    reset() {
      turn++;
      localStorage.removeItem(KEY);
      Object.assign(this, { loading: false, consultado: false, sections: {} });
    },
  },
});

onPortalSessionEnd(() => usePortalSectionsStore().reset());
