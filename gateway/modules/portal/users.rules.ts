/** Portal accounts, as the staff manages them. */
import { randomInt } from "node:crypto";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import {
  PortalUserSchema,
  PortalUserService,
  type BatchFailureJson,
  type PortalUserJson,
} from "#schema/portal/users_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { makeCredential } from "../../core/access/passwords.ts";
import { isPortalOpen, openPortal } from "../../core/access/customers.ts";
import { asUser, Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { sendMail } from "../../core/outbox.ts";
import { notify } from "../../core/notifications.ts";
import { inPortions } from "../../core/pieces.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { followRecords, newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import {
  accounts,
  createAccount,
  emailOf,
  handOver,
  hasPassword,
  invite,
  plainEmail,
  setPassword,
  waits,
} from "./accounts.ts";

/**
 * Staff actions on portal accounts go through the rules here, while a follower of person records
 * keeps each account in step with its person. An account moves between the statuses invited,
 * waiting, active, inactive and blocked, and a password may be missing in some of them, so the
 * rules look at both. Replacing `linkId` ends links that were sent before, and `sessionsFrom`
 * marks the moment from which sessions count. Changes that send an invitation check first that the
 * portal is open.
 */
const MOST_CANDIDATES = 500;

rule(PortalUserService.method.listCandidates, ({ search = "" }, context) => {
  const candidates = [];
  let withoutEmail = 0;
  const conditions = [
    { fieldName: "tags[*].value", value: "customer" },
    { fieldName: "status", value: "PERSON_STATUS_ACTIVE" },
  ];
  // Loads the person ids of all accounts once, so that the loop needs no query for each person.
  const known = new Set([...accounts(context).parts(["personId"])].map(({ personId }) => personId));
  for (const person of context.records(PersonSchema).iterate({ main: search.trim(), conditions })) {
    // Stops after one candidate more than the limit: the 501st is never returned and only proves
    // that there are more. `withoutEmail` then covers just the people read so far.
    if (candidates.length > MOST_CANDIDATES) break;
    if (known.has(person.id)) continue;
    const email = emailOf(person);
    if (email) candidates.push({ personId: person.id, name: person.name, email });
    else withoutEmail++;
  }
  return {
    candidates: candidates.slice(0, MOST_CANDIDATES),
    withoutEmail,
    hasMore: candidates.length > MOST_CANDIDATES,
  };
});

rule(PortalUserService.method.createBatch, async ({ personIds = [], sendInvites = false }, context) => {
  if (!personIds.length) throw invalid("Escolha pelo menos um cliente.", "personIds");
  if (personIds.length > MOST_CANDIDATES)
    throw invalid(`Crie até ${MOST_CANDIDATES} acessos de cada vez.`, "personIds");
  // Refuse invitations to a closed portal, where the link would lead nowhere.
  if (sendInvites) openPortal(context.store, context.orgId);
  const failures: BatchFailureJson[] = [];
  let [created, invitesSent] = [0, 0];
  // Each person has a transaction of his own, so a failed invitation also undoes the account
  // created just before it, but not those of the others.
  await inPortions(personIds, (personId) => {
    const person = context.records(PersonSchema).find(personId);
    try {
      if (!person) throw invalid("O cadastro não existe mais.");
      context.transaction(() => {
        const account = createAccount(context, person);
        if (sendInvites) invite(context, account);
      });
      // Counted after the transaction, so that an account that was undone is not reported as
      // created.
      created++;
      if (sendInvites) invitesSent++;
    } catch (failure) {
      // Only refusals become entries in the list of failures. Other errors end the whole batch,
      // although accounts created before them stay.
      if (!(failure instanceof Refusal)) throw failure;
      failures.push({ personId, name: person?.name, reason: failure.message });
    }
  });
  return { created, invitesSent, failures };
});

rule(PortalUserService.method.update, ({ id = "", portalUser = {} }, context) => {
  const email = plainEmail(portalUser.email);
  if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
  const before = accounts(context).get(id);
  // Saving the same address again must not renew `linkId`, or an invitation already on its way
  // would stop working.
  if (email === before.email) return { portalUser: before };
  // Nobody reads the former address yet: it was mistyped. Links that were sent there end.
  if (!hasPassword(context, id))
    return { portalUser: accounts(context).update(id, { ...before, email, linkId: newId() }) };
  return { portalUser: handOver(context, before, email) };
});

