// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { afterEach, expect, it } from "vitest";
import { nextTick, ref } from "vue";
import TabPane from "./TabPane.vue";
import Tabs from "./Tabs.vue";

/**
 * Set by `show` and unmounted after each test, because the page is attached to the real document
 * body and would otherwise stay there.
 */
let page: ReturnType<typeof mount>;
afterEach(() => page.unmount());

/**
 * Both refs outlive a test, so a test that needs certain values sets them before it calls `show`.
 */
const middle = ref(false);
const current = ref<string | number>("a");
const show = () =>
  (page = mount(
    {
      components: { Tabs, TabPane },
      template: `<Tabs v-model="current">
        <TabPane name="a" title="A">um</TabPane>
        <TabPane v-if="middle" name="b" title="B" lazy>dois</TabPane>
        <TabPane name="c" title="C" disabled>três</TabPane>
        <TabPane name="d" title="D" :count="0">quatro</TabPane>
      </Tabs>`,
      setup: () => ({ middle, current }),
    },
    { attachTo: document.body },
  ));
const captions = () => page.findAll("[role=tab]").map((tab) => tab.text());
/**
 * Hidden panels may remain in the document with `display: none`, so they are filtered out by
 * style.
 */
const shown = () =>
  page
    .findAll("[role=tabpanel]")
    .filter((panel) => (panel.element as HTMLElement).style.display !== "none")
    .map((panel) => panel.text());

it("keeps the order of the page, walks with the arrow keys past locked tabs, and draws a lazy page when it is opened", async () => {
  show();
  await nextTick();
  // The count of "D" is shown even though it is 0.
  expect([captions(), shown()]).toEqual([["A", "C", "D 0"], ["um"]]);

  middle.value = true;
  await nextTick();
  await nextTick();
  // "B" is added last but takes its place from the template.
  expect(captions()).toEqual(["A", "B", "C", "D 0"]);
  // The whole page is searched, so the lazy content may not even exist in a hidden panel.
  expect(page.text()).not.toContain("dois");

  const press = (key: string) => page.find("[role=tablist]").trigger("keydown", { key });
  await press("ArrowRight");
  expect([current.value, shown()]).toEqual(["b", ["dois"]]);
  // From "b" the arrow skips the disabled "c"; from "d", the last, it wraps round to "a".
  await press("ArrowRight");
  expect(current.value).toBe("d");
  await press("ArrowRight");
  expect(current.value).toBe("a");
  await press("End");
  expect(current.value).toBe("d");
});

it("shows another page when the current one goes", async () => {
  middle.value = true;
  current.value = "b";
  show();
  await nextTick();
  middle.value = false;
  await nextTick();
  await nextTick();
  expect(shown()).toEqual(["um"]);
});
