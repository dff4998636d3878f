/** Who asks, for which company, and the records that this opens. One is made for each call. */
import type { DescMessage } from "@bufbuild/protobuf";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { forbidden, sessionEnded } from "./errors.ts";
import { Records } from "./records.ts";
import { registerByRecord } from "./schema.ts";
import type { Author, Store } from "./store.ts";

const system: Author = { id: "", name: "Sistema" };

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

  /** The records of a message: those of the current company, or of the one named, or the installation's own. */
  records<Desc extends DescMessage>(desc: Desc, orgId?: string): Records<Desc> {
    const shared = registerByRecord.get(desc.typeName)?.shared;
    const { user } = this.caller;
    const author = user ? { id: user.id!, name: user.name! } : system;
    return new Records(this.store, desc, shared ? "" : (orgId ?? this.orgId), author);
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

  transaction<T>(work: () => T): T {
    return this.store.transaction(work);
  }
}
