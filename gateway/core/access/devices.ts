/** Devices (browsers and terminals) from which users sign in, and the companies' decisions about them. */
import type { AccessJson } from "#schema/user/security_pb.js";
import type { DeviceJson, DeviceOrgDecisionJson, UserJson } from "#schema/user/user_pb.js";
import type { JsonObject } from "../protoJson.ts";
import { newId } from "../records.ts";
import type { Store } from "../store.ts";
import { digest } from "../digest.ts";

// Kept in one collection for each user.
export const DEVICE = "gateway.Device";
const ACCESS = "gateway.Access";
const KEPT_ACCESSES = 100;

/**
 * The id of a device: a digest of the secret that its browser sends. Who knew the secret would pass for that browser and
 * skip the second factor, so only the digest is stored and shown in lists.
 */
export const deviceIdOf = (secret = ""): string => secret && digest(`device ${secret}`).slice(0, 32);

export const devicesOf = (store: Store, userId: string): DeviceJson[] =>
  store.list(DEVICE, userId).map((entry) => entry.data as DeviceJson);

export const findDevice = (store: Store, userId: string, deviceId: string): DeviceJson | undefined =>
  store.get(DEVICE, userId, deviceId)?.data as DeviceJson | undefined;

/** Whether the device is trusted: it signs in without the second code. */
export const isTrusted = (store: Store, userId: string, deviceId: string): boolean =>
  findDevice(store, userId, deviceId)?.trusted === true;

const systems: [RegExp, string][] = [
  [/Android/, "Android"],
  [/iPhone|iPad/, "iOS"],
  [/Windows/, "Windows"],
  [/Mac OS/, "macOS"],
  [/CrOS/, "ChromeOS"],
  [/Linux/, "Linux"],
];
// Most browsers also name those that they descend from, so the order decides.
const browsers: [RegExp, string][] = [
  [/Edg/, "Edge"],
  [/OPR/, "Opera"],
  [/SamsungBrowser/, "Samsung Internet"],
  [/Firefox|FxiOS/, "Firefox"],
  [/Chrome|CriOS/, "Chrome"],
  [/Safari/, "Safari"],
];

/** Names of the browser and the system, from how the browser describes itself. */
export const browserAndSystem = (userAgent = ""): (string | undefined)[] =>
  [browsers, systems].map((list) => list.find(([mark]) => mark.test(userAgent))?.[1]);

/** "Chrome no Windows" */
export function describeBrowser(userAgent = ""): string {
  const [browser, system] = browserAndSystem(userAgent);
  return [browser, system].filter(Boolean).join(" no ") || "Dispositivo sem nome";
}

export interface Visit {
  deviceId?: string;
  /** The machine's id, as told by the connector installed there, if there is one. */
  machineId?: string;
  ip?: string;
  browser?: string;
}

/** The device with the others that the user has had at the same machine. */
const atMachineOf = (store: Store, userId: string, { id, machineId }: DeviceJson): DeviceJson[] =>
  devicesOf(store, userId).filter((other) => other.id === id || (machineId && other.machineId === machineId));

/**
 * Stores a device that wants to sign in, for the administrator's decision. A decision about the machine applies to its new
 * devices too, such as a browser whose data were cleared.
 */
export function noteDevice(store: Store, user: UserJson, { deviceId: id, machineId, ip, browser }: Visit): void {
  if (!id) return;
  const before = findDevice(store, user.id!, id);
  const device = { ...before, id, ip, name: describeBrowser(browser), machineId: machineId || before?.machineId };
  const decisions = atMachineOf(store, user.id!, device).map((other) => other.decisions);
  saveDevice(store, user.id!, { ...device, decisions: Object.assign({}, ...decisions, before?.decisions) });
}

/** Trusts the device: from now on it signs in without the second code. */
export function trustDevice(store: Store, user: UserJson, visit: Visit, lastAccess?: string): void {
  noteDevice(store, user, visit);
  const device = findDevice(store, user.id!, visit.deviceId ?? "");
  if (device) saveDevice(store, user.id!, { ...device, trusted: true, lastAccess: lastAccess ?? device.lastAccess });
}

/** Notes a complete sign-in: trusts the device, and adds an entry to the user's accesses. */
export function noteSignIn(store: Store, user: UserJson, visit: Visit, orgId: string, now = new Date()): void {
  const datetime = now.toISOString();
  trustDevice(store, user, visit, datetime);
  const { deviceId, ip, browser } = visit;
  const access: CompanyAccess = {
    id: newId(),
    datetime,
    deviceName: describeBrowser(browser),
    deviceId,
    ip,
    browser,
    orgId,
  };
  store.put(ACCESS, user.id!, { id: access.id!, data: { ...access } });
  for (const { id } of store.list(ACCESS, user.id!).slice(0, -KEPT_ACCESSES)) store.remove(ACCESS, user.id!, id);
}

interface CompanyAccess extends AccessJson {
  orgId: string;
}

/** The user's sign-ins, newest first. */
export const accessesOf = (store: Store, userId: string): CompanyAccess[] =>
  (store.live(ACCESS, userId) as unknown as CompanyAccess[]).toReversed();

export const saveDevice = (store: Store, userId: string, device: DeviceJson): void =>
  store.put(DEVICE, userId, { id: device.id!, data: { ...device } as JsonObject });

export const forgetDevice = (store: Store, userId: string, deviceId: string): void =>
  findDevice(store, userId, deviceId) && store.remove(DEVICE, userId, deviceId);

/** Stores a company's decision about a machine; those of other companies stay. */
export function decide(
  store: Store,
  userId: string,
  deviceId: string,
  orgId: string,
  change: DeviceOrgDecisionJson,
): void {
  for (const device of atMachineOf(store, userId, findDevice(store, userId, deviceId)!)) {
    const decisions = { ...device.decisions, [orgId]: { ...device.decisions?.[orgId], ...change } };
    saveDevice(store, userId, { ...device, decisions });
  }
}

/** Whether the user may enter the company from this device, still waits for its administrator, or was refused by him. */
export function deviceState(
  store: Store,
  user: UserJson,
  orgId: string,
  deviceId: string,
): "open" | "waiting" | "refused" {
  const decision = findDevice(store, user.id!, deviceId)?.decisions?.[orgId];
  if (decision?.authorizedByAdmin) return "open";
  if (decision?.revokedAt) return "refused";
  return user.orgs?.[orgId]?.requireAuthorizedDevice ? "waiting" : "open";
}
