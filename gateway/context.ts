/** Who asks, for which company, and the records that this opens. One is made for each call. */
import type { DescMessage } from "@bufbuild/protobuf";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import { forbidden, Refusal, sessionEnded } from "./errors.ts";
import { Records } from "./records.ts";
import { registerByRecord, type Access } from "./schema.ts";
import type { Author, Store } from "./store.ts";

const system: Author = { id: "", name: "Sistema" };

/** The maker's own organisation. */
export const MAKER = "tavensa";

export interface Caller {
  user?: UserJson;
  /** The company that the call is for; empty on public paths. */
  orgId?: string;
  token?: string;
  ip?: string;
}

export class Context {
  readonly store: Store;
  readonly caller: Caller;

  constructor(store: Store, caller: Caller = {}) {
    this.store = store;
    this.caller = caller;
  }

  get user(): UserJson {
    if (!this.caller.user) throw sessionEnded();
    return this.caller.user;
  }

  get orgId(): string {
    if (!this.caller.orgId) throw forbidden("Escolha uma empresa para continuar.");
    return this.caller.orgId;
  }

  /** The records of a message: those of the current company, or of the one named, or the installation's own (""). */
  records<Desc extends DescMessage>(desc: Desc, orgId?: string): Records<Desc> {
    const shared = registerByRecord.get(desc.typeName)?.shared;
    const { user } = this.caller;
    const author = user ? { id: user.id!, name: user.name! } : system;
    return new Records(this.store, desc, shared ? "" : (orgId ?? this.orgId), author);
  }

  /** All users and all companies of the installation; rules say who sees which. */
  get users(): Records<typeof UserSchema> {
    return this.records(UserSchema, "");
  }

  get orgs(): Records<typeof OrgSchema> {
    return this.records(OrgSchema, "");
  }

  private get group(): UserGroupJson | undefined {
    const groupId = this.user.orgs?.[this.orgId]?.groupId;
    return groupId ? this.records(UserGroupSchema).find(groupId) : undefined;
  }

  /** "*" answers for the keys that are not named. */
  permissions(): Record<string, boolean> {
    const { group } = this;
    const granted = Object.keys(group?.permissions ?? {}).map((key) => [key, true]);
    return { "*": group?.administrator ?? false, ...Object.fromEntries(granted) };
  }

  can(permission: string): boolean {
    const permissions = this.permissions();
    return permissions[permission] ?? permissions["*"];
  }

  demand(permission: string): void {
    if (!this.can(permission)) throw forbidden(undefined, permission);
  }

  /** The one place where a call is let through or refused. */
  admit({ permission, makerOnly }: Access): void {
    if (this.caller.orgId) enterOrg(this.store, this.user, this.orgId);
    if (makerOnly && this.orgId !== MAKER) throw forbidden("Somente a fabricante do sistema faz esta operação.");
    if (permission) this.demand(permission);
  }

  transaction<T>(work: () => T): T {
    return this.store.transaction(work);
  }
}

const blocked = (message: string) => new Refusal(403, "ACCESS_BLOCKED", message);

/** The company, when the user may work in it now. */
export function enterOrg(store: Store, user: UserJson, orgId: string): OrgJson {
  const membership = user.orgs?.[orgId];
  const org = store.get(OrgSchema.typeName, "", orgId);
  if (!membership || !org || org.deletedAt) throw forbidden("Você não tem acesso a esta empresa.");
  if (membership.status === "USER_STATUS_PENDING") {
    throw new Refusal(403, "PENDING_INVITATION", "Seu acesso a esta empresa aguarda a confirmação do convite.");
  }
  if (membership.status !== "USER_STATUS_ACTIVE") throw blocked("Seu acesso a esta empresa está bloqueado.");
  const { status, blockedReason } = org.data as OrgJson;
  if (status !== "STATUS_ACTIVE") throw blocked(`O acesso a esta empresa está bloqueado. ${blockedReason ?? ""}`.trim());
  return org.data as OrgJson;
}

/** The companies that the user may enter now. */
export function openOrgs(store: Store, user: UserJson): OrgJson[] {
  return Object.keys(user.orgs ?? {}).flatMap((orgId) => {
    try {
      return [enterOrg(store, user, orgId)];
    } catch (error) {
      if (error instanceof Refusal) return [];
      throw error;
    }
  });
}
