/** Support access to a client's company: requested by support, answered by the client, and recorded. */
import { SupportAccessService, type SupportAccessJson } from "#schema/org/support_access_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { Context, groupOf } from "../../core/context.ts";
import { closedBecause } from "../../core/access/companyState.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { defineEvent, members, notify, type Notice } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import {
  ACCESS_HOURS,
  accessesOf,
  accessRecords,
  ANSWER_MINUTES,
  current,
  inMinutes,
  looksAfter,
} from "../../core/access/support.ts";

/**
 * inMinutes counts in minutes, while the length of an access is defined in hours.
 */
const ACCESS_MINUTES = ACCESS_HOURS * 60;

/**
 * Goes to the one user who was chosen to answer the request.
 */
const request = defineEvent({
  key: "identidade.suporte.pedido",
  name: "Pedidos de acesso do suporte",
  description: "Alguém do suporte pede a um usuário para entrar na empresa",
  group: "sistema",
});
/**
 * Goes to the administrators of the client's company after the fact. The request's field of the
 * same name is renamed isWaived in the handler, so that it does not hide this event.
 */
const waiver = defineEvent({
  key: "identidade.suporte.dispensa",
  name: "Acessos do suporte sem autorização",
  description: "Alguém do suporte entrou na empresa sem que um usuário respondesse",
  group: "sistema",
});

/** The client company; refuses one that is closed, or no client of the current company. */
function clientOf(context: Context, orgId: string) {
  const org = context.orgs.find(orgId);
  // An unknown company and one looked after by somebody else get the same answer, so ids cannot be
  // probed.
  if (!org || !looksAfter(context.orgId, org)) throw notFound("Esta empresa não está entre as que você atende.");
  return org;
}

/**
 * Judges each user by his rights in the given company, not in the current one. An administrator
 * here is whoever may change users. It takes the company first, so that the result fits `filter`.
 */
const isAdministrator =
  ({ store }: Context, orgId: string) =>
  (user: UserJson) =>
    new Context(store, { user, orgId }).can("sistema.usuario.altera");

/** Notifies users of the client's company. */
function tell(
  context: Context,
  orgId: string,
  notice: Omit<Notice, "priority" | "actionUrl">,
  users: UserJson[],
): void {
  // The notice belongs to the client's company, though the acting user is still the supporter.
  const company = new Context(context.store, { user: context.user, orgId });
  notify(
    company,
    { ...notice, priority: "PRIORITY_URGENT", actionUrl: "/acessos-suporte" },
    users.map(({ id }) => id!),
  );
}

// An access begins here in one of two ways. Normally it is pending until the chosen user answers;
// with a waiver it is active at once and the administrators are told.
rule(
  SupportAccessService.method.request,
  ({ orgId = "", targetUserId = "", reason = "", waiver: isWaived = false }, context) => {
    const { user } = context;
    const org = clientOf(context, orgId);
    if (user.orgs?.[orgId])
      throw invalid("Você já é usuário desta empresa. Entre nela pelo seletor de empresas.", "orgId");
    if (org.status !== "STATUS_ACTIVE")
      throw invalid("Esta empresa está bloqueada. Desbloqueie antes de entrar.", "orgId");
    if (closedBecause(org)) throw invalid("O cadastro desta empresa está em análise. Ninguém entra antes.", "orgId");
    if (!reason.trim()) throw invalid("Informe o motivo do acesso.", "reason");
    // Checked in the supporter's own company, as `context` is his.
    if (isWaived) context.demand("revenda.cliente.dispensa");

    const staff = members(new Context(context.store, { orgId }));
    // Searched among the members of the client's company, so an id from elsewhere finds nobody and
    // is refused unless the access is waived.
    const target = staff.find(({ id }) => id === targetUserId);
    if (!isWaived && !target) throw invalid("Escolha o usuário da empresa que vai autorizar.", "targetUserId");

    const supporter = context.orgs.get(context.orgId);
    const records = accessRecords(context);
    // Ending the earlier access and creating the new one succeed or fail together, so a failure
    // does not cost the supporter the access he had.
    const access = context.transaction(() => {
      // A new request of a person replaces his earlier one for the same company.
      for (const open of accessesOf(context.store)) {
        // Pending and active ones both end. Accesses of colleagues, or of the same person to other
        // companies, are left alone.
        if (open.userId === user.id && open.orgId === orgId && isOpen(open)) end(context, open);
      }
      // The expiry means two things: for a pending request the time left to answer, for an active
      // access its end. A granted answer therefore sets it anew.
      return records.create({
        orgId,
        orgName: companyName(org),
        userId: user.id,
        userName: user.name,
        supportOrgId: supporter.id,
        supportOrgName: companyName(supporter),
        reason: reason.trim(),
        ...(isWaived
          ? {
              waiver: true,
              status: "SUPPORT_ACCESS_STATUS_ACTIVE",
              answeredAt: new Date().toISOString(),
              expiresAt: inMinutes(ACCESS_MINUTES),
            }
          : {
              targetUserId,
              targetUserName: target!.name,
              status: "SUPPORT_ACCESS_STATUS_PENDING",
              expiresAt: inMinutes(ANSWER_MINUTES),
            }),
      });
    });
    const who = `${user.name}, de ${companyName(supporter)}`;
    // Notices go out after the transaction, so nobody hears of an access that was not stored.
    if (isWaived) {
      const body = `${who}, entrou na empresa sem pedir autorização. Motivo: ${access.reason}`;
      tell(
        context,
        orgId,
        { event: waiver, title: "O suporte entrou na sua empresa", body },
        staff.filter(isAdministrator(context, orgId)),
      );
    } else {
      const body = `${who}, pede para entrar na empresa. Motivo: ${access.reason}`;
      tell(context, orgId, { event: request, title: "O suporte pede acesso", body }, [target!]);
    }
    return { id: access.id, status: access.status };
  },
);

