import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { type OrgRecord, useAppStore } from "@/core/stores/app";
import { noteOperator } from "./operators";

/** Opens the session with the server's answer to a sign-in, in the given company when the user may enter it. */
export function startSession(answer: AuthLoginResponseJson, orgId = ""): void {
  const { user = {}, token = "", orgs = [], defaultOrgId = "" } = answer;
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
  noteOperator(answer);
}
