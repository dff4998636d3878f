/** The users of a company, and what a user keeps for himself. */
import { UserSchema, UserService, type UserJson, type UserOrgJson } from "#schema/user/user_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { enterOrg, type Context } from "../context.ts";
import { forbidden, invalid, notFound } from "../errors.ts";
import { applyFilter } from "../filter.ts";
import { isObject, type JsonObject } from "../messages.ts";
import { changed } from "../registers.ts";
import { path, rule } from "../rules.ts";

/** Colleagues see each other; of another company's users not even the existence is told. */
function colleague(id: string, context: Context): UserJson {
  // The caller's own id returns before the membership check below, so he finds himself even if his
  // record has no entry for the current company.
  if (id === context.user.id) return context.user;
  const user = context.users.find(id);
  // An id that nobody has and one of another company's user end in the same answer, so the caller
  // can't tell the two apart.
  if (!user?.orgs?.[context.orgId]) throw notFound();
  return user;
}

/** What one user may know of another: the card, and with the permission all that belongs to the current company. */
function seenBy(user: UserJson, context: Context): UserJson {
  const org = user.orgs?.[context.orgId];
  // His own record goes out whole, with the memberships in other companies; `org` repeats the one
  // of the current company, or is undefined without one.
  if (user.id === context.user.id) return { ...user, org };
  const { id, name, email, avatarLink } = user;
  if (!context.can("sistema.usuario.consulta")) return { id, name, email, avatarLink };
  const access = user.access?.filter((entry) => entry.org === context.orgId);
  // `orgs` and `access` are cut down to the current company. Without a membership `orgs` becomes
  // empty rather than showing the others.
  return { ...user, org, orgs: org ? { [context.orgId]: org } : {}, access };
}

rule(UserService.method.listUser, ({ ids = [], nome, email, filter = {} }, context) => {
  const colleagues = context.users.list().filter((user) => user.orgs?.[context.orgId]);
  // A copy, since the two pushes below would otherwise change the list that came with the request.
  const conditions = [...(filter.conditions ?? [])];
  if (nome) conditions.push({ fieldName: "name", operator: "CONTAINS", value: nome });
  if (email) conditions.push({ fieldName: "email", operator: "EQUALS", value: email });
  // Filtered as they are shown, so that a search tells nothing that the answer hides.
  const shown = colleagues.map((user) => seenBy(user, context) as JsonObject);
  return { userList: applyFilter(UserSchema, shown, { ...filter, conditions, ids: [...(filter.ids ?? []), ...ids] }) };
});

rule(UserService.method.getUser, ({ id = "" }, context) => ({ user: seenBy(colleague(id, context), context) }));

rule(UserService.method.updateUser, ({ id, user = {}, updateMask }, context) => {
  const before = colleague(id || user.id || "", context);
  // The lookup stands before the demand, so for a user of another company the answer is "not
  // found" and not a missing permission.
  if (before.id !== context.user.id) context.demand("sistema.usuario.altera");
  return { user: seenBy(context.users.update(before.id!, changed(UserSchema, before, user, updateMask)), context) };
});

/** Writes one membership of a user. */
function setMembership(context: Context, userId: string, orgId: string, change: UserOrgJson): { user: UserJson } {
  if (orgId !== context.orgId) throw forbidden("Troque para a empresa em que o acesso deve mudar.");
  const user = colleague(userId, context);
  // Both spreads matter: the outer one keeps the memberships in other companies, the inner one
  // what the change doesn't name. Thus {status} leaves the group alone, and {groupId, groupName}
  // the status.
  const orgs = { ...user.orgs, [orgId]: { ...user.orgs?.[orgId], ...change } };
  return { user: seenBy(context.users.update(userId, { ...user, orgs }), context) };
}

rule(UserService.method.changeUserStatus, ({ id = "", status }, context) => {
  if (id === context.user.id) throw invalid("Você não pode mudar a situação do seu próprio acesso.");
  return setMembership(context, id, context.orgId, { status });
});

rule(UserService.method.setUserGroup, ({ userId = "", orgId, groupId = "" }, context) => {
  const group = context.records(UserGroupSchema).get(groupId);
  // Without this check, whoever may change memberships could put a colleague into a group that has
  // more rights than he has himself.
  if (group.administrator && !context.can("*")) throw forbidden("Somente um administrador inclui outros administradores.");
  return setMembership(context, userId, orgId || context.orgId, { groupId, groupName: group.name });
});

rule(UserService.method.setDefaultOrg, ({ userId, orgId = "" }, context) => {
  if (userId && userId !== context.user.id) throw forbidden("Cada usuário escolhe a própria empresa padrão.");
  // This runs before the write, so the default company stays as it was if entering the new one
  // throws.
  enterOrg(context.store, context.user, orgId);
  return { user: context.users.update(context.user.id!, { ...context.user, defaultOrgId: orgId }) };
});

const PREFERENCES = "gateway.Preferences";
const preferences = ({ store, user }: Context) => (store.get(PREFERENCES, "", user.id!)?.data ?? {}) as JsonObject;

path("GET", "/users/preferences", (_body, context) => preferences(context));

/** Screens save one member each, also at the same time: the others stay. */
path("POST", "/users/preferences", (changes, context) => {
  const before = preferences(context);
  // Merged one level deeper than the rest: with {a: 1} stored and {b: 2} sent, `screens` becomes
  // {a: 1, b: 2}. If `screens` is no object, nothing is merged here and the spread of `changes`
  // decides.
  const screens = isObject(changes.screens) ? { screens: { ...(before.screens as JsonObject), ...changes.screens } } : {};
  const data = { ...before, ...changes, ...screens };
  context.store.put(PREFERENCES, "", { id: context.user.id!, data });
  return data;
});

