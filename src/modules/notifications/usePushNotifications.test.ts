// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";

/**
 * Hoisted because vi.mock runs before the other statements of the file, and its factory needs this
 * object.
 */
const server = vi.hoisted(() => ({ getPushConfig: vi.fn(), registerDevice: vi.fn(), unregisterDevice: vi.fn() }));
vi.mock("./NotificationInboxService", () => ({
  NotificationInboxService: class {
    /**
     * A constructor that returns an object hands out that object instead of a new instance, so
     * whatever the code under test creates is this shared server.
     */
    constructor() {
      return server;
    }
  },
}));
vi.mock("./shared/clicks", () => ({ openNotification: vi.fn() }));

const KEY = "BCVx";
const OTHER_KEY = new Uint8Array([9, 9]).buffer;

/**
 * Stands for what the browser holds: subscribe fills it, unsubscribe empties it, and the tests
 * read it to see whether the device is still subscribed.
 */
let subscription: ReturnType<typeof makeSubscription> | null;
let push: ReturnType<typeof import("./usePushNotifications").usePushNotifications>;
const requestPermission = vi.fn();

/**
 * Keeps the key that it was made with, since the code under test compares it with the server's key
 * to decide whether the subscription can stay.
 */
const makeSubscription = (key: ArrayBuffer, endpoint: string) => ({
  endpoint,
  options: { applicationServerKey: key },
  toJSON: () => ({ endpoint, keys: { p256dh: "p", auth: "a" } }),
  unsubscribe: vi.fn(async () => Boolean((subscription = null))),
});

/**
 * Plays a browser with push, whose permission starts as given. A "default" turns into "granted"
 * when asked; any other answer stays.
 */
function useBrowser(permission: string) {
  const pushManager = {
    getSubscription: async () => subscription,
    subscribe: async ({ applicationServerKey }: { applicationServerKey: Uint8Array<ArrayBuffer> }) =>
      (subscription = makeSubscription(applicationServerKey.buffer, "https://push.test/new")),
  };
  const registration = { pushManager };
  vi.stubGlobal("PushManager", class {});
  vi.stubGlobal("Notification", { permission, requestPermission });
  // The stubs' clean-up does not undo this property. It is configurable so that the next test can
  // define it again.
  Object.defineProperty(navigator, "serviceWorker", {
    configurable: true,
    value: { getRegistration: async () => registration, ready: Promise.resolve(registration) },
  });
  requestPermission.mockImplementation(async () => {
    const answer = permission === "default" ? "granted" : permission;
    // The permission is read from the global object, so the answer has to replace that object as
    // well as be returned.
    vi.stubGlobal("Notification", { permission: answer, requestPermission });
    return answer;
  });
}

/**
 * Plays the native app's plugin, with permission already granted.
 */
function usePhone() {
  const handlers: Record<string, (event: unknown) => void> = {};
  const plugin = {
    checkPermissions: async () => ({ receive: "granted" }),
    requestPermissions: async () => ({ receive: "granted" }),
    // The token goes to the listener at once. Register before listening and it is lost, as no
    // handler is there yet.
    register: async () => handlers.registration?.({ value: "token-1" }),
    addListener: async (event: string, handler: (event: unknown) => void) => {
      handlers[event] = handler;
      return { remove: async () => delete handlers[event] };
    },
  };
  vi.stubGlobal("Capacitor", {
    isNativePlatform: () => true,
    getPlatform: () => "android",
    Plugins: { PushNotifications: plugin },
  });
}

beforeEach(async () => {
  vi.unstubAllGlobals();
  // The module under test keeps state between calls. Forgetting it here, before the import below,
  // gives each test a fresh page; the cleared storage forgets the user's earlier choice too.
  vi.resetModules();
  localStorage.clear();
  subscription = null;
  // Resetting also drops a rejection that an earlier test set, and each call answers an empty
  // object again. The key's answer must therefore be set after this loop.
  for (const call of Object.values(server)) call.mockReset().mockResolvedValue({});
  server.getPushConfig.mockResolvedValue({ vapidPublicKey: KEY, fcmProjectId: "" });
  push = (await import("./usePushNotifications")).usePushNotifications();
});

