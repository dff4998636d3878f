import type { AxiosError } from "axios";
import type { LocationQueryRaw, Router } from "vue-router";
import { handOver } from "@/core/session/handOver";
import type { AppStore } from "./ServiceTransport";

/** The message for the sign-in page if the server has ended the session; nothing while it continues. */
function loginQuery(failure: AxiosError, orgId: string): LocationQueryRaw | undefined {
  const { status, data } = failure.response!;
  const { code, message } = (data ?? {}) as { code?: string; message?: string };
  if (status === 401 && code === "SESSION_EXPIRED") return { sessionExpired: "true" };
  if (status === 401 && code === "SESSION_SUPERSEDED") return { sessionSuperseded: "true" };
  // The failed call may be for another company, which is closed to the user; this session continues.
  const isHere = (failure.config?.headers.get("Grpc-Metadata-tenant") ?? orgId) === orgId;
  if (status === 403 && code === "ACCESS_BLOCKED" && isHere)
    return { accessBlocked: message || "Seu acesso está bloqueado." };
  return undefined;
}

/** Signs out and opens the sign-in page if the server says that the session has ended. */
export function endSession(failure: AxiosError, store: AppStore, router: Router): void {
  const query = loginQuery(failure, store.currentOrg.id);
  // Ignore a late answer to a call of an earlier session.
  if (!query || !store.infoLogin.token || failure.config?.headers.get("Token") !== store.infoLogin.token) return;
  // Keep the open pages for the same user, in case he signs in again.
  handOver({ email: store.infoLogin.email });
  store.logout();
  const { fullPath: redirect } = router.currentRoute.value;
  router
    .push({ name: "Login", query: { ...query, redirect } })
    .catch((error: unknown) => console.error("Login não abriu:", error));
}
