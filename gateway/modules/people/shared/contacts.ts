/**
 * E-mail addresses and phone numbers of people. Anybody can type somebody else's into a form, so only those entered by the staff or confirmed by
 * the owner identify a person.
 */
import { PersonSchema, type ContactJson, type PersonJson } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { phoneDigits } from "../../../../src/modules/messages/shared/addresses.ts";
import { billedAddress } from "../../../../src/modules/people/shared/billedAddress.ts";
import { Context, isPortalAuthor } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

/** The name by which to greet: of a company its contact's, and its own as a whole only if there is none. */
export function greetingName({ name = "", cpfCnpj = "", contacts = [] }: PersonJson): string {
  const { length } = onlyCpfCnpj(cpfCnpj);
  const contact =
    length === 11 ? "" : contacts.map((one) => one.name?.trim()).find((own) => own && own !== name.trim());
  const [first = ""] = (contact || name).trim().split(/\s+/);
  return length === 14 && !contact ? name.trim() : first;
}

/** Where a person gets boletos and charges: the e-mail address for them, else the first one. */
export const billingMail = ({ contacts }: PersonJson = {}): string => billedAddress(contacts, "email");

/** Members with confirmations, which are valid for one address only. */
export const proofsOf = {
  email: ["emailVerifiedAt", "emailVouch", "emailClaimed"],
  phone: ["phoneVerifiedAt", "phoneVouch", "phoneClaimed"],
} as const;

/** Keeps confirmations of a contact only for unchanged addresses. */
export const withOwnProofs = (contact: ContactJson, stored: ContactJson | undefined): ContactJson => {
  const isSame = (member: "email" | "phone") => Boolean(contact[member]) && contact[member] === stored?.[member];
  const proofs = (["email", "phone"] as const).flatMap((member) =>
    proofsOf[member].map((proof) => [proof, isSame(member) ? stored?.[proof] : undefined]),
  );
  return { ...contact, ...Object.fromEntries(proofs) };
};

const bareOf = (address = "", member: "email" | "phone"): string =>
  member === "phone" ? phoneDigits(address) : address.toLowerCase().replace(/\s/g, "");

export const hasAddress = ({ contacts = [] }: PersonJson, member: "email" | "phone", address: string): boolean =>
  contacts.some((contact) => bareOf(contact[member], member) === bareOf(address, member));

/**
 * The customer's current address for one in a document. If the register had the old one, he gave it up, and it may belong to somebody else now.
 * One typed for the document only stays, as does one that he has used since himself (`seenAt`).
 */
export function addressNow(
  context: Context,
  personId = "",
  member: "email" | "phone",
  address = "",
  seenAt = "",
): string {
  const people = context.records(PersonSchema);
  const person = personId && address ? people.find(personId) : undefined;
  const has = (one: PersonJson) => hasAddress(one, member, address);
  if (!person || has(person)) return address;
  const versions = people.versions(personId);
  const last = versions.findIndex(({ data }) => has(data as PersonJson));
  if (last < 0 || (versions[last - 1]?.at ?? "9") <= seenAt) return address;
  return person.contacts?.find((contact) => contact[member])?.[member] ?? "";
}

/** For so long an address that the staff has typed proves nothing; its former owner was told, and may object. */
const TRIAL_DAYS = 30;
const DAY = 86_400_000;
const trusted = (): string => new Date(Date.now() - TRIAL_DAYS * DAY).toISOString();

/**
 * The address by which a person proves who he is where nobody looks on: links to accounts and signatures go there. Whoever may
 * change people could otherwise become any of them. It is the one that his record began with, that he has given in the portal
 * himself, or that has stood there long enough; nothing if there is none.
 */
export function provenAddress(context: Context, person: PersonJson, member: "email" | "phone"): string {
  const addressOf = ({ contacts = [] }: PersonJson) => contacts.map((contact) => contact[member]).find(Boolean) ?? "";
  const versions = context.records(PersonSchema).versions(person.id!);
  // What a visitor typed for himself when his record was made.
  const isTyped = ({ contacts = [] }: PersonJson, address: string) =>
    contacts.some((contact) => contact[member] === address) &&
    !isBehind({ contacts }, member, (one) => one === address);
  for (const [place, version] of versions.entries()) {
    const { at, data } = version;
    const address = addressOf(data as PersonJson);
    const before = versions[place + 1];
    if (!address || (before && addressOf(before.data as PersonJson) === address)) continue;
    if (!before && isTyped(data as PersonJson, address)) return isTyped(person, address) ? "" : address;
    if (!before || at <= trusted() || isPortalAuthor(version)) return address;
  }
  const now = addressOf(person);
  return versions.length || isTyped(person, now) ? "" : now;
}

