/** Somebody's page may stand open for a moment: whoever gets a new way to sign in hears of it, in case it is not his own. */
import type { UserJson } from "#schema/user/user_pb.js";
import { describeBrowser } from "../../../core/access/devices.ts";
import type { Context } from "../../../core/context.ts";
import { sendMail } from "../../../core/outbox.ts";

/** `what`: "Uma chave de acesso (digital ou rosto)". */
export function tellNewAccess(context: Context, { name, email }: UserJson, what: string): void {
  const { user, caller } = context;
  if (!email) return;
  context.afterwards(() =>
    sendMail(context, {
      to: email,
      subject: "Há uma nova forma de entrar na sua conta",
      text:
        `Olá, ${name}.\n\n${what} passou a valer para a sua conta, por ${user.name}, em ${describeBrowser(caller.browser)}.\n\n` +
        "Se você não sabe disso, remova-a em Segurança, troque a sua senha e avise a empresa.",
    }),
  );
}
