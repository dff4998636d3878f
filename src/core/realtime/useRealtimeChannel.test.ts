// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { defineComponent, h, KeepAlive, ref } from "vue";
import * as hub from "./hub";
import { useRealtimeChannel } from "./useRealtimeChannel";
import { useAppStore } from "@/core/stores/app";

/**
 * The `job` of each subscription that is open now: the mock adds it, and the function it returns
 * takes it out.
 */
const live: string[] = [];
const onReconnect = vi.fn();

// Vitest moves this above the imports, so the composable gets the mocked hub too. Its behaviour is
// set before each test.
vi.mock("./hub", () => ({ subscribeRealtime: vi.fn(), isConnected: {}, connectionError: {} }));

beforeEach(() => {
  live.length = 0;
  onReconnect.mockClear();
  setActivePinia(createPinia());
  // The composable remembers the organisation it finds during setup, so this must come before a
  // screen opens.
  useAppStore().setCurrentOrg({ id: "loja" });
  vi.mocked(hub.subscribeRealtime).mockImplementation((_name, { params }) => {
    const job = params?.job ?? "";
    live.push(job);
    return () => live.splice(live.indexOf(job), 1);
  });
});

function openScreen() {
  let channel!: ReturnType<typeof useRealtimeChannel>;
  const screen = defineComponent({
    setup() {
      channel = useRealtimeChannel("job-export", { params: { job: "padrão" }, onReconnect });
      return () => null;
    },
  });
  const visible = ref(true);
  // With `KeepAlive`, hiding the screen deactivates it instead of unmounting it, which is what the
  // composable's hooks react to.
  const page = mount(() => h(KeepAlive, () => (visible.value ? h(screen) : null)));
  const show = async (now: boolean) => {
    visible.value = now;
    await flushPromises();
  };
  return { channel, show, close: () => page.unmount() };
}

it("subscribes when asked, once, with the parameters given last", () => {
  const { channel } = openScreen();
  expect(live).toEqual([]);
  channel.connect({ job: "1" });
  channel.connect({ job: "2" });
  expect(live).toEqual(["2"]);
  // Without parameters, the ones from the options count, not those of the last call.
  channel.connect();
  expect(live).toEqual(["padrão"]);
});

it("rests while hidden or in another organisation, and comes back with its parameters", async () => {
  const { channel, show } = openScreen();
  channel.connect({ job: "1" });
  await show(false);
  expect(live).toEqual([]);
  useAppStore().setCurrentOrg("filial");
  // The screen is visible again but belongs to another organisation, and both conditions must
  // hold.
  await show(true);
  expect(live).toEqual([]);
  expect(onReconnect).not.toHaveBeenCalled();
  useAppStore().setCurrentOrg("loja");
  // Needs no await, because the organisation is watched synchronously.
  expect(live).toEqual(["1"]);
  expect(onReconnect).toHaveBeenCalledOnce();
});

it("leaves alone what the screen ended, and waits when it asks while hidden", async () => {
  const { channel, show } = openScreen();
  channel.connect();
  // Ending the channel also clears the mark for resuming, so showing the screen again does not
  // bring it back.
  channel.disconnect();
  await show(false);
  await show(true);
  expect(live).toEqual([]);

  await show(false);
  // Only notes the wish while hidden; the subscription follows when the screen is shown.
  channel.connect();
  expect(live).toEqual([]);
  await show(true);
  expect(live).toEqual(["padrão"]);
});

it("leaves nothing behind when the screen is closed while it rests", async () => {
  const { channel, show, close } = openScreen();
  channel.connect();
  await show(false);
  close();
  // Would wake a watcher that had outlived the screen; no subscription may come of it.
  useAppStore().setCurrentOrg("filial");
  useAppStore().setCurrentOrg("loja");
  expect(live).toEqual([]);
});
