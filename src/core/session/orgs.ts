import type { AxiosError } from "axios";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { getErrorMessage } from "@/core/services/errors";
import { httpClient, serverUrl } from "@/core/services/http";

/**
 * The full record of an organisation for this session, or nothing when it cannot be had.
 * Reads the server directly: the tenant of this call is the organisation asked for, not the current one.
 * `onRefused` hears why, where the user may not enter it now.
 */
export async function loadOrgLoginData(
  orgId: string,
  userId = useAppStore().infoLogin.userId,
  onRefused?: (reason: string) => void,
): Promise<OrgRecord | null> {
  const { token } = useAppStore().infoLogin;
  if (!token || !orgId || !userId) return null;
  try {
    const { data } = await httpClient.get(serverUrl(`/api/auth/login-data/${encodeURIComponent(orgId)}`), {
      params: { user_id: userId },
      headers: { Token: token, org: orgId, "Grpc-Metadata-tenant": orgId, "grpc-gateway": "true" },
    });
    return data.orgLoginModel ?? data.org_login_model ?? null;
  } catch (error) {
    // Status and message only: the failure's own record holds the token.
    const { message, response } = error as AxiosError;
    console.error("Erro ao hidratar organização selecionada:", response?.status ?? "", message);
    if (response?.status === 403) onRefused?.(getErrorMessage(error));
    return null;
  }
}

const LIST_KEY = "orgList";

/** The companies that this browser saw last, for a session whose sign-in brought none. */
export function lastKnownOrgs(): OrgRecord[] {
  try {
    const list: unknown = JSON.parse(localStorage.getItem(LIST_KEY) ?? "[]");
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

export function rememberOrgs(orgs: OrgRecord[]): void {
  const list = orgs.map(({ id, name, orgCodinome, cpfCnpj, groupId, groupName }) => ({
    id,
    name,
    orgCodinome,
    cpfCnpj,
    groupId,
    groupName,
  }));
  if (list.length) localStorage.setItem(LIST_KEY, JSON.stringify(list));
}

/** On a shared machine the next user must not see them. */
export const forgetOrgs = (): void => localStorage.removeItem(LIST_KEY);

/** Takes over what the server now knows of a company: it was added, renamed, or came into a group. */
export async function refreshSessionOrg(orgId: string): Promise<boolean> {
  const org = await loadOrgLoginData(orgId);
  if (!org) return false;
  const store = useAppStore();
  // A company that is current and not listed is there by support access, and does not become the user's own.
  upsertSessionOrg(org, { activate: false, addToList: store.currentOrg.id !== orgId });
  if (store.currentOrg.id === orgId) store.setCurrentOrg({ ...store.currentOrg, ...org });
  return true;
}

type OrgStep = (org: OrgRecord) => void | Promise<void>;
const steps = new Set<OrgStep>();

/** Runs a step whenever an organisation became the current one; returns the call that ends that. */
export function onOrgActivated(step: OrgStep): () => void {
  steps.add(step);
  return () => steps.delete(step);
}

/** Rebuilds what hangs on the current organisation. */
export function afterOrgActivated(orgId: string): void {
  const org = useAppStore().currentOrg;
  if (org.id !== orgId) return;
  const report = (error: unknown) => console.error("Erro após a troca de empresa:", error);
  for (const step of steps) {
    try {
      Promise.resolve(step(org)).catch(report);
    } catch (error) {
      report(error);
    }
  }
}

/** Puts an organisation into the session's list and, unless told otherwise, makes it the current one. */
export function upsertSessionOrg(org: OrgRecord, options: { activate?: boolean; addToList?: boolean } = {}): void {
  const store = useAppStore();
  const { activate = true, addToList = false } = options;
  const { orgs } = store.infoLogin;
  const listed = orgs.some(({ id }) => id === org.id);
  const merged = listed
    ? orgs.map((entry) => (entry.id === org.id ? { ...entry, ...org } : entry))
    : addToList
      ? [...orgs, org]
      : [...orgs];
  store.setInfoLogin({ ...store.infoLogin, orgs: merged, ...(activate && { currentOrg: org }) });
  if (!activate) return;
  store.setCurrentOrg(org);
  afterOrgActivated(org.id);
}
