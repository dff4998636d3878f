/**
 * Whoever had an e-mail address in the register until now hears that another one counts, whichever way the staff has changed it:
 * he may be the customer, and the new address somebody else's.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { Context } from "../../core/context.ts";
import { sendMail } from "../../core/outbox.ts";
import { followRecords } from "../../core/records.ts";

const emailsOf = ({ contacts = [] }: PersonJson): string[] => contacts.flatMap(({ email }) => email || []);

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !author.id || !before) return;
  const was = emailsOf(before);
  const now = emailsOf(store.get(typeName, org, id)!.data as PersonJson);
  // Documents and links go to the first one.
  const former = was.filter((email, place) => !now.includes(email) || (place === 0 && email !== now[0]));
  if (!former.length) return;
  const context = new Context(store, { orgId: org });
  const company = companyName(context.orgs.get(org));
  const news = now.length ? "passou a usar outro e-mail" : "deixou de usar este e-mail";
  const text = `${company} ${news} no cadastro de ${(before as PersonJson).name}. Se não foi você quem pediu, avise a empresa agora.`;
  for (const to of new Set(former))
    context.afterwards(() => sendMail(context, { to, subject: `Seu e-mail no cadastro de ${company} mudou`, text }));
});
