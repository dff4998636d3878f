/** The context of one call: its caller, his company, and the records that he can reach. */
import type { DescMessage } from "@bufbuild/protobuf";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import type { Permission } from "#schema/permissions.ts";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import type { SupportAccessJson } from "#schema/org/support_access_pb.js";
import { UserGroupSchema, type UserGroupJson } from "#schema/user_group/user_group_pb.js";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import { companyName } from "../../src/core/config/companyName.ts";
import { dayOf, today } from "../../src/core/money/days.ts";
import { isWithinSchedule } from "../../src/core/session/accessSchedule.ts";
import { holds } from "../../src/core/session/permissionConditions.ts";
import { openPortal } from "./access/customers.ts";
import { deviceState } from "./access/devices.ts";
import { forbidden, Refusal, sessionEnded, unlessRefused } from "./errors.ts";
import { demandMoneyRights, isClosedPath } from "./guards.ts";
import { Records } from "./records.ts";
import { registerByRecord, type Access } from "./schema.ts";
import type { OpenSession } from "./access/session.ts";
import type { Author, Store } from "./store.ts";
import { beyondSupport, supportIn } from "./access/support.ts";
import { closedBecause, MAKER } from "./access/companyState.ts";

const system: Author = { id: "", name: "Sistema" };

export interface Caller {
  user?: UserJson;
  /** The customer who is signed in to the company's portal, instead of a user. */
  customer?: PortalUserJson;
  /** The accountant who is signed in to the partners' portal, instead of a user. He has no company: each call names those he means. */
  partner?: UserJson;
  /** The company that the call is for; empty on public paths. */
  orgId?: string;
  session?: OpenSession;
  token?: string;
  /** Idempotency key of the call: sent again with it, the work is done only once. */
  requestId?: string;
  ip?: string;
  /** The browser's own description of itself. */
  browser?: string;
  /** Raw body of a public call, and its signature, for webhooks that are signed. */
  rawBody?: string;
  signature?: string;
}

const OF_PORTAL = " (portal)";
/** Whether a customer wrote the record in his portal. Users have an id, and may call themselves as they like. */
export const isPortalAuthor = ({ userId, userName = "" }: { userId?: string; userName?: string }): boolean =>
  !userId && userName.endsWith(OF_PORTAL);

