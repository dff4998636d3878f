/**
 * Whoever had an e-mail address in the register until now hears that another one counts, whichever way the staff has changed it:
 * he may be the customer, and the new address somebody else's. Where there was none, his phone hears of another phone and of the
 * first e-mail.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { Context } from "../../core/context.ts";
import { sendMail } from "../../core/outbox.ts";
import { followRecords } from "../../core/records.ts";

const addressesIn = ({ contacts = [] }: PersonJson, member: "email" | "phone"): string[] =>
  contacts.flatMap((contact) => contact[member] || []);

/** Who gets the boletos and charges. */
const billedAt = ({ contacts = [] }: PersonJson): string | undefined =>
  (contacts.find(({ email, receivesBilling }) => email && receivesBilling) ?? contacts.find(({ email }) => email))
    ?.email;

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !author.id || !before) return;
  const person = store.get(typeName, org, id)!.data as PersonJson;
  const member = addressesIn(before, "email").length ? "email" : "phone";
  const [was, now] = [before, person].map((one) => addressesIn(one, member)) as [string[], string[]];
  const bare = (address = "") => (member === "phone" ? address.replace(/\D/g, "") : address);
  const known = now.map(bare);
  // Documents and links go to the first one.
  const former = was.filter((one, place) => !known.includes(bare(one)) || (place === 0 && bare(one) !== known[0]));
  const isPhone = member === "phone";
  const [firstMail] = isPhone ? addressesIn(person, "email") : [];
  const told = new Set(firstMail ? was : former);
  const billed = billedAt(before);
  if (billed && billed !== billedAt(person)) told.add(billed);
  if (!told.size) return;
  const context = new Context(store, { orgId: org });
  const company = companyName(context.orgs.get(org));
  const name = isPhone && !firstMail ? "telefone" : "e-mail";
  const other = now.length ? `passou a usar outro ${name}` : `deixou de usar este ${name}`;
  const news = firstMail ? `passou a usar o e-mail ${firstMail}` : other;
  const text = `${company} ${news} no cadastro de ${(before as PersonJson).name}. Se não foi você quem pediu, avise a empresa agora.`;
  const subject = `Seu ${name} no cadastro de ${company} mudou`;
  for (const to of told)
    context.afterwards(() => sendMail(context, { ...(isPhone && { channel: "SMS" }), to, subject, text }));
});
