/** Deletes a company: requested by an administrator, and confirmed by a link in his e-mail. */
import { OrgService, type OrgJson } from "#schema/org/org_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { endMembership } from "./invitations.ts";
import { sendMail } from "../../core/outbox.ts";
import { dropLinks } from "../../core/access/links.ts";
import { makeToken, readToken, spendToken } from "../../core/access/proofs.ts";
import { rule } from "../../core/rules.ts";
import { dropContents } from "../files/shared/contents.ts";
import { dropXmls } from "../nfe/shared/xmlFiles.ts";
import { dropEnvelopes } from "../signatures/shared/envelopeFiles.ts";
import { leaveGroup } from "./orgGroup.rules.ts";

/**
 * Makes, reads and spends of a token must name the same purpose, so the three rules below share
 * this constant.
 */
const DELETION = "org-deletion";
/**
 * Used both for the token's lifetime and for the sentence in the mail, so the two cannot drift
 * apart.
 */
const MINUTES = 60;

/**
 * Counts a user with an entry for the company whatever its status, so inactive members are
 * included in the preview and lose their membership too.
 */
const membersOf = (context: Context, orgId: string): UserJson[] =>
  context.users.list().filter((user) => user.orgs?.[orgId]);

/**
 * Judges the given user in the given company through a fresh context, not through the caller's
 * own. That lets the confirmation check the person stored in the token.
 */
function demandAdministrator({ store }: Context, user: UserJson, orgId: string): void {
  if (orgId === MAKER) throw invalid("A empresa da fabricante não pode ser excluída.");
  const isActive = user.orgs?.[orgId]?.status === "USER_STATUS_ACTIVE";
  if (!isActive || !new Context(store, { user, orgId }).can("*"))
    throw forbidden("Só um administrador da empresa pode excluí-la.");
}

rule(OrgService.method.requestOrgDeletion, (_request, context) => {
  const { orgId, user, store } = context;
  demandAdministrator(context, user, orgId);
  const { name } = context.orgs.get(orgId);
  // The token's subject is the company and its data holds the requesting user; the confirmation
  // takes both from here and not from its caller.
  const token = makeToken(store, DELETION, orgId, MINUTES, { userId: user.id! });
  sendMail(context, {
    to: user.email!,
    subject: `Confirme a exclusão de ${name}`,
    text:
      `Olá, ${user.name}.\n\nVocê pediu para excluir ${name} com todos os seus dados. O link vale por ${MINUTES} minutos; ` +
      "nada é excluído antes de você confirmar.\n\nSe não foi você, ignore este e-mail e troque sua senha.",
    action: { text: "Ver o que será excluído", path: `/excluir-empresa?token=${token}` },
  });
  return { email: user.email };
});

const deadLink = "Este link já foi usado ou venceu. Peça a exclusão de novo na tela da empresa.";

rule(OrgService.method.getOrgDeletion, ({ token = "" }, context) => {
  // Reads the token without spending it, so the page can show what will go and the same link can
  // still confirm. A token that cannot be read and a company no longer found end in the same
  // message.
  const orgId = readToken(context.store, DELETION, token)?.subject;
  const org = orgId ? context.orgs.find(orgId) : undefined;
  if (!org) throw invalid(deadLink, "token");
  return {
    orgName: org.name,
    cpfCnpj: org.cpfCnpj,
    users: membersOf(context, org.id!).length,
    records: context.store.count(org.id!),
  };
});

/** Deletes a company with all its data; call it in a transaction. */
function deleteCompany(context: Context, { id: orgId = "" }: OrgJson): void {
  // Leaving the group clears the groupId in the company's own record, so it comes before that
  // record is removed.
  leaveGroup(context, orgId);
  // The member list is a filtered array built before the loop, so ending memberships does not
  // disturb the iteration.
  for (const user of membersOf(context, orgId)) endMembership(context, user, orgId);
  // The clients of a reseller are the maker's until another one takes them over.
  for (const client of context.orgs.list({ match: { revendaId: orgId } }))
    context.orgs.update(client.id!, { ...client, revendaId: "", revendaNome: "" });
  context.orgs.remove(orgId);
  dropContents(context, orgId);
  dropEnvelopes(context, orgId);
  dropXmls(context.store, orgId);
  dropLinks(context.store, orgId);
  context.store.removeAll(orgId);
}

// Spending the token, repeating the check and deleting all happen in one transaction. The company
// is read before the deletion, which is why its name can still be returned afterwards.
rule(OrgService.method.confirmOrgDeletion, ({ token = "" }, context) => {
  const { store } = context;
  return context.transaction(() => {
    const { subject: orgId, data } = spendToken(store, DELETION, token, deadLink);
    const org = context.orgs.get(orgId);
    // Check again: the requesting user may be no administrator any more.
    demandAdministrator(context, context.users.get(String(data.userId)), orgId);
    deleteCompany(context, org);
    return { orgName: org.name };
  });
});

// A hard deletion takes the same path as a confirmed one. Otherwise the company only leaves its
// group and is hidden: this branch touches no memberships, files or clients.
rule(OrgService.method.deleteOrg, ({ id = "", hard }, context) => {
  if (id === MAKER) throw invalid("A empresa da fabricante não pode ser excluída.");
  context.transaction(() => {
    // This return ends only the transaction's callback; the rule still answers with an empty
    // object.
    if (hard) return deleteCompany(context, context.orgs.get(id));
    leaveGroup(context, id);
    context.orgs.hide(id);
  });
  return {};
});