/** Key of the caller for rate limits: a person, or the IP address of a stranger. */
export const senderOf = ({ user, customer, partner, ip = "" }: Caller): string =>
  user?.id ?? customer?.id ?? partner?.id ?? ip;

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

  /** The customer signed in to the company's portal; his calls may answer only what is his. */
  get customer(): PortalUserJson {
    if (!this.caller.customer) throw sessionEnded();
    return this.caller.customer;
  }

  /** The accountant signed in to the partners' portal. `follows` decides which company's data he sees. */
  get partner(): UserJson {
    if (!this.caller.partner) throw sessionEnded();
    return this.caller.partner;
  }

  get orgId(): string {
    if (!this.caller.orgId) throw forbidden("Escolha uma empresa para continuar.");
    return this.caller.orgId;
  }

  /** The records of a message: those of the current company, or of the one named, or the installation's own (""). */
  records<Desc extends DescMessage>(desc: Desc, orgId?: string): Records<Desc> {
    const shared = registerByRecord.get(desc.typeName)?.shared;
    const { user, customer, partner } = this.caller;
    const author = user
      ? { id: user.id!, name: user.name! }
      : partner
        ? { id: partner.id!, name: `${partner.name} (contador)` }
        : customer
          ? { id: "", name: `${customer.name}${OF_PORTAL}` }
          : system;
    return new Records(
      this.store,
      desc,
      shared ? "" : (orgId ?? this.orgId),
      author,
      (path) => isClosedPath(this, desc, path),
      (data, before) => demandMoneyRights(this, desc, data, before),
    );
  }

  /** All users and all companies of the installation; rules say who sees which. */
  get users(): Records<typeof UserSchema> {
    return this.records(UserSchema, "");
  }

  get orgs(): Records<typeof OrgSchema> {
    return this.records(OrgSchema, "");
  }

  /** The support access by which the user works in another company; nothing in his own. */
  get support(): SupportAccessJson | undefined {
    if (this.user.orgs?.[this.orgId]) return undefined;
    const org = this.orgs.find(this.orgId);
    const access = org && supportIn(this.store, this.user, org);
    return access === "ended" ? undefined : access;
  }

  /** The user's permissions; "*" stands for all keys that are not named. */
  permissions(): Record<string, boolean> {
    const { support } = this;
    if (!support) return granted(groupOf(this.store, this.user, this.orgId));
    // Support has the permissions of the user who let it in.
    const host = this.users.find(support.targetUserId!);
    return {
      ...granted(host ? groupOf(this.store, host, this.orgId) : { administrator: support.waiver }),
      ...beyondSupport,
    };
  }

  /** Whether a user is signed in who has the permission; the system's own work and visitors go on without it. */
  can(permission: Permission | "*"): boolean {
    return this.caller.user !== undefined && this.canKey(permission);
  }

  demand(permission: Permission): void {
    this.demandKey(permission);
  }

  /** As `can`, for keys that are put together, or come from the schema or from stored data: the compiler can't check them. */
  canKey(key: string): boolean {
    const permissions = this.permissions();
    return permissions[key] ?? permissions["*"];
  }

  demandKey(key: string): void {
    if (!this.canKey(key)) throw forbidden(undefined, key);
  }

  /** Checks whether the caller may make this call; all calls pass here. */
  admit({ permission, makerOnly, portal, partner }: Access): void {
    if (portal) {
      if (this.customer.status !== "active") throw sessionEnded();
      openPortal(this.store, this.orgId, portal);
      return;
    }
    if (partner) {
      if (this.partner.blockedReason) throw sessionEnded();
      return;
    }
    if (this.caller.orgId) this.stay();
    if (makerOnly && this.orgId !== MAKER) throw forbidden("Somente a fabricante do sistema faz esta operação.");
    const keys = permission.split(" ").filter(Boolean);
    if (keys.length && !keys.some((key) => this.canKey(key))) this.demandKey(keys[0]);
  }

  /** Ends the session if the company was closed to the user meanwhile; the sign-in tells him what to do. */
  private stay(): void {
    try {
      enterOrg(this.store, this.user, this.orgId, this.caller.session?.deviceId);
    } catch (error) {
      const isOut = error instanceof Refusal && /^(TERMINAL_|PERMISSION_DENIED$)/.test(error.code);
      throw isOut ? blocked(error.message) : error;
    }
  }

  transaction<T>(work: () => T): T {
    return this.store.transaction(work);
  }

  /**
   * Dry run: does the work in a transaction and rolls it back, so that any refusal comes now. Use it before an outside step
   * that can't be undone, such as the cancellation of a note.
   */
  rehearse(work: () => void): void {
    const end = Symbol("end");
    try {
      this.transaction(() => {
        work();
        throw end;
      });
    } catch (error) {
      if (error !== end) throw error;
    }
  }

  /** Runs the work after the transaction is committed, and never if it fails: for what cannot be undone, such as news to open pages. */
  afterwards(work: () => void): void {
    this.store.afterwards(work);
  }
}

/** A company as one of its users sees it, such as whoever has just changed a record. The system and customers are no users: for them nothing. */
export function asUser(store: Store, orgId: string, userId: string): Context | undefined {
  const user = new Context(store).users.find(userId);
  return user && new Context(store, { orgId, user });
}

/** Whether the user has made this himself today, such as something that he has mistyped. */
export const isOwnToday = (
  { caller }: Context,
  { userId, createdAt = "" }: Partial<Record<"userId" | "createdAt", string>>,
) => Boolean(userId) && userId === caller.user?.id && dayOf(createdAt) === today();

