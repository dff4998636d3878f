/** Access to the portal: choice of the company, sign-in, passwords, and registration. */
import { OrgSchema } from "#schema/org/org_pb.js";
import type { PortalSettingsJson } from "#schema/config/portal_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { PortalService } from "#schema/portal/portal_pb.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { portalAreas } from "../../../src/core/config/portalAreas.ts";
import { formatDocument, isEmail, onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { demandPatience, failuresOf, forgetAttempts, mayMail, noteFailure } from "../../core/access/attempts.ts";
import { closeCustomerSession, openCustomerSession } from "../../core/access/customers.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import { deviceIdOf } from "../../core/access/devices.ts";
import { oneAttempt } from "../../core/access/passwords.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import { newId } from "../../core/records.ts";
import { notify } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { isHuman } from "../identity/shared/humanCheck.ts";
import {
  accounts,
  createAccount,
  credentialOf,
  waits,
  isOwnPassword,
  PASSWORD_LINK,
  plainEmail,
  sendRecovery,
  setPassword,
  tellTyped,
} from "./accounts.ts";
import { addressesOf, provenAddress } from "../people/shared/contacts.ts";
import { shownAgreements } from "./agreements.ts";
import { companyView, personView } from "./shared/views.ts";
import { createPerson, demandHuman, enter, readApplicant, type Applicant } from "./visitors.ts";

/**
 * Names both the kind of link and the mail limit for registrations. Links are made and opened
 * under this same name, which keeps them apart from those for existing accounts.
 */
const REGISTRATION = "portal-registration";

const tellWaiting = (context: Context, { name }: { name?: string }) =>
  notify(context, {
    event: waits,
    title: `${name} quer entrar no portal`,
    body: "O acesso espera a sua aprovação.",
    actionUrl: "/portal-usuarios",
  });

/** Whom the staff find by name may be either of two, and one of them has chosen his name himself. */
function tellNamesake(context: Context, { name }: Applicant): void {
  // Matches the exact name only. The document number is added when the other record has one, so
  // that the staff can tell the two apart.
  const other = context.records(PersonSchema).first({ match: { name } });
  if (!other) return;
  const known = other.cpfCnpj ? `, com o CPF ou CNPJ ${formatDocument(other.cpfCnpj)}` : "";
  notify(context, {
    event: waits,
    title: `Outro cadastro com o nome ${name} abriu um acesso ao portal`,
    body: `Já há um cliente com este nome${known}. Confira nas vendas e devoluções de qual dos dois elas são.`,
    actionUrl: "/pessoas",
  });
}

// Finds the company by id if one is given, otherwise by its code, which a slug can narrow further.
// The view is built only after enter has accepted the company.
rule(PortalService.method.company, ({ orgId = "", identification = "", slug = "" }, { store, caller }) => {
  const system = new Context(store);
  const code = identification.trim().toLowerCase();
  if (!orgId && !code) throw invalid("Informe o código da empresa.", "identification");
  // Rate limit: company codes are short, and could be guessed.
  const visitor = `portal company ${caller.ip}`;
  // Comes before the lookup, so that a visitor who has to wait learns nothing about the code he
  // tried.
  demandPatience(visitor);
  const found = orgId
    ? store.get(OrgSchema.typeName, "", orgId)?.id
    : system.orgs.first({ match: { identification: code, ...(slug && { portalSlug: slug.trim().toLowerCase() }) } })
        ?.id;
  try {
    const { context, settings } = enter(store, found);
    // An empty name tells the page that there are no agreements to show; otherwise the company's
    // own name for the area goes before the standard caption.
    const hasAgreements = shownAgreements(context).length > 0;
    return {
      company: {
        ...companyView(context, settings),
        partnershipsName: hasAgreements ? settings.partnershipsName || portalAreas.partnerships.caption : "",
      },
    };
  } catch (failure) {
    // Every refusal gets the same answer, whether the company is unknown or its portal does not
    // open. It also counts against the visitor, while unexpected errors pass through uncounted.
    if (!(failure instanceof Refusal)) throw failure;
    noteFailure(visitor);
    throw notFound("Não encontramos um portal aberto com este código. Confira com a empresa.");
  }
});

// --- Signing in

const wrong = () => new Refusal(401, "INVALID_CREDENTIALS", "E-mail, CPF/CNPJ ou senha incorretos.");
/** Failed attempts before a captcha is required. */
const FREE_ATTEMPTS = 3;

/**
 * Also limits the work of a login, since openedBy checks the password against every account found.
 */
const MOST_ACCOUNTS = 10;

/** All accounts for a login: one e-mail address may have several, such as for two companies. */
function findAccounts(context: Context, login: string): PortalUserJson[] {
  // The @ alone decides how a login is read. Accounts whose person no longer exists are left out.
  if (login.includes("@"))
    return accounts(context)
      .list({ match: { email: plainEmail(login) }, limit: MOST_ACCOUNTS })
      .filter(({ personId = "" }) => context.records(PersonSchema).find(personId));
  // A login without a usable number gives no people at all, rather than a search for an empty one.
  const cpfCnpj = onlyCpfCnpj(login);
  // Use the current person's record: the CPF may have been corrected since the account was created.
  const people = cpfCnpj ? context.records(PersonSchema).list({ match: { cpfCnpj }, limit: MOST_ACCOUNTS }) : [];
  // People without an account drop out, and at most one account remains. That is why theOne can
  // send somebody with several accounts here, to sign in by CPF or CNPJ.
  return people.flatMap(({ id: personId }) => accounts(context).first({ match: { personId } }) ?? []).slice(0, 1);
}

/** The accounts that the password opens. Without any account a hash is computed all the same, so that the response time reveals nothing. */
async function openedBy(context: Context, known: readonly PortalUserJson[], password: string) {
  const opened: PortalUserJson[] = [];
  // Does not stop at the first match, because theOne has to know whether the password opens
  // several accounts.
  for (const account of known.length ? known : [undefined])
    if ((await isOwnPassword(context, account, password)) && account) opened.push(account);
  return opened;
}

/** If the password opens several accounts, choose one that is not blocked. */
function theOne(opened: readonly PortalUserJson[]): PortalUserJson | undefined {
  // Only active accounts compete: one active and one blocked account lead straight to the active
  // one. If none is active, the first is returned so that the caller can say why it is closed.
  const usable = opened.filter(({ status }) => status === "active");
  if (usable.length > 1)
    throw new Refusal(
      409,
      "SEVERAL_ACCOUNTS",
      `Este e-mail é de ${usable.length} cadastros: ${usable.map(({ name }) => name).join(" e ")}. Entre com o CPF ou CNPJ do que você quer ver.`,
    );
  return usable[0] ?? opened[0];
}

/** Why an account is closed; told only to somebody who knows the password. */
const closedTexts: Record<string, string> = {
  waiting: "Seu cadastro aguarda a aprovação da empresa. Você recebe um e-mail assim que puder entrar.",
  blocked: "Seu acesso a este portal está bloqueado. Fale com a empresa.",
  inactive: "Seu acesso a este portal está inativo. Fale com a empresa.",
};

/**
 * Reads the account once more inside the transaction, so that the update does not write back an
 * older copy. The access time and the session are stored together.
 */
function signIn(context: Context, account: PortalUserJson) {
  return context.transaction(() => {
    const user = accounts(context).update(account.id!, {
      ...accounts(context).get(account.id!),
      lastAccessAt: new Date().toISOString(),
    });
    const person = user.personId ? context.records(PersonSchema).find(user.personId) : undefined;
    return {
      token: openCustomerSession(context.store, context.orgId, user.id!),
      user: personView(context, user, person),
    };
  });
}

const DEVICES = "gateway.PortalDevice";
/**
 * Contains the account's id, so a device known for one account is still new to another, even in
 * the same browser.
 */
const deviceKey = ({ id }: PortalUserJson, secret: string) => `${id} ${deviceIdOf(secret)}`;

/** Key for counting failures on a known device, so that attacks from elsewhere do not lock out the customer. Nothing for a new device. */
function ownDevice({ store, orgId }: Context, account: PortalUserJson | undefined, secret = ""): string | undefined {
  // Without an account or a secret the key is empty, and the store is not asked.
  const key = account && secret ? deviceKey(account, secret) : "";
  return key && store.get(DEVICES, orgId, key) ? `portal ${orgId} at ${key}` : undefined;
}

// The order of the checks decides what a caller can learn. Waiting time and captcha come first,
// then the password, and only then the state of the account; until the password is right, the
// answer does not tell whether the account exists.
rule(
  PortalService.method.login,
  async ({ orgId, email = "", cpfCnpj = "", password = "", captchaToken, deviceId }, { store, caller }) => {
    const { context } = enter(store, orgId);
    const login = email.trim() ? plainEmail(email) : onlyCpfCnpj(cpfCnpj);
    // One account that knows the device is enough, and its counter is then used for the whole
    // attempt.
    const own = findAccounts(context, login)
      .map((account) => ownDevice(context, account, deviceId))
      .find(Boolean);
    // A new device is counted twice, by login and by address, and either count can demand the
    // captcha. After three failures for one login from three addresses, the fourth attempt needs
    // it.
    const names = own ? [own] : [`portal ${orgId} ${login}`, `portal ${orgId} from ${caller.ip}`];
    return oneAttempt(async () => {
      names.forEach(demandPatience);
      if (names.some((name) => failuresOf(name) >= FREE_ATTEMPTS) && !isHuman(store, captchaToken)) {
        throw new Refusal(403, "CAPTCHA_REQUIRED", "Por segurança, complete a verificação abaixo e tente novamente.");
      }
      const opened = await openedBy(context, findAccounts(context, login), password);
      if (!opened.length) {
        names.forEach(noteFailure);
        throw wrong();
      }
      // The right password clears the counters even if the sign-in is refused below, for instance
      // because the account is blocked.
      names.forEach(forgetAttempts);
      const account = theOne(opened)!;
      // Read the account again, since checking the password took a while.
      const now = accounts(context).find(account.id!);
      if (!now) throw wrong();
      // A status without a text of its own, such as invited, gets the hint to open the invitation.
      if (now.status !== "active")
        throw new Refusal(
          403,
          "ACCOUNT_CLOSED",
          closedTexts[now.status ?? ""] ?? "Abra o convite que enviamos ao seu e-mail para entrar.",
        );
      if (now.passwordChangeRequired) {
        // The new id must be stored before the refusal is thrown, since behind accepts the token
        // only if the account carries the same linkId. The link lasts an hour, 1/24 of a day.
        const linkId = newId();
        accounts(context).update(now.id!, { ...now, linkId });
        const text = "Defina uma nova senha para continuar.";
        throw new Refusal(403, "PASSWORD_CHANGE_REQUIRED", text, [
          {
            reason: text,
            metadata: { token: makeLink(context, PASSWORD_LINK, { id: now.id!, linkId }, { days: 1 / 24 }) },
          },
        ]);
      }
      // Reached only when nothing stands in the way of signing in, so a failed attempt cannot make
      // a device known.
      if (deviceId) store.put(DEVICES, orgId!, { id: deviceKey(now, deviceId), data: {} });
      return signIn(context, now);
    }, names[0]);
  },
);

rule(PortalService.method.logout, (_request, { store, caller }) => {
  closeCustomerSession(store, caller.token!);
  return {};
});

// --- Choosing a password by link

interface PasswordLink {
  id: string;
  /**
   * Must equal the linkId stored with the account, so replacing the stored one ends all earlier
   * links.
   */
  linkId: string;
}

/**
 * One text for all cases, so the answer does not tell a used link from an expired one or from that
 * of a blocked account.
 */
const deadLink = () => notFound("Este link já foi usado ou venceu. Peça um novo na página de entrada.");

/** Opens a link for choosing a password, of an account or an application for one. Each works once. */
function behind(store: Store, token: string): { context: Context; account?: PortalUserJson; applicant?: Applicant } {
  // Tries the token as a link to an account first. Any refusal, including the deadLink thrown
  // here, leads on to the second attempt, where the token has to be a registration; only if that
  // fails too does the caller get an answer.
  try {
    const { context, data } = openLink<PasswordLink>(store, PASSWORD_LINK, token);
    const account = accounts(context).find(data.id);
    if (
      !account?.linkId ||
      account.linkId !== data.linkId ||
      account.status === "blocked" ||
      account.status === "inactive"
    )
      throw deadLink();
    return { context, account };
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
  }
  try {
    const { context, data } = openLink<Applicant & { [member: string]: string }>(store, REGISTRATION, token);
    // An application has no stored linkId to compare. It counts as used once a person with its CPF
    // or CNPJ exists, whether from this link or from a record the staff made in the meantime.
    if (isTaken(context, data)) throw deadLink();
    return { context, applicant: data };
  } catch (failure) {
    throw failure instanceof Refusal ? deadLink() : failure;
  }
}

const isTaken = (context: Context, { cpfCnpj }: Applicant): boolean =>
  context.records(PersonSchema).exists({ match: { cpfCnpj } });

rule(PortalService.method.openPasswordLink, ({ token = "" }, { store }) => {
  // Only looks at the link, so the page can greet by name and the same token still works for
  // setPassword.
  const { context, account, applicant } = behind(store, token);
  const { settings } = enter(store, context.orgId);
  return { name: account?.name ?? applicant?.name, company: companyView(context, settings) };
});

rule(PortalService.method.setPassword, async ({ token = "", password = "" }, { store }) => {
  // The result is not needed: a dead link is to be refused before the work of computing the
  // credential.
  behind(store, token);
  const credential = await credentialOf(password);
  // Check the link again: it may have been used meanwhile.
  const { context, account, applicant } = behind(store, token);
  const { settings } = enter(store, context.orgId);
  // Person, account and password are stored together, so a failure on the way does not leave a
  // customer without a usable account.
  const user = context.transaction(() => {
    // A waiting account stays waiting, because choosing a password does not replace the company's
    // approval. An invited one becomes active here.
    if (account)
      return setPassword(context, account.id!, credential, {
        status: account.status === "waiting" ? "waiting" : "active",
      });
    // Has to run before createPerson, or it would find the new record itself as the namesake.
    tellNamesake(context, applicant!);
    const created = createAccount(context, createPerson(context, applicant!), {
      email: applicant!.email,
      status: settings.requireManualApproval ? "waiting" : "active",
    });
    return setPassword(context, created.id!, credential);
  });
  if (user.status === "active") return signIn(context, user);
  // Only new applicants are announced here. For an existing customer who waits for approval,
  // answerKnown has told the staff already.
  if (applicant) tellWaiting(context, user);
  return { message: closedTexts.waiting };
});

rule(PortalService.method.forgotPassword, ({ orgId, login = "", captchaToken }, { store }) => {
  const { context } = enter(store, orgId);
  if (!login.trim()) throw invalid("Informe seu e-mail ou CPF/CNPJ.", "login");
  demandHuman(store, captchaToken);
  // The mail limit is asked last, so accounts that get no mail anyway do not use it up. Several
  // accounts with one address each get their own link, and the answer below is the same even if
  // nothing is sent.
  for (const account of findAccounts(context, login))
    if (["active", "invited", "waiting"].includes(account.status ?? "") && mayMail(PASSWORD_LINK, account.id))
      sendRecovery(context, account);
  return {
    message: "Se houver um acesso com estes dados, o link para a nova senha chega em instantes ao e-mail dele.",
  };
});

// --- Registration

/** An existing customer must confirm by the address that the company knows, not by the one that he typed. */
function answerKnown(
  context: Context,
  person: PersonJson,
  { email: typed }: Applicant,
  settings: PortalSettingsJson,
): void {
  const { requireManualApproval } = settings;
  // There are three outcomes: an existing account gets a recovery link, a proven address gets a
  // new account with a link, and otherwise only the staff are told. None of the links goes to the
  // typed address as such.
  const account = accounts(context).first({ match: { personId: person.id } });
  if (account) {
    // A blocked or inactive account gets no link, but the staff still hear of a request with
    // another address.
    if (account.status !== "blocked" && account.status !== "inactive") sendRecovery(context, account);
    // The account may have been opened by a stranger with her CPF.
    if (account.email !== typed)
      notify(context, {
        event: waits,
        title: `${person.name} pediu acesso ao portal com outro e-mail`,
        body: `O CPF ou CNPJ já tem um acesso, com ${account.email}, e o pedido veio de ${typed}. Confira de quem ele é.`,
        actionUrl: "/portal-usuarios",
      });
    return;
  }
  const email = plainEmail(provenAddress(context, person, "email"));
  // Without a valid proven address no account is created, and the staff have to settle the matter
  // with the customer.
  if (isEmail(email)) {
    // Decides what setPassword does later: invited turns into active, while waiting holds until
    // the company approves.
    const status = requireManualApproval ? "waiting" : "invited";
    sendRecovery(context, createAccount(context, person, { email, status }));
    tellTyped(context, person);
    // The mailbox may be that of whoever has typed it.
    for (const address of addressesOf(context, person, Infinity))
      if (address.channel)
        sendMail(context, {
          ...address,
          subject: "Acesso ao portal",
          text: `Alguém pediu um acesso ao portal de ${companyView(context, settings).name} com o seu CPF ou CNPJ. Se não foi você, avise a empresa agora.`,
        });
    // Told at once, before a password is chosen, since setPassword announces only applicants
    // without a record.
    if (requireManualApproval) tellWaiting(context, person);
    return;
  }
  notify(context, {
    event: waits,
    title: `${person.name} pediu acesso ao portal`,
    body: "O cadastro não tem um e-mail, ou ele mudou há pouco. Confira com o cliente e crie o acesso.",
    actionUrl: "/portal-usuarios",
  });
}

rule(PortalService.method.register, ({ orgId, captchaToken, ...typed }, { store }) => {
  const { context, settings } = enter(store, orgId);
  if (!settings.allowSelfRegistration)
    throw new Refusal(
      403,
      "REGISTRATION_CLOSED",
      "Esta empresa abre os acessos ela mesma. Fale com ela para receber o seu.",
    );
  // Reads the typed data before the captcha is checked, so a mistake in the form is reported
  // first.
  const applicant = readApplicant(typed);
  demandHuman(store, captchaToken);
  const known = context.records(PersonSchema).first({ match: { cpfCnpj: applicant.cpfCnpj } });
  // For a known customer the limit goes by his record, so typing a different address each time
  // does not bring more mails. Above the limit nothing is sent, yet the answer stays the same.
  const isAnswered = mayMail(REGISTRATION, known?.id ?? applicant.email);
  if (isAnswered && known) context.transaction(() => answerKnown(context, known, applicant, settings));
  else if (isAnswered) {
    // Nothing is stored for a new applicant yet. His data travel in the link, and setPassword
    // creates person and account once he has shown that he receives mail at this address.
    const company = companyView(context, settings);
    sendMail(context, {
      to: applicant.email,
      subject: `Confirme seu cadastro no portal de ${company.name}`,
      text: `${greeting(applicant.name)}.\n\nEscolha uma senha para concluir o seu cadastro. Se não foi você quem pediu, ignore esta mensagem.\n\nO link vale por um dia.`,
      action: {
        text: "Concluir cadastro",
        path: `/portal/senha/${makeLink(context, REGISTRATION, { ...applicant }, { days: 1 })}`,
      },
    });
  }
  // Given in every case that gets this far, so it does not reveal whether the CPF or CNPJ belongs
  // to a customer.
  return {
    message:
      "Enviamos um link para você escolher a senha. Se você já é cliente, ele vai para o e-mail que a empresa tem no seu cadastro.",
  };
});