describe("push in a browser", () => {
  it("goes on with the permission, off for good, and on again", async () => {
    useBrowser("default");
    expect(await push.deviceState()).toBe("no-permission");
    // Registering at start-up must not bring up the browser's question; only enable may ask.
    expect(await push.ensureRegistered()).toBe(false);
    expect(requestPermission).not.toHaveBeenCalled();

    expect(await push.enable()).toBe(true);
    expect(server.registerDevice).toHaveBeenCalledWith(
      expect.objectContaining({
        kind: "CHANNEL_WEB_PUSH",
        endpoint: "https://push.test/new",
        p256dh: "p",
        auth: "a",
        platform: "web",
      }),
    );
    expect(await push.deviceState()).toBe("active");

    expect(await push.disable()).toBe(true);
    expect(server.unregisterDevice).toHaveBeenCalledWith({ endpoint: "https://push.test/new" });
    expect([subscription, push.enabled.value, await push.deviceState()]).toEqual([null, false, "off"]);
    // The permission is still granted here, so it is the remembered choice that keeps start-up
    // from subscribing again.
    expect(await push.ensureRegistered()).toBe(false);

    await push.enable();
    expect(await push.ensureRegistered()).toBe(true);
  });

  it("stays off when the user does not allow it", async () => {
    useBrowser("denied");
    // A refusal is an answer, not an error: enable gives false and busy is released.
    expect(await push.enable()).toBe(false);
    expect([push.enabled.value, push.busy.value, await push.deviceState()]).toEqual([false, false, "denied"]);
  });

  it("keeps a subscription, unless it was made for other keys", async () => {
    useBrowser("granted");
    // These bytes have to match the public key that the server gives; otherwise the subscription
    // would be replaced, as in the second half. The test for the same object proves that nothing
    // was made anew.
    const kept = (subscription = makeSubscription(new Uint8Array([4, 37, 113]).buffer, "https://push.test/kept"));
    await push.ensureRegistered();
    expect(subscription).toBe(kept);

    // Made for another key, so it is exchanged for a new subscription with the server's key.
    subscription = makeSubscription(OTHER_KEY, "https://push.test/old");
    await push.ensureRegistered();
    expect(subscription.endpoint).toBe("https://push.test/new");
  });

  it("answers false to a failure and keeps the device when the server was not told", async () => {
    useBrowser("granted");
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    await push.enable();
    // The server has to be told first. When that fails the subscription stays, so that the user
    // can try again and the server does not keep a device that no longer exists.
    server.unregisterDevice.mockRejectedValue(new Error("offline"));
    expect(await push.disable()).toBe(false);
    expect(subscription).not.toBeNull();
    expect(log).toHaveBeenCalledWith("Erro ao desativar o push", expect.any(Error));
    log.mockRestore();
  });
});

describe("push in the phone app", () => {
  it("registers the token and takes it back when switched off, also after a restart of the page", async () => {
    usePhone();
    expect(await push.deviceState()).toBe("off");
    // Nothing has called enable yet in this page, as after a restart, so the token is not at hand.
    // It still reaches the server and is taken back by its value.
    expect(await push.disable()).toBe(true);
    expect(server.registerDevice).toHaveBeenCalledWith(
      expect.objectContaining({ kind: "CHANNEL_PUSH", token: "token-1", platform: "android" }),
    );
    expect(server.unregisterDevice).toHaveBeenCalledWith({ token: "token-1" });
    // Switching off is remembered on the phone too, until enable is called.
    expect(await push.ensureRegistered()).toBe(false);
    expect(await push.enable()).toBe(true);
    expect(await push.deviceState()).toBe("active");
  });
});
