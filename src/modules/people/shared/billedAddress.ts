/** Where people get boletos and charges. */
import type { ContactJson } from "#schema/person/person_pb.js";
import { isMobileNumber } from "../../messages/shared/addresses.ts";

/**
 * The phone that messages reach: where that of the house stands first, the customer's mobile beside it. One with a name of its own
 * is somebody else's, such as a colleague's.
 */
export function messagePhone(contacts: readonly ContactJson[] = []): string {
  const [first, ...others] = contacts.filter(({ phone }) => phone?.trim());
  const isHis = ({ name }: ContactJson) => !name?.trim() || name.trim() === first?.name?.trim();
  const mobile = isMobileNumber(first?.phone ?? "")
    ? first
    : others.find((one) => isHis(one) && isMobileNumber(one.phone!));
  return (mobile ?? first)?.phone?.trim() ?? "";
}

/** The address of the contact who receives charges, else the first one. */
export function billedAddress(contacts: readonly ContactJson[] = [], member: "email" | "phone"): string {
  const reached = contacts.filter((contact) => contact[member]?.trim());
  const chosen = reached.find(({ receivesBilling }) => receivesBilling);
  if (!chosen && member === "phone") return messagePhone(contacts);
  return (chosen ?? reached[0])?.[member]?.trim() ?? "";
}
