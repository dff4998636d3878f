import type { AxiosError } from "axios";
import type { LocationQueryRaw, Router } from "vue-router";
import { handOver } from "@/core/session/handOver";
import type { AppStore } from "./ServiceTransport";

/** What the sign-in page has to say when the server has ended the session; nothing while it goes on. */
function loginQuery(failure: AxiosError, orgId: string): LocationQueryRaw | undefined {
  const { status, data } = failure.response!;
  const { code, message } = (data ?? {}) as { code?: string; message?: string };
  if (status === 401 && code === "SESSION_EXPIRED") return { sessionExpired: "true" };
  if (status === 401 && code === "SESSION_SUPERSEDED") return { sessionSuperseded: "true" };
  // Another company may be closed to the user while he goes on working in this one.
  const isHere = (failure.config?.headers.get("Grpc-Metadata-tenant") ?? orgId) === orgId;
  if (status === 403 && code === "ACCESS_BLOCKED" && isHere)
    return { accessBlocked: message || "Seu acesso está bloqueado." };
  return undefined;
}

/** Signs out and opens the sign-in page once the server says that the session is over. */
export function endSession(failure: AxiosError, store: AppStore, router: Router): void {
  const query = loginQuery(failure, store.currentOrg.id);
  // A late answer to a call of an earlier session does not end the one that came after it.
  if (!query || !store.infoLogin.token || failure.config?.headers.get("Token") !== store.infoLogin.token) return;
  // Whoever signs in again as the same user finds the open pages as they were.
  handOver({ email: store.infoLogin.email });
  store.logout();
  const { fullPath: redirect } = router.currentRoute.value;
  router
    .push({ name: "Login", query: { ...query, redirect } })
    .catch((error: unknown) => console.error("Login não abriu:", error));
}
