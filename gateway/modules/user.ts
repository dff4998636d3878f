/** Sign-in, companies of the session, and what a user keeps for himself. */
import { OrgSchema, type OrgLoginModelJson } from "#schema/org/org_pb.js";
import { AuthService } from "#schema/user/auth_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context } from "../context.ts";
import { forbidden } from "../errors.ts";
import { rule } from "../rules.ts";
import { authenticate, closeSession, openSession } from "../session.ts";

/** A company as the session of one user sees it. */
function loginModel(context: Context, user: UserJson, orgId: string): OrgLoginModelJson {
  const org = context.records(OrgSchema).get(orgId);
  return {
    id: orgId,
    name: org.name,
    orgCodinome: org.orgCodinome,
    cpfCnpj: org.cpfCnpj,
    permissions: new Context(context.store, { user, orgId }).permissions(),
  };
}

rule(AuthService.method.login, async ({ username = "", password = "" }, context) => {
  const user = await authenticate(context.store, username, password);
  const orgs = Object.keys(user.orgs ?? {}).map((orgId) => loginModel(context, user, orgId));
  return { user, orgs, defaultOrgId: user.defaultOrgId || orgs[0]?.id, token: openSession(context.store, user.id!) };
});

rule(AuthService.method.logout, (_request, context) => {
  closeSession(context.store, context.caller.token!);
  return {};
});

rule(AuthService.method.loginData, ({ orgId = "" }, context) => {
  if (!context.user.orgs?.[orgId]) throw forbidden("Você não tem acesso a esta empresa.");
  return { orgLoginModel: loginModel(context, context.user, orgId) };
});

