// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { defineComponent, h, KeepAlive, nextTick, ref } from "vue";
import { expect, it, vi } from "vitest";
import { onReturn, renewShown } from "./onReturn";

it("runs on each way back to the page, also for a tab that was opened later", async () => {
  const [work, isShown, isTabOpen] = [vi.fn(), ref(true), ref(false)];
  const Tab = defineComponent({ setup: () => (onReturn(work), () => "tab") });
  const Page = defineComponent({ setup: () => () => h("div", isTabOpen.value ? [h(Tab)] : []) });
  mount({ setup: () => () => h(KeepAlive, () => (isShown.value ? h(Page) : undefined)) });
  // The tab mounts inside a page that is already active, so its activation hook first fires on the
  // first return. Skipping the first activation would therefore miss that return; `onReturn`
  // instead notes when the page goes away.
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

it("runs for the page in sight alone when much has changed", async () => {
  const [work, isShown] = [vi.fn(), ref(true)];
  const Page = defineComponent({ setup: () => (onReturn(work), () => "page") });
  const host = mount({ setup: () => () => h(KeepAlive, () => (isShown.value ? h(Page) : undefined)) });
  // `mount` has already run the mounted hooks, so the work is registered without waiting for a
  // tick.
  renewShown();
  expect(work).toHaveBeenCalledTimes(1);
  isShown.value = false;
  await nextTick();
  renewShown();
  // Going out of sight took the work off the list, so the count stays at 1.
  expect(work).toHaveBeenCalledTimes(1);
  isShown.value = true;
  await nextTick();
  // The second run comes from the return itself, not from the `renewShown` call made while the
  // page was hidden.
  expect(work).toHaveBeenCalledTimes(2);
  host.unmount();
  renewShown();
  expect(work).toHaveBeenCalledTimes(2);
});
