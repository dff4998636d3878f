// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { afterEach, expect, it, vi } from "vitest";
import { defineComponent, h, KeepAlive, nextTick, ref } from "vue";
import { useDashboard } from "./useDashboard";

afterEach(() => vi.useRealTimers());

// The first `load` matters: until it has run, neither a new day nor a return reads anything.
it("shows the new day when it was left open overnight, and new figures to whoever comes back", async () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 31, 23, 58) });
  const days: number[] = [];
  const Panel = defineComponent({
    setup() {
      const { load } = useDashboard(async ({ to }) => void days.push(new Date(to).getDate()), undefined);
      void load();
      return () => "";
    },
  });
  const isShown = ref(true);
  const page = mount(() => h(KeepAlive, () => (isShown.value ? h(Panel) : undefined)));
  // Ten minutes from 23:58 pass midnight, so the range now ends on the 1st.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(days).toEqual([31, 1]);
  isShown.value = false;
  await nextTick();
  isShown.value = true;
  await nextTick();
  // The date is the same, so this third reading comes from the return alone.
  expect(days).toEqual([31, 1, 1]);
  page.unmount();
  // A whole day passes another midnight; an unmounted page must not read again.
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  expect(days).toHaveLength(3);
});