const isOpen = ({ status }: SupportAccessJson) =>
  status === "SUPPORT_ACCESS_STATUS_PENDING" || status === "SUPPORT_ACCESS_STATUS_ACTIVE";

/**
 * Keeps the record and only closes it, so that it still shows in the list. Callers check isOpen
 * first; otherwise a denied request would turn into an expired one.
 */
const end = (context: Context, access: SupportAccessJson): SupportAccessJson =>
  accessRecords(context).update(access.id!, {
    ...access,
    status: "SUPPORT_ACCESS_STATUS_EXPIRED",
    expiresAt: new Date().toISOString(),
  });

/** Ends all accesses of a former reseller, also for the case that the company returns to it. */
export function endVisits(context: Context, orgId: string, supportOrgId: string): void {
  for (const access of accessesOf(context.store))
    if (access.orgId === orgId && access.supportOrgId === supportOrgId && isOpen(access)) end(context, access);
}

/**
 * The handlers that take an id read through `current`, so their checks of the status rest on its
 * result and not on the bare record.
 */
const find = (context: Context, id = ""): SupportAccessJson => current(accessRecords(context).get(id));

rule(SupportAccessService.method.getStatus, ({ id }, context) => {
  const access = find(context, id);
  // Only the supporter who asked may follow the request; for others it looks as if it did not
  // exist.
  if (access.userId !== context.user.id) throw notFound();
  return { status: access.status };
});

rule(SupportAccessService.method.listAccesses, ({ orgId }, context) => {
  const { orgId: here, user } = context;
  const seesAll = context.can("sistema.usuario.consulta");
  const supports = context.can("revenda.cliente.suporte");
  // There are two sides: in the client's company one sees all with the right to view users,
  // otherwise only requests addressed to oneself; in the supporting company the support right is
  // needed.
  const mayRead = (access: SupportAccessJson) =>
    (access.orgId === here && (seesAll || access.targetUserId === user.id)) ||
    (access.supportOrgId === here && supports);
  // The requested company only narrows the list and does not widen what may be read.
  const accesses = accessesOf(context.store).filter((access) => mayRead(access) && (!orgId || access.orgId === orgId));
  return { accesses: accesses.sort((a, b) => b.createdAt!.localeCompare(a.createdAt!)) };
});

rule(SupportAccessService.method.listTargets, ({ orgId = "" }, context) => {
  // Called for its refusal alone; the company itself is not needed.
  clientOf(context, orgId);
  const isBoss = isAdministrator(context, orgId);
  const targets = members(new Context(context.store, { orgId }))
    .map((user) => ({
      isBoss: isBoss(user),
      target: { id: user.id, name: user.name, groupName: groupOf(context.store, user, orgId)?.name },
    }))
    // List users with most permissions first: support gets the permissions of the chosen user.
    .sort((a, b) => Number(b.isBoss) - Number(a.isBoss) || a.target.name!.localeCompare(b.target.name!));
  return { targets: targets.map(({ target }) => target) };
});

rule(SupportAccessService.method.answer, ({ id, granted = false }, context) => {
  const access = find(context, id);
  // A user of several companies must also be in the one concerned when he answers.
  if (access.targetUserId !== context.user.id || access.orgId !== context.orgId)
    throw forbidden("Só quem recebeu o pedido pode responder.");
  if (access.status !== "SUPPORT_ACCESS_STATUS_PENDING") throw invalid("Este pedido já foi respondido ou venceu.");
  const answeredAt = new Date().toISOString();
  // Granting starts the full access time from now, not from the request. A denial leaves the old
  // expiry. `answer` is spread last below so that its status replaces the pending one.
  const answer: SupportAccessJson = granted
    ? { status: "SUPPORT_ACCESS_STATUS_ACTIVE", expiresAt: inMinutes(ACCESS_MINUTES) }
    : { status: "SUPPORT_ACCESS_STATUS_DENIED" };
  return { access: accessRecords(context).update(id!, { ...access, answeredAt, ...answer }) };
});

/** Ends an access; both sides can, and at the client's also users who manage its users. */
rule(SupportAccessService.method.end, ({ id }, context) => {
  const access = find(context, id);
  // Supporter and chosen user may end the access without a further right. Others must be in the
  // client's company and be allowed to change its users.
  const isParty = [access.userId, access.targetUserId].includes(context.user.id);
  if (!isParty && access.orgId !== context.orgId) throw notFound();
  if (!isParty) context.demand("sistema.usuario.altera");
  // An access already closed is returned unchanged, so ending it twice keeps the first end time.
  return { access: isOpen(access) ? end(context, access) : access };
});
