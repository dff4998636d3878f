// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, it } from "vitest";
import { registerScreen } from "@/core/screens";
import { useAppStore } from "@/core/stores/app";
import DialogComponent from "./DialogComponent.vue";

const opened: string[] = [];
registerScreen("TestOrder", async () => ({
  default: {
    template: `<p class="form">Pedido</p>`,
    created: () => void opened.push(useAppStore().takeCrudFormLookup()),
  },
}));

let wrapper: ReturnType<typeof mount<typeof DialogComponent>>;
beforeEach(() => {
  setActivePinia(createPinia());
  opened.length = 0;
});
afterEach(() => wrapper.unmount());

const show = (props: { itemId: string; showDialog?: boolean }) =>
  (wrapper = mount(DialogComponent, { attachTo: document.body, props: { componentName: "TestOrder", ...props } }));

it("opens a new form on each record, and tells once that it closed", async () => {
  show({ itemId: "7" });
  for (const itemId of ["7", "8"]) {
    await wrapper.setProps({ itemId, showDialog: true });
    await flushPromises();
    await wrapper.setProps({ showDialog: false });
    await flushPromises();
  }
  expect(opened).toEqual(["7", "8"]);
  expect(wrapper.emitted("close-detail-page")).toEqual([[false], [false]]);
});

it("stays closed without a record, and when it is mounted open", async () => {
  show({ itemId: "7", showDialog: true });
  await flushPromises();
  await wrapper.setProps({ showDialog: false, itemId: "" });
  await wrapper.setProps({ showDialog: true });
  await flushPromises();
  expect(opened).toEqual([]);
  expect(useAppStore().takeCrudFormLookup()).toBe("");
});
