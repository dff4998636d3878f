/** Sign-in, sign-out and change of company. */
import { AuthService } from "#schema/user/auth_pb.js";
import { Context, enterOrg } from "../../core/context.ts";
import { enter, loginModel, stateOfDevice, type Arrival } from "./entry.ts";
import { Refusal } from "../../core/errors.ts";
import { isHuman } from "./shared/humanCheck.ts";
import { checkPasskey, makeChallenge, readAssertion } from "../../core/access/passkeys.ts";
import { deviceIdOf } from "../../core/access/devices.ts";
import { authenticate } from "../../core/access/passwords.ts";
import { SIGN_IN, spendToken } from "../../core/access/proofs.ts";
import { rule } from "../../core/rules.ts";
import { closeSession } from "../../core/access/session.ts";
import { noteSupportEntry } from "../../core/access/support.ts";
import { confirmDevice, demandOwnPassword, demandSecondFactor, resendDeviceCode } from "./shared/secondFactor.ts";
import { remindOfConfirmation } from "./signup.rules.ts";

const arrivalOf = <Sent extends Arrival>(sent: Sent) => ({ ...sent, deviceId: deviceIdOf(sent.deviceId) });

rule(AuthService.method.login, async ({ username = "", password = "", captchaToken, ...sent }, context) => {
  const { store } = context;
  const arrival = arrivalOf(sent);
  const { deviceId } = arrival;
  const assertion = readAssertion(password);
  // A passkey needs no second factor, since the device has verified the person.
  if (assertion) {
    return enter(context, context.users.get(checkPasskey(store, username, assertion)), arrival);
  }
  const user = await authenticate(store, username, password, () => isHuman(store, captchaToken), {
    deviceId,
    ip: context.caller.ip,
  });
  if (user.pendingSignup) {
    remindOfConfirmation(context, user);
    throw new Refusal(403, "MISSING_CONFIRMATION", "Confirme seu e-mail para entrar.");
  }
  demandSecondFactor(context, user, deviceId);
  demandOwnPassword(context, user);
  return enter(context, user, arrival);
});

rule(AuthService.method.confirmDevice, ({ username = "", code = "", ...sent }, context) => {
  const arrival = arrivalOf(sent);
  const user = confirmDevice(context, username, code, arrival.deviceId);
  demandOwnPassword(context, user);
  return enter(context, user, arrival);
});

rule(AuthService.method.resendDeviceCode, ({ username = "", deviceId = "" }, context) => {
  resendDeviceCode(context, username, deviceIdOf(deviceId));
  return { msg: "Enviamos um novo código para o seu e-mail." };
});

rule(AuthService.method.passkeyChallenge, ({ email = "" }, { store }) => makeChallenge(store, email));

rule(AuthService.method.deviceState, ({ token = "" }, context) => ({ state: stateOfDevice(context, token) }));

rule(AuthService.method.tokenLogin, ({ token = "", ...sent }, context) => {
  const { subject } = spendToken(context.store, SIGN_IN, token);
  return enter(context, context.users.get(subject), arrivalOf(sent));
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