/** The version with which the register got this address, and the one before. */
function entryOf(context: Context, { id = "" }: PersonJson, member: "email" | "phone", address: string) {
  const versions = context.records(PersonSchema).versions(id);
  const place = versions.findLastIndex(({ data }) =>
    (data as PersonJson).contacts?.some((contact) => contact[member] === address),
  );
  return { entry: versions[place], before: versions[place + 1] };
}

/** Who has entered the first address of somebody who had been in the register without any, and so could not object. */
export function authorOfFirst(context: Context, person: PersonJson, email: string): string {
  const { entry, before } = entryOf(context, person, "email", email);
  const had = (before?.data as PersonJson | undefined)?.contacts?.some((contact) => contact.email || contact.phone);
  return before && !had ? (entry?.userId ?? "") : "";
}

/**
 * Who has entered this address: towards him it proves nothing. One from the portal is worth no more than the mailbox that has
 * opened it.
 */
export function authorOf(context: Context, person: PersonJson, member: "email" | "phone", address: string): string {
  const { entry, before } = entryOf(context, person, member, address);
  const opener = entry && isPortalAuthor(entry) ? (before?.data as PersonJson | undefined)?.contacts : undefined;
  const mailbox = opener?.map(({ email }) => email).find(Boolean);
  return mailbox ? authorOf(context, person, "email", mailbox) : (entry?.userId ?? "");
}

/**
 * Where a person hears what was done in his name. An e-mail that a seller has typed may be the seller's own, so for so many days
 * the phone of the same record hears it too.
 */
export function addressesOf(
  context: Context,
  person: PersonJson,
  days = TRIAL_DAYS,
): { to: string; channel?: "SMS" }[] {
  const [email, phone] = [provenAddress(context, person, "email"), provenAddress(context, person, "phone")];
  const isTried = () => {
    const { entry } = entryOf(context, person, "email", email);
    if (!entry?.userId || Date.parse(entry.at) < Date.now() - days * DAY) return true;
    const user = context.users.find(entry.userId);
    // Who may give credit needs no mailbox for it.
    return Boolean(user) && new Context(context.store, { user, orgId: context.orgId }).can("cadastros.pessoa.credito");
  };
  return [
    ...(email ? [{ to: email }] : []),
    ...(phone && (!email || !isTried()) ? [{ to: phone, channel: "SMS" as const }] : []),
  ];
}

/**
 * Whether whoever writes from an address that passes the test is this person. One that the staff has changed lately proves
 * nothing, as in `provenAddress`; here each of his addresses counts, also further ones.
 */
export function isProvenBy(
  context: Context,
  person: PersonJson,
  member: "email" | "phone",
  test: (address: string) => boolean,
): boolean {
  if (!isBehind(person, member, test)) return false;
  const versions = context.records(PersonSchema).versions(person.id!);
  const before = versions.findIndex(({ data }) => !isBehind(data as PersonJson, member, test));
  const since = versions[before - 1];
  return !since || since.at <= trusted() || isPortalAuthor(since);
}

/** Documents name the address that their customer had then: they are not sent to one that he gave up. */
export function demandOwnAddress(
  context: Context,
  { id, nome }: { id?: string; nome?: string },
  member: "email" | "phone",
  address = "",
): void {
  const now = addressNow(context, id, member, address);
  if (now === address) return;
  const news = now ? `, que agora tem ${now}. Troque o contato` : ". Informe outro";
  throw invalid(`${address} não está mais no cadastro de ${nome || "quem recebe"}${news} e envie de novo.`, member);
}

/** Sets an address typed by the customer, without the confirmation of the former one. */
export function withClaimed(contact: ContactJson, member: "email" | "phone", address: string): ContactJson {
  if (bareOf(address, member) === bareOf(contact[member], member)) return { ...contact, [member]: address };
  const [verifiedAt, vouch, claimed] = proofsOf[member];
  return { ...contact, [member]: address, [verifiedAt]: undefined, [vouch]: undefined, [claimed]: Boolean(address) };
}

/** Whether a confirmed address of the person passes the test. */
export const isBehind = (
  { contacts = [] }: PersonJson,
  member: "email" | "phone",
  test: (address: string) => boolean,
): boolean => {
  const [verifiedAt, vouch, claimed] = proofsOf[member];
  return contacts.some(
    (contact) =>
      test(contact[member] ?? "") && (!contact[claimed] || Boolean(contact[verifiedAt]) || Boolean(contact[vouch])),
  );
};
