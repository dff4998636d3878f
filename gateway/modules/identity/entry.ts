/** The last step of every sign-in: which companies are open to the user, and what to do when none is. */
import { OrgGroupSchema } from "#schema/org/org_group_pb.js";
import type { OrgJson, OrgLoginModelJson } from "#schema/org/org_pb.js";
import type { AuthDeviceStateResponse_StateJson, AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { brandOf } from "./shared/brand.ts";
import { demandUnblocked, Context, enterOrg, openOrgs } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { describeBrowser, deviceState, noteDevice, noteSignIn } from "../../core/access/devices.ts";
import { forbidden, Refusal } from "../../core/errors.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { hasToken, makeToken, readToken } from "../../core/access/proofs.ts";
import { looksAfter } from "../../core/access/support.ts";
import { openSession, sessionId } from "../../core/access/session.ts";

/** The company's data for the session of a user. */
export function loginModel(context: Context, user: UserJson, org: OrgJson): OrgLoginModelJson {
  const orgId = org.id!;
  const group = org.groupId ? context.records(OrgGroupSchema, "").find(org.groupId) : undefined;
  return {
    id: orgId,
    name: org.name,
    orgCodinome: org.orgCodinome,
    cpfCnpj: org.cpfCnpj,
    groupId: group?.id,
    groupName: group?.name,
    portalSlug: org.portalSlug,
    isTavensa: orgId === MAKER,
    isRevenda: Boolean(org.revenda),
    revendaId: org.revendaId,
    whiteLabel: brandOf(context, org),
    permissions: new Context(context.store, { user, orgId }).permissions(),
  };
}

/** Data about the device and address of a sign-in. */
export interface Arrival {
  deviceId?: string;
  machineId?: string;
  orgId?: string;
  /** By the short code of a till. */
  isByCode?: boolean;
}

/** The company that is opened after the sign-in. At a reseller's address, users of its clients start in their own company. */
function chosen(
  context: Context,
  orgs: OrgJson[],
  { defaultOrgId, orgs: memberships }: UserJson,
  orgId: string,
): OrgJson | undefined {
  const isClients = orgId && !memberships?.[orgId] && context.orgs.find(orgId)?.revenda;
  const open = isClients ? orgs.filter((org) => looksAfter(orgId, org)) : orgs;
  const wanted = isClients ? defaultOrgId : orgId || defaultOrgId;
  return open.find(({ id }) => id === wanted) ?? (orgId && !isClients ? undefined : open[0]);
}

/** Opens a session for an authenticated user. */
export function enter(context: Context, user: UserJson, arrival: Arrival): AuthLoginResponseJson {
  const { store } = context;
  const { deviceId = "", machineId, orgId = "", isByCode } = arrival;
  demandUnblocked(user);
  noteDevice(store, user, { ...context.caller, deviceId, machineId });
  const orgs = openOrgs(store, user, deviceId);
  const org = chosen(context, orgs, user, orgId);
  if (!org) throw reasonToStayOut(context, user, deviceId, orgId);
  noteSignIn(store, user, { ...context.caller, deviceId }, org.id!);
  const token = openSession(store, user.id!, deviceId, "staff", isByCode);
  return {
    user,
    orgs: orgs.map((entry) => loginModel(context, user, entry)),
    defaultOrgId: org.id,
    token,
    sessionId: sessionId(token),
  };
}

/** Why a company is closed to the user, or nothing. */
function closedBecause(context: Context, user: UserJson, orgId: string, deviceId: string): Refusal | undefined {
  try {
    enterOrg(context.store, user, orgId, deviceId);
    return undefined;
  } catch (error) {
    if (error instanceof Refusal) return error;
    throw error;
  }
}

const WAITING = "TERMINAL_AWAITING_AUTHORIZATION";

/**
 * The refusal if no company, or not the wanted one, is open to the user. If only the device has to be allowed, the
 * administrator is asked.
 */
function reasonToStayOut(context: Context, user: UserJson, deviceId: string, orgId: string): Refusal {
  const candidates = orgId ? [orgId] : Object.keys(user.orgs ?? {});
  const reasons = candidates.map((id) => ({ id, reason: closedBecause(context, user, id, deviceId)! }));
  const waiting = reasons.filter(({ reason }) => reason.code === WAITING).map(({ id }) => context.orgs.get(id));
  if (waiting.length === 1) return askAdministrator(context, user, waiting[0].id!, deviceId);
  if (waiting.length > 1) {
    const companies = waiting.map((org) => ({ reason: companyName(org), metadata: { orgId: org.id! } }));
    return new Refusal(403, "TERMINAL_CHOOSE_COMPANY", "Escolha a empresa.", companies);
  }
  return reasons[0]?.reason ?? forbidden("Sua conta ainda não tem acesso a nenhuma empresa.");
}

const newDevice = defineEvent({
  key: "identidade.dispositivo",
  name: "Dispositivos a autorizar",
  description: "Um usuário restrito a dispositivos autorizados quer entrar por um novo",
  group: "sistema",
});
const DEVICE_STATE = "device-state";
const DAY_MINUTES = 24 * 60;

/** Asks the administrator to allow the device. With the token in the answer, the page polls for his decision. */
function askAdministrator(context: Context, user: UserJson, orgId: string, deviceId: string): Refusal {
  const subject = JSON.stringify([user.id, orgId, deviceId]);
  const company = new Context(context.store, { orgId, user });
  if (!hasToken(context.store, DEVICE_STATE, subject)) {
    const administrators = members(company).filter((member) =>
      new Context(context.store, { orgId, user: member }).can("sistema.usuario.altera"),
    );
    const body = `${user.name} quer entrar por um dispositivo novo (${describeBrowser(context.caller.browser)}). Decida na segurança do usuário.`;
    notify(
      company,
      {
        event: newDevice,
        title: "Dispositivo aguarda autorização",
        body,
        priority: "PRIORITY_HIGH",
        actionUrl: `/usuarios?id=${user.id}`,
      },
      administrators.map(({ id }) => id!),
    );
  }
  const token = makeToken(context.store, DEVICE_STATE, subject, DAY_MINUTES);
  const text = "Este dispositivo aguarda a autorização do administrador.";
  return new Refusal(403, WAITING, text, [{ reason: text, metadata: { token } }]);
}

/** The administrator's decision about the device of such a token. */
export function stateOfDevice({ store, users }: Context, token: string): AuthDeviceStateResponse_StateJson {
  const facts = readToken(store, DEVICE_STATE, token);
  if (!facts) return "STATE_EXPIRED";
  const [userId, orgId, deviceId] = JSON.parse(facts.subject) as string[];
  const user = users.find(userId);
  const state = user && deviceState(store, user, orgId, deviceId);
  return state === "open" ? "STATE_AUTHORIZED" : state === "waiting" ? "STATE_WAITING" : "STATE_REFUSED";
}
