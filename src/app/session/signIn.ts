import { type InfoLogin, useAppStore } from "@/app/stores/app";
import { apiUrl } from "./api";
import { afterOrgActivated } from "./orgs";

const DEVICE_KEY = "deviceId";

/** This browser's identifier, created the first time it is asked for. */
export function getDeviceId(): string {
  let id = localStorage.getItem(DEVICE_KEY);
  if (!id) {
    id = crypto.randomUUID();
    localStorage.setItem(DEVICE_KEY, id);
  }
  return id;
}

/** Asks the server to sign the user in. Rejects with a message to show. */
export async function signIn(username: string, password: string): Promise<InfoLogin> {
  let answer: Response;
  try {
    answer = await fetch(apiUrl("/users/login"), {
      method: "POST",
      headers: { "Content-Type": "application/json", "grpc-gateway": "true" },
      body: JSON.stringify({ username, password, deviceId: getDeviceId() }),
    });
  } catch {
    throw new Error("O servidor não respondeu. Confira a conexão e tente de novo.");
  }
  const data = await answer.json().catch(() => ({}));
  if (!answer.ok) {
    throw new Error(data.details?.[0]?.reason || data.message || "Não foi possível entrar. Tente de novo.");
  }
  return data;
}

/** Opens the session with the server's answer to a sign-in. */
export function startSession(answer: Partial<InfoLogin> & { user?: Partial<InfoLogin> & { id?: string } }): void {
  const store = useAppStore();
  const { user, ...rest } = answer;
  const orgs = rest.orgs ?? [];
  const defaultOrgId = rest.defaultOrgId || orgs[0]?.id || "";
  const org = orgs.find(({ id }) => id === defaultOrgId) ?? orgs[0];
  store.setInfoLogin({ ...user, ...rest, userId: rest.userId ?? user?.userId ?? user?.id ?? "", defaultOrgId, currentOrg: org });
  if (!org) return;
  store.setCurrentOrg(org);
  afterOrgActivated(org.id);
}
