/** The second factor of a sign-in, for all kinds of sessions. */
import type { UserJson } from "#schema/user/user_pb.js";
import { describeBrowser, isTrusted, trustDevice } from "../../../core/access/devices.ts";
import { findUser, NEW_PASSWORD } from "../../../core/access/passwords.ts";
import { hasCode, makeCode, makeToken, spendCode } from "../../../core/access/proofs.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { sendMail } from "../../../core/outbox.ts";
import { hasSecondFactor, hasTotp, isTotpCode } from "./totp.ts";

const SECOND_FACTOR = "second-factor";
const CODE_MINUTES = 10;
/** Key of a code: it is valid only on the device on which the password was right. */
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

/** Refuses an untrusted device until the second factor is confirmed. */
export function demandSecondFactor(context: Context, user: UserJson, deviceId: string): void {
  const { store } = context;
  if (!hasSecondFactor(store, user) || isTrusted(store, user.id!, deviceId)) return;
  if (hasTotp(store, user.id!)) {
    // This code is never sent: it only limits time and attempts for the app's code.
    makeCode(store, SECOND_FACTOR, codeSubject(user, deviceId), CODE_MINUTES);
    throw new Refusal(403, "TWOFA_REQUIRED_TOTP", "Informe o código do aplicativo autenticador.");
  }
  sendDeviceCode(context, user, deviceId);
  throw new Refusal(403, "TWOFA_REQUIRED", "Enviamos um código de verificação para o seu e-mail.");
}

/** Refuses to go on while the user has a password chosen by somebody else. */
export function demandOwnPassword({ store }: Context, user: UserJson): void {
  if (!user.passwordChangeRequired) return;
  const text = "Defina uma nova senha para continuar.";
  const token = makeToken(store, NEW_PASSWORD, user.id!, 15);
  throw new Refusal(403, "PASSWORD_CHANGE_REQUIRED", text, [{ reason: text, metadata: { token } }]);
}

/** Checks the code and trusts the device, so that it needs no further one. */
export function confirmDevice(context: Context, username: string, code: string, deviceId: string): UserJson {
  const { store } = context;
  const user = findUser(store, username);
  if (!user || !hasCode(store, SECOND_FACTOR, codeSubject(user, deviceId))) {
    throw new Refusal(400, "CODE_EXPIRED", "Este código já não vale. Entre de novo com e-mail e senha.");
  }
  const isRight = hasTotp(store, user.id!) ? () => isTotpCode(store, user.id!, code) : undefined;
  spendCode(store, SECOND_FACTOR, codeSubject(user, deviceId), code, { isRight, person: user.id });
  // Trust the device even if no company was chosen yet.
  trustDevice(store, user, { ...context.caller, deviceId });
  return user;
}

export function resendDeviceCode(context: Context, username: string, deviceId: string): void {
  const user = findUser(context.store, username);
  if (!user || !hasCode(context.store, SECOND_FACTOR, codeSubject(user, deviceId)))
    throw invalid("Entre de novo com e-mail e senha.");
  sendDeviceCode(context, user, deviceId);
}
