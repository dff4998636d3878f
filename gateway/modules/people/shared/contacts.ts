/**
 * Addresses of people. Anybody can type somebody's telephone or e-mail into a form: only one that the staff entered, or that
 * its owner confirmed, tells who is behind it.
 */
import { PersonSchema, type ContactJson, type PersonJson } from "#schema/person/person_pb.js";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";

/** What is known of an address, and holds for this one alone. */
export const proofsOf = {
  email: ["emailVerifiedAt", "emailVouch", "emailClaimed"],
  phone: ["phoneVerifiedAt", "phoneVouch", "phoneClaimed"],
} as const;

const bareOf = (address = "", member: "email" | "phone"): string =>
  address.toLowerCase().replace(member === "phone" ? /\D/g : /\s/g, "");

/**
 * Where a customer is reached today whom a document knows by this address. One that the register had and has no more he gave up:
 * it may be somebody else's by now. What was typed for the document alone stays.
 */
export function addressNow(context: Context, personId = "", member: "email" | "phone", address = ""): string {
  const people = context.records(PersonSchema);
  const person = personId && address ? people.find(personId) : undefined;
  const has = ({ contacts = [] }: PersonJson) =>
    contacts.some((contact) => bareOf(contact[member], member) === bareOf(address, member));
  if (!person || has(person) || !people.versions(personId).some(({ data }) => has(data as PersonJson))) return address;
  return person.contacts?.find((contact) => contact[member])?.[member] ?? "";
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

/** The contact with an address that the customer typed; what was proven of the one before does not hold for it. */
export function withClaimed(contact: ContactJson, member: "email" | "phone", address: string): ContactJson {
  if (bareOf(address, member) === bareOf(contact[member], member)) return { ...contact, [member]: address };
  const [verifiedAt, vouch, claimed] = proofsOf[member];
  return { ...contact, [member]: address, [verifiedAt]: undefined, [vouch]: undefined, [claimed]: Boolean(address) };
}

/** Whether the person is behind one of the addresses for which the test holds. */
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
