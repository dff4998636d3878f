/** Nobody hands out rights that he does not hold, or gets them by way of somebody who does. */
import type { UserGroupJson } from "#schema/user_group/user_group_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context, groupOf as groupIn } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";

export const groupOf = (context: Context, user: UserJson): UserGroupJson | undefined =>
  groupIn(context.store, user, context.orgId);

/** Refuses when the group holds more than the one who asks. */
export function demandGroup(context: Context, group: UserGroupJson | undefined): void {
  if (!group || context.can("*")) return;
  const beyond = Object.keys(group.permissions ?? {}).find((key) => !context.can(key));
  if (!group.administrator && !beyond) return;
  throw forbidden(
    `O grupo ${group.name} tem permissões que você não tem. Peça esta alteração a um administrador.`,
    beyond,
  );
}

/** Refuses changes to a colleague who may do more in the current company. */
export function demandOver(context: Context, user: UserJson): void {
  context.demand("sistema.usuario.altera");
  demandGroup(context, groupOf(context, user));
}

/** For what holds in all companies of a user, such as his password: whoever changes it needs the right in each. */
export function demandAccount(context: Context, user: UserJson): void {
  for (const [orgId, { status }] of Object.entries(user.orgs ?? {})) {
    // Anybody can invite him, and must not take him out of his company's hands by that.
    if (status === "USER_STATUS_PENDING") continue;
    if (!context.user.orgs?.[orgId]) {
      throw forbidden(`${user.name} também trabalha em outra empresa. Só ele pode mudar a segurança da própria conta.`);
    }
    demandOver(new Context(context.store, { ...context.caller, orgId }), user);
  }
}

/** Runs in the transaction of a change: without an administrator nobody could give the rights back. */
export function keepAdministrator(context: Context): void {
  const administrators = context.users.list().filter((user) => {
    const isActive = user.orgs?.[context.orgId]?.status === "USER_STATUS_ACTIVE";
    return isActive && groupOf(context, user)?.administrator;
  });
  if (administrators.length === 0) throw invalid("A empresa precisa de pelo menos um administrador ativo.");
}