function granted({ administrator = false, permissions = {} }: UserGroupJson = {}): Record<string, boolean> {
  // Ignore single keys, which an administrator's group may still have from before.
  if (administrator) return { "*": true };
  return {
    "*": false,
    ...Object.fromEntries(Object.entries(permissions).map(([key, { condition }]) => [key, holds(condition)])),
  };
}

const blocked = (message: string) => new Refusal(403, "ACCESS_BLOCKED", message);

/** The user's present group in a company; his membership stores only its former name. */
export function groupOf(store: Store, user: UserJson, orgId: string): UserGroupJson | undefined {
  const group = store.get(UserGroupSchema.typeName, orgId, user.orgs?.[orgId]?.groupId ?? "");
  return group && !group.deletedAt ? group.data : undefined;
}

const noAccess = () => forbidden("Você não tem acesso a esta empresa.");

/** Lets support into the client's company. Hours and devices are not checked: the client has allowed this person. */
function enterAsSupport(store: Store, user: UserJson, org: OrgJson): OrgJson {
  const access = supportIn(store, user, org);
  if (!access) throw noAccess();
  if (access !== "ended" && !closedBecause(org)) return org;
  // The page goes back to a company of the user's own; his session goes on.
  throw new Refusal(403, "SUPPORT_ACCESS_ENDED", `O acesso de suporte a ${companyName(org)} terminou.`);
}

export function demandUnblocked({ blockedReason }: UserJson): void {
  if (blockedReason) throw new Refusal(403, "ACCOUNT_BLOCKED", `Sua conta está bloqueada. ${blockedReason}`);
}

/**
 * The company, if the user may act in it at all. All access goes through this check: calls, live channels, and whatever runs
 * in his name, such as API keys and scheduled reports.
 */
export function demandMember(store: Store, user: UserJson, orgId: string): OrgJson {
  demandUnblocked(user);
  const membership = user.orgs?.[orgId];
  const org = store.get(OrgSchema.typeName, "", orgId);
  if (!org || org.deletedAt) throw noAccess();
  if (!membership) return enterAsSupport(store, user, org.data as OrgJson);
  if (membership.status === "USER_STATUS_PENDING") {
    throw new Refusal(403, "PENDING_INVITATION", "Seu acesso a esta empresa aguarda a confirmação do convite.");
  }
  if (membership.status !== "USER_STATUS_ACTIVE") throw blocked("Seu acesso a esta empresa está bloqueado.");
  const closed = closedBecause(org.data as OrgJson);
  if (closed) throw blocked(closed);
  return org.data as OrgJson;
}

/** As `demandMember`, for a user who signs in himself: his working hours and his device are checked too. */
export function enterOrg(store: Store, user: UserJson, orgId: string, deviceId = ""): OrgJson {
  const org = demandMember(store, user, orgId);
  if (!user.orgs?.[orgId]) return org;
  const { administrator, accessSchedule } = groupOf(store, user, orgId) ?? {};
  // Administrators may enter at any hour: nobody else could correct a schedule that shuts everybody out.
  if (!administrator && !isWithinSchedule(accessSchedule))
    throw blocked("Este não é o seu horário de acesso a esta empresa.");
  const device = deviceState(store, user, orgId, deviceId);
  if (device === "refused")
    throw new Refusal(403, "TERMINAL_REFUSED", "O administrador não permite o acesso por este dispositivo.");
  if (device === "waiting") {
    throw new Refusal(
      403,
      "TERMINAL_AWAITING_AUTHORIZATION",
      "Este dispositivo aguarda a autorização do administrador.",
    );
  }
  return org;
}

/** The companies that the user may enter now. */
export function openOrgs(store: Store, user: UserJson, deviceId = ""): OrgJson[] {
  return Object.keys(user.orgs ?? {}).flatMap(
    (orgId) => unlessRefused(() => enterOrg(store, user, orgId, deviceId)) ?? [],
  );
}
