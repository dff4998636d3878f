import { AuthService } from "#schema/user/auth_calls.js";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { type OrgRecord, useAppStore } from "@/app/stores/app";
import { ServiceTransport } from "@/core/services/ServiceTransport";

const DEVICE_KEY = "deviceId";

/** This browser's identifier, created the first time it is asked for. */
export function getDeviceId(): string {
  let id = localStorage.getItem(DEVICE_KEY);
  if (!id) {
    // `randomUUID` exists on secure addresses only; a shop may serve the system in its own network.
    id = [...crypto.getRandomValues(new Uint8Array(16))].map((byte) => byte.toString(16).padStart(2, "0")).join("");
    localStorage.setItem(DEVICE_KEY, id);
  }
  return id;
}

export const signIn = (username: string, password: string): Promise<AuthLoginResponseJson> =>
  new ServiceTransport().call(AuthService.login, { username, password, deviceId: getDeviceId() });

/** Opens the session with the server's answer to a sign-in, in the given company when the user may enter it. */
export function startSession({ user = {}, token = "", orgs = [], defaultOrgId = "" }: AuthLoginResponseJson, orgId = ""): void {
  const store = useAppStore();
  const companies = orgs as OrgRecord[];
  const org = [orgId, defaultOrgId].map((wanted) => companies.find(({ id }) => id === wanted)).find(Boolean) ?? companies[0];
  store.setInfoLogin({
    token,
    userId: user.id ?? "",
    name: user.name ?? "",
    email: user.email ?? "",
    avatarLink: user.avatarLink ?? "",
    settings: user.settings,
    orgs: companies,
    defaultOrgId,
    currentOrg: org,
  });
  if (org) store.setCurrentOrg(org);
}
