/**
 * Whoever is in the register hears by e-mail that another address or phone of his counts, whichever way the staff has changed it:
 * he may be the customer, and the new one somebody else's. Where there was no e-mail, his phone hears of another phone and of the
 * first e-mail.
 */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { companyName } from "../../../src/core/config/companyName.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { asUser, Context } from "../../core/context.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { defineEvent } from "../../core/notifications.ts";
import { sendMail } from "../../core/outbox.ts";
import { followRecords } from "../../core/records.ts";
import { billingMail } from "./shared/contacts.ts";

const addressesIn = ({ contacts = [] }: PersonJson, member: "email" | "phone"): string[] =>
  contacts.flatMap((contact) => contact[member] || []);

const bareOf = { email: (address = "") => address, phone: (address = "") => onlyNumber(address) };

/** Addresses that no longer count. Documents and links go to the first one. */
function formerOf(before: PersonJson, person: PersonJson, member: "email" | "phone"): string[] {
  const bare = bareOf[member];
  const known = addressesIn(person, member).map(bare);
  return addressesIn(before, member).filter(
    (one, place) => !known.includes(bare(one)) || (place === 0 && bare(one) !== known[0]),
  );
}

const more = (name: string): string => `incluiu mais um ${name}`;

/** Whoever registers somebody goes on asking for his contacts: they count as those that the record began with. */
const REGISTERING = 10 * 60_000;
export const isRegistering = ({ userId, fields }: PersonJson, author: string): boolean =>
  userId === author && Date.now() - Date.parse(fields?.createdAt ?? "") < REGISTERING;

const emptied = defineEvent({
  key: "cadastros.pessoa.contatos",
  name: "Clientes que ficaram sem contato",
  description: "Um colega apagou todos os e-mails e telefones de vários clientes no mesmo dia",
  group: "vendas",
  permission: "cadastros.pessoa.exclui",
});

/** A customer without any address is as good as deleted, and one a day is a correction. */
function tellEmptied(context: Context | undefined, name = ""): void {
  if (!context || context.can("cadastros.pessoa.exclui")) return;
  const titleOf = (count: number) =>
    `${context.user.name} apagou os contatos de ${countText(count, "cliente", "clientes")} hoje`;
  countOfDay(context, emptied, { about: "contatos", names: [name], titleOf, callsFrom: 5 });
}

followRecords((store, { typeName }, { org, id, author, before: stored }) => {
  if (typeName !== PersonSchema.typeName || !author.id || !stored) return;
  const [before, person] = [stored as PersonJson, store.get(typeName, org, id)!.data as PersonJson];
  if (isRegistering(before, author.id)) return;
  const context = new Context(store, { orgId: org });
  const tell = (all: Iterable<string>, name: "e-mail" | "telefone", news: string, channel?: "SMS") => {
    const company = companyName(context.orgs.find(org));
    // Without the name, which could be any sentence by now.
    const text = `${company} ${news} no seu cadastro. Se não foi você quem pediu, avise a empresa agora.`;
    const subject =
      news === more(name) ? `Mais um ${name} no cadastro de ${company}` : `Seu ${name} no cadastro de ${company} mudou`;
    for (const to of new Set(all))
      context.afterwards(() => sendMail(context, { ...(channel && { channel }), to, subject, text }));
  };
  const newsOf = (name: string, now: readonly string[]) =>
    now.length ? `passou a usar outro ${name}` : `deixou de usar este ${name}`;
  const [mails, phones] = [addressesIn(person, "email"), addressesIn(person, "phone")];
  const [mail] = addressesIn(before, "email");
  const formerPhones = formerOf(before, person, "phone");
  if (!mails.length && !phones.length && (mail || formerPhones.length))
    tellEmptied(asUser(store, org, author.id), before.name);
  if (!mail) {
    if (mails.length) tell(addressesIn(before, "phone"), "e-mail", "passou a usar um e-mail", "SMS");
    else tell(formerPhones, "telefone", newsOf("telefone", phones), "SMS");
    return;
  }
  const billed = billingMail(before);
  const former = [...formerOf(before, person, "email"), ...(billed === billingMail(person) ? [] : [billed])];
  if (former.length) tell(former, "e-mail", newsOf("e-mail", mails));
  // Links to pay go by phone as well.
  else if (formerPhones.length && phones.length) tell([mail], "telefone", newsOf("telefone", phones));
  // A further one is his as well after a while, like the first.
  else if (addressesIn(before, "email").length < mails.length) tell([mail], "e-mail", more("e-mail"));
  else if (addressesIn(before, "phone").length && addressesIn(before, "phone").length < phones.length)
    tell([mail], "telefone", more("telefone"));
});
