/*
 * Portuguese captions for the fields of several API messages, as plain data without logic or
 * state. Under the `OF` key each object names its message; the imported types vanish at build
 * time, so that string alone tells at run time which message the captions belong to. `satisfies`
 * checks each object against the message's JSON type, yet keeps the exact type of the literal for
 * whoever imports it.
 */
import type { AuthRegisterRequestJson, SignupOrganizationJson } from "#schema/user/auth_pb.js";
import type { RequestSupportAccessRequestJson } from "#schema/org/support_access_pb.js";
import type { OrgGroupJson } from "#schema/org/org_group_pb.js";
import type { UserJson, BlockUserRequestJson } from "#schema/user/user_pb.js";
import type { UserGroupJson } from "#schema/user_group/user_group_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import type { DomainJson } from "#schema/domain/domain_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const domainFields = {
  [OF]: "domain.Domain",
  hostname: { caption: "Domínio" },
  description: { caption: "Descrição" },
} satisfies Fields<DomainJson>;

export const orgFields = {
  [OF]: "org.Org",
  name: { caption: "Razão Social" },
} satisfies Fields<OrgJson>;

export const userGroupFields = {
  [OF]: "user_group.UserGroup",
  name: { caption: "Nome" },
} satisfies Fields<UserGroupJson>;

export const userFields = {
  [OF]: "user.User",
  name: { caption: "Nome" },
} satisfies Fields<UserJson>;

export const orgGroupFields = {
  [OF]: "org.OrgGroup",
  name: { caption: "Nome do grupo" },
} satisfies Fields<OrgGroupJson>;

export const requestSupportAccessFields = {
  [OF]: "org.RequestSupportAccessRequest",
  reason: { caption: "Motivo" },
} satisfies Fields<RequestSupportAccessRequestJson>;

/**
 * Same key and caption as in the support access request, but an object of its own, because `OF`
 * ties the captions to one message.
 */
export const blockUserFields = {
  [OF]: "user.BlockUserRequest",
  reason: { caption: "Motivo" },
} satisfies Fields<BlockUserRequestJson>;

/**
 * The keys follow the message, the captions what the user reads: `username` is where the e-mail
 * goes.
 */
export const signupFields = {
  [OF]: "user.AuthRegisterRequest",
  name: { caption: "Seu nome" },
  username: { caption: "E-mail" },
  goal: { caption: "O que você espera resolver com o sistema?" },
} satisfies Fields<AuthRegisterRequestJson>;

export const signupOrganizationFields = {
  [OF]: "user.SignupOrganization",
  razaoSocial: { caption: "Razão social ou nome" },
  nomeFantasia: { caption: "Nome fantasia (opcional)" },
} satisfies Fields<SignupOrganizationJson>;
