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

/** A user whom the current company may see; others are answered like missing ones. An invited user has the id of his invitation. */
export function listedUser(context: Context, id: string): UserJson {
  if (id === context.user.id) return context.user;
  const invitation = context.records(InviteSchema).find(id);
  const user = context.users.find(invitation?.userId ?? id);
  if (!user?.orgs?.[context.orgId] || (invitation && !isInvited(context, user))) throw notFound();
  return user;
}

/** Whether the user has not accepted yet: until then the company may not see his account. */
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

/** Users of a client company, with just enough data to identify them. */
export function clientUsers(context: Context, orgId: string): UserJson[] {
  const org = context.orgs.find(orgId) ?? context.orgs.first({ match: { identification: orgId } });
  if (!org || !looksAfter(context.orgId, org)) throw forbidden("Você não tem acesso a esta empresa.");
  context.demand("sistema.usuario.consulta");
  const client = new Context(context.store, { ...context.caller, orgId: org.id });
  return listedUsers(client).map((user) => ({ ...cardOf(client, user), ...membershipOf(client, user) }));
}

/** The short form of a user. Before he accepts, it has only the data of the invitation. */
export function cardOf(context: Context, user: UserJson): UserJson {
  const { id, name, email, avatarLink } = user;
  if (!isInvited(context, user)) return { id, name, email, avatarLink };
  const invitation = context.records(InviteSchema).find(user.orgs![context.orgId].inviteId ?? "");
  return invitation
    ? { id: invitation.id, name: invitation.name, email: invitation.email }
    : { id, name: email, email };
}

/** The user's membership in the current company, and his last access there. */
function membershipOf(context: Context, user: UserJson): Pick<UserJson, "org" | "lastAccess"> {
  const membership = user.orgs?.[context.orgId];
  return {
    org: membership && { ...membership, groupName: groupOf(context, user)?.name ?? "" },
    lastAccess: accessesOf(context.store, user.id!).find(({ orgId }) => orgId === context.orgId)?.datetime,
  };
}

/** A user as the caller may see him: the short form, or with the permission all data of the current company. */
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

/** Tells open pages to load their user's permissions again. */
export const tellPermissions = (context: Context): void =>
  context.afterwards(() => publish(channelAddress("permissions", { org: context.orgId }), "changed", {}));

/** Changes a user's membership in the current company. */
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

/** Moves a user to a group; without one he can only see his own profile. */
export function joinGroup(context: Context, userId: string, groupId: string): UserJson {
  if (!context.can("*") && userId === context.user.id) throw invalid("Você não pode mudar o seu próprio grupo.");
  const group = groupId ? context.records(UserGroupSchema).get(groupId) : undefined;
  demandGroup(context, group);
  return changeMembership(context, userId, { groupId, groupName: group?.name ?? "" });
}
