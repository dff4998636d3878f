/** Devices and sessions: users see and end their own, administrators decide which devices may enter the company. */
import { AccessSchema, SecurityService, type AccessJson, type SessionJson } from "#schema/user/security_pb.js";
import { DeviceSchema, type DeviceJson, type UserJson } from "#schema/user/user_pb.js";
import { demandAccount, demandOver } from "./authority.ts";
import type { Context } from "../../core/context.ts";
import { accessesOf, decide, devicesOf, findDevice, forgetDevice, saveDevice } from "../../core/access/devices.ts";
import { forbidden, notFound } from "../../core/errors.ts";
import { applyFilter } from "../../core/filter.ts";
import { changeMembership, colleague, colleagues } from "./shared/members.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { dropPasskey } from "../../core/access/passkeys.ts";
import { rule } from "../../core/rules.ts";
import { endSessions, sessionsOf } from "../../core/access/session.ts";

/** The device with the current company's decision. */
function shown({ caller, orgId }: Context, user: UserJson, device: DeviceJson): DeviceJson {
  // A stored device holds decisions keyed by company. The answer replaces them with at most the
  // current company's entry, so that one company does not see what another decided.
  const decision = device.decisions?.[orgId];
  return {
    ...device,
    alias: decision?.alias,
    decisions: decision ? { [orgId]: decision } : {},
    current: user.id === caller.user?.id && device.id === caller.session?.deviceId,
    userId: user.id,
    userName: user.name,
  };
}

/**
 * A missing or empty userId also means the caller himself.
 */
const own = (context: Context, userId?: string) => !userId || userId === context.user.id;

/** The given user, if the caller may see his devices and sessions. */
function subject(context: Context, userId?: string): UserJson {
  // Users need no permission for their own devices and sessions; the permission below is only for
  // looking at somebody else's.
  if (own(context, userId)) return context.user;
  context.demand("sistema.usuario.consulta");
  return colleague(context, userId!);
}

function deviceOf(context: Context, user: UserJson, deviceId: string): DeviceJson {
  // The look-up needs the user as well as the device, so callers must settle with subject or
  // colleague whose device it is before they come here.
  const device = findDevice(context.store, user.id!, deviceId);
  if (!device) throw notFound("Este dispositivo já foi removido.");
  return device;
}

/** Refuses decisions about one's own devices, except by administrators, who have nobody above them. */
function demandOther(context: Context, userId: string): void {
  // This check only concerns one's own devices. Decisions about others pass here and must be
  // limited by demandOver or demandAccount.
  if (userId === context.user.id && !context.can("*"))
    throw forbidden("Peça a um administrador: ninguém libera os próprios dispositivos.");
}

/**
 * Ends the user's sessions at one device only; his sessions at other devices go on.
 */
const endSessionsAt = ({ store }: Context, userId: string, deviceId: string) =>
  endSessions(
    store,
    sessionsOf(store, userId).filter((session) => session.deviceId === deviceId),
  );

rule(SecurityService.method.listDevices, ({ userId }, context) => {
  const user = subject(context, userId);
  const devices = devicesOf(context.store, user.id!).map((device) => shown(context, user, device));
  // Users no longer see devices that they removed, which revokeDevice keeps with trusted set to
  // false. Somebody who looks at another user's list still gets them, because their decisions
  // still count.
  return { devices: own(context, userId) ? devices.filter(({ trusted }) => trusted) : devices };
});

rule(SecurityService.method.listOrgDevices, ({ filter = {} }, context) => {
  const all = colleagues(context).flatMap((user) =>
    devicesOf(context.store, user.id!).map((device) => shown(context, user, device)),
  );
  // The filter runs on the devices as shown prepares them, so it can also use the alias of this
  // company and the user's name.
  return { devices: applyFilter(DeviceSchema, all as JsonObject[], filter) };
});

rule(SecurityService.method.listAccesses, ({ ids = [], filter = {} }, context) => {
  const { store, orgId } = context;
  // A user may work in several companies, so sign-ins to the others are left out before anything
  // is filtered or answered.
  const all = colleagues(context).flatMap(({ id: userId, name: userName, email: userEmail }) =>
    accessesOf(store, userId!)
      .filter((access) => access.orgId === orgId)
      .map((access): AccessJson => ({ ...access, userId, userName, userEmail })),
  );
  // Puts the latest sign-in first, unless the request brings an order of its own. An empty orderBy
  // list counts as none.
  const orderBy = filter.orderBy?.length ? filter.orderBy : [{ fieldName: "datetime", direction: "DESC" as const }];
  return {
    accessList: applyFilter(AccessSchema, all as JsonObject[], {
      ...filter,
      orderBy,
      ids: [...(filter.ids ?? []), ...ids],
    }),
  };
});

