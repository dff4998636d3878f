/** Sign-up of a person with a new company, confirmation of the e-mail, and forgotten passwords. */
import type { OrgJson } from "#schema/org/org_pb.js";
import type { SignupAttemptJson } from "#schema/org/signup_pb.js";
import { AuthService, type AuthRegisterRequestJson, type SignupOrganizationJson } from "#schema/user/auth_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { isEmail, isValidCnpj, isValidCpf, onlyCpfCnpj, onlyNumber } from "../../../src/core/format/text.ts";
import { mayMail } from "../../core/access/attempts.ts";
import { createCompany, memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { addExamples } from "../../core/samples/examples.ts";
import { isHuman } from "./shared/humanCheck.ts";
import { greeting, sendMail } from "../../core/outbox.ts";
import {
  authenticate,
  findUser,
  forgetFailures,
  hasPassword,
  NEW_PASSWORD,
  newCredential,
  replacePassword,
  saveCredential,
} from "../../core/access/passwords.ts";
import { hasCode, makeCode, makeToken, SIGN_IN, spendCode, spendToken } from "../../core/access/proofs.ts";
import { rule } from "../../core/rules.ts";
import { loadExamples } from "../../core/samples/samples.ts";
import { doubtsAbout, noteAttempt } from "./shared/signupTraces.ts";
import { openBooks } from "../cash/shared/standardChart.ts";
import { acceptRequiredTerms } from "../privacy/shared/terms.ts";
import { hasSecondFactor } from "./shared/totp.ts";

/**
 * Purpose under which confirmation codes are made, looked up and spent. sendConfirmation,
 * remindOfConfirmation and confirmEmail must all use it, or a mailed code is not found again.
 */
const CONFIRMATION = "confirmation";
const CONFIRMATION_MINUTES = 60;
const PASSWORD_MINUTES = 60;

const queryOf = (values: Record<string, string>) => new URLSearchParams(values).toString();

/**
 * Turns the sign-up form into a company record without an id, which createCompany supplies later.
 * Gaps are filled from the person's part of the form: the e-mail from the user name, the telephone
 * from WhatsApp.
 */
function companyOf(request: AuthRegisterRequestJson, context: Context): OrgJson {
  const { organization = {}, username, whatsapp, revenda, ramoAtividade, employees, currentSystem, goal } = request;
  const { razaoSocial = "", nomeFantasia = "", cpfCnpj, ie, simples, email } = organization;
  // A reseller's link has its code, its own address its id.
  const found = revenda
    ? [context.orgs.find(revenda), ...context.orgs.list({ match: { identification: revenda } })]
    : [];
  // Look-up by id comes first in the list, so it wins over a match by code. A company that matches
  // but is no reseller is passed over, and without a match both reseller fields stay undefined.
  const reseller = found.find((org) => org?.revenda);
  return {
    name: razaoSocial.trim(),
    name2: nomeFantasia.trim(),
    orgCodinome: (nomeFantasia || razaoSocial).trim(),
    cpfCnpj: onlyCpfCnpj(cpfCnpj),
    ie,
    simples,
    email: email || username?.trim().toLowerCase(),
    telefone: onlyNumber(organization.telefone || whatsapp),
    ramoAtividade: ramoAtividade || organization.ramoAtividade,
    ...addressOf(organization),
    revendaId: reseller?.id,
    revendaNome: reseller?.name,
    employees,
    currentSystem,
    goal,
  };
}

/**
 * Maps the address names of the form to the `end...` names of a company; companyOf spreads the
 * result into the record.
 */
const addressOf = ({ cep, rua, numero, bairro, cidade, cidadeCodigo, uf }: SignupOrganizationJson): OrgJson => ({
  endCep: onlyNumber(cep),
  endEndereco: rua,
  endNumero: numero,
  endBairro: bairro,
  endCidade: cidade,
  endCidadeCodigo: cidadeCodigo,
  endUf: uf,
});

/**
 * Stops at the first fault, and the second argument of `invalid` names the field concerned. It
 * only reads the request, so a refusal here leaves nothing stored and no attempt noted.
 */
function checkRequest({ username = "", terms, organization = {} }: AuthRegisterRequestJson): void {
  if (!isEmail(username.trim())) throw invalid("Informe um e-mail válido.", "username");
  if (!terms) throw invalid("Os termos e condições devem ser aceitos.", "terms");
  const { cpfCnpj, razaoSocial = "" } = organization;
  if (!isValidCnpj(cpfCnpj) && !isValidCpf(cpfCnpj))
    throw invalid("Informe um CNPJ ou CPF válido.", "organization.cpfCnpj");
  // Counts the trimmed name, so two letters padded with spaces are still refused.
  if (razaoSocial.trim().length < 3) throw invalid("Informe o nome da empresa.", "organization.razaoSocial");
}

/**
 * Lists the fields one by one instead of spreading the request, so that the password does not get
 * into the stored attempt. The e-mail is kept as typed. Callers add reasons, result and ids where
 * they have them.
 */
const attemptOf = ({ username, organization, ...request }: AuthRegisterRequestJson): SignupAttemptJson => ({
  operation: "signup",
  utmSource: request.utmSource,
  utmMedium: request.utmMedium,
  utmCampaign: request.utmCampaign,
  utmContent: request.utmContent,
  utmTerm: request.utmTerm,
  campaignId: request.campaignId,
  referrer: request.referrer,
  landingPage: request.landingPage,
  companyName: organization?.razaoSocial,
  cpfCnpj: onlyCpfCnpj(organization?.cpfCnpj),
  email: username,
});

// Checks the form, prepares everything that has to be awaited, then stores company and user in one
// transaction and finally mails the code. The new account is not signed in here; that takes the
// token returned by the confirmation.
rule(AuthService.method.register, async (request, context) => {
  const { name = "", username = "", password = "", whatsapp, seedData, signupSurface, captchaToken } = request;
  checkRequest(request);
  // Awaited before the transaction, because its callback is synchronous. The examples are loaded
  // early for the same reason.
  const credential = await newCredential(password);
  const samples = seedData ? await loadExamples() : [];
  if (!isHuman(context.store, captchaToken))
    throw invalid("Complete a verificação de segurança para continuar.", "captchaToken");
  const email = username.trim().toLowerCase();
  // From here to the end of the transaction nothing is awaited, so no other request in this
  // process can register the same e-mail between this look-up and the creation of the user.
  if (findUser(context.store, email)) {
    // The result is given explicitly because noteAttempt would otherwise derive "held" from the
    // reasons, although no company exists that could be reviewed.
    noteAttempt(context, {
      ...attemptOf(request),
      result: "SIGNUP_ATTEMPT_RESULT_REFUSED",
      reasons: ["E-mail já cadastrado"],
    });
    throw new Refusal(409, "ALREADY_REGISTERED", "ALREADY_REGISTERED");
  }
  // If any step throws, the sign-up must leave neither a company without a user nor a user without
  // a password, so all of them share one transaction.
  const user = context.transaction(() => {
    const company = companyOf(request, context);
    // Has to run before createCompany: `company` has no id, so its own stored record would count
    // as another company with the same document. When there are no reasons, the spread below adds
    // no signupReview.
    const reasons = doubtsAbout(company, context);
    const { id: orgId = "" } = createCompany(context, {
      ...company,
      ...(reasons.length && { signupReview: { reasons } }),
    });
    // Created after the company, whose id it needs for the default company, the membership and
    // pendingSignup. While pendingSignup is set, resendConfirmation sends new codes.
    const created = context.users.create({
      name: name.trim(),
      email,
      username: email,
      phone: onlyNumber(whatsapp),
      defaultOrgId: orgId,
      orgs: { [orgId]: memberOf(orgId, "admin") },
      pendingSignup: orgId,
    });
    saveCredential(context.store, created.id!, credential);
    const termsAccepted = acceptRequiredTerms(context, created, signupSurface);
    // Builds on the stored record instead of `company`, which lacks the id given by createCompany.
    context.orgs.update(orgId, { ...context.orgs.get(orgId), termsAccepted });
    // The caller's context does not belong to the new company, so the books and examples are
    // created through one that does.
    const own = new Context(context.store, { orgId });
    openBooks(own);
    addExamples(own, samples, "small");
    // One reason or more records the attempt as held, an empty list as accepted. Being part of the
    // transaction, the note disappears if the sign-up fails.
    noteAttempt(context, { ...attemptOf(request), reasons, orgId, userId: created.id });
    return created;
  });
  // Comes after the transaction, so a sign-up that was rolled back sends no mail.
  sendConfirmation(context, user);
  return { msg: "Cadastro criado! Enviamos um código de confirmação para o seu e-mail." };
});

/**
 * The code is tied to the user's id and travels twice: as the mail's code, for typing, and in the
 * link together with the user name.
 */
function sendConfirmation(context: Context, user: UserJson): void {
  const code = makeCode(context.store, CONFIRMATION, user.id!, CONFIRMATION_MINUTES);
  sendMail(context, {
    to: user.email!,
    subject: "Confirme seu e-mail",
    text: `${greeting(user.name)}.\n\nConfirme seu e-mail para começar a usar o sistema. O código vale por ${CONFIRMATION_MINUTES} minutos.`,
    code,
    action: { text: "Confirmar e-mail", path: `/confirmacao?${queryOf({ username: user.email!, code })}` },
  });
}

/** Sends a new confirmation code if the earlier one has expired. */
export function remindOfConfirmation(context: Context, user: UserJson): void {
  if (!hasCode(context.store, CONFIRMATION, user.id!)) sendConfirmation(context, user);
}

/** Confirms the e-mail by a code; an unknown user is refused like a wrong code. */
export function confirmEmail(context: Context, user: UserJson | undefined, code: string): void {
  // Must come before the update and must throw on a bad code, since the next line takes the user
  // for granted.
  spendCode(context.store, CONFIRMATION, user?.id ?? "", code);
  context.users.update(user!.id!, { ...user, pendingSignup: "" });
}

rule(AuthService.method.confirmation, ({ username = "", code = "" }, context) => {
  const user = findUser(context.store, username);
  confirmEmail(context, user, code);
  // Signs the person in without asking for the password again, through a token that lasts 5
  // minutes. The user exists at this point, as confirmEmail would have thrown otherwise.
  return { msg: "E-mail confirmado.", token: makeToken(context.store, SIGN_IN, user!.id!, 5) };
});

rule(AuthService.method.resendConfirmation, ({ username = "" }, context) => {
  const user = findUser(context.store, username);
  // mayMail comes last, so it is asked only for an account that is really waiting. The answer
  // below is the same in all cases and does not reveal whether the address is known.
  if (user?.pendingSignup && mayMail(CONFIRMATION, user.id)) sendConfirmation(context, user);
  return { msg: "Se este cadastro ainda não foi confirmado, enviamos um novo código para o e-mail." };
});

rule(AuthService.method.forgot, ({ username = "" }, context) => {
  const user = findUser(context.store, username);
  if (user && mayMail(NEW_PASSWORD, user.id)) {
    // newPassword spends this token under the same purpose. The mail changes nothing by itself;
    // the old password stays until then.
    const token = makeToken(context.store, NEW_PASSWORD, user.id!, PASSWORD_MINUTES);
    sendMail(context, {
      to: user.email!,
      subject: "Crie uma nova senha",
      text:
        `${greeting(user.name)}.\n\nAlguém pediu uma nova senha para a sua conta. O link vale por ${PASSWORD_MINUTES} minutos.` +
        "\n\nSe não foi você, ignore este e-mail: a senha de agora continua valendo.",
      action: { text: "Criar nova senha", path: `/nova-senha?${queryOf({ username: user.email!, token })}` },
    });
  }
  // The same answer for every address, so that nobody finds out who has an account.
  return { msg: "Se este e-mail tem uma conta, enviamos um link para criar uma nova senha." };
});

/** Refuses further guesses of the current password, which would slow down the owner's sign-in. */
function askForLink(): never {
  throw new Refusal(
    403,
    "TOO_MANY_ATTEMPTS",
    "Muitas tentativas com a senha atual. Peça um link por e-mail para criar uma nova.",
  );
}

// Accepts one of two proofs: a token from a link, or the current password. With a token, user name
// and current password are ignored and the account is the one the token was made for.
rule(AuthService.method.newPassword, async (request, context) => {
  const { username = "", currentPassword = "", newPassword = "", repeatedNewPassword = "", token = "" } = request;
  const { store } = context;
  const { ip } = context.caller;
  const known = token ? undefined : await authenticate(store, username, currentPassword, askForLink, { ip });
  // The current password alone must not be enough here, or the second factor could be bypassed by
  // changing it. Such users have to take the way by e-mail.
  if (known && hasSecondFactor(store, known))
    throw invalid("Sua conta pede mais do que a senha. Peça um link por e-mail para criar uma nova.");
  // Comes before the token is spent: if the new password is refused, the link still works for
  // another try.
  const credential = await newCredential(newPassword, repeatedNewPassword);
  const user = known ?? context.users.get(spendToken(store, NEW_PASSWORD, token).subject);
  // Has to be read before replacePassword, after which a password exists in either case and the
  // mail could no longer say "criada".
  const done = hasPassword(store, user.id!) ? "alterada" : "criada";
  replacePassword(context, user.id!, credential);
  forgetFailures(store, user);
  sendMail(context, {
    to: user.email!,
    subject: `Sua senha foi ${done}`,
    text: `Olá, ${user.name}.\n\nA senha da sua conta acaba de ser ${done}.\n\nSe não foi você, crie uma nova senha agora.`,
    action: { text: "Não fui eu", path: "/esqueci-a-senha" },
  });
  return { msg: "Senha alterada. Entre com a nova senha." };
});
