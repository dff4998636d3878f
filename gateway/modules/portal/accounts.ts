/** Accounts of customers: how they are made, and how their owners come to a password. */
import type { PersonJson } from "#schema/person/person_pb.js";
import { PortalUserSchema, type PortalUserJson } from "#schema/portal/users_pb.js";
import { isEmail } from "../../../src/core/format/text.ts";
import { makeLink } from "../../core/access/links.ts";
import { isCredential, makeCredential, type Credential } from "../../core/access/passwords.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import { newId } from "../../core/records.ts";

const CREDENTIAL = "gateway.PortalCredential";
export const PASSWORD_LINK = "portal-password";
const INVITE_DAYS = 7;
const RECOVERY_DAYS = 1;

export const accounts = (context: Context) => context.records(PortalUserSchema);

export const plainEmail = (text = ""): string => text.trim().toLowerCase();

/** What is kept of a password that a customer chose. */
export function credentialOf(password: string): Promise<Credential> {
  if (password.length < 8) throw invalid("A nova senha deve ter pelo menos 8 caracteres.", "newPassword");
  if (password.length > 200) throw invalid("Esta senha é longa demais.", "newPassword");
  return makeCredential(password);
}

/** Without an account the work is done all the same, so that the time tells nothing. */
export const isOwnPassword = (
  { store, orgId }: Context,
  account: PortalUserJson | undefined,
  password: string,
): Promise<boolean> =>
  isCredential(account && (store.get(CREDENTIAL, orgId, account.id!)?.data as Credential | undefined), password);

/** Whether the owner has a password by now. */
export const hasPassword = ({ store, orgId }: Context, id: string): boolean =>
  Boolean(store.get(CREDENTIAL, orgId, id)?.data);

/** A new password ends all sessions, and the links by which another one could be chosen. */
export function setPassword(
  context: Context,
  id: string,
  credential: Credential,
  changes: PortalUserJson = {},
): PortalUserJson {
  return context.transaction(() => {
    context.store.put(CREDENTIAL, context.orgId, { id, data: credential });
    return accounts(context).update(id, {
      ...accounts(context).get(id),
      passwordChangeRequired: false,
      ...changes,
      linkId: newId(),
      sessionsFrom: new Date().toISOString(),
    });
  });
}

/** The one link by which the owner chooses a password; an earlier one is dead from now on. */
function passwordPath(context: Context, id: string, days: number, changes: PortalUserJson = {}): string {
  const linkId = newId();
  return context.transaction(() => {
    accounts(context).update(id, { ...accounts(context).get(id), ...changes, linkId });
    return `/portal/senha/${makeLink(context, PASSWORD_LINK, { id, linkId }, { days })}`;
  });
}

const companyName = (context: Context) => {
  const org = context.orgs.get(context.orgId);
  return org.orgCodinome || org.name;
};

export function invite(context: Context, { id = "", email = "", name }: PortalUserJson): void {
  const path = passwordPath(context, id, INVITE_DAYS, { invitedAt: new Date().toISOString() });
  const company = companyName(context);
  context.afterwards(() =>
    sendMail(context, {
      to: email,
      subject: `Seu acesso ao portal de ${company}`,
      text: `${greeting(name)}.\n\n${company} abriu para você um portal em que ficam seus pedidos, contratos e contas. Escolha uma senha para entrar.\n\nO convite vale por ${INVITE_DAYS} dias.`,
      action: { text: "Escolher minha senha", path },
    }),
  );
}

export function sendRecovery(context: Context, { id = "", email = "", name }: PortalUserJson): void {
  const path = passwordPath(context, id, RECOVERY_DAYS);
  const company = companyName(context);
  context.afterwards(() =>
    sendMail(context, {
      to: email,
      subject: `Nova senha no portal de ${company}`,
      text: `${greeting(name)}.\n\nAlguém pediu uma nova senha para o seu acesso. Se não foi você, ignore esta mensagem: nada muda.\n\nO link vale por um dia.`,
      action: { text: "Escolher nova senha", path },
    }),
  );
}

export const emailOf = ({ contacts = [] }: PersonJson): string =>
  plainEmail(contacts.map(({ email = "" }) => email).find((email) => isEmail(email.trim())));

/** The account of a person, who has one at most. */
export function createAccount(context: Context, person: PersonJson, changes: PortalUserJson = {}): PortalUserJson {
  const email = changes.email || emailOf(person);
  if (!email) throw invalid("O cadastro não tem um e-mail válido.");
  if (accounts(context).exists({ match: { personId: person.id } }))
    throw invalid("Este cliente já tem acesso ao portal.");
  return accounts(context).create({
    personId: person.id,
    name: person.name,
    cpfCnpj: person.cpfCnpj,
    status: "invited",
    ...changes,
    email,
  });
}
