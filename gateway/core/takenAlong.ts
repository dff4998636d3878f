/** Who may read the company's customers may also take them along: whoever looks after its users hears of it by mail. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { companyName } from "../../src/core/config/companyName.ts";
import { isWithinPace } from "./access/attempts.ts";
import { Context } from "./context.ts";
import { members } from "./notifications.ts";
import { sendMail } from "./outbox.ts";

const KEEPER = "sistema.usuario.altera";
/** Smaller files are everyday work. */
export const MANY = 200;

/** `what` is in the file: "o cadastro de 900 pessoas". Reports run in threads that write nothing, but mails go out from there. */
export function tellTakenAlong(context: Context, what: string, count: number): void {
  const { orgId, caller } = context;
  if (!caller.user || count < MANY || context.can(KEEPER)) return;
  if (!isWithinPace(`taken along ${orgId} ${caller.user.id}`, 5, { minutes: 60 })) return;
  const company = companyName(context.orgs.get(orgId));
  tellKeepers(context, `${caller.user.name} baixou dados de ${company}`, `baixou um arquivo com ${what}`);
}

const isSame = (email = "", address = ""): boolean => email.toLowerCase() === address.toLowerCase();

export const isAccountants = (context: Context, address = ""): boolean =>
  address !== "" && isSame(context.records(ConfigSchema).find(context.orgId)?.dfe?.contador?.email, address);

/** Reports that go to an address of nobody who works here, nor the accountant's, now or by themselves from now on. */
export function tellSentOutside(context: Context, report: string, address: string, done = "agendou"): void {
  const { caller } = context;
  const isOurs = isAccountants(context, address) || members(context).some(({ email }) => isSame(email, address));
  if (!caller.user || isOurs || context.can(KEEPER)) return;
  tellKeepers(
    context,
    `${caller.user.name} ${done} um relatório para fora da empresa`,
    `${done} o relatório "${report}" para ${address}, que não é de ninguém da equipe`,
  );
}

function tellKeepers(context: Context, subject: string, done: string): void {
  const { store, orgId, user } = context;
  const text = `${user.name} ${done}. Se você não sabe para quê, pergunte, e confira o grupo de usuários.`;
  const keepers = members(context).filter((user) => new Context(store, { user, orgId }).can(KEEPER));
  const mails = keepers.flatMap(({ email }) => (email ? [{ to: email, subject, text }] : []));
  if (mails.length) sendMail(context, ...mails);
}
