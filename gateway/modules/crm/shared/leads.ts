/** Leads are people with the role "lead", known by their document, e-mail or phone. */
import { PersonSchema, type ContactJson, type PersonJson } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { isEmailAddress, isPhoneNumber, phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import { joinTags } from "../../../../src/modules/people/shared/roles.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { newId } from "../../../core/records.ts";
import { withClaimed } from "../../people/shared/contacts.ts";
import { createDeal, openDealsOf } from "./deals.ts";

export interface Lead {
  name: string;
  companyName?: string;
  document?: string;
  email?: string;
  phone?: string;
  notes?: string;
  /** Further contacts of the lead, added only by users. */
  people?: readonly Reached[];
}

interface Reached {
  name?: string;
  email?: string;
  phone?: string;
}

const contactOf = ({ name = "", email = "", phone = "" }: Reached): ContactJson => ({
  id: newId(),
  name: name.trim().slice(0, 120),
  email: isEmailAddress(email.trim()) ? email.trim() : "",
  phone: isPhoneNumber(phone) ? phoneDigits(phone) : "",
});

/** Adds people who are not among the contacts yet. */
function withPeople(contacts: readonly ContactJson[], people: readonly Reached[] = []): ContactJson[] {
  const result = [...contacts];
  for (const contact of people.map(contactOf)) {
    const isSame = (known: ContactJson) =>
      (contact.email && known.email?.trim().toLowerCase() === contact.email.toLowerCase()) ||
      (contact.phone && phoneDigits(known.phone) === contact.phone);
    if ((contact.email || contact.phone) && !result.some(isSame)) result.push(contact);
  }
  return result;
}

const firstName = (name = "") => fold(name.trim().split(/\s+/)[0] ?? "");

/** Whether the lead is called like the person or one of his contacts. */
function isCalledLike({ name = "", contacts = [] }: PersonJson, lead: Lead): boolean {
  const own = new Set([name, ...contacts.map((contact) => contact.name)].map(firstName).filter(Boolean));
  return [lead.name, lead.companyName].some((one) => own.has(firstName(one)));
}

function knownPerson(context: Context, lead: Lead): PersonJson | undefined {
  const { document = "", email = "", phone = "" } = lead;
  const people = context.records(PersonSchema);
  const bare = onlyCpfCnpj(document);
  if (bare) {
    const found = people.first({ match: { cpfCnpj: bare } });
    if (found) return found;
  }
  // Different companies may share an address, such as their accountant's: a person with another CPF or CNPJ is not the same.
  const mayBe = ({ cpfCnpj = "" }: PersonJson) => !bare || !cpfCnpj || onlyCpfCnpj(cpfCnpj) === bare;
  const address = email.trim().toLowerCase();
  if (isEmailAddress(address)) {
    const found = people
      .list({ main: address, limit: 50 })
      .find(
        (person) =>
          mayBe(person) && person.contacts?.some((contact) => contact.email?.trim().toLowerCase() === address),
      );
    if (found) return found;
  }
  const digits = phoneDigits(phone);
  // Families and companies share a telephone: whoever has another name and an e-mail of his own is somebody else.
  const isSame = (person: PersonJson) => mayBe(person) && (!isEmailAddress(address) || isCalledLike(person, lead));
  // Search by the last four digits, which stand together in every notation.
  const found = isPhoneNumber(phone)
    ? people
        .list({ main: digits.slice(-4), limit: 2000 })
        .filter((person) => isSame(person) && person.contacts?.some((contact) => phoneDigits(contact.phone) === digits))
    : [];
  return found.find((person) => isCalledLike(person, lead)) ?? found[0];
}

interface TakenLead {
  person: PersonJson;
  isNew: boolean;
  /** Name and addresses of the lead that are not in the person's record. */
  untold: string;
  /** The known address from which the lead came. */
  contactEmail?: string;
}

/**
 * Finds or creates the person of a lead, without overwriting data. Passwords and bills are sent to a person's addresses, so
 * only users add one to a known person; those given by strangers are noted in the deal.
 */
export function takeLead(context: Context, lead: Lead, { mayAdd = false } = {}): TakenLead {
  const name = (lead.companyName || lead.name).trim().slice(0, 120);
  const email = isEmailAddress(lead.email?.trim() ?? "") ? lead.email!.trim() : "";
  const phone = isPhoneNumber(lead.phone ?? "") ? phoneDigits(lead.phone) : "";
  const document = onlyCpfCnpj(lead.document ?? "");
  if (!name && !email && !phone) throw invalid("O lead veio sem nome, e-mail e telefone.");
  const people = context.records(PersonSchema);
  const known = knownPerson(context, lead);
  if (known) {
    const { contacts = [] } = known;
    const has = (member: "email" | "phone") => contacts.some((contact) => contact[member]);
    const isMore = (email && !has("email")) || (phone && !has("phone"));
    if (!mayAdd || (!isMore && withPeople(contacts, lead.people).length === contacts.length)) {
      const isKnown = (address: string) =>
        contacts.some((one) => one.email?.trim().toLowerCase() === address || phoneDigits(one.phone) === address);
      const stranger = lead.name && !isCalledLike(known, lead) ? lead.name.trim().slice(0, 120) : "";
      const news = [email.toLowerCase(), phone].filter((address) => address && !isKnown(address));
      const contactEmail = email && isKnown(email.toLowerCase()) ? email.toLowerCase() : undefined;
      return { person: known, isNew: false, untold: [stranger, ...news].filter(Boolean).join(", "), contactEmail };
    }
    const more = withPeople(isMore ? [...contacts, contactOf(lead)] : contacts, lead.people);
    const person = people.update(known.id!, { ...known, contacts: more });
    return { person, isNew: false, untold: "" };
  }
  const contact = contactOf(lead);
  const claimed = withClaimed({ ...contact, phone: "" }, "phone", phone);
  const person = people.create({
    name: name || email || phone,
    cpfCnpj: document.length === 11 || document.length === 14 ? document : "",
    status: "PERSON_STATUS_ACTIVE",
    tags: joinTags(["lead"], []),
    obs: lead.notes?.slice(0, 1000),
    contacts: withPeople(email || phone ? [mayAdd ? contact : claimed] : [], mayAdd ? lead.people : []),
  });
  return { person, isNew: true, untold: "" };
}

interface DealWish {
  pipelineId?: string;
  stageId?: string;
  title?: string;
  content?: string;
  amount?: number;
  responsibleId?: string;
  responsibleName?: string;
  campaignName?: string;
  contactEmail?: string;
}

/** Creates a deal for a lead; nothing if the person has an open one in the funnel. */
export function dealForLead(
  context: Context,
  person: PersonJson,
  { pipelineId, title, content, ...data }: DealWish,
): boolean {
  if (openDealsOf(context, person.id!).some(({ dealData }) => dealData?.pipelineId === pipelineId)) return false;
  createDeal(context, {
    title: title || person.name!,
    content,
    // He came by a form or an ad, and wrote on no channel.
    channel: "CHANNEL_UNSPECIFIED",
    dealData: { ...data, pipelineId, personId: person.id, personName: person.name },
  });
  return true;
}
