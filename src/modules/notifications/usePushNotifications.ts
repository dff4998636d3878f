import { ref } from "vue";
import { openNotification } from "./shared/clicks";
import { NotificationInboxService } from "./NotificationInboxService";
import { isPhoneApp, phonePlatform, pushPlugin, type PushPlugin } from "@/core/phoneApp";

export type PushDeviceState = "unsupported" | "denied" | "no-permission" | "active" | "off" | "ios-not-installed";

// One page is one device: all screens share its state.
const supported = ref(false);
const enabled = ref(false);
const busy = ref(false);
let device: { endpoint: string } | { token: string } | undefined;
let registration: Promise<boolean> | undefined;
let config: ReturnType<NotificationInboxService["getPushConfig"]> | undefined;

/** Set while the user has switched push off on this device; the permission alone would bring it back. */
const SWITCHED_OFF = "push-off";
const isSwitchedOff = () => localStorage.getItem(SWITCHED_OFF) === "1";

const service = () => new NotificationInboxService();

/** Read once a page; a failure is forgotten, so that the next question asks again. */
function pushConfig() {
  config ??= service().getPushConfig();
  config.catch(() => (config = undefined));
  return config;
}

const browserCanPush = () => "serviceWorker" in navigator && "PushManager" in window && "Notification" in window;

/** The site's worker, ready to take pushes. */
async function worker(): Promise<ServiceWorkerRegistration> {
  if (!(await navigator.serviceWorker.getRegistration())) throw new Error("o service worker não está registrado");
  return navigator.serviceWorker.ready;
}

const currentSubscription = async () =>
  (await (await navigator.serviceWorker.getRegistration())?.pushManager.getSubscription()) ?? null;

function toBytes(base64url: string): Uint8Array<ArrayBuffer> {
  const text = atob(base64url.replaceAll("-", "+").replaceAll("_", "/"));
  return Uint8Array.from(text, (letter) => letter.charCodeAt(0));
}

const isSameKey = (used: ArrayBuffer | null | undefined, key: Uint8Array) =>
  !used || String(new Uint8Array(used)) === String(key);

async function subscribe(publicKey: string): Promise<boolean> {
  const { pushManager } = await worker();
  const applicationServerKey = toBytes(publicKey);
  let subscription = await pushManager.getSubscription();
  if (subscription && !isSameKey(subscription.options.applicationServerKey, applicationServerKey)) {
    // The subscription belongs to other server keys: its pushes would never arrive.
    await subscription.unsubscribe();
    subscription = null;
  }
  subscription ??= await pushManager.subscribe({ userVisibleOnly: true, applicationServerKey });
  const { endpoint, keys } = subscription.toJSON();
  await service().registerDevice({
    kind: "CHANNEL_WEB_PUSH",
    endpoint,
    p256dh: keys?.p256dh,
    auth: keys?.auth,
    userAgent: navigator.userAgent,
    platform: "web",
  });
  device = { endpoint: endpoint! };
  enabled.value = true;
  return true;
}

let followsPhoneClicks = false;

async function prepareListeners(plugin: PushPlugin) {
  if (followsPhoneClicks) return;
  followsPhoneClicks = true;
  await plugin.addListener("pushNotificationActionPerformed", ({ actionId, notification: { data = {} } }) => {
    const action = actionId === "tap" ? "" : actionId;
    void openNotification({ action, data, url: String(data.actionUrl || "/") });
  });
}

async function registerPhone(plugin: PushPlugin): Promise<boolean> {
  await prepareListeners(plugin);
  let settle!: (isRegistered: boolean) => void;
  const settled = new Promise<boolean>((resolve) => (settle = resolve));
  const listeners = [
    await plugin.addListener("registration", async ({ value: token }) => {
      try {
        await service().registerDevice({
          kind: "CHANNEL_PUSH",
          token,
          userAgent: navigator.userAgent,
          platform: phonePlatform(),
        });
        device = { token };
        enabled.value = true;
        settle(true);
      } catch (error) {
        console.error("Erro ao registrar o dispositivo para push", error);
        settle(false);
      }
    }),
    await plugin.addListener("registrationError", ({ error }) => {
      console.error("Falha no registro de push do aplicativo", error);
      settle(false);
    }),
  ];
  try {
    await plugin.register();
    return await settled;
  } finally {
    for (const listener of listeners) void listener.remove();
  }
}

/** Runs a registration; whoever asks for the device's state meanwhile waits for it. */
async function register(run: () => Promise<boolean>): Promise<boolean> {
  const running = (registration = run());
  try {
    return await running;
  } finally {
    if (registration === running) registration = undefined;
  }
}

