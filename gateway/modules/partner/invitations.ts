/** Invitations of accountants: the company names an address, and whoever gets the link there can accept. */
import type { ContadorJson } from "#schema/config/fiscal_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import { Context } from "../../core/context.ts";
import { closedBecause } from "../../core/access/companyState.ts";
import { forbidden, invalid, notFound } from "../../core/errors.ts";
import { defineEvent, members, notify } from "../../core/notifications.ts";
import { sendMail } from "../../core/outbox.ts";
import { newId } from "../../core/records.ts";
import type { Store } from "../../core/store.ts";
import { accountantOf, orgsNaming, plainEmail, saveAccountant } from "./shared/followed.ts";

/**
 * Links are made and opened with the same purpose, so a link made for something else does not open
 * an invitation.
 */
const PURPOSE = "partner-invitation";
/**
 * Sets the life of the link and the number in the mail.
 */
const DAYS = 30;

const news = defineEvent({
  key: "parceiro.contador",
  name: "Contador no portal",
  description: "O contador aceitou o convite, pediu para acompanhar a empresa ou mudou os dados dele",
  group: "contabilidade",
});

/** Notifies the company's users who may decide about the accountant. */
export function tellCompany({ store }: Context, orgId: string, title: string, body: string): void {
  const company = new Context(store, { orgId });
  // The permission belongs to a user within a company, so each member is asked in a context of his
  // own.
  const deciding = members(company).filter((user) => new Context(store, { orgId, user }).can("sistema.config.altera"));
  notify(
    company,
    { event: news, title, body, actionUrl: "/configuracoes?aba=fiscal" },
    deciding.map(({ id }) => id!),
  );
}

function sendInvitation(context: Context, orgId: string, { nome, acompanhamento }: ContadorJson): void {
  const company = new Context(context.store, { orgId });
  // The link carries only the id of the invitation. Address and state are read from the company's
  // settings when it is opened, so later changes there take effect on links already sent.
  const token = makeLink(company, PURPOSE, { conviteId: acompanhamento!.conviteId! }, { days: DAYS });
  const name = companyName(context.orgs.get(orgId));
  sendMail(company, {
    to: acompanhamento!.email!,
    subject: `${name} convida você para acompanhar a empresa`,
    text:
      `Olá${nome ? `, ${nome}` : ""}.\n\n${name} quer que você acompanhe pelo portal do parceiro as notas fiscais, os XMLs, o SPED e o uso do sistema.\n\n` +
      `O convite vale por ${DAYS} dias. Se você não conhece esta empresa, ignore esta mensagem.`,
    action: { text: "Ver o convite", path: `/parceiro/convite/${token}` },
  });
}

/** Invites the accountant named in the settings, and ends the earlier link. Answers the address. */
export function inviteAccountant(context: Context, orgId: string): string {
  const before = accountantOf(context, orgId);
  // Taken from the saved settings, not from the request, so the address must be stored before
  // inviting.
  const email = plainEmail(before.email);
  if (!isEmail(email))
    throw invalid("Informe o e-mail do contador e salve antes de convidar.", "config.dfe.contador.email");
  if (before.acompanhamento?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO")
    throw invalid("Este contador já acompanha a empresa.");
  // The state is replaced as a whole. The new conviteId no longer matches the one in an earlier
  // link, which is what ends it.
  const contador = saveAccountant(context, orgId, (current) => ({
    ...current,
    acompanhamento: {
      situacao: "CONTADOR_ACOMPANHAMENTO_SITUACAO_CONVIDADO",
      email,
      conviteId: newId(),
      convidadoEm: new Date().toISOString(),
    },
  }));
  // Must follow the save, because the link needs the conviteId created there.
  sendInvitation(context, orgId, contador);
  return email;
}

/** Sends the link again, to the address that the company has confirmed. */
export function remindAccountant(context: Context, orgId: string): void {
  // Keeps the conviteId, so links sent before still open, while the new one gets its full 30 days.
  sendInvitation(context, orgId, accountantOf(context, orgId));
}

/**
 * Compares the address in the accountant's data with the invited one. Changing it in the settings
 * therefore closes the invitation without any other step.
 */
const isInvited = ({ email, acompanhamento }: ContadorJson) =>
  Boolean(acompanhamento?.email) && plainEmail(email) === acompanhamento!.email;

/** Companies with an open invitation for this address. */
export const invitationsFor = (context: Context, address: string): { org: OrgJson; contador: ContadorJson }[] =>
  orgsNaming(context, address)
    .map((org) => ({ org, contador: accountantOf(context, org.id!) }))
    .filter(
      ({ contador }) =>
        contador.acompanhamento?.situacao === "CONTADOR_ACOMPANHAMENTO_SITUACAO_CONVIDADO" &&
        isInvited(contador) &&
        contador.acompanhamento.email === plainEmail(address),
    );

/**
 * What openInvitation has checked. acceptInvitation relies on that and only compares the user with
 * the address.
 */
export interface Invitation {
  /** Context of the company, without a signed-in user. */
  context: Context;
  org: OrgJson;
  contador: ContadorJson;
}

export function openInvitation(store: Store, token: string): Invitation {
  const { context, data } = openLink<{ conviteId: string }>(store, PURPOSE, token);
  const org = context.orgs.get(context.orgId);
  const contador = accountantOf(context, context.orgId);
  // Replaced, revoked, readdressed and closed all end in the same message. An accepted invitation
  // still opens, since grantAccess keeps the conviteId.
  if (contador.acompanhamento?.conviteId !== data.conviteId || !isInvited(contador) || closedBecause(org))
    throw notFound("Este convite não vale mais. Peça outro à empresa.");
  return { context, org, contador };
}

/** Gives the user access to the company. Accepting again changes nothing. */
export function acceptInvitation({ context, org, contador }: Invitation, user: UserJson): void {
  const { acompanhamento = {} } = contador;
  // Holding the link is not enough: the account must have the invited address, so a forwarded mail
  // does not give access to someone else.
  if (plainEmail(user.email) !== acompanhamento.email)
    throw forbidden(`Este convite foi enviado para ${acompanhamento.email}. Entre com a conta desse e-mail.`);
  // parceiroId is set when access is granted, so a second click ends here, without a new start
  // date or another notice.
  if (acompanhamento.parceiroId === user.id) return;
  // The context from the link has no user, so one that names the accountant is made for the save.
  grantAccess(new Context(context.store, { partner: user, orgId: org.id }), org.id!, user);
  tellCompany(
    context,
    org.id!,
    `${user.name} agora acompanha a empresa`,
    "O contador aceitou o convite. Você pode revogar o acesso nas configurações.",
  );
}

/**
 * Asks no permission and checks no address: the caller must have done so, as acceptInvitation does
 * with the invitation and respondeSugestao with the company's decision.
 */
export function grantAccess(context: Context, orgId: string, user: UserJson): ContadorJson {
  // Adds to the state already stored, so conviteId and the date of the last answer stay, while
  // ativoDesde starts now.
  return saveAccountant(context, orgId, (current) => ({
    ...current,
    acompanhamento: {
      ...current.acompanhamento,
      situacao: "CONTADOR_ACOMPANHAMENTO_SITUACAO_ATIVO",
      email: plainEmail(user.email),
      parceiroId: user.id,
      ativoDesde: new Date().toISOString(),
    },
  }));
}
