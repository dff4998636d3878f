/** Sign-in of accountants with the usual user accounts, into a portal of their own. */
import { ParceiroService, type LoginResponseJson } from "#schema/parceiro/parceiro_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { mayMail } from "../../core/access/attempts.ts";
import { deviceIdOf, noteDevice, trustDevice } from "../../core/access/devices.ts";
import {
  authenticate,
  findUser,
  hasPassword,
  NEW_PASSWORD,
  newCredential,
  replacePassword,
  saveCredential,
} from "../../core/access/passwords.ts";
import { makeToken, readToken, spendToken } from "../../core/access/proofs.ts";
import { closeSession, openSession } from "../../core/access/session.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { sendMail } from "../../core/outbox.ts";
import { rule } from "../../core/rules.ts";
import { isHuman } from "../identity/shared/humanCheck.ts";
import { confirmDevice, demandOwnPassword, demandSecondFactor } from "../identity/shared/secondFactor.ts";
import { acceptInvitation, openInvitation } from "./invitations.ts";
import { profileOf, saveProfile, sessionView } from "./profiles.ts";
import { demandUnblocked } from "../../core/context.ts";

const { method } = ParceiroService;
/**
 * Used for the token and for the text of the mail, so that both name the same time.
 */
const PASSWORD_MINUTES = 60;

/** Opens a session for the accountants' portal only, not for the staff's system. */
function enter(context: Context, user: UserJson, deviceId = ""): LoginResponseJson {
  // Stands here and not in the rules, so that signing in, confirming a device and registering all
  // refuse a blocked user before anything is noted.
  demandUnblocked(user);
  const visit = { ...context.caller, deviceId };
  noteDevice(context.store, user, visit);
  trustDevice(context.store, user, visit, new Date().toISOString());
  // "partner" marks the kind of session.
  return { token: openSession(context.store, user.id!, deviceId, "partner"), sessao: sessionView(context, user) };
}

rule(method.login, async ({ email = "", senha = "", captchaToken, deviceId: secret }, context) => {
  // The value sent by the device is not used directly; deviceIdOf turns it into the id used from
  // here on.
  const deviceId = deviceIdOf(secret);
  // The human check is handed over as a function, so authenticate decides whether and when it
  // runs.
  const user = await authenticate(context.store, email, senha, () => isHuman(context.store, captchaToken), {
    deviceId,
    ip: context.caller.ip,
  });
  // Asked after the password, so only someone who knows it learns that the address is unconfirmed.
  if (user.pendingSignup)
    throw new Refusal(
      403,
      "MISSING_CONFIRMATION",
      "Confirme seu e-mail para entrar: abra a mensagem que enviamos quando você criou a conta.",
    );
  // Both demands interrupt the sign-in by throwing, so the session is opened only after them.
  demandSecondFactor(context, user, deviceId);
  demandOwnPassword(context, user);
  return enter(context, user, deviceId);
});

rule(method.confirmaDispositivo, ({ email = "", codigo = "", deviceId: secret }, context) => {
  const deviceId = deviceIdOf(secret);
  // The code stands in for the password here. The demand for an own password still follows, as in
  // login.
  const user = confirmDevice(context, email, codigo, deviceId);
  demandOwnPassword(context, user);
  return enter(context, user, deviceId);
});

rule(method.logout, (_request, { store, caller }) => {
  closeSession(store, caller.token!);
  return {};
});

rule(method.abreConvite, ({ convite = "" }, { store }) => {
  // Needs no signed-in user: the link alone shows the company and the invited address.
  const { context, org, contador } = openInvitation(store, convite);
  // An account without a password counts as none in temConta, because registrar can still set one
  // for it.
  const known = findUser(store, contador.acompanhamento!.email!);
  return {
    empresa: companyName(org),
    logo: org.logoLink,
    email: contador.acompanhamento!.email,
    nome: contador.nome,
    temConta: Boolean(known && hasPassword(context.store, known.id!)),
  };
});

