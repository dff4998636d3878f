/**
 * Addresses of people. Anybody can type somebody's telephone or e-mail into a form: only one that the staff entered, or that
 * its owner confirmed, tells who is behind it.
 */
import type { ContactJson, PersonJson } from "#schema/person/person_pb.js";

/** What is known of an address, and holds for this one alone. */
export const proofsOf = {
  email: ["emailVerifiedAt", "emailVouch", "emailClaimed"],
  phone: ["phoneVerifiedAt", "phoneVouch", "phoneClaimed"],
} as const;

/** The contact with an address that the customer typed; what was proven of the one before does not hold for it. */
export function withClaimed(contact: ContactJson, member: "email" | "phone", address: string): ContactJson {
  const bare = (text = "") => text.toLowerCase().replace(member === "phone" ? /\D/g : /\s/g, "");
  if (bare(address) === bare(contact[member])) return { ...contact, [member]: address };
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
