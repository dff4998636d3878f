/** Where people get boletos and charges. */
import type { ContactJson } from "#schema/person/person_pb.js";

/** The address of the contact who receives charges, else the first one. */
export function billedAddress(contacts: readonly ContactJson[] = [], member: "email" | "phone"): string {
  const reached = contacts.filter((contact) => contact[member]?.trim());
  return (reached.find(({ receivesBilling }) => receivesBilling) ?? reached[0])?.[member]?.trim() ?? "";
}
