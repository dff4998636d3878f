// @vitest-environment happy-dom
import { shallowMount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { createMemoryHistory, createRouter } from "vue-router";
import { useAppStore } from "@/core/stores/app";
import FirstSteps from "./FirstSteps.vue";

// One mounted page goes through three paths in turn. The last one shows that hiding the welcome on
// the till's paths is not final: it comes back without a new mount.
it("the welcome opens over no till, and comes back elsewhere", async () => {
  const pinia = createPinia();
  setActivePinia(pinia);
  const store = useAppStore();
  store.setInfoLogin({ token: "t" });
  store.setCurrentOrg({ id: "loja", permissions: { "*": true } });
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: "/:page(.*)", component: { render: () => null } }],
  });
  const page = shallowMount(FirstSteps, { global: { plugins: [pinia, router] } });
  const isShown: boolean[] = [];
  for (const path of ["/pdv", "/pdv/pista", "/pedidos"]) {
    await router.push(path);
    // Shallow mounting renders child components as stub tags, so the word is in the HTML just
    // while a child is shown.
    isShown.push(page.html().includes("stub"));
  }
  expect(isShown).toEqual([false, false, true]);
});
