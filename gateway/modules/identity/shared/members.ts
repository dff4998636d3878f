/** The users of the current company: what others see of them, and how their membership changes. */
import { InviteSchema } from "#schema/org/invitation_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { UserJson, UserOrgJson } from "#schema/user/user_pb.js";
import { hasAccessCode } from "../accessCodes.ts";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { demandGroup, demandOver, groupOf, keepAdministrator } from "../authority.ts";
import { Context } from "../../../core/context.ts";
import { accessesOf } from "../../../core/access/devices.ts";
import { forbidden, invalid, notFound } from "../../../core/errors.ts";
import { publish } from "../../../core/realtime.ts";
import { looksAfter } from "../../../core/access/support.ts";
import { hasTotp } from "./totp.ts";

/** Of another company's users not even the existence is told. Who is invited goes by the id of his invitation. */
export function listedUser(context: Context, id: string): UserJson {
  if (id === context.user.id) return context.user;
  const invitation = context.records(InviteSchema).find(id);
  const user = context.users.find(invitation?.userId ?? id);
  if (!user?.orgs?.[context.orgId] || (invitation && !isInvited(context, user))) throw notFound();
  return user;
}

/** Anybody can be invited, so until he accepts, his account is none of the company's business. */
const isInvited = (context: Context, user: UserJson): boolean =>
  user.orgs?.[context.orgId]?.status === "USER_STATUS_PENDING";

/** A listed user who works in the company. */
export function colleague(context: Context, id: string): UserJson {
  const user = listedUser(context, id);
  if (isInvited(context, user))
    throw invalid(`${cardOf(context, user).name} ainda não aceitou o convite. Para cancelá-lo, exclua o usuário.`);
  return user;
}

export const listedUsers = (context: Context): UserJson[] =>
  context.users.list().filter((user) => user.orgs?.[context.orgId]);

export const colleagues = (context: Context): UserJson[] =>
  listedUsers(context).filter((user) => !isInvited(context, user));

/** The users of a company that the current one looks after: who they are there, and no more. */
export function clientUsers(context: Context, orgId: string): UserJson[] {
  const org = context.orgs.find(orgId) ?? context.orgs.first({ match: { identification: orgId } });
  if (!org || !looksAfter(context.orgId, org)) throw forbidden("Você não tem acesso a esta empresa.");
  context.demand("sistema.usuario.consulta");
  const client = new Context(context.store, { ...context.caller, orgId: org.id });
  return listedUsers(client).map((user) => ({ ...cardOf(client, user), ...membershipOf(client, user) }));
}

/** Who a user is to the company. Before he accepts, it knows its invitation alone, and nothing of the account behind it. */
export function cardOf(context: Context, user: UserJson): UserJson {
  const { id, name, email, avatarLink } = user;
  if (!isInvited(context, user)) return { id, name, email, avatarLink };
  const invitation = context.records(InviteSchema).find(user.orgs![context.orgId].inviteId ?? "");
  return invitation
    ? { id: invitation.id, name: invitation.name, email: invitation.email }
    : { id, name: email, email };
}

/** What a company knows of its own user. */
function membershipOf(context: Context, user: UserJson): Pick<UserJson, "org" | "lastAccess"> {
  const membership = user.orgs?.[context.orgId];
  return {
    org: membership && { ...membership, groupName: groupOf(context, user)?.name ?? "" },
    lastAccess: accessesOf(context.store, user.id!).find(({ orgId }) => orgId === context.orgId)?.datetime,
  };
}

/** What one user may know of another: the card, and with the permission all that belongs to the current company. */
export function seenBy(context: Context, user: UserJson): UserJson {
  const { id, orgs = {}, securitySettings } = user;
  const isOwn = id === context.user.id;
  if (!isOwn && !context.can("sistema.usuario.consulta")) return cardOf(context, user);
  const { org, lastAccess } = membershipOf(context, user);
  if (isInvited(context, user)) return { ...cardOf(context, user), org };
  return {
    ...user,
    org,
    orgs: isOwn ? orgs : org ? { [context.orgId]: org } : {},
    securitySettings: { ...securitySettings, totpEnabled: hasTotp(context.store, id!) },
    lastAccess,
    hasAccessCode: hasAccessCode(context.store, id!),
  };
}

/** Open pages then ask again what their user may do. */
export const tellPermissions = (context: Context): void =>
  context.afterwards(() => publish(channelAddress("permissions", { org: context.orgId }), "changed", {}));

/** Writes a user's membership in the current company. */
export function changeMembership(context: Context, userId: string, change: UserOrgJson): UserJson {
  const user = listedUser(context, userId);
  demandOver(context, user);
  const { orgId } = context;
  const result = context.transaction(() => {
    const changed = context.users.update(user.id!, {
      ...user,
      orgs: { ...user.orgs, [orgId]: { ...user.orgs?.[orgId], ...change } },
    });
    keepAdministrator(context);
    return changed;
  });
  tellPermissions(context);
  return result;
}

/** A user belongs to one group of each company; without any he may only look at his own profile. */
export function joinGroup(context: Context, userId: string, groupId: string): UserJson {
  if (!context.can("*") && userId === context.user.id) throw invalid("Você não pode mudar o seu próprio grupo.");
  const group = groupId ? context.records(UserGroupSchema).get(groupId) : undefined;
  demandGroup(context, group);
  return changeMembership(context, userId, { groupId, groupName: group?.name ?? "" });
}
