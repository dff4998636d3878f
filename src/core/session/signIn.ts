import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { type OrgRecord, useAppStore } from "@/core/stores/app";

/** Opens the session with the server's answer to a sign-in, in the given company when the user may enter it. */
export function startSession(
  { user = {}, token = "", orgs = [], defaultOrgId = "" }: AuthLoginResponseJson,
  orgId = "",
): void {
  const store = useAppStore();
  const companies = orgs as OrgRecord[];
  const org =
    [orgId, defaultOrgId].map((wanted) => companies.find(({ id }) => id === wanted)).find(Boolean) ?? companies[0];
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
