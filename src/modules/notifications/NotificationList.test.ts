// @vitest-environment happy-dom
import { mount } from "@vue/test-utils";
import { expect, it } from "vitest";
import NotificationList from "./NotificationList.vue";

it("the tick of a notice that was just read stays in its place, so that a second click opens nothing", async () => {
  const list = mount(NotificationList, {
    props: { items: [{ id: "a", title: "Pedido pronto" }], readHere: new Set<string>() },
    global: { stubs: { "f-button": { props: ["hint"], template: '<button class="action" :title="hint" />' } } },
  });
  // One entry for each tick found, true when it is disabled; an empty array means that no tick is
  // drawn.
  const ticks = () =>
    list.findAll('[title="Marcar como lida"]').map((tick) => tick.attributes("disabled") !== undefined);
  expect(ticks()).toEqual([false]);
  // Read and also in readHere: the tick remains, but disabled.
  await list.setProps({ items: [{ id: "a", title: "Pedido pronto", read: true }], readHere: new Set(["a"]) });
  expect(ticks()).toEqual([true]);
  // Still read, but no longer in readHere, so the tick goes away.
  await list.setProps({ readHere: new Set() });
  expect(ticks()).toEqual([]);
});
