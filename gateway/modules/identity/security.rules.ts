/** Second factor, passkeys and password of an account, for its owner and for administrators. */
import { SecurityService } from "#schema/user/security_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { demandAccount } from "./authority.ts";
import type { Context } from "../../core/context.ts";
import { brandOf } from "./shared/brand.ts";
import { colleague } from "./shared/members.ts";
import { dropPasskey, savePasskey } from "../../core/access/passkeys.ts";
import { confirmPassword, newCredential, replacePassword } from "../../core/access/passwords.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { tellNewAccess } from "./shared/newAccess.ts";
import { confirmTotp, dropTotp, startTotp } from "./shared/totp.ts";
import { deviceIdOf } from "../../core/access/devices.ts";

/**
 * The existing settings are spread before the new value, so the other security settings are
 * carried over and a user without any gets an object with just this one.
 */
function setEmailedCode(context: Context, user: UserJson, twoFactorAuthEnabled: boolean): void {
  context.users.update(user.id!, { ...user, securitySettings: { ...user.securitySettings, twoFactorAuthEnabled } });
}

// A missing `userId`, or the caller's own, takes the lower path, and a missing `enabled` counts as
// switching off.
rule(SecurityService.method.setTwoFactor, async ({ userId, enabled = false, password = "" }, context) => {
  const { store, user } = context;
  if (userId && userId !== user.id) {
    // `colleague` refuses people outside the company and those who have not accepted their
    // invitation, before the authority over the account is checked.
    const other = colleague(context, userId);
    demandAccount(context, other);
    // Remove the authenticator app too, since a user who has lost his phone cannot.
    if (!enabled) dropTotp(store, userId);
    setEmailedCode(context, other, enabled);
    return {
      msg: enabled
        ? `${other.name} confirma cada dispositivo novo com um código.`
        : `${other.name} entra só com a senha.`,
    };
  }
  // The password is asked only for switching off. It is awaited before the write, so a refusal
  // leaves the setting as it was.
  if (!enabled) await confirmPassword(store, user, password);
  // Reads the user again, because the password check may have waited meanwhile and
  // `setEmailedCode` writes back the whole record that it gets.
  setEmailedCode(context, context.users.get(user.id!), enabled);
  return { msg: enabled ? "Verificação em duas etapas ativada." : "Verificação em duas etapas desativada." };
});

rule(SecurityService.method.setupTotp, (_request, context) => {
  const org = context.orgs.find(context.orgId);
  // The name passed is undefined when the company is not found or its reseller has no active
  // brand.
  return startTotp(context.store, context.user, org && brandOf(context, org)?.systemName);
});

rule(SecurityService.method.confirmTotp, ({ code = "" }, { store, user }) => {
  confirmTotp(store, user.id!, code);
  return { msg: "Aplicativo autenticador ativado." };
});

rule(SecurityService.method.disableTotp, async ({ password = "" }, { store, user }) => {
  // Must come before `dropTotp`: a wrong password throws here and the authenticator stays.
  await confirmPassword(store, user, password);
  dropTotp(store, user.id!);
  return { msg: "Aplicativo autenticador desativado." };
});

/** So long after a sign-in its page is surely still in the hands of whoever knows the password. */
const JUST_SIGNED_IN = 15 * 60_000;

/** Whoever finds the page of a colleague open would sign in as him with his own finger from then on. */
function demandRecentSignIn({ caller: { session } }: Context): void {
  // A session without a creation time counts as created in 1970 and is refused. After a sign-in at
  // 10:00 a passkey can be added until 10:15.
  if (Date.now() - (session?.createdAt ?? 0) > JUST_SIGNED_IN)
    throw invalid("Para sua segurança, saia, entre de novo com a sua senha e ative a digital logo em seguida.");
}

// The presence of `credentialId` chooses the action: with it the passkey is saved, without it the
// device's passkey is dropped.
rule(SecurityService.method.setDevicePasskey, ({ deviceId: secret, credentialId = "", ...given }, context) => {
  const { store, user } = context;
  // Both branches use this derived id, so the passkey that is dropped is the one saved for the
  // same device.
  const deviceId = deviceIdOf(secret);
  const { publicKey = "", clientDataJson = "", token = "", rpId = "" } = given;
  if (credentialId) {
    // Only adding a passkey needs a recent sign-in; dropping one works at any age of the session.
    demandRecentSignIn(context);
    savePasskey(store, user, { deviceId, credentialId, publicKey, clientDataJson, token, rpId });
    tellNewAccess(context, user, "Uma chave de acesso, por digital ou rosto,");
  } else dropPasskey(store, user.id!, deviceId);
  return {};
});

rule(
  SecurityService.method.changePassword,
  async ({ userId, currentPassword = "", newPassword = "", repeatedNewPassword }, context) => {
    const { store, user } = context;
    const isOwn = !userId || userId === user.id;
    const subject = isOwn ? user : colleague(context, userId);
    if (!isOwn) demandAccount(context, subject);
    // This is the caller's password even when the subject is a colleague: an administrator
    // confirms with his own.
    await confirmPassword(store, user, currentPassword);
    // Built before anything is replaced, so a new password that is refused here leaves the old one
    // in force.
    const credential = await newCredential(newPassword, repeatedNewPassword);
    // The last argument is true when somebody else sets the password, false for one's own.
    replacePassword(context, subject.id!, credential, !isOwn);
    return {};
  },
);
