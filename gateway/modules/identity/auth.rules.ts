/** Sign-in, sign-out and change of company. */
import { AuthService } from "#schema/user/auth_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { Context, enterOrg } from "../../core/context.ts";
import { describeBrowser, isTrusted, trustDevice } from "../../core/access/devices.ts";
import { enter, loginModel, stateOfDevice } from "./entry.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { isHuman } from "./shared/humanCheck.ts";
import { sendMail } from "../../core/outbox.ts";
import { checkPasskey, makeChallenge, readAssertion } from "./passkeys.ts";
import { authenticate, findUser, NEW_PASSWORD } from "../../core/access/passwords.ts";
import { hasCode, makeCode, makeToken, SIGN_IN, spendCode, spendToken } from "../../core/access/proofs.ts";
import { rule } from "../../core/rules.ts";
import { closeSession } from "../../core/access/session.ts";
import { noteSupportEntry } from "../../core/access/support.ts";
import { hasSecondFactor, hasTotp, isTotpCode } from "./shared/totp.ts";
import { remindOfConfirmation } from "./signup.rules.ts";

const SECOND_FACTOR = "second-factor";
const CODE_MINUTES = 10;
/** A code counts only on the device on which the password was right. */
const codeSubject = (user: UserJson, deviceId: string) => `${user.id} ${deviceId}`;

function sendDeviceCode(context: Context, user: UserJson, deviceId: string): void {
  sendMail(context, {
    to: user.email!,
    subject: "Seu código de entrada",
    text:
      `Olá, ${user.name}.\n\nUse este código para entrar em ${describeBrowser(context.caller.browser)}. ` +
      `Ele vale por ${CODE_MINUTES} minutos.\n\nSe não foi você, troque sua senha: alguém a conhece.`,
    code: makeCode(context.store, SECOND_FACTOR, codeSubject(user, deviceId), CODE_MINUTES),
  });
}

/** A device that the user has not used before needs more than the password. */
function demandSecondFactor(context: Context, user: UserJson, deviceId: string): void {
  const { store } = context;
  if (!hasSecondFactor(store, user) || isTrusted(store, user.id!, deviceId)) return;
  if (hasTotp(store, user.id!)) {
    // Nobody reads this one: it opens the time and the attempts for the app's code.
    makeCode(store, SECOND_FACTOR, codeSubject(user, deviceId), CODE_MINUTES);
    throw new Refusal(403, "TWOFA_REQUIRED_TOTP", "Informe o código do aplicativo autenticador.");
  }
  sendDeviceCode(context, user, deviceId);
  throw new Refusal(403, "TWOFA_REQUIRED", "Enviamos um código de verificação para o seu e-mail.");
}

/** Somebody else chose the password that the user has now. */
function demandOwnPassword({ store }: Context, user: UserJson): void {
  if (!user.passwordChangeRequired) return;
  const text = "Defina uma nova senha para continuar.";
  const token = makeToken(store, NEW_PASSWORD, user.id!, 15);
  throw new Refusal(403, "PASSWORD_CHANGE_REQUIRED", text, [{ reason: text, metadata: { token } }]);
}

rule(
  AuthService.method.login,
  async ({ username = "", password = "", captchaToken, deviceId = "", orgId }, context) => {
    const { store } = context;
    const assertion = readAssertion(password);
    // The device has checked the person already, so a passkey needs no further proof.
    if (assertion) {
      return enter(context, context.users.get(checkPasskey(store, username, assertion)), { deviceId, orgId });
    }
    const user = await authenticate(store, username, password, () => isHuman(store, captchaToken));
    if (user.pendingSignup) {
      remindOfConfirmation(context, user);
      throw new Refusal(403, "MISSING_CONFIRMATION", "Confirme seu e-mail para entrar.");
    }
    demandSecondFactor(context, user, deviceId);
    demandOwnPassword(context, user);
    return enter(context, user, { deviceId, orgId });
  },
);

rule(AuthService.method.confirmDevice, ({ username = "", code = "", deviceId = "", orgId }, context) => {
  const { store } = context;
  const user = findUser(store, username);
  if (!user || !hasCode(store, SECOND_FACTOR, codeSubject(user, deviceId))) {
    throw new Refusal(400, "CODE_EXPIRED", "Este código já não vale. Entre de novo com e-mail e senha.");
  }
  const isRight = hasTotp(store, user.id!) ? () => isTotpCode(store, user.id!, code) : undefined;
  spendCode(store, SECOND_FACTOR, codeSubject(user, deviceId), code, { isRight, person: user.id });
  // Also when the company is still to be chosen: the code has done its part.
  trustDevice(store, user, { ...context.caller, deviceId });
  demandOwnPassword(context, user);
  return enter(context, user, { deviceId, orgId });
});

rule(AuthService.method.resendDeviceCode, ({ username = "", deviceId = "" }, context) => {
  const user = findUser(context.store, username);
  if (!user || !hasCode(context.store, SECOND_FACTOR, codeSubject(user, deviceId))) {
    throw invalid("Entre de novo com e-mail e senha.");
  }
  sendDeviceCode(context, user, deviceId);
  return { msg: "Enviamos um novo código para o seu e-mail." };
});

rule(AuthService.method.passkeyChallenge, ({ email = "" }, { store }) => makeChallenge(store, email));

rule(AuthService.method.deviceState, ({ token = "" }, context) => ({ state: stateOfDevice(context, token) }));

rule(AuthService.method.tokenLogin, ({ token = "", deviceId }, context) => {
  const { subject } = spendToken(context.store, SIGN_IN, token);
  return enter(context, context.users.get(subject), { deviceId });
});

rule(AuthService.method.logout, (_request, context) => {
  closeSession(context.store, context.caller.token!);
  return {};
});

rule(AuthService.method.loginData, ({ orgId = "" }, context) => {
  const org = enterOrg(context.store, context.user, orgId, context.caller.session?.deviceId);
  noteSupportEntry(new Context(context.store, { ...context.caller, orgId }));
  return { orgLoginModel: loginModel(context, context.user, org) };
});