async function refresh(): Promise<void> {
  try {
    const { vapidPublicKey, fcmProjectId } = await pushConfig();
    if (isPhoneApp()) {
      supported.value = Boolean(fcmProjectId);
      return;
    }
    supported.value = browserCanPush() && Boolean(vapidPublicKey);
    if (supported.value) enabled.value = Boolean(await currentSubscription());
  } catch (error) {
    console.error("Erro ao verificar a inscrição de push", error);
    enabled.value = false;
  }
}

/** Marks the page as busy while a switch is thrown; a failure is logged and answers false. */
async function throwSwitch(failure: string, run: () => Promise<boolean>): Promise<boolean> {
  busy.value = true;
  try {
    return await run();
  } catch (error) {
    console.error(failure, error);
    return false;
  } finally {
    busy.value = false;
  }
}

async function enablePhone(): Promise<boolean> {
  const plugin = pushPlugin();
  if (!plugin) {
    console.error("Plugin de push do aplicativo indisponível");
    return false;
  }
  const { receive } = await plugin.requestPermissions();
  return receive === "granted" && register(() => registerPhone(plugin));
}

async function enableBrowser(): Promise<boolean> {
  const { vapidPublicKey } = await pushConfig();
  if (!vapidPublicKey || (await Notification.requestPermission()) !== "granted") return false;
  return register(() => subscribe(vapidPublicKey));
}

/** Switches push on, asking for the permission. True when it is on afterwards. */
async function enable(): Promise<boolean> {
  enabled.value = await throwSwitch("Erro ao ativar o push", isPhoneApp() ? enablePhone : enableBrowser);
  if (enabled.value) localStorage.removeItem(SWITCHED_OFF);
  return enabled.value;
}

/** Switches push off on this device, for good: only `enable` brings it back. */
const disable = (): Promise<boolean> =>
  throwSwitch("Erro ao desativar o push", async () => {
    // The phone tells its token only while it registers, and without the token the server would go on pushing.
    if (isPhoneApp() && !device) await ensureRegistered();
    await forgetDevice();
    if (!isPhoneApp()) await (await currentSubscription())?.unsubscribe();
    localStorage.setItem(SWITCHED_OFF, "1");
    registration = undefined;
    enabled.value = false;
    return true;
  });

async function forgetDevice(): Promise<void> {
  const subscription = isPhoneApp() ? null : await currentSubscription();
  const known = subscription ? { endpoint: subscription.endpoint } : device;
  if (known) await service().unregisterDevice(known);
  device = undefined;
}

/** Removes this device's registration on the server. The next sign-in registers it again. */
async function unregisterCurrentDevice(): Promise<void> {
  await forgetDevice().catch((error) => console.error("Erro ao remover o registro do dispositivo", error));
}

/** Registers this device without a question, when the user has allowed it before. */
async function ensureRegistered(): Promise<boolean> {
  try {
    if (isPhoneApp()) {
      const plugin = pushPlugin();
      if (!plugin || isSwitchedOff() || (await plugin.checkPermissions()).receive !== "granted") return false;
      return await register(() => registerPhone(plugin));
    }
    if (!browserCanPush()) return false;
    if (isSwitchedOff()) {
      await (await currentSubscription())?.unsubscribe();
      return false;
    }
    if (Notification.permission !== "granted") return false;
    const { vapidPublicKey } = await pushConfig();
    return vapidPublicKey ? await register(() => subscribe(vapidPublicKey)) : false;
  } catch (error) {
    console.error("Erro ao registrar o dispositivo para push", error);
    return false;
  }
}

function stateFor(permission: string): PushDeviceState {
  if (permission === "denied") return "denied";
  if (permission !== "granted") return "no-permission";
  return device ? "active" : "off";
}

const isIos = () =>
  /iPhone|iPad|iPod/.test(navigator.userAgent) ||
  (navigator.userAgent.includes("Macintosh") && navigator.maxTouchPoints > 1);
const isInstalled = () =>
  matchMedia("(display-mode: standalone)").matches || (navigator as { standalone?: boolean }).standalone === true;

/** Whether notices reach this device, and if not, why. */
export async function getPushDeviceState(): Promise<PushDeviceState> {
  await registration?.catch(() => false);
  if (isPhoneApp()) {
    const plugin = pushPlugin();
    return plugin ? stateFor((await plugin.checkPermissions()).receive) : "unsupported";
  }
  if (browserCanPush()) return stateFor(Notification.permission);
  return isIos() && !isInstalled() ? "ios-not-installed" : "unsupported";
}

export const usePushNotifications = () => ({
  supported,
  enabled,
  busy,
  refresh,
  enable,
  disable,
  ensureRegistered,
  unregisterCurrentDevice,
  deviceState: getPushDeviceState,
});