rule(PortalUserService.method.block, ({ id = "", blocked = false }, context) => {
  const before = accounts(context).get(id);
  // Must come before the next check, which would return an inactive account unchanged, since it is
  // not blocked either.
  if (!blocked && before.status === "inactive")
    return { portalUser: accounts(context).update(id, { ...before, status: "active" }) };
  // Blocking twice must not write again: `statusBeforeBlock` would become "blocked", and
  // unblocking would then restore just that.
  if (blocked === (before.status === "blocked")) return { portalUser: before };
  // An invited account that is blocked and unblocked is invited again. Its old link stays dead,
  // because blocking gave it a new `linkId`. Without a remembered status it becomes active.
  const next = blocked
    ? {
        ...before,
        status: "blocked",
        statusBeforeBlock: before.status,
        linkId: newId(),
        sessionsFrom: new Date().toISOString(),
      }
    : { ...before, status: before.statusBeforeBlock || "active", statusBeforeBlock: "" };
  return { portalUser: accounts(context).update(id, next) };
});

const hasEmail = ({ contacts = [] }: PersonJson, wanted = ""): boolean =>
  contacts.some(({ email }) => plainEmail(email) === wanted);

/** Moves the account to the corrected address of its person, so that the former mailbox gets no invitation or new password. */
function followEmail(context: Context, account: PortalUserJson, person: PersonJson): void {
  const [id, email] = [account.id!, emailOf(person)];
  // As long as any contact of the person still has the account's address, nothing moves, for
  // example when a second e-mail is added.
  if (!email || hasEmail(person, account.email)) return;
  // Versions come newest first, so the second is the person as he was before this change.
  const [, before] = context.records(PersonSchema).versions(person.id!);
  // Skip accounts to which the staff has given an address of their own.
  if (!before || !hasEmail(before.data as PersonJson, account.email)) return;
  const isOpen = isPortalOpen(context.store, context.orgId);
  const { user } = context.caller;
  // Without this right, somebody could take over the account by typing his own address, also one that waits for its first password.
  const mayMove = Boolean(user) && context.can("sistema.portal.altera");
  // Three outcomes follow. An invited account without a password is moved directly, by staff with
  // the right or by a change without a staff user. With the right, any other account goes through
  // `handOver`. In the remaining cases the account keeps its address, and the staff is notified if
  // the portal is open.
  if ((mayMove || !user) && account.status === "invited" && !hasPassword(context, id)) {
    const corrected = accounts(context).update(id, { ...account, email, linkId: newId() });
    // Send no invitation if the portal is closed.
    if (account.invitedAt && isOpen) invite(context, corrected);
    return;
  }
  if (mayMove) return void handOver(context, account, email);
  if (isOpen)
    notify(context, {
      event: waits,
      title: `O e-mail de ${person.name} mudou no cadastro`,
      body: `O acesso ao portal continua com ${account.email}, e é para lá que vai uma nova senha. Se o novo e-mail é do cliente, troque-o também no acesso.`,
      actionUrl: "/portal-usuarios",
    });
}

/**
 * Type of the stored marks, one per account id, that say the message has been sent.
 */
const TOLD = "gateway.PortalOpenedTold";

/**
 * Anybody can open an access with the CPF of somebody who is no customer yet, and would read what she buys later. So she hears of it once, where the
 * staff have just learnt to reach her.
 */
function tellOpened(context: Context, { id = "", email = "", invitedAt }: PortalUserJson, person: PersonJson): void {
  const { store, orgId } = context;
  if (store.get(TOLD, orgId, id)) return;
  const versions = context.records(PersonSchema).versions(person.id!);
  // Self-made means that no invitation was sent and that the oldest version of the person was
  // written without a staff user. A single version has no earlier state to compare with.
  const isSelfMade = !invitedAt && versions.length > 1 && !versions.at(-1)!.userId;
  if (!isSelfMade || !isPortalOpen(store, orgId)) return;
  const addressesIn = ({ contacts = [] }: PersonJson) =>
    contacts.flatMap((one) => [
      ...(one.phone ? [{ to: one.phone, channel: "SMS" as const }] : []),
      ...(isEmail(plainEmail(one.email)) ? [{ to: plainEmail(one.email) }] : []),
    ]);
  // Only an address that this change added is of use: whoever opened the access may have typed the
  // earlier ones. If the former version had one phone number and a second is added now, the
  // message goes to the second by SMS.
  const known = new Set([email, ...addressesIn(versions[1]!.data as PersonJson).map(({ to }) => to)]);
  const fresh = addressesIn(person).find(({ to }) => !known.has(to));
  if (!fresh) return;
  // The mark is set only when there is somebody to tell, so the returns above leave the chance
  // open for a later change.
  store.put(TOLD, orgId, { id, data: {} });
  const company = companyName(context.orgs.get(orgId));
  context.afterwards(() =>
    sendMail(context, {
      ...fresh,
      subject: `Seu acesso ao portal de ${company}`,
      text: `Com o seu CPF ou CNPJ há um acesso ao portal de ${company}, aberto por um e-mail que começa com "${email.slice(0, 2)}". Se ele não é seu, avise a empresa agora.`,
    }),
  );
}

