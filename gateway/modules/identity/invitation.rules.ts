/** Invitations: the public page for answering them, and inviting and removing users. */
import { InvitationService, InviteSchema, type InviteStatusJson } from "#schema/org/invitation_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { Context, groupOf } from "../../core/context.ts";
import { invite, leaveCompany, openInvitation } from "./invitations.ts";
import { cardOf, listedUser } from "./shared/members.ts";
import { hasPassword, NEW_PASSWORD } from "../../core/access/passwords.ts";
import { makeToken } from "../../core/access/proofs.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { acceptRequiredTerms } from "../privacy/shared/terms.ts";

rule(InvitationService.method.invite, ({ user = {} }, context) => {
  const { orgs } = invite(context, user);
  const { inviteId = "" } = orgs![context.orgId];
  return { invite: { ...context.records(InviteSchema).get(inviteId), userId: inviteId } };
});

rule(InvitationService.method.listInviteUser, ({ userId = "" }, context) => {
  const user = listedUser(context, userId);
  const invitations = context.records(InviteSchema).list({ match: { userId: user.id } });
  return { inviteUserList: invitations.map((invitation) => ({ ...invitation, userId: cardOf(context, user).id })) };
});

rule(InvitationService.method.getInvitation, ({ inviteId = "" }, context) => {
  const { invitation, user } = openInvitation(context, inviteId);
  const { orgId = "", orgName, invitedBy, name, email, status } = invitation;
  // Show the user's present group, which may have changed since.
  const groupName = (user && groupOf(context.store, user, orgId)?.name) || invitation.groupName;
  return { orgName, invitedBy, groupName, name, email, status, expired: false };
});

/** People who were linked to the invitation, such as a new driver, belong to the user whom it was for. */
function linkPeople(context: Context, inviteId: string, usuarioId: string): void {
  const people = context.records(PersonSchema);
  for (const person of people.list({ match: { usuarioId: inviteId } }))
    people.update(person.id!, { ...person, usuarioId });
}

/** Accepts or refuses an invitation. Repeating the answer changes nothing; another answer is refused. */
function answer(context: Context, token: string, status: InviteStatusJson) {
  const { invitation, user } = openInvitation(context, token);
  const { id, orgId = "", orgName } = invitation;
  const given = invitation.status ?? "INVITE_STATUS_PENDING";
  if (given === status) return { invitation, user };
  if (given === "INVITE_STATUS_ACCEPTED")
    throw invalid(`Você já aceitou este convite. Para sair, peça a quem cuida dos usuários de ${orgName}.`);
  if (given === "INVITE_STATUS_REJECTED" || !user)
    throw invalid("Você recusou este convite. Peça um novo a quem convidou você.");
  const { [orgId]: membership, ...others } = user.orgs!;
  const isAccepted = status === "INVITE_STATUS_ACCEPTED";
  const entered = { ...membership, status: "USER_STATUS_ACTIVE" as const, joinTime: new Date().toISOString() };
  // Act as the invited user.
  const own = new Context(context.store, { ...context.caller, user, orgId });
  own.transaction(() => {
    own.records(InviteSchema).update(id!, { ...invitation, status });
    own.users.update(user.id!, { ...user, orgs: isAccepted ? { ...others, [orgId]: entered } : others });
    if (isAccepted) acceptRequiredTerms(own, user, "invitation");
    if (isAccepted) linkPeople(own, id!, user.id!);
    else if (Object.keys(others).length === 0) own.users.hide(user.id!);
  });
  return { invitation, user };
}

rule(InvitationService.method.accept, ({ inviteId = "" }, context) => {
  const { invitation, user } = answer(context, inviteId, "INVITE_STATUS_ACCEPTED");
  const { id = "", email } = user!;
  if (hasPassword(context.store, id))
    return { msg: `Convite aceito. Entre para acessar ${invitation.orgName}.`, email };
  const passwordToken = makeToken(context.store, NEW_PASSWORD, id, 60);
  return { msg: `Convite aceito. Crie sua senha para acessar ${invitation.orgName}.`, email, passwordToken };
});

rule(InvitationService.method.reject, ({ inviteId = "" }, context) => {
  const { invitation } = answer(context, inviteId, "INVITE_STATUS_REJECTED");
  return { msg: `Convite recusado. ${invitation.orgName} não tem acesso aos seus dados.` };
});

rule(InvitationService.method.removeUser, ({ userId = "", orgId = "" }, context) => {
  const { name } = cardOf(context, listedUser(context, userId));
  leaveCompany(context, userId, orgId);
  return { msg: `${name} não acessa mais esta empresa.` };
});
