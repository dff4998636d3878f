import type { AxiosError } from "axios";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { getErrorMessage } from "@/core/services/errors";
import { httpClient, serverUrl } from "@/core/services/http";

/**
 * Loads an organisation's full record; nothing if that fails. The tenant of this call is the requested organisation, not the current one.
 * `onRefused` gets the reason if the user may not enter it.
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
    // Log only status and message: the whole error contains the token.
    const { message, response } = error as AxiosError;
    console.error("Erro ao hidratar organização selecionada:", response?.status ?? "", message);
    if (response?.status === 403) onRefused?.(getErrorMessage(error));
    return null;
  }
}

const LIST_KEY = "orgList";

/** The last known companies of this browser, for a session whose sign-in returned none. */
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

/** Deletes the stored companies: the next user of a shared machine must not see them. */
export const forgetOrgs = (): void => localStorage.removeItem(LIST_KEY);

/** Updates a company that was added, renamed, or moved into a group. */
export async function refreshSessionOrg(orgId: string): Promise<boolean> {
  const org = await loadOrgLoginData(orgId);
  if (!org) return false;
  const store = useAppStore();
  // A current company that is not in the list was opened for support, and does not become the user's own.
  upsertSessionOrg(org, { activate: false, addToList: store.currentOrg.id !== orgId });
  if (store.currentOrg.id === orgId) store.setCurrentOrg({ ...store.currentOrg, ...org });
  return true;
}

type OrgStep = (org: OrgRecord) => void | Promise<void>;
const steps = new Set<OrgStep>();

/** Runs a step whenever an organisation becomes the current one; the returned function removes it. */
export function onOrgActivated(step: OrgStep): () => void {
  steps.add(step);
  return () => steps.delete(step);
}

/** Updates everything that depends on the current organisation. */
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
