/** Support: people of a reseller, or of the maker, who work in a client's company for a few hours. */
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { SupportAccessSchema, type SupportAccessJson } from "#schema/org/support_access_pb.js";
import { UserSchema, type UserJson } from "#schema/user/user_pb.js";
import { type Context } from "../context.ts";
import { closedBecause, MAKER } from "./companyState.ts";
import type { Store } from "../store.ts";

const MINUTE = 60_000;
/** Minutes within which the client's user can answer a request for access. */
export const ANSWER_MINUTES = 15;
export const ACCESS_HOURS = 4;

/** Rights that support never has, since their effect would outlast the access: changing users and groups. */
export const beyondSupport: Record<string, false> = Object.fromEntries(
  ["sistema.usuario", "sistema.grupo"].flatMap((prefix) =>
    ["cria", "altera", "exclui"].map((action) => [`${prefix}.${action}`, false as const]),
  ),
);

/** Whether an organisation supports the company: the maker supports all, a reseller those that name it. */
export const looksAfter = (orgId: string, org: OrgJson): boolean =>
  orgId === MAKER || (org.revendaId === orgId && org.id !== orgId);

export const inMinutes = (minutes: number): string => new Date(Date.now() + minutes * MINUTE).toISOString();

/** The access with its present status: it expires by itself. */
export function current(access: SupportAccessJson): SupportAccessJson {
  const isOpen = access.status === "SUPPORT_ACCESS_STATUS_PENDING" || access.status === "SUPPORT_ACCESS_STATUS_ACTIVE";
  return isOpen && Date.parse(access.expiresAt!) <= Date.now()
    ? { ...access, status: "SUPPORT_ACCESS_STATUS_EXPIRED" }
    : access;
}

export const accessesOf = (store: Store): SupportAccessJson[] =>
  (store.live(SupportAccessSchema.typeName, "") as SupportAccessJson[]).map(current);

export const accessRecords = (context: Context) => context.records(SupportAccessSchema, "");

const isMember = (user: UserJson, orgId = "") => user.orgs?.[orgId]?.status === "USER_STATUS_ACTIVE";

/** Whether the user who let support in still works in the company; otherwise the access is over. */
const hasHost = (store: Store, { waiver, targetUserId = "", orgId }: SupportAccessJson) => {
  const host = waiver ? undefined : store.get(UserSchema.typeName, "", targetUserId);
  return waiver || (host && !host.deletedAt && !host.data.blockedReason && isMember(host.data as UserJson, orgId));
};

/** Whether the supporter's own company is open: a reseller that was blocked is out of its clients' companies too. */
function isWorking(store: Store, orgId = ""): boolean {
  const org = store.get(OrgSchema.typeName, "", orgId);
  return Boolean(org && !org.deletedAt && !closedBecause(org.data as OrgJson));
}

/** The support access of a user to another company; "ended" if it has expired. */
export function supportIn(store: Store, user: UserJson, org: OrgJson): SupportAccessJson | "ended" | undefined {
  const own = accessesOf(store).filter((access) => access.userId === user.id && access.orgId === org.id);
  const open = own.find(
    (access) =>
      access.status === "SUPPORT_ACCESS_STATUS_ACTIVE" &&
      isMember(user, access.supportOrgId) &&
      isWorking(store, access.supportOrgId) &&
      looksAfter(access.supportOrgId ?? "", org) &&
      hasHost(store, access),
  );
  const hadOne = own.some(({ status, answeredAt }) => answeredAt && status !== "SUPPORT_ACCESS_STATUS_DENIED");
  return open ?? (hadOne ? "ended" : undefined);
}

/** Notes when the supporter first entered the company. */
export function noteSupportEntry(context: Context, { support } = context): void {
  if (support && !support.enteredAt)
    accessRecords(context).update(support.id!, { ...support, enteredAt: new Date().toISOString() });
}
