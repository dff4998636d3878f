/** The customer's sign-in, apart from that of the staff; it lasts until he signs out. */
import { reactive } from "vue";
import type { PortalPersonJson } from "#schema/portal/portal_pb.js";

const keys = { token: "portal_token", user: "portal_user", orgId: "portal_org_id" } as const;

function readUser(): PortalPersonJson | null {
  try {
    return JSON.parse(localStorage.getItem(keys.user) ?? "null") as PortalPersonJson | null;
  } catch {
    return null;
  }
}

const session = reactive({ token: localStorage.getItem(keys.token) ?? "", user: readUser(), orgId: localStorage.getItem(keys.orgId) ?? "" });

export const usePortalSession = () => session;
export const getStoredPortalOrgId = (): string => session.orgId;

/** What hangs on the customer and his company, such as his areas, and must not outlast either. */
const forgetters = new Set<() => void>();
export const onPortalSessionEnd = (forget: () => void): void => void forgetters.add(forget);

function write(name: keyof typeof keys, value: string): void {
  if (value) localStorage.setItem(keys[name], value);
  else localStorage.removeItem(keys[name]);
}

export function keepPortalToken(token: string): void {
  session.token = token;
  write("token", token);
}

export function startPortalSession(token: string, user: PortalPersonJson | undefined, orgId: string): void {
  for (const forget of forgetters) forget();
  keepPortalToken(token);
  session.user = user ?? null;
  write("user", JSON.stringify(user ?? null));
  rememberPortalOrg(user?.orgId || orgId);
}

/** Which company's door he stands at. */
export function rememberPortalOrg(orgId: string): void {
  session.orgId = orgId;
  write("orgId", orgId);
}

/** The page at the door still knows the company. */
export function endPortalSession(): void {
  for (const forget of forgetters) forget();
  keepPortalToken("");
  session.user = null;
  write("user", "");
}

/** Forgets the company too. */
export function clearPortalSession(): void {
  endPortalSession();
  rememberPortalOrg("");
}
