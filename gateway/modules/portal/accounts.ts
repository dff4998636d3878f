/** Customers' accounts: how they are created, and how customers get a password. */
import type { PersonJson } from "#schema/person/person_pb.js";
import { PortalUserSchema, type PortalUserJson } from "#schema/portal/users_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { countText } from "../../../src/core/format/numbers.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import { isCompany } from "../../../src/modules/people/shared/stateRegistration.ts";
import { isPortalOpen } from "../../core/access/customers.ts";
import { makeLink } from "../../core/access/links.ts";
import { isCredential, makeCredential, type Credential } from "../../core/access/passwords.ts";
import { Context, senderOf } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { invalid } from "../../core/errors.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import { defineEvent, mayHear } from "../../core/notifications.ts";
import { newId } from "../../core/records.ts";
import { authorOfFirst, provenAddress } from "../people/shared/contacts.ts";

const CREDENTIAL = "gateway.PortalCredential";
export const PASSWORD_LINK = "portal-password";
const INVITE_DAYS = 7;
const RECOVERY_DAYS = 1;

export const waits = defineEvent({
  key: "portal.acesso.pedido",
  name: "Cliente pediu acesso ao portal",
  description: "Um acesso espera a sua aprovação, ou um cliente sem e-mail no cadastro pediu o dele",
  group: "portal",
  permission: "sistema.portal.consulta",
  hasGroups: true,
});

const typed = defineEvent({
  key: "portal.acesso.digitado",
  name: "Acessos ao portal por e-mails digitados",
  description: "Quem digitou o e-mail de clientes sem contato, com que depois alguém abriu um acesso ao portal",
  group: "portal",
  permission: "sistema.portal.consulta",
});

/** Whoever has typed a mailbox for somebody who has none could read it himself: nobody else would ever hear of the account. */
export function tellTyped(context: Context, person: PersonJson): void {
  const { store, orgId } = context;
  const email = provenAddress(context, person, "email");
  const user = context.users.find(authorOfFirst(context, person, email));
  if (!user || mayHear(context, "sistema.portal.consulta", user)) return;
  const titleOf = (count: number) =>
    `${user.name} digitou o e-mail de ${countText(count, "novo acesso", "novos acessos")} ao portal hoje`;
  const notice = { about: "", names: [person.name ?? ""], titleOf, callsFrom: 2, leastOfWeek: 1 };
  countOfDay(new Context(store, { orgId, user }), typed, notice);
}

export const accounts = (context: Context) => context.records(PortalUserSchema);

export const plainEmail = (text = ""): string => text.trim().toLowerCase();

/** Hash of a password, for storing. */
export function credentialOf(password: string): Promise<Credential> {
  if (password.length < 8) throw invalid("A nova senha deve ter pelo menos 8 caracteres.", "newPassword");
  if (password.length > 200) throw invalid("Esta senha é longa demais.", "newPassword");
  return makeCredential(password);
}

/** Checks a password. Without an account a hash is computed all the same, so that the response time reveals nothing. */
export const isOwnPassword = (
  { store, orgId, caller }: Context,
  account: PortalUserJson | undefined,
  password: string,
): Promise<boolean> =>
  isCredential(
    account && (store.get(CREDENTIAL, orgId, account.id!)?.data as Credential | undefined),
    password,
    senderOf(caller),
  );

/** Whether the customer has chosen a password. */
export const hasPassword = ({ store, orgId }: Context, id: string): boolean =>
  Boolean(store.get(CREDENTIAL, orgId, id)?.data);

/** Stores a password, and ends all sessions and open links for choosing one. */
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

/** Creates the link for choosing a password, and ends earlier ones. */
function passwordPath(context: Context, id: string, days: number, changes: PortalUserJson = {}): string {
  const linkId = newId();
  return context.transaction(() => {
    accounts(context).update(id, { ...accounts(context).get(id), ...changes, linkId });
    return `/portal/senha/${makeLink(context, PASSWORD_LINK, { id, linkId }, { days })}`;
  });
}

const ownName = (context: Context) => companyName(context.orgs.get(context.orgId));

export function invite(context: Context, { id = "", email = "", name }: PortalUserJson): void {
  const path = passwordPath(context, id, INVITE_DAYS, { invitedAt: new Date().toISOString() });
  const company = ownName(context);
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
  const company = ownName(context);
  context.afterwards(() =>
    sendMail(context, {
      to: email,
      subject: `Nova senha no portal de ${company}`,
      text: `${greeting(name)}.\n\nAlguém pediu uma nova senha para o seu acesso. Se não foi você, ignore esta mensagem: nada muda.\n\nO link vale por um dia.`,
      action: { text: "Escolher nova senha", path },
    }),
  );
}

/** The account goes on under another address: links in the former mailbox are dead, and whoever reads it hears why. */
export function moveEmail(context: Context, account: PortalUserJson, email: string, changes: PortalUserJson = {}) {
  const moved = accounts(context).update(account.id!, { ...account, ...changes, email, linkId: newId() });
  const tell = () =>
    sendMail(context, {
      to: account.email!,
      subject: "Seu e-mail no portal mudou",
      text: `${greeting(moved.name)}.\n\nO seu acesso ao portal passou a usar outro e-mail. Se não foi você, avise a empresa agora.`,
    });
  if (isPortalOpen(context.store, context.orgId)) context.afterwards(tell);
  return moved;
}

/**
 * The staff give the access another address. A firm's mailbox changes with whoever reads it: who has left keeps neither password nor session, and
 * who comes is invited.
 */
export function handOver(context: Context, account: PortalUserJson, email: string): PortalUserJson {
  const [id, isOpen] = [account.id!, isPortalOpen(context.store, context.orgId)];
  if (!isCompany(account)) return moveEmail(context, account, email);
  return context.transaction(() => {
    context.store.remove(CREDENTIAL, context.orgId, id);
    const isActive = account.status === "active";
    const changes = { sessionsFrom: new Date().toISOString(), ...(isActive && { status: "invited" }) };
    const moved = moveEmail(context, account, email, changes);
    if (isActive && isOpen) invite(context, moved);
    return accounts(context).get(id);
  });
}

export const emailOf = ({ contacts = [] }: PersonJson): string =>
  plainEmail(contacts.map(({ email = "" }) => email).find((email) => isEmail(email.trim())));

/** Creates the account of a person, who can have only one. */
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
