// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { h, markRaw, nextTick, reactive } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { useAppStore } from "@/core/stores/app";
import { useMenuStore } from "@/core/stores/menu";
import type { OpenPage } from "@/core/stores/pages";
import { hostOf } from "./pageHost";

// The two rows take the two branches of `isClosed`: a permission in the route's meta is checked
// directly, while a route without one is looked up by its path in the menu.
it.each([
  ["the screen itself", { permission: "cadastros.pessoa.consulta" }],
  ["its menu entry", {}],
])("what was typed waits while a right that %s names is gone", async (_, meta) => {
  const pinia = createPinia();
  setActivePinia(pinia);
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: "/pessoas", component: { render: () => h("input") }, meta }],
  });
  useMenuStore().registerMenuBuilder("people", () => ({
    name: "x",
    text: "x",
    items: [{ text: "Pessoas", route: "/pessoas", permission: "cadastros.pessoa.consulta" }],
  }));
  const rights = (isGranted: boolean) =>
    useAppStore().setCurrentOrg({ id: "loja", permissions: { "cadastros.pessoa.consulta": isGranted } });
  rights(true);
  await router.push("/pessoas");
  // A bare page with what the host needs here. `markRaw` keeps the reactive page from wrapping the
  // copied route in proxies.
  const page = reactive({
    id: "loja|/pessoas",
    org: "loja",
    route: "/pessoas",
    location: markRaw({ ...router.currentRoute.value }),
    guards: new Set(),
  }) as unknown as OpenPage;
  // The stub writes nothing but its title, so the wrapper's text can be compared with the whole
  // sentence.
  const wrapper = mount(hostOf(page), {
    global: { plugins: [pinia, router], stubs: { EmptyState: { props: ["title"], template: "<p>{{ title }}</p>" } } },
  });
  await flushPromises();
  await wrapper.find("input").setValue("Maria");

  rights(false);
  await nextTick();
  expect([wrapper.find("input").exists(), wrapper.text()]).toEqual([
    false,
    "Você não tem permissão para ver esta página.",
  ]);
  rights(true);
  await nextTick();
  // The typed text lives only in the DOM element and is bound to no state. It survives because the
  // inner `KeepAlive` puts the same element back; a newly drawn input would be empty.
  expect(wrapper.find("input").element.value).toBe("Maria");
});
