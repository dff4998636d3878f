// @vitest-environment happy-dom
import { flushPromises, shallowMount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { useAppStore } from "@/core/stores/app";
import CrudButtonDisplaySelector from "./CrudButtonDisplaySelector.vue";
import CrudToolbarPositionSelector from "./CrudToolbarPositionSelector.vue";
import * as service from "./service";
import VisualPreferences from "./VisualPreferences.vue";

it("takes over what was sent; a choice made while it was on its way waits for the next save", async () => {
  setActivePinia(createPinia());
  // Set anew by each mocked call, so the test itself decides when a save is answered.
  let answer!: () => void;
  const sending = vi
    .spyOn(service, "saveUserPreference")
    .mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  const AppButton = { template: "<button />" };
  const page = shallowMount(VisualPreferences, {
    global: { stubs: { AppButton, FormView: true, PageHead: false }, components: { AppButton } },
  });
  const position = page.findComponent(CrudToolbarPositionSelector);
  const save = () => page.find("button").trigger("click");

  page.findComponent(CrudButtonDisplaySelector).vm.$emit("update:modelValue", "icon_only");
  await save();
  // A second click while the first save is still running must send nothing: the calls listed at
  // the end are two, not three.
  await save();
  // Comes after the record was sent and before its answer, so the store must not receive it below,
  // while the selector keeps showing it.
  position.vm.$emit("update:modelValue", "above");
  answer();
  await flushPromises();
  const { userPreferences } = useAppStore();
  expect([userPreferences.crudButtonDisplay, userPreferences.crudToolbarPosition]).toEqual(["icon_only", undefined]);
  expect(position.props("modelValue")).toBe("above");

  // Nobody answers this save; only the record it sends matters. The first record had no toolbar
  // position, the second carries "above".
  await save();
  expect(sending.mock.calls.map(([record]) => record.crudToolbarPosition)).toEqual([undefined, "above"]);
  page.unmount();
  sending.mockRestore();
});
