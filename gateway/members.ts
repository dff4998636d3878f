/** The users of the current company: what others see of them, and how their membership changes. */
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { UserJson, UserOrgJson } from "#schema/user/user_pb.js";
import { hasAccessCode } from "./accessCodes.ts";
import { demandGroup, demandOver, groupOf, keepAdministrator } from "./authority.ts";
import type { Context } from "./context.ts";
import { accessesOf } from "./devices.ts";
import { invalid, notFound } from "./errors.ts";
import { hasTotp } from "./totp.ts";

/** Of another company's users not even the existence is told. */
export function colleague(context: Context, id: string): UserJson {
  if (id === context.user.id) return context.user;
  const user = context.users.find(id);
  if (!user?.orgs?.[context.orgId]) throw notFound();
  return user;
}

export const colleagues = (context: Context): UserJson[] => context.users.list().filter((user) => user.orgs?.[context.orgId]);

/** What one user may know of another: the card, and with the permission all that belongs to the current company. */
export function seenBy(context: Context, user: UserJson): UserJson {
  const { id, name, email, avatarLink, orgs = {}, securitySettings } = user;
  const isOwn = id === context.user.id;
  if (!isOwn && !context.can("sistema.usuario.consulta")) return { id, name, email, avatarLink };
  const membership = orgs[context.orgId];
  const org = membership && { ...membership, groupName: groupOf(context, user)?.name ?? "" };
  const accesses = accessesOf(context.store, id!).filter((entry) => entry.orgId === context.orgId);
  return {
    ...user,
    org,
    orgs: isOwn ? orgs : org ? { [context.orgId]: org } : {},
    securitySettings: { ...securitySettings, totpEnabled: hasTotp(context.store, id!) },
    lastAccess: accesses[0]?.datetime,
    hasAccessCode: hasAccessCode(context.store, id!),
  };
}

/** Writes a colleague's membership in the current company. */
export function changeMembership(context: Context, userId: string, change: UserOrgJson): UserJson {
  const user = colleague(context, userId);
  demandOver(context, user);
  const { orgId } = context;
  return context.transaction(() => {
    const changed = context.users.update(userId, { ...user, orgs: { ...user.orgs, [orgId]: { ...user.orgs?.[orgId], ...change } } });
    keepAdministrator(context);
    return changed;
  });
}

/** A user belongs to one group of each company; without any he may only look at his own profile. */
export function joinGroup(context: Context, userId: string, groupId: string): UserJson {
  if (!context.can("*") && userId === context.user.id) throw invalid("Você não pode mudar o seu próprio grupo.");
  const group = groupId ? context.records(UserGroupSchema).get(groupId) : undefined;
  demandGroup(context, group);
  return changeMembership(context, userId, { groupId, groupName: group?.name ?? "" });
}
