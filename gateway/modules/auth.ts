/** Sign-in, sign-out and change of company. */
import { OrgGroupSchema } from "#schema/org/org_group_pb.js";
import type { OrgJson, OrgLoginModelJson } from "#schema/org/org_pb.js";
import { AuthService } from "#schema/user/auth_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context, enterOrg, MAKER, openOrgs } from "../context.ts";
import { noteSignIn } from "../devices.ts";
import { rule } from "../rules.ts";
import { authenticate, closeSession, openSession } from "../session.ts";

/** A company as the session of one user holds it. */
function loginModel(context: Context, user: UserJson, org: OrgJson): OrgLoginModelJson {
  const orgId = org.id!;
  const group = org.groupId ? context.records(OrgGroupSchema, "").find(org.groupId) : undefined;
  const reseller = org.revendaId ? context.orgs.find(org.revendaId) : org;
  const brand = reseller?.revenda?.whiteLabel;
  return {
    id: orgId,
    name: org.name,
    orgCodinome: org.orgCodinome,
    cpfCnpj: org.cpfCnpj,
    groupId: group?.id,
    groupName: group?.name,
    portalSlug: org.portalSlug,
    isTavensa: orgId === MAKER,
    isRevenda: Boolean(org.revenda),
    revendaId: org.revendaId,
    whiteLabel: brand?.status === "WHITE_LABEL_STATUS_ACTIVE" ? brand : undefined,
    permissions: new Context(context.store, { user, orgId }).permissions(),
  };
}

rule(AuthService.method.login, async ({ username = "", password = "", deviceId = "" }, context) => {
  const user = await authenticate(context.store, username, password);
  const orgs = openOrgs(context.store, user, deviceId).map((org) => loginModel(context, user, org));
  // Without any company the reason of the first one tells what to do.
  if (orgs.length === 0) enterOrg(context.store, user, Object.keys(user.orgs ?? {})[0], deviceId);
  const preferred = orgs.find((org) => org.id === user.defaultOrgId) ?? orgs[0];
  noteSignIn(context.store, user, { ...context.caller, deviceId }, preferred.id!);
  return { user, orgs, defaultOrgId: preferred.id, token: openSession(context.store, user.id!, deviceId) };
});

rule(AuthService.method.logout, (_request, context) => {
  closeSession(context.store, context.caller.token!);
  return {};
});

rule(AuthService.method.loginData, ({ orgId = "" }, context) => ({
  orgLoginModel: loginModel(context, context.user, enterOrg(context.store, context.user, orgId, context.caller.session?.deviceId)),
}));
