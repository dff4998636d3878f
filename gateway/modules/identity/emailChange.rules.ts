/** Changes the e-mail of an account: the owner confirms from both mailboxes, so that a typo cannot give the account to somebody else. */
import {
  EmailChangeRequestSchema,
  UserService,
  type EmailChangeRequestJson,
  type UserJson,
} from "#schema/user/user_pb.js";
import { isEmail } from "../../../src/core/format/text.ts";
import { demandPace } from "../../core/access/attempts.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { sendMail } from "../../core/outbox.ts";
import { findUser, NEW_PASSWORD } from "../../core/access/passwords.ts";
import { dropTokens, makeCode, spendCode } from "../../core/access/proofs.ts";
import { rule } from "../../core/rules.ts";
import { endFollowing } from "../partner/shared/followed.ts";

const KIND = EmailChangeRequestSchema.typeName;
const MINUTES = 60;

const purposes = {
  EMAIL_CHANGE_CONFIRMATION_TARGET_CURRENT: "email-change-current",
  EMAIL_CHANGE_CONFIRMATION_TARGET_NEW: "email-change-new",
} as const;

function pendingOf({ store, user }: Context): EmailChangeRequestJson | undefined {
  const change = store.get(KIND, "", user.id!)?.data as EmailChangeRequestJson | undefined;
  return change && Date.parse(change.expiresAt!) > Date.now() ? change : undefined;
}

const save = ({ store, user }: Context, change: EmailChangeRequestJson) =>
  store.put(KIND, "", { id: user.id!, data: { ...change } });

function checkAddress(context: Context, newEmail: string, repeated: string): void {
  if (!isEmail(newEmail)) throw invalid("Informe um e-mail válido.", "newEmail");
  if (newEmail !== repeated) throw invalid("Os e-mails não conferem.", "confirmNewEmail");
  if (newEmail === context.user.email) throw invalid("Este já é o seu e-mail.", "newEmail");
  if (findUser(context.store, newEmail)) throw invalid("Este e-mail já é de outra conta.", "newEmail");
}

const normal = (email = "") => email.trim().toLowerCase();

rule(UserService.method.requestEmailChange, ({ newEmail, confirmNewEmail }, context) => {
  const { store, user } = context;
  const address = normal(newEmail);
  checkAddress(context, address, normal(confirmNewEmail));
  const text = "Muitos pedidos de troca em uma hora. Tente de novo mais tarde.";
  demandPace(`email change ${user.id}`, 5, { minutes: 60, text });
  const expiresAt = new Date(Date.now() + MINUTES * 60_000).toISOString();
  const change = {
    id: user.id,
    currentEmail: user.email,
    newEmail: address,
    currentConfirmed: false,
    newConfirmed: false,
    expiresAt,
  };
  const tell = (to: string, purpose: string, text: string) =>
    sendMail(context, {
      to,
      subject: "Troca de e-mail",
      text: `Olá, ${user.name}.\n\n${text}`,
      code: makeCode(store, purpose, user.id!, MINUTES),
    });
  context.transaction(() => {
    save(context, change);
    const warning = "Se não foi você, não informe este código a ninguém e troque a sua senha.";
    tell(
      user.email!,
      purposes.EMAIL_CHANGE_CONFIRMATION_TARGET_CURRENT,
      `Sua conta vai passar para ${address}. Confirme com este código. ${warning}`,
    );
    tell(
      address,
      purposes.EMAIL_CHANGE_CONFIRMATION_TARGET_NEW,
      "Com este código você confirma que este e-mail é seu.",
    );
  });
  return { emailChangeRequest: change };
});

function finish(context: Context, { newEmail = "" }: EmailChangeRequestJson): void {
  const user: UserJson = context.users.get(context.user.id!);
  // Check again: somebody may have signed up with this e-mail meanwhile.
  if (findUser(context.store, newEmail)) throw invalid("Este e-mail já é de outra conta.");
  const username = user.username === user.email ? newEmail : user.username;
  context.transaction(() => {
    context.users.update(user.id!, { ...user, email: newEmail, username });
    // Revoke links for a new password that were sent to the old mailbox.
    dropTokens(context.store, NEW_PASSWORD, user.id!);
    // End accesses as an accountant, which companies gave to the old address.
    endFollowing(context, user);
  });
  context.store.remove(KIND, "", user.id!);
}

rule(
  UserService.method.confirmEmailChange,
  ({ target = "EMAIL_CHANGE_CONFIRMATION_TARGET_CURRENT", code = "" }, context) => {
    const pending = pendingOf(context);
    if (!pending) throw notFound("A troca de e-mail venceu. Comece de novo.");
    spendCode(context.store, purposes[target], context.user.id!, code);
    const isNew = target === "EMAIL_CHANGE_CONFIRMATION_TARGET_NEW";
    const change = { ...pending, ...(isNew ? { newConfirmed: true } : { currentConfirmed: true }) };
    if (change.newConfirmed && change.currentConfirmed) finish(context, change);
    else save(context, change);
    return { emailChangeRequest: change };
  },
);

rule(UserService.method.getPendingEmailChange, (_request, context) => ({ emailChangeRequest: pendingOf(context) }));
