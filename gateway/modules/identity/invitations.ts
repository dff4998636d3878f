/** Invitations to a company, sent by e-mail, and the end of memberships. */
import { InviteSchema, type InviteJson } from "#schema/org/invitation_pb.js";
import { ParceiroSchema } from "#schema/parceiro/parceiro_pb.js";
import type { UserJson, UserOrgJson } from "#schema/user/user_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { demandGroup, demandOver, keepAdministrator } from "./authority.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import { Context } from "../../core/context.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { endWith, leavesBehind } from "./shared/leaving.ts";
import { listedUser, tellPermissions } from "./shared/members.ts";
import { calledName, greeting, sendMail } from "../../core/outbox.ts";
import { dropPasskey } from "../../core/access/passkeys.ts";
import { findUser } from "../../core/access/passwords.ts";
import { dropTokens, makeToken, readToken } from "../../core/access/proofs.ts";

const INVITATION = "invitation";
const DAYS = 7;
const MINUTES = DAYS * 24 * 60;

/** Invitations that the leaving user has sent: he may have invited himself under another address. */
leavesBehind((context, userId) => {
  const open = context
    .records(InviteSchema)
    .list({ match: { invitedBy: context.users.get(userId).name } })
    .filter(({ id, userId = "", expiresAt = "" }) => {
      const membership = context.users.find(userId)?.orgs?.[context.orgId];
      const isOpen = membership?.status === "USER_STATUS_PENDING" && membership.inviteId === id;
      return isOpen && Date.parse(expiresAt) > Date.now();
    });
  const count = countText(open.length, "convite que ainda pode ser aceito", "convites que ainda podem ser aceitos");
  return open.length ? `${count}, de ${open.map(({ email }) => email).join(", ")}` : "";
});

/** Other companies to which the user has access by the same sign-in, as far as whoever removes him works there too. */
leavesBehind((context, userId) => {
  const own = context.caller.user?.orgs ?? {};
  const names = Object.entries(context.users.find(userId)?.orgs ?? {}).flatMap(([orgId, { status }]) =>
    orgId !== context.orgId && own[orgId] && (status ?? "USER_STATUS_ACTIVE") === "USER_STATUS_ACTIVE"
      ? companyName(context.orgs.find(orgId))
      : [],
  );
  return names.length ? `o acesso a ${new Intl.ListFormat("pt-BR").format(names)}, que continua` : "";
});

/** Invites somebody by e-mail, or sends a pending invitation again. Until he accepts, the membership is pending. */
export function invite(context: Context, { name = "", email = "", groupId = "" }: InviteJson): UserJson {
  const address = email.trim().toLowerCase();
  if (!isEmail(address)) throw invalid("Informe um e-mail válido.", "user.email");
  if (!groupId) throw invalid("Escolha o grupo de acesso do usuário.", "groupId");
  const group = context.records(UserGroupSchema).get(groupId);
  demandGroup(context, group);

  const { orgId } = context;
  const org = context.orgs.get(orgId);
  const known = findUser(context.store, address);
  const membership = known?.orgs?.[orgId];
  if (membership && membership.status !== "USER_STATUS_PENDING") {
    throw invalid(
      `${known!.name} já é usuário desta empresa. Mude a situação dele na lista de usuários.`,
      "user.email",
    );
  }
  return context.transaction(() => {
    const user =
      known ??
      context.users.create({ name: name.trim() || address, email: address, username: address, defaultOrgId: orgId });
    const invites = context.records(InviteSchema);
    const content: InviteJson = {
      // Use the typed name: the account's real name is shown only after he accepts.
      name: name.trim() || address,
      email: address,
      groupId,
      groupName: group.name,
      orgId,
      orgName: companyName(org),
      userId: user.id,
      invitedBy: context.user.name,
      expiresAt: new Date(Date.now() + MINUTES * 60_000).toISOString(),
    };
    const before = invites.find(membership?.inviteId ?? "");
    const invitation = before ? invites.update(before.id!, { ...before, ...content }) : invites.create(content);
    const pending: UserOrgJson = {
      orgId,
      groupId,
      groupName: group.name,
      status: "USER_STATUS_PENDING",
      inviteId: invitation.id,
    };
    const invited = context.users.update(user.id!, { ...user, orgs: { ...user.orgs, [orgId]: pending } });
    sendInvitation(context, invitation);
    return invited;
  });
}

function sendInvitation(
  context: Context,
  { id, name, email, orgId, orgName, groupName, invitedBy, userId }: InviteJson,
): void {
  // A new link replaces the earlier one of this membership.
  const token = makeToken(context.store, INVITATION, `${orgId} ${userId}`, MINUTES, { inviteId: id, orgId });
  sendMail(context, {
    to: email!,
    subject: `Convite para acessar ${orgName}`,
    text:
      `${greeting(name)}!\n\n${calledName(invitedBy)} convidou você para acessar ${orgName} no grupo ${groupName}.\n\n` +
      `O convite vale por ${DAYS} dias. Se você não conhece esta empresa, abra o convite e recuse.`,
    action: { text: "Ver o convite", path: `/convite?id=${token}&org=${orgId}` },
  });
}

/** The invitation of a link, which stays valid after the answer, so that a lost answer can be repeated. */
export function openInvitation(context: Context, token: string): { invitation: InviteJson; user?: UserJson } {
  const { orgId, inviteId } = (readToken(context.store, INVITATION, token)?.data ?? {}) as Record<
    string,
    string | undefined
  >;
  const invitation = orgId ? context.records(InviteSchema, orgId).find(inviteId!) : undefined;
  const user = invitation && context.users.find(invitation.userId!);
  // The account may be deleted after a refusal.
  if (!invitation || (!user && invitation.status !== "INVITE_STATUS_REJECTED"))
    throw invalid("Este convite venceu ou foi cancelado. Peça um novo a quem convidou você.");
  return { invitation, user };
}

/** Ends a membership; call it in a transaction. An account without other companies is closed, unless it is an accountant's. */
export function endMembership(context: Context, user: UserJson, orgId: string, forGood = false): void {
  const { [orgId]: _left, ...orgs } = user.orgs!;
  const defaultOrgId = user.defaultOrgId === orgId ? (Object.keys(orgs)[0] ?? "") : user.defaultOrgId;
  dropTokens(context.store, INVITATION, `${orgId} ${user.id}`);
  endWith(new Context(context.store, { ...context.caller, orgId }), user.id!);
  context.users.update(user.id!, { ...user, defaultOrgId, orgs });
  if (Object.keys(orgs).length > 0 || context.records(ParceiroSchema, "").find(user.id!)) return;
  dropPasskey(context.store, user.id!);
  if (forGood) context.users.remove(user.id!);
  else context.users.hide(user.id!);
}

/** Takes a user out of the current company. */
export function leaveCompany(context: Context, userId: string, orgId: string, forGood = false): void {
  if (orgId !== context.orgId) throw forbidden("Troque para a empresa da qual o usuário deve sair.");
  if (userId === context.user.id) throw invalid("Você não pode excluir o seu próprio acesso.");
  const user = listedUser(context, userId);
  demandOver(context, user);
  context.transaction(() => {
    endMembership(context, user, orgId, forGood);
    keepAdministrator(context);
  });
  tellPermissions(context);
}