/** Copies changes of a person to his account, so that the list shows and finds the current data. Who is deleted is signed out. */
followRecords((store, { typeName }, { org, id, action, author }) => {
  if (typeName !== PersonSchema.typeName || (action !== "UPDATE" && action !== "DELETE")) return;
  // Acts as the author of the change, since `followEmail` depends on that user's rights. If there
  // is no such user, the context has none.
  const context = asUser(store, org, author.id) ?? new Context(store, { orgId: org });
  const account = accounts(context).first({ match: { personId: id } });
  if (account && action === "DELETE")
    accounts(context).update(account.id!, { ...account, linkId: newId(), sessionsFrom: new Date().toISOString() });
  const person = account && context.records(PersonSchema).find(id);
  if (!person) return;
  const { name, cpfCnpj } = person;
  // Writes only on a real difference. A person without a name leaves the copy as it is.
  if (name && (account.name !== name || account.cpfCnpj !== cpfCnpj))
    store.put(PortalUserSchema.typeName, org, { id: account.id!, data: { ...account, name, cpfCnpj } as JsonObject });
  // Reads the account again, because `followEmail` writes back the whole record and would
  // otherwise restore the old name and CPF.
  followEmail(context, accounts(context).get(account.id!), person);
  // Passes the account as read at the start, so the message quotes the address it had before
  // `followEmail` could move it.
  if (author.id) tellOpened(context, account, person);
});

/**
 * Shared by inviting and generating a password, neither of which may bring a blocked account back
 * into use.
 */
const demandUsable = ({ status }: { status?: string }) => {
  if (status === "blocked") throw invalid("Este acesso está bloqueado. Desbloqueie-o antes.");
};

rule(PortalUserService.method.invite, ({ id = "" }, context) => {
  openPortal(context.store, context.orgId);
  const account = accounts(context).get(id);
  demandUsable(account);
  if (account.status === "active")
    throw invalid("Este cliente já escolheu a senha. Se ele a esqueceu, pode pedir outra na página de entrada.");
  // The account is read again afterwards, so that the answer shows what `invite` has changed.
  context.transaction(() => invite(context, account));
  return { portalUser: accounts(context).get(id) };
});

/**
 * Only for accounts that have a password, since the text tells the customer to sign in with it.
 */
function tellApproved(context: Context, { email = "", name }: { email?: string; name?: string }): void {
  const org = context.orgs.get(context.orgId);
  sendMail(context, {
    to: email,
    subject: "Seu acesso ao portal foi aprovado",
    text: `Olá, ${name}.\n\n${companyName(org)} aprovou o seu acesso. Entre com a senha que você escolheu.`,
    action: { text: "Entrar no portal", path: `/portal/login?empresa=${org.identification}` },
  });
}

rule(PortalUserService.method.approve, ({ id = "" }, context) => {
  const account = accounts(context).get(id);
  // Approving twice changes nothing and sends no second message.
  if (account.status !== "waiting") return { portalUser: account };
  // Without a password, an approved customer needs the invitation.
  if (!hasPassword(context, id)) {
    openPortal(context.store, context.orgId);
    // The new status and the invitation belong together: if inviting fails, the account goes on
    // waiting for approval.
    context.transaction(() => invite(context, accounts(context).update(id, { ...account, status: "invited" })));
    return { portalUser: accounts(context).get(id) };
  }
  context.afterwards(() => tellApproved(context, account));
  return { portalUser: accounts(context).update(id, { ...account, status: "active" }) };
});

/** Characters that are not easily confused. */
const signs = "abcdefghjkmnpqrstuvwxyz23456789";

rule(PortalUserService.method.generatePassword, async ({ id = "" }, context) => {
  const account = accounts(context).get(id);
  demandUsable(account);
  // Ten independent draws from 31 signs. The upper bound of `randomInt` is exclusive, so the index
  // runs from 0 to 30.
  const password = Array.from({ length: 10 }, () => signs[randomInt(signs.length)]).join("");
  const credential = await makeCredential(password);
  // An invited account becomes active, since it now has a password. A waiting one stays waiting,
  // so that generating a password does not replace the approval. The plain password appears only
  // in the answer, and the customer has to change it.
  setPassword(context, id, credential, {
    passwordChangeRequired: true,
    status: account.status === "invited" ? "active" : account.status,
  });
  return { password };
});
