/*
 * Tests the page's realtime client against the gateway's hub on a local server. All tests share
 * that server, the client's single connection and its map of channels, so subscriptions have to
 * end with their test. Session and organisation are reset before each test, and a clock that moves
 * only by hand decides whether a channel came late.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { createPinia, setActivePinia } from "pinia";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { attachRealtime, presence, publish } from "../../../gateway/core/realtime.ts";
import { channelAddress } from "./channels";
import { connectionError, isConnected, subscribeRealtime } from "./hub";
import { settings } from "@/core/settings";
import { useAppStore } from "@/core/stores/app";

/**
 * Built with the client's own function, so that `presence` and `publish` meet the same channel:
 * here "approvals:org=loja", below "checkout:org=loja,pedidoId=7".
 */
const approvals = channelAddress("approvals", { org: "loja" });
const payment = channelAddress("checkout", { org: "loja", pedidoId: "7" });
const seconds = { timeout: 4000 };

let server: Server;
let closeHub: () => void;
let token = "ana";
let clock = 0;

beforeAll(async () => {
  server = createServer();
  closeHub = attachRealtime(server, {
    // Only the current `token` is let in, so the session "old" in the last test is refused.
    authenticate: (given) => (given === token ? { id: given, mayEnter: () => true } : undefined),
  });
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // Must be set before the first subscription, because the client reads the address once, when it
  // is loaded.
  settings.realtimeUrl = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/realtime`;
  vi.stubGlobal("sessionStorage", { setItem() {} });
  vi.spyOn(performance, "now").mockImplementation(() => clock);
  // One store serves all tests: the client watches the token of the store it found when it was
  // loaded and would not notice a new one.
  setActivePinia(createPinia());
});

afterAll(() => server.close());

beforeEach(() => {
  const store = useAppStore();
  store.setInfoLogin({ token: (token = "ana") });
  store.setCurrentOrg({ id: "loja" });
});

describe("realtime connection of the page", () => {
  it("shares one subscription and keeps a screen's error to itself", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const first = vi.fn(() => {
      throw new Error("screen broken");
    });
    const second = vi.fn();
    const connected = vi.fn();
    const releaseFirst = subscribeRealtime("approvals", { onMessage: first });
    await vi.waitFor(() => expect(presence(approvals)).toHaveLength(1), seconds);
    await vi.waitFor(() => expect(isConnected.value).toBe(true));
    // Joins a channel that is already live, so `onConnect` comes from a queued microtask and not
    // from the hub.
    const releaseSecond = subscribeRealtime("approvals", { onMessage: second, onConnect: connected });
    await vi.waitFor(() => expect(connected).toHaveBeenCalledOnce());

    publish(approvals, "granted", { request_id: "1" });
    await vi.waitFor(() => expect(second).toHaveBeenCalledWith({ request_id: "1" }, "granted"));
    // The broken listener was called and its error logged, yet the second one still got the
    // message.
    expect(first).toHaveBeenCalledOnce();
    expect(log).toHaveBeenCalledOnce();

    releaseFirst();
    // Releasing twice must change nothing: the listener is already gone from the set, and the
    // other one keeps the channel open.
    releaseFirst();
    publish(approvals, "granted", { request_id: "2" });
    await vi.waitFor(() => expect(second).toHaveBeenCalledTimes(2));
    expect(first).toHaveBeenCalledOnce();

    releaseSecond();
    // The last release removes the channel, and the connection closes a moment later because no
    // channel is left.
    await vi.waitFor(() => expect(presence(approvals)).toHaveLength(0));
    await vi.waitFor(() => expect(isConnected.value).toBe(false));
    log.mockRestore();
  });

  it("tells of a loss and of the return, and lets a listener refuse the return", async () => {
    const events: string[] = [];
    const staying = subscribeRealtime("checkout", {
      params: { org: "loja", pedidoId: "7" },
      onConnect: () => events.push("connect"),
      onReconnect: () => events.push("reconnect"),
      onFailure: ({ retrying }) => events.push(retrying ? "lost" : "refused"),
      mayReconnect: () => true,
    });
    const leavingConnect = vi.fn();
    // The release function is not kept: `mayReconnect` returns false, so the loss itself ends this
    // subscription.
    subscribeRealtime("checkout", {
      params: { org: "loja", pedidoId: "8" },
      onConnect: leavingConnect,
      mayReconnect: () => false,
    });
    await vi.waitFor(() => expect(leavingConnect).toHaveBeenCalledOnce(), seconds);
    await vi.waitFor(() => expect(events).toEqual(["connect"]));
    closeHub();
    // The loss marks the channel as lost, so the next "subscribed" calls `onConnect` first and
    // then `onReconnect`.
    await vi.waitFor(() => expect(events).toEqual(["connect", "lost", "connect", "reconnect"]), seconds);
    // A second call would mean that the channel had been joined again in spite of the refusal.
    expect(leavingConnect).toHaveBeenCalledOnce();
    staying();
  });

  it("lets a screen read again when its channel came late, for it may have missed a change", async () => {
    const [prompt, late] = [vi.fn(), vi.fn()];
    const connected = vi.fn();
    const releases = [
      subscribeRealtime("checkout", {
        params: { org: "loja", pedidoId: "9" },
        onConnect: connected,
        onReconnect: prompt,
      }),
    ];
    // The clock stands still, so this channel counts as connected after 0 ms, however long it
    // really took.
    await vi.waitFor(() => expect(connected).toHaveBeenCalledOnce(), seconds);
    releases.push(subscribeRealtime("approvals", { onConnect: connected, onReconnect: late }));
    // The second channel was asked for at the old time and is answered 2000 ms later, above the
    // limit of 500, so `late` runs. The clock must move before the hub can answer, hence no await
    // in between.
    clock += 2000;
    await vi.waitFor(() => expect(connected).toHaveBeenCalledTimes(2), seconds);
    expect(late).toHaveBeenCalledOnce();
    expect(prompt).not.toHaveBeenCalled();
    for (const release of releases) release();
  });

  it("follows the session: a new one opens what the old one was refused", async () => {
    useAppStore().setInfoLogin({ token: "old" });
    const failed = vi.fn();
    const connected = vi.fn();
    const release = subscribeRealtime("approvals", { onFailure: failed, onConnect: connected });
    await vi.waitFor(() => expect(connectionError.value).toBe("invalid token"), seconds);

    // The buyer's page in the same tab does not depend on the session.
    const releasePayment = subscribeRealtime("checkout", { params: { org: "loja", pedidoId: "7" } });
    // With a public channel open, the client connects again without the refused token. That is
    // enough for the payment, but the approvals are now refused for lack of permission.
    await vi.waitFor(() => expect(presence(payment)).toHaveLength(1), seconds);
    await vi.waitFor(() => expect(failed).toHaveBeenCalledWith({ retrying: false, reason: "permission denied" }));
    expect(connected).not.toHaveBeenCalled();

    // The new token makes the client subscribe every channel again, including the refused one.
    useAppStore().setInfoLogin({ token: "ana" });
    await vi.waitFor(() => expect(connected).toHaveBeenCalledOnce(), seconds);
    expect(presence(payment)).toHaveLength(1);
    release();
    releasePayment();
  });
});
