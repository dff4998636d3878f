/** Checks that users grant only permissions that they have themselves, also indirectly. */
import type { UserGroupJson } from "#schema/user_group/user_group_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context, groupOf as groupIn } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";

export const groupOf = (context: Context, user: UserJson): UserGroupJson | undefined =>
  groupIn(context.store, user, context.orgId);

/** Refuses a group with more permissions than the caller has. */
export function demandGroup(context: Context, group: UserGroupJson | undefined): void {
  if (!group || context.can("*")) return;
  const beyond = Object.keys(group.permissions ?? {}).find((key) => !context.canKey(key));
  if (!group.administrator && !beyond) return;
  throw forbidden(
    `O grupo ${group.name} tem permissões que você não tem. Peça esta alteração a um administrador.`,
    beyond,
  );
}

/** Refuses changes to a user who has more permissions in the current company. */
export function demandOver(context: Context, user: UserJson): void {
  context.demand("sistema.usuario.altera");
  demandGroup(context, groupOf(context, user));
}

/** Refuses changes to a user's account, such as his password, unless the caller may make them in all of the user's companies. */
export function demandAccount(context: Context, user: UserJson): void {
  for (const [orgId, { status }] of Object.entries(user.orgs ?? {})) {
    // Pending invitations do not count: anybody could send one, and so keep the user's company from managing his account.
    if (status === "USER_STATUS_PENDING") continue;
    if (!context.user.orgs?.[orgId]) {
      throw forbidden(`${user.name} também trabalha em outra empresa. Só ele pode mudar a segurança da própria conta.`);
    }
    demandOver(new Context(context.store, { ...context.caller, orgId }), user);
  }
}

/** Refuses a change that would leave the company without an administrator. Call it in the change's transaction. */
export function keepAdministrator(context: Context): void {
  const administrators = context.users.list().filter((user) => {
    const isActive = user.orgs?.[context.orgId]?.status === "USER_STATUS_ACTIVE";
    return isActive && groupOf(context, user)?.administrator;
  });
  if (administrators.length === 0) throw invalid("A empresa precisa de pelo menos um administrador ativo.");
}
