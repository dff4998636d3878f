/** The customer portal: whether it is open, and its sessions, which give no access to the staff's system. */
import { randomBytes } from "node:crypto";
import { ConfigSchema, type ConfigJson } from "#schema/config/config_pb.js";
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";
import { OrgSchema, type OrgJson } from "#schema/org/org_pb.js";
import { PortalUserSchema, type PortalUserJson } from "#schema/portal/users_pb.js";
import { usesModule } from "../../../src/core/config/modulesInUse.ts";
import { isAreaOpen } from "../../../src/core/config/portalAreas.ts";
import { closedBecause } from "./companyState.ts";
import { Refusal, sessionEnded, unlessRefused } from "../errors.ts";
import type { Store } from "../store.ts";
import { digest } from "../digest.ts";

const closed = () => new Refusal(403, "PORTAL_CLOSED", "O portal desta empresa não está disponível. Fale com ela.");

/** The settings of an open portal; with `area`, only if the company does not hide that. */
export function openPortal(store: Store, orgId: string, area = "*"): PortalSettingsJson {
  const org = store.get(OrgSchema.typeName, "", orgId);
  if (!org || org.deletedAt || closedBecause(org.data as OrgJson)) throw closed();
  const config = (store.get(ConfigSchema.typeName, orgId, orgId)?.data ?? {}) as ConfigJson;
  const settings = config.portalSettings ?? {};
  if (!settings.enabled || !usesModule(config, "portal")) throw closed();
  if (area !== "*" && !isAreaOpen(settings, area))
    throw new Refusal(403, "AREA_CLOSED", "Esta área do portal não está disponível.");
  return settings;
}

export const isPortalOpen = (store: Store, orgId: string): boolean =>
  unlessRefused(() => openPortal(store, orgId)) !== undefined;

const SESSION = "gateway.PortalSession";
const DAY = 24 * 60 * 60 * 1000;
const IDLE = 30 * DAY;
/** Longest life of a session, however often it is used. */
const LONGEST = 180 * DAY;

interface Session {
  orgId: string;
  customerId: string;
  createdAt: number;
  lastSeen: number;
}

const isOver = ({ createdAt, lastSeen }: Session, now: number) => now - lastSeen > IDLE || now - createdAt > LONGEST;

/** Opens a session and answers its token, of which only a digest is stored. */
export function openCustomerSession(store: Store, orgId: string, customerId: string): string {
  const token = randomBytes(32).toString("base64url");
  const now = Date.now();
  for (
    let oldest = store.oldest(SESSION, "");
    oldest && isOver(oldest.data as unknown as Session, now);
    oldest = store.oldest(SESSION, "")
  ) {
    store.remove(SESSION, "", oldest.id);
  }
  const session: Session = { orgId, customerId, createdAt: now, lastSeen: now };
  store.put(SESSION, "", { id: digest(token), data: { ...session } });
  return token;
}

interface CustomerSession {
  orgId: string;
  customer: PortalUserJson;
  token: string;
}

/** Finds company and customer by the token alone. A block, a new password and a deleted account end all sessions. */
export function readCustomerSession(store: Store, token: string): CustomerSession {
  const id = digest(token);
  const session = store.get(SESSION, "", id)?.data as unknown as Session | undefined;
  if (!session) throw sessionEnded();
  const now = Date.now();
  const account = store.get(PortalUserSchema.typeName, session.orgId, session.customerId);
  const customer = account?.deletedAt ? undefined : (account?.data as PortalUserJson | undefined);
  const isEnded =
    !customer ||
    customer.status !== "active" ||
    isOver(session, now) ||
    session.createdAt < Date.parse(customer.sessionsFrom ?? "1970-01-01");
  if (isEnded) {
    store.remove(SESSION, "", id);
    throw sessionEnded();
  }
  if (now - session.lastSeen > DAY) store.put(SESSION, "", { id, data: { ...session, lastSeen: now } });
  return { orgId: session.orgId, customer, token };
}

/** Lets a session outlive those that end now. Its token stays, so that it goes on also for who gets no answer. */
export function keepCustomerSession(store: Store, token: string): void {
  const id = digest(token);
  store.put(SESSION, "", { id, data: { ...store.get(SESSION, "", id)!.data, createdAt: Date.now() } });
}

export const closeCustomerSession = (store: Store, token: string): void =>
  void store.remove(SESSION, "", digest(token));
