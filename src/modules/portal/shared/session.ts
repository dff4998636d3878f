/** The customer's sign-in, apart from that of the staff; it lasts until he signs out. */
import { reactive } from "vue";
import type { PortalPersonJson } from "#schema/portal/portal_pb.js";
import { onlyCpfCnpj } from "@/core/format/text";

const keys = { token: "portal_token", user: "portal_user", orgId: "portal_org_id" } as const;

/** A browser that keeps nothing still shows a store; its customer is signed in for this page alone. */
function read(name: keyof typeof keys): string {
  try {
    return localStorage.getItem(keys[name]) ?? "";
  } catch {
    return "";
  }
}

function readUser(): PortalPersonJson | null {
  try {
    return JSON.parse(read("user") || "null") as PortalPersonJson | null;
  } catch {
    return null;
  }
}

const session = reactive({ token: read("token"), user: readUser(), orgId: read("orgId") });

export const usePortalSession = () => session;
export const getStoredPortalOrgId = (): string => session.orgId;

/** What hangs on the customer and his company, such as his areas, and must not outlast either. */
const forgetters = new Set<() => void>();
export const onPortalSessionEnd = (forget: () => void): void => void forgetters.add(forget);

/** What hangs on the company alone, and outlasts a sign-in. */
const orgFollowers = new Set<(orgId: string) => void>();
export const onPortalOrg = (follow: (orgId: string) => void): void => void orgFollowers.add(follow);

function write(name: keyof typeof keys, value: string): void {
  try {
    if (value) localStorage.setItem(keys[name], value);
    else localStorage.removeItem(keys[name]);
  } catch {
    // No storage: the value lasts until the page is closed.
  }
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

/** People sign in with what they remember: an e-mail, or a CPF or CNPJ, which may have letters. */
export function loginOf(typed: string): { email: string; cpfCnpj: string } {
  const text = typed.trim();
  return text.includes("@") ? { email: text, cpfCnpj: "" } : { email: "", cpfCnpj: onlyCpfCnpj(text) };
}

/** Remembers the company whose portal the customer visits. */
export function rememberPortalOrg(orgId: string): void {
  session.orgId = orgId;
  write("orgId", orgId);
  for (const follow of orgFollowers) follow(orgId);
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
