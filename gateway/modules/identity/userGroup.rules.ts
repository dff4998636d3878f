/** User groups: their members and permissions, and the list of all permissions. */
import { UserGroupSchema, UserGroupService, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { demandGroup, keepAdministrator } from "./authority.ts";
import { asRead } from "../../core/colleagues.ts";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { cardOf, colleague, joinGroup, listedUser, tellPermissions } from "./shared/members.ts";
import { permissionCatalog } from "../../core/permissions.ts";
import { rule } from "../../core/rules.ts";
import { registers } from "../../core/schema.ts";

/**
 * Membership is read from the user's entry for the current company, so the same person can be in
 * another group elsewhere without showing up here. A user with no entry for this company matches
 * no group.
 */
const membersOf = (context: Context, groupId: string): UserJson[] =>
  context.users.list().filter((user) => user.orgs?.[context.orgId]?.groupId === groupId);

/** Adds the group's members, which are stored with the users. */
const withMembers = (context: Context, group: UserGroupJson): UserGroupJson => ({
  ...group,
  users: membersOf(context, group.id!).map((user) => {
    const { id, name, email } = cardOf(context, user);
    // The date is the joinTime of the entry for this company, not a date of the user as a whole.
    return { id, name, email, createdAt: user.orgs?.[context.orgId]?.joinTime };
  }),
});

/**
 * Reads the group from the records on each call, so a method that has just changed members gets
 * them in its answer.
 */
const groupWithMembers = (context: Context, id: string) =>
  withMembers(context, context.records(UserGroupSchema).get(id));

rule(UserGroupService.method.list, (request, context, generic) => {
  const groups = generic(request).userGroupList!;
  // Without this permission each group is cut down to id, name and description; members and
  // permissions are left out.
  const maySeeAll = context.can("sistema.grupo.consulta");
  return { userGroupList: groups.map((group) => (maySeeAll ? withMembers(context, group) : nameOf(group))) };
});

const nameOf = ({ id, name, description }: UserGroupJson): UserGroupJson => ({ id, name, description });

rule(UserGroupService.method.get, ({ id = "" }, context) => ({ UserGroup: groupWithMembers(context, id) }));

rule(UserGroupService.method.create, (request, context, generic) => {
  // Runs before the transaction opens, so if it throws nothing has been written.
  demandGroup(context, request.UserGroup);
  // The group comes first because joinGroup needs its id. One transaction holds both steps, so a
  // member who can't be added does not leave a half-filled group behind.
  return context.transaction(() => {
    const id = generic(request).UserGroup!.id!;
    for (const { id: userId = "" } of request.UserGroup?.users ?? []) joinGroup(context, userId, id);
    return { UserGroup: groupWithMembers(context, id) };
  });
});

/** Merges permissions, so that those revoked by a colleague since the page was read are not granted again. Each key is merged by itself. */
function withOthersGrants(context: Context, stored: UserGroupJson, sent: UserGroupJson): UserGroupJson {
  // The state the sender had read. Without it, or when no permissions were sent, there is nothing
  // to compare and the sent group goes on unchanged.
  const read = sent.permissions && asRead(context, UserGroupSchema, stored, sent);
  if (!read) return sent;
  // Three-way merge. With a in before, a and b in mine, and a since revoked in now, the sender
  // changed only b: a follows now and disappears, b is granted.
  const [before = {}, mine = {}, now = {}] = [read.permissions, sent.permissions, stored.permissions];
  const grants = Object.keys({ ...now, ...mine }).map((key) => {
    // A key missing on both sides counts as unchanged, since both give undefined. Values are
    // compared as text, so a different order of properties inside a grant would count as a change.
    const isMine = JSON.stringify(mine[key]) !== JSON.stringify(before[key]);
    return [key, (isMine ? mine : now)[key]] as const;
  });
  // Drops keys whose chosen side has no grant; this is how a revocation, by the sender or a
  // colleague, takes effect.
  return { ...sent, permissions: Object.fromEntries(grants.filter(([, grant]) => grant)) };
}

rule(UserGroupService.method.update, (request, context, generic) => {
  const id = request.id || request.UserGroup?.id || "";
  const stored = context.records(UserGroupSchema).get(id);
  // The stored group is checked here and the resulting one again after the update, so both the
  // starting point and the outcome have to pass.
  demandGroup(context, stored);
  // Otherwise members could widen their own permissions through the group they are in.
  if (!context.can("*") && context.user.orgs?.[context.orgId]?.groupId === id) {
    throw forbidden("Só um administrador altera o seu próprio grupo.");
  }
  const sent = withOthersGrants(context, stored, request.UserGroup ?? {});
  // keepAdministrator needs the updated state, so it runs after the write but still inside the
  // transaction, where throwing takes the update back.
  const answer = context.transaction(() => {
    const { UserGroup: group } = generic({ ...request, UserGroup: sent });
    demandGroup(context, group);
    keepAdministrator(context);
    return { UserGroup: withMembers(context, group!) };
  });
  // Comes after the transaction, so nothing is announced for an update that was refused.
  tellPermissions(context);
  return answer;
});

rule(UserGroupService.method.delete, (request, context, generic) => {
  const group = groupWithMembers(context, request.id ?? "");
  const count = group.users!.length;
  // A group with members is refused, because they would keep pointing to a group that is gone. The
  // message says "um usuário" for 1 and "3 usuários" for 3.
  if (count > 0) {
    const members = count === 1 ? "um usuário" : `${count} usuários`;
    throw invalid(`O grupo ${group.name} ainda tem ${members}. Coloque-os em outro grupo antes de excluir este.`);
  }
  demandGroup(context, group);
  return generic(request);
});

rule(UserGroupService.method.addUser, ({ groupId = "", userId = "" }, context) => {
  joinGroup(context, userId, groupId);
  return { userId, userGroup: groupWithMembers(context, groupId) };
});

rule(UserGroupService.method.removeUser, ({ groupId = "", userId = "" }, context) => {
  // Acts only while the user is still in the named group. Somebody moved to another group
  // meanwhile stays there, and the call still answers normally.
  if (listedUser(context, userId).orgs?.[context.orgId]?.groupId === groupId) joinGroup(context, userId, "");
  return { userId, userGroup: groupWithMembers(context, groupId) };
});

/** Permissions for records shared by all companies, which only the maker can grant. */
const makerPermissions = new Set(
  [...registers.values()]
    .filter(({ shared }) => shared)
    .flatMap(({ permission }) => ["cria", "altera", "exclui"].map((action) => `${permission}.${action}`)),
);

rule(UserGroupService.method.listPermissions, ({ groupId }, context) => {
  // Without a group id both values fall back, so the whole offered list comes back unchecked.
  const { administrator, permissions = {} } = (groupId && context.records(UserGroupSchema).get(groupId)) || {};
  const isMaker = context.orgId === MAKER;
  // The maker counts as a reseller too, whatever its own company record says.
  const isReseller = isMaker || Boolean(context.orgs.find(context.orgId)?.revenda);
  const offered = permissionCatalog.filter(
    ({ code = "" }) => (isMaker || !makerPermissions.has(code)) && (isReseller || !code.startsWith("revenda.")),
  );
  // An administrator group has everything checked. For others the presence of the key decides, not
  // its value.
  return { permissions: offered.map((entry) => ({ ...entry, check: administrator || entry.code! in permissions })) };
});

rule(UserGroupService.method.getUserPermissions, ({ userId, modules = [], menuOnly }, context) => {
  // Asking about oneself needs no permission; asking about somebody else does.
  if (userId && userId !== context.user.id) context.demand("sistema.usuario.consulta");
  const user = userId ? colleague(context, userId) : context.user;
  // canKey answers for the user of its context, so a second context is built for the person asked
  // about. Using the caller's would report the caller's rights.
  const theirs = new Context(context.store, { user, orgId: context.orgId });
  // An empty modules list means the whole catalog. The dot is part of the comparison, so the
  // module "sistema" does not match a code starting with "sistemas.".
  const asked = permissionCatalog
    .map(({ code }) => code!)
    .filter((key) => modules.length === 0 || modules.some((module) => key.startsWith(`${module}.`)))
    // The menu needs only the permissions to read.
    .filter((key) => !menuOnly || key.endsWith(".consulta"));
  // The map has an entry for each key asked, true or false, while the joined string names only the
  // granted ones: a granted and b refused gives "a".
  const permissionsByKey = Object.fromEntries(asked.map((key) => [key, theirs.canKey(key)]));
  return { permissionsByKey, permissions: asked.filter((key) => permissionsByKey[key]).join(",") };
});
