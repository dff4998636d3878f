// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { defineComponent, h, KeepAlive, nextTick, ref } from "vue";
import { expect, it, vi } from "vitest";
import { onReturn } from "./onReturn";

it("runs on each way back to the page, also for a tab that was opened later", async () => {
  const [work, isShown, isTabOpen] = [vi.fn(), ref(true), ref(false)];
  const Tab = defineComponent({ setup: () => (onReturn(work), () => "tab") });
  const Page = defineComponent({ setup: () => () => h("div", isTabOpen.value ? [h(Tab)] : []) });
  mount({ setup: () => () => h(KeepAlive, () => (isShown.value ? h(Page) : undefined)) });
  isTabOpen.value = true;
  await nextTick();
  expect(work).not.toHaveBeenCalled();
  for (const times of [1, 2]) {
    isShown.value = false;
    await nextTick();
    isShown.value = true;
    await nextTick();
    expect(work).toHaveBeenCalledTimes(times);
  }
});