rule(method.registrar, async ({ convite = "", nome = "", crc = "", escritorio = "", senha = "" }, context) => {
  const { store } = context;
  // The result is not used: a dead link should fail before the costly hashing of the password.
  openInvitation(store, convite);
  if (nome.trim().length < 2) throw invalid("Informe seu nome.", "nome");
  // Awaited before the transaction, whose function runs without waiting.
  const credential = await newCredential(senha);
  return context.transaction(() => {
    // Check the invitation again, since hashing the password took a while.
    const invitation = openInvitation(store, convite);
    const email = invitation.contador.acompanhamento!.email!;
    const known = findUser(store, email);
    // The link must not replace an existing password. Whoever has one signs in and accepts through
    // aceitaConvite.
    if (known && hasPassword(store, known.id!))
      throw new Refusal(
        409,
        "ACCOUNT_EXISTS",
        "Já existe uma conta com este e-mail. Entre com ela para aceitar o convite.",
      );
    const name = nome.trim();
    // An account without a password is reused and keeps its name; the typed name goes into the
    // profile.
    const user = known ?? context.users.create({ name, email, username: email, userType: "USER_TYPE_PARTNER" });
    saveCredential(store, user.id!, credential);
    saveProfile(context, user, { nome: name, crc: crc.trim(), escritorio: escritorio.trim() });
    acceptInvitation(invitation, user);
    // Still inside the transaction: if the user turns out to be blocked, the account, the password
    // and the accepted invitation are not kept either.
    return enter(context, user);
  });
});

rule(method.aceitaConvite, ({ convite = "" }, context) => {
  // This only shows that the link is valid. Whether it was meant for this accountant is checked by
  // acceptInvitation, and if it refuses, the profile saved before it is undone.
  const invitation = openInvitation(context.store, convite);
  context.transaction(() => {
    // Accepting creates a profile, which makes the account independent of companies.
    saveProfile(context, context.partner, profileOf(context, context.partner));
    acceptInvitation(invitation, context.partner);
  });
  return { orgId: invitation.org.id, empresa: companyName(invitation.org) };
});

// --- Passwords

rule(method.esqueciSenha, ({ email = "", captchaToken }, context) => {
  if (!email.trim()) throw invalid("Informe seu e-mail.", "email");
  if (!isHuman(context.store, captchaToken))
    throw invalid("Complete a verificação de segurança para continuar.", "captchaToken");
  // The answer below is the same with and without an account, so it does not tell which addresses
  // are known.
  const user = findUser(context.store, email);
  // mayMail is asked only for an account that exists, and for each user separately. If it says no,
  // no token is made.
  if (user?.email && mayMail(NEW_PASSWORD, user.id)) {
    const token = makeToken(context.store, NEW_PASSWORD, user.id!, PASSWORD_MINUTES);
    sendMail(context, {
      to: user.email,
      subject: "Crie uma nova senha",
      text: `Olá, ${user.name}.\n\nAlguém pediu uma nova senha para a sua conta. O link vale por ${PASSWORD_MINUTES} minutos.\n\nSe não foi você, ignore este e-mail: a senha de agora continua valendo.`,
      action: { text: "Criar nova senha", path: `/parceiro/redefinir-senha/${token}` },
    });
  }
  return { mensagem: "Se este e-mail tem uma conta, enviamos um link para criar uma nova senha." };
});

rule(method.redefineSenha, async ({ token = "", senha = "" }, context) => {
  const dead = "Este link já foi usado ou venceu. Peça um novo na página de entrada.";
  // Only looks at the token without using it up. A dead link fails before the hashing, and a
  // password that newCredential refuses leaves the link usable for another try.
  if (!readToken(context.store, NEW_PASSWORD, token)) throw new Refusal(400, "INVALID_TOKEN", dead);
  const credential = await newCredential(senha);
  // Spending the token and replacing the password succeed or fail together. If the link was used
  // during the hashing, spendToken refuses it here with the same message.
  context.transaction(() =>
    replacePassword(context, spendToken(context.store, NEW_PASSWORD, token, dead).subject, credential),
  );
  return { mensagem: "Senha alterada. Entre com a nova senha." };
});
