import type { ContactJson } from "#schema/person/person_pb.js";
import { billedAddress } from "../../people/shared/billedAddress.ts";

/** A note keeps the address of its day. Answers that of the customer's record, if he isn't reached by the note's any more. */
export function otherAddress(noted = "", contacts: readonly ContactJson[] = []): string {
  const isKnown = contacts.some(({ email }) => email?.trim().toLowerCase() === noted.trim().toLowerCase());
  return isKnown ? "" : billedAddress(contacts, "email");
}
