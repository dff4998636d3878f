/** Who may read the company's customers may also take them along: whoever looks after its users hears of it by mail. */
import { companyName } from "../../src/core/config/companyName.ts";
import { isWithinPace } from "./access/attempts.ts";
import { Context } from "./context.ts";
import { members } from "./notifications.ts";
import { sendMail } from "./outbox.ts";

const KEEPER = "sistema.usuario.altera";
/** Smaller files are everyday work. */
const MANY = 200;

/** `what` is in the file: "o cadastro de 900 pessoas". Reports run in threads that write nothing, but mails go out from there. */
export function tellTakenAlong(context: Context, what: string, count: number): void {
  const { store, orgId, caller } = context;
  if (!caller.user || count < MANY || context.can(KEEPER)) return;
  if (!isWithinPace(`taken along ${orgId} ${caller.user.id}`, 5, { minutes: 60 })) return;
  const company = companyName(context.orgs.get(orgId));
  const subject = `${caller.user.name} baixou dados de ${company}`;
  const text = `${caller.user.name} baixou um arquivo com ${what}. Se você não sabe para quê, pergunte, e confira o grupo de usuários.`;
  const keepers = members(context).filter((user) => new Context(store, { user, orgId }).can(KEEPER));
  const mails = keepers.flatMap(({ email }) => (email ? [{ to: email, subject, text }] : []));
  if (mails.length) sendMail(context, ...mails);
}