rule(SecurityService.method.revokeDevice, ({ deviceId = "", userId }, context) => {
  const { store, orgId } = context;
  // For another user this asks only for the permission to look. The permission to change him is
  // demanded further down, once the case of one's own device is done.
  const user = subject(context, userId);
  const device = deviceOf(context, user, deviceId);
  if (own(context, userId)) {
    // Keep the device with the companies' decisions, which deleting it would bypass.
    saveDevice(store, user.id!, { ...device, trusted: false });
    // The device stays stored, so its passkey has to be dropped separately.
    dropPasskey(store, user.id!, deviceId);
    // Somebody who removes the device that he is using stays signed in there. At any other device
    // his sessions end at once.
    if (deviceId !== context.caller.session?.deviceId) endSessionsAt(context, user.id!, deviceId);
    return { msg: "Dispositivo removido." };
  }
  demandOver(context, user);
  const revocation = { authorizedByAdmin: false, revokedBy: context.user.name, revokedAt: new Date().toISOString() };
  // Unlike the removal of one's own device, this records a decision for the current company alone.
  // The device, its passkey and the decisions of other companies are left as they are.
  decide(store, user.id!, deviceId, orgId, revocation);
  return { msg: `${user.name} não entra mais nesta empresa por este dispositivo.` };
});

rule(SecurityService.method.authorizeDevice, ({ deviceId = "", userId = "", alias }, context) => {
  const user = colleague(context, userId);
  demandOther(context, userId);
  demandOver(context, user);
  const device = deviceOf(context, user, deviceId);
  // Blanks the revocation, so that an earlier one does not stand beside the new approval. An empty
  // alias, or one of spaces only, keeps the name that the company gave the device before.
  decide(context.store, userId, deviceId, context.orgId, {
    authorizedByAdmin: true,
    authorizedBy: context.user.name,
    authorizedAt: new Date().toISOString(),
    revokedBy: "",
    revokedAt: undefined,
    alias: alias?.trim() || device.decisions?.[context.orgId]?.alias,
  });
  return { msg: "Dispositivo autorizado." };
});

rule(SecurityService.method.deleteDevice, ({ deviceId = "", userId = "" }, context) => {
  const user = colleague(context, userId);
  demandOther(context, userId);
  // Deleting the device deletes the decisions of all companies, so it takes the permission in each.
  demandAccount(context, user);
  // deviceOf runs first, as an argument, so an unknown device is refused before any session ends
  // or anything is deleted.
  endSessionsAt(context, userId, deviceOf(context, user, deviceId).id!);
  dropPasskey(context.store, userId, deviceId);
  forgetDevice(context.store, userId, deviceId);
  return {};
});

rule(SecurityService.method.setRequireAuthorizedDevice, ({ userId = "", enabled = false }, context) => {
  const { store, orgId } = context;
  // Without a userId the caller means himself, which demandOther then allows to administrators
  // only.
  const user = colleague(context, userId || context.user.id!);
  demandOther(context, user.id!);
  changeMembership(context, user.id!, { requireAuthorizedDevice: enabled });
  // Switching the check off leaves the decisions in place, so they count again when it is switched
  // on later.
  if (!enabled) return { msg: `${user.name} entra por qualquer dispositivo.` };
  // Allow the devices in use, so that nobody is locked out when the check is switched on.
  const undecided = devicesOf(store, user.id!).filter(({ trusted, decisions }) => trusted && !decisions?.[orgId]);
  const approval = { authorizedByAdmin: true, authorizedBy: context.user.name, authorizedAt: new Date().toISOString() };
  // Only trusted devices without a decision of this company are approved. One that was revoked
  // here already has its decision, and so stays out.
  for (const { id } of undecided) decide(store, user.id!, id!, orgId, approval);
  return { msg: `${user.name} só entra por dispositivos autorizados. Os que ele já usava continuam valendo.` };
});

rule(SecurityService.method.listSessions, ({ userId }, context) => {
  const user = subject(context, userId);
  const sessions = sessionsOf(context.store, user.id!).map(({ id, deviceId, createdAt, lastSeen }): SessionJson => {
    // The device may be gone while its session is still listed; name and address are then left
    // out. The company's alias goes before the device's own name.
    const device = findDevice(context.store, user.id!, deviceId);
    return {
      id,
      deviceId,
      deviceName: device?.decisions?.[context.orgId]?.alias || device?.name,
      ip: device?.ip,
      loginAt: new Date(createdAt).toISOString(),
      lastSeen: new Date(lastSeen).toISOString(),
      current: id === context.caller.session?.id,
    };
  });
  return { sessions };
});

rule(SecurityService.method.endSession, ({ sessionId, userId }, context) => {
  const user = subject(context, userId);
  // Users may end their own sessions freely; for somebody else's, seeing them is not enough.
  if (!own(context, userId)) demandOver(context, user);
  // With a sessionId only that session ends, even if it is the current one. Without it all of the
  // user's sessions end except the one making this request. An id that is not among the user's
  // sessions ends nothing, and the answer is 0.
  const ended = sessionsOf(context.store, user.id!).filter(({ id }) =>
    sessionId ? id === sessionId : id !== context.caller.session?.id,
  );
  endSessions(context.store, ended);
  return { ended: ended.length };
});
