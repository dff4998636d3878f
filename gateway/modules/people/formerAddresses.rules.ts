/**
 * Whoever had an e-mail address in the register until now hears that another one counts, whichever way the staff has changed it:
 * he may be the customer, and the new address somebody else's. So does a phone where there was no e-mail.
 */
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { CashbackSchema } from "#schema/contacashback/conta_cashback_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { Context } from "../../core/context.ts";
import { sendMail } from "../../core/outbox.ts";
import { followRecords } from "../../core/records.ts";
import { settledAccount } from "../titles/shared/cashback.ts";
import { hasBoughtOnCredit } from "../titles/shared/titles.ts";

const addressesIn = ({ contacts = [] }: PersonJson, member: "email" | "phone"): string[] =>
  contacts.flatMap((contact) => contact[member] || []);

/** Whether somebody else could spend what is his, or owe in his name. Other people may correct a phone without a word. */
const hasCredit = (context: Context, personId: string): boolean =>
  hasBoughtOnCredit(context, personId) ||
  context.records(CartaCreditoSchema).exists({ match: { "pessoa.id": personId, situacao: "ABERTA" } }) ||
  context
    .records(CashbackSchema)
    .list({ match: { personId } })
    .some((account) => Number(settledAccount(account).balance) > 0);

followRecords((store, { typeName }, { org, id, author, before }) => {
  if (typeName !== PersonSchema.typeName || !author.id || !before) return;
  const member = addressesIn(before, "email").length ? "email" : "phone";
  const was = addressesIn(before, member);
  const now = addressesIn(store.get(typeName, org, id)!.data as PersonJson, member);
  const bare = (address = "") => (member === "phone" ? address.replace(/\D/g, "") : address);
  const known = now.map(bare);
  // Documents and links go to the first one.
  const former = was.filter((one, place) => !known.includes(bare(one)) || (place === 0 && bare(one) !== known[0]));
  if (!former.length) return;
  const context = new Context(store, { orgId: org });
  const isPhone = member === "phone";
  if (isPhone && !hasCredit(context, id)) return;
  const company = companyName(context.orgs.get(org));
  const name = isPhone ? "telefone" : "e-mail";
  const news = now.length ? `passou a usar outro ${name}` : `deixou de usar este ${name}`;
  const text = `${company} ${news} no cadastro de ${(before as PersonJson).name}. Se não foi você quem pediu, avise a empresa agora.`;
  const subject = `Seu ${name} no cadastro de ${company} mudou`;
  for (const to of new Set(former))
    context.afterwards(() => sendMail(context, { ...(isPhone && { channel: "SMS" }), to, subject, text }));
});
